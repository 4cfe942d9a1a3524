import { RegistryError } from '../../../src/shared/sdk/registry-error.ts';

/** The text that main refused a call with; the fallback when it gave none but a code. */
export function refusalText(error: unknown, fallback: string): string {
  return error instanceof RegistryError && error.message !== error.code ? error.message : fallback;
}
