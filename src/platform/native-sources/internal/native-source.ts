import type { NativeSourceView } from '../../../shared/platform-contracts/native-sources.ts';

export type NativePermission = NativeSourceView['permission'];

export const PERMISSIONS: readonly NativePermission[] = [
  'not-requested',
  'granted',
  'denied',
  'restricted',
  'write-only',
  'unavailable',
];

/** Data of this computer's operating system, as whoever knows how to read it registers it. */
export interface NativeSource {
  id: string;
  name: string;
  /** One source a connector. */
  connectorId: string;
  /** Answers at once and never asks the user. */
  status(): NativePermission;
  /** May show the system's prompt. Settles once the system has its answer, which `status` then tells. */
  request(): Promise<unknown>;
  operations?: Record<string, NativeReadOperation>;
}

export interface NativeReadOperation {
  /** An action of the source's connector that reads. */
  action: string;
  run(input: Record<string, unknown>, signal: AbortSignal): Promise<unknown>;
}
