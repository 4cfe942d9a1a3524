import type { CompanionOperation } from '../protocol/health-operations.ts';

/** The right to ask one phone for as long as its secure session lasts. */
export interface CompanionLease {
  readonly identity: CompanionIdentity;
  /** Aborts when the lease ends. */
  readonly signal: AbortSignal;
  isLive(): boolean;
  /** Never rejects. */
  request(operation: CompanionOperation, args: object, authority: CompanionAuthority): Promise<CompanionAnswer>;
}

export interface CompanionIdentity {
  environment: string;
  accountId: string;
  desktopId: string;
  phoneInstallationId: string;
  /** Of the phone's key. */
  fingerprint: string;
  /** The minor version that both sides of the link speak. */
  minor: number;
}

/** Under which a request runs; without it the phone is told to stop. */
export interface CompanionAuthority {
  signal: AbortSignal;
  isLive(): boolean;
}

export type CompanionAnswer = { ok: true; data: unknown } | { ok: false; code: string };

/** The phones that can be asked now, each once, in the order in which they came. */
export interface RemoteSessionRegistry {
  list(): CompanionLease[];
}
