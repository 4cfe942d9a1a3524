/** An element of the active session's page. */
export interface ResolvedNode {
  /** The protocol's remote object. */
  objectId: string;
  backendNodeId: number;
}

/** What became of a form that lives in a frame of its own. */
export type FramePromotion = { kind: 'no-iframe-form' } | { kind: 'promoted' | 'promoted-empty'; url: string };

/** How a checkbox, a radio button or another element took a click. */
export type CheckOutcome = 'noop' | 'clicked' | 'click-set' | 'react-set' | 'failed' | 'unknown';

/** The page was rendered anew after the snapshot that gave the address of the element. */
export class RefUnreachableError extends Error {
  override name = 'RefUnreachableError';
  /** The backend node id that was asked for. */
  readonly ref: number;

  constructor(ref: number, options?: ErrorOptions) {
    super(`Snapshot ref ${ref} is no longer reachable on the live page`, options);
    this.ref = ref;
  }
}

/** The click was left out, since it could reach something else than what was asked for. */
export class ClickRefusedError extends Error {
  override name = 'ClickRefusedError';
}

/** What a page shows with `alert`, `confirm` or `prompt`. */
export interface PageDialog {
  type: string;
  message: string;
}
