import { RegistryError } from '../../src/shared/sdk/registry-error.ts';

/** What to tell the user about a failed call: its own message, where it has more than a code. */
export function failureText(error: unknown, otherwise: string): string {
  const isCode = error instanceof RegistryError && error.message === error.code;
  return (!isCode && error instanceof Error && error.message) || otherwise;
}
