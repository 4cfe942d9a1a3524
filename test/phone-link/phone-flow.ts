const WINDOW = { frames: 8, bytes: 262_144 };
const OWN_ACK = { frames: 1, bytes: 1024 }; // kept free in the window, or two full ends would wait for each other
const ACK_AFTER = { frames: 4, bytes: 131_072 };

/** Data frames of a route since it began, with the bytes of their sealed content. */
export interface Totals {
  frames: number;
  bytes: number;
}

/** What a phone may still send, and what it owes the desktop an acknowledgement for. */
export class Flow {
  readonly received: Totals = { frames: 0, bytes: 0 };
  readonly #sent: Totals = { frames: 0, bytes: 0 };
  #confirmed: Totals = { frames: 0, bytes: 0 };
  #unconfirmed: Totals[] = [];
  #acknowledged: Totals = { frames: 0, bytes: 0 };
  #hasNews = false;

  hasRoom(bytes: number, isAck = false): boolean {
    const kept = isAck ? { frames: 0, bytes: 0 } : OWN_ACK;
    return (
      this.#unconfirmed.length < WINDOW.frames - kept.frames &&
      this.#sent.bytes - this.#confirmed.bytes + bytes <= WINDOW.bytes - kept.bytes
    );
  }

  countSent(bytes: number): void {
    add(this.#sent, bytes);
    this.#unconfirmed.push({ ...this.#sent });
  }

  /** False if the desktop says to have received what was never sent, or less than before. */
  confirm({ frames, bytes }: Totals): boolean {
    const isKnown = [this.#confirmed, ...this.#unconfirmed].some((it) => it.frames === frames && it.bytes === bytes);
    if (!isKnown) return false;
    this.#confirmed = { frames, bytes };
    this.#unconfirmed = this.#unconfirmed.filter((it) => it.frames > frames);
    return true;
  }

  countReceived(bytes: number, isAck: boolean): void {
    add(this.received, bytes);
    this.#hasNews ||= !isAck;
  }

  /** An acknowledgement alone asks for none soon: two idle ends would go on for ever. */
  get ackIsOwed(): 'now' | 'soon' | 'no' {
    const frames = this.received.frames - this.#acknowledged.frames;
    const bytes = this.received.bytes - this.#acknowledged.bytes;
    if (frames >= ACK_AFTER.frames || bytes >= ACK_AFTER.bytes) return 'now';
    return this.#hasNews ? 'soon' : 'no';
  }

  acknowledge(): Totals {
    this.#acknowledged = { ...this.received };
    this.#hasNews = false;
    return this.#acknowledged;
  }
}

function add(totals: Totals, bytes: number): void {
  totals.frames += 1;
  totals.bytes += bytes;
}
