import type { ConnectionState, PortConnection } from '../connection-state.ts';
import type { Delivery } from '../registry-error.ts';

export type Arguments = Record<string, unknown>;

export type Envelope =
  { ok: true; result: unknown } | { ok: false; code: string; message?: string; delivery?: Delivery };

/** The entries of one bridge, with nothing checked. */
export interface RawClient {
  call(name: string, args: Arguments, options?: { requestKey?: string }): Promise<Envelope>;
  watch(name: string, args: Arguments, onEvent: (value: unknown) => void, onEnd: (code: string) => void): () => void;
}

/** The road from a page to the entries. */
export interface BridgePort {
  cap?: RawClient;
  platform?: RawClient;
  /** Resolves when the page may call. */
  ready?: Promise<unknown>;
  connection?: PortConnection;
  supports?(bridge: string, name: string): boolean;
}

/** Of an `AbortSignal`, which is not known here, what a call uses. */
export interface StopSignal {
  readonly aborted: boolean;
  addEventListener(type: 'abort', listener: () => void): void;
  removeEventListener(type: 'abort', listener: () => void): void;
}

export interface CallOptions {
  requestKey?: string;
  /** Stops the waiting, not the work. */
  signal?: StopSignal;
}

export type Connection = Readonly<Pick<ConnectionState, 'state' | 'onChange'>>;
