import { setImmediate, setTimeout as sleep } from 'node:timers/promises';

/** What a sandbox may have said without being heard. Its bridge script stays far below. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** What a message costs beside its text. */
const MESSAGE_BYTES = 1024;
/** One that took main no longer costs its sandbox nothing. */
const SHORT_MS = 4;

/**
 * What a sandbox says, heard one message at a time. Between two, main serves everybody else, and after a long one the
 * sandbox waits as long again: it never has more than half of main's time.
 */
export class Inbox {
  readonly #owner: { hear(text: unknown): void; overflow(): void };
  #waiting: unknown[] = [];
  #bytes = 0;
  #isHearing = false;

  constructor(owner: { hear(text: unknown): void; overflow(): void }) {
    this.#owner = owner;
  }

  take(text: unknown): void {
    this.#waiting.push(text);
    this.#bytes += costOf(text);
    if (this.#bytes > MAX_WAITING_BYTES) this.#owner.overflow();
    else if (!this.#isHearing) void this.#hearAll();
  }

  close(): void {
    this.#waiting = [];
  }

  async #hearAll(): Promise<void> {
    this.#isHearing = true;
    while (this.#waiting.length > 0) {
      const begin = performance.now();
      const text = this.#waiting.shift();
      this.#bytes -= costOf(text);
      this.#owner.hear(text);
      await setImmediate();
      const tookMs = performance.now() - begin;
      if (tookMs > SHORT_MS) await sleep(tookMs);
    }
    this.#isHearing = false;
  }
}

function costOf(text: unknown): number {
  return MESSAGE_BYTES + (typeof text === 'string' ? text.length : 0);
}
