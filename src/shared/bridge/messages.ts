/** What the user interface and main say to each other on the registry channels. */

export type Bridge = 'platform' | 'cap';

export interface BridgeRequest {
  bridge: Bridge;
  name: string;
  /** The app on whose behalf the user interface calls a capability. */
  appId?: string;
  /** The opened app view on whose behalf the user interface calls. Never together with `appId`. */
  viewId?: string;
  args?: Record<string, unknown>;
}

export type RefusalCode =
  'unavailable' | 'invalid_args' | 'unauthorized' | 'not_found' | 'rate_limited' | 'denied' | 'internal';

/** `sequence` and `generation` come with the first value of a stream that delivers only the latest. */
export type ResultEnvelope =
  | { ok: true; result: unknown; sequence?: number; generation?: number }
  | { ok: false; code: RefusalCode; message?: string };

export type StreamEndReason = 'unregistered' | 'access' | 'internal' | 'closed';

/** The empty path stands for the whole value. */
export type ValueChange = [path: string[], value: unknown];

/** `changes` make the next value out of the last one. */
export type StreamEvent =
  | { id: string; data: unknown; sequence?: number; generation?: number }
  | { id: string; changes: ValueChange[]; sequence: number; generation: number }
  | { id: string; end: StreamEndReason };

export interface StreamAck {
  id: string;
  viewId?: string;
  sequence: number;
  generation: number;
}
