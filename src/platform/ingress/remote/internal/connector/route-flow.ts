/** Sealed messages of a route and their bytes, counted from its beginning. */
export interface Totals {
  frames: number;
  bytes: number;
}

/** What may be on its way to one phone, and to all of them together. */
const WINDOW: Totals = { frames: 8, bytes: 262_144 };
const AGGREGATE_BYTES = 1_048_576;
/** Kept for acknowledgements: with both windows full of other messages, neither side could free the other. */
const RESERVED: Totals = { frames: 1, bytes: 1_024 };
/** An acknowledgement is due after so much. */
const ACK_AFTER: Totals = { frames: 4, bytes: 131_072 };

/** Whether there may soon be too little room for some phone. `aggregateOutstanding`: of all routes. */
export function isCrowded(aggregateOutstanding: number): boolean {
  return aggregateOutstanding + WINDOW.bytes > AGGREGATE_BYTES;
}

/** How much may still be sent on a route, and which acknowledgements are owed. */
export class RouteFlow {
  #sent: Totals = { frames: 0, bytes: 0 };
  #acked: Totals = { frames: 0, bytes: 0 };
  /** The totals after each message that the phone has not acknowledged. */
  #boundaries: Totals[] = [];
  #received: Totals = { frames: 0, bytes: 0 };
  #relayAcked: Totals = { frames: 0, bytes: 0 };
  #peerAcked: Totals = { frames: 0, bytes: 0 };
  #hasPayload = false;

  outstandingBytes(): number {
    return this.#sent.bytes - this.#acked.bytes;
  }

  /** `aggregateOutstanding`: of all routes, this one included. `isAck`: whether it is an acknowledgement. */
  canSend(bytes: number, aggregateOutstanding: number, isAck = false): boolean {
    const reserved = isAck ? { frames: 0, bytes: 0 } : RESERVED;
    return (
      this.#sent.frames - this.#acked.frames < WINDOW.frames - reserved.frames &&
      this.outstandingBytes() + bytes <= WINDOW.bytes - reserved.bytes &&
      aggregateOutstanding + bytes <= AGGREGATE_BYTES
    );
  }

  recordSend(bytes: number): void {
    this.#sent = plus(this.#sent, bytes);
    this.#boundaries.push(this.#sent);
  }

  /** Tells, whenever it is asked, whether the phone has acknowledged all that was sent before this call. */
  acknowledgement(): () => boolean {
    const { frames } = this.#sent;
    return () => this.#acked.frames >= frames;
  }

  /** Whether the phone acknowledges exactly what was sent. Only then it counts. */
  applyPeerAck(ack: Totals): boolean {
    const found = [this.#acked, ...this.#boundaries].findIndex(
      (it) => it.frames === ack.frames && it.bytes === ack.bytes,
    );
    if (found < 0) return false;
    this.#acked = { frames: ack.frames, bytes: ack.bytes };
    this.#boundaries = this.#boundaries.slice(found);
    return true;
  }

  /** `isPayload`: whether it was more than an acknowledgement. */
  recordReceive(bytes: number, isPayload: boolean): void {
    this.#received = plus(this.#received, bytes);
    this.#hasPayload ||= isPayload;
  }

  receivedTotals(): Totals {
    return this.#received;
  }

  relayAckDue(): boolean {
    return this.#isDue(this.#relayAcked);
  }

  relayAckPending(): boolean {
    return this.#received.frames > this.#relayAcked.frames;
  }

  takeRelayAck(): Totals {
    this.#relayAcked = this.#received;
    return this.#received;
  }

  peerAckDue(): boolean {
    return this.#isDue(this.#peerAcked);
  }

  /** Only for payload, or two idle ends would acknowledge each other's acknowledgements for ever. */
  peerAckPending(): boolean {
    return this.#hasPayload && this.#received.frames > this.#peerAcked.frames;
  }

  markPeerAcked(): void {
    this.#peerAcked = this.#received;
    this.#hasPayload = false;
  }

  #isDue(acked: Totals): boolean {
    const { frames, bytes } = this.#received;
    return frames - acked.frames >= ACK_AFTER.frames || bytes - acked.bytes >= ACK_AFTER.bytes;
  }
}

function plus({ frames, bytes }: Totals, more: number): Totals {
  return { frames: frames + 1, bytes: bytes + more };
}
