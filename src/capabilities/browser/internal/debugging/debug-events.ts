/*
 * Keeps a bounded run of recent protocol events and hands them out in pages. `add` numbers each
 * event and drops the oldest when there are too many or they are too large together; `read`
 * returns those after a given number. Both share the highest number lost, from which a reader
 * learns of a gap.
 */
import type { CapEntries } from '../../../../shared/sdk/index.ts';

const MAX_EVENTS = 500;
const MAX_BYTES = 1_000_000;
const MAX_EVENT_BYTES = 64_000;
const MAX_READ_BYTES = 128_000;

type EventPage = CapEntries['browser.events']['result'];
type DebugEvent = EventPage['events'][number];

/** The latest protocol events of one session. A reader always learns when it has missed some. */
export class DebugEvents {
  readonly #kept: { event: DebugEvent; bytes: number }[] = [];
  #bytes = 0;
  #last = 0;
  #lastLost = 0;

  add(method: string, params: Record<string, unknown>, targetSessionId?: string): void {
    const event = { sequence: ++this.#last, method, params, ...(targetSessionId && { targetSessionId }) };
    const bytes = Buffer.byteLength(JSON.stringify(event));
    if (bytes > MAX_EVENT_BYTES) {
      // The number stays used although the event is not kept, so readers see the gap.
      this.#lastLost = event.sequence;
      return;
    }
    this.#kept.push({ event, bytes });
    this.#bytes += bytes;
    while (this.#kept.length > MAX_EVENTS || this.#bytes > MAX_BYTES) {
      const oldest = this.#kept.shift()!;
      this.#bytes -= oldest.bytes;
      // A refused large event may have a higher number than the oldest kept one, and `#lastLost`
      // must not go back.
      this.#lastLost = Math.max(this.#lastLost, oldest.event.sequence);
    }
  }

  read(after = 0, limit = 50): EventPage {
    const events: DebugEvent[] = [];
    let left = MAX_READ_BYTES;
    for (const { event, bytes } of this.#kept) {
      if (event.sequence <= after) continue;
      // One event takes at most half of this budget, so size alone cannot stop a page before its
      // first event.
      left -= bytes;
      if (events.length === limit || left < 0) break;
      events.push(event);
    }
    // With nothing to return, `next` moves to the latest number, past events that were too large
    // to keep.
    return { events, next: events.at(-1)?.sequence ?? this.#last, lost: after < this.#lastLost };
  }
}
