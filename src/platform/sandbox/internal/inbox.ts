/** What a sandbox may have said without being heard. Its bridge script stays far below. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** What a message costs beside its text. */
const MESSAGE_BYTES = 1024;
/** Messages that keep main no longer than this follow one another at once. */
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
    else if (!this.#isHearing) this.#hearNext();
  }

  close(): void {
    this.#waiting = [];
  }

  #hearNext(): void {
    this.#isHearing = this.#waiting.length > 0;
    if (!this.#isHearing) return;
    let begin = 0;
    setImmediate(() => {
      begin = performance.now();
      if (this.#waiting.length > 0) this.#hear(this.#waiting.shift());
    });
    // Right after that and what it has set going, and before anything else.
    setImmediate(() => {
      const tookMs = performance.now() - begin;
      if (tookMs > SHORT_MS) setTimeout(() => this.#hearNext(), tookMs);
      else this.#hearNext();
    });
  }

  #hear(text: unknown): void {
    this.#bytes -= costOf(text);
    this.#owner.hear(text);
  }
}

function costOf(text: unknown): number {
  return MESSAGE_BYTES + (typeof text === 'string' ? text.length : 0);
}
