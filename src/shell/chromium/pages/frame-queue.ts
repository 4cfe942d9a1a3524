import { setTimeout as sleep } from 'node:timers/promises';

/** An engine that needs longer for an answer has too much to do. */
const ANSWER_MS = 50;
/** So many times as long as it needed for the answer, it opens no more frames of the page. */
const REST = 2;

/**
 * Each frame of another site begins a process. A page that adds them without end would keep the engine so busy that
 * nobody could close its tab, so they are opened one by one, as fast as the engine keeps up.
 */
export class FrameQueue {
  readonly #askEngine: () => Promise<unknown>;
  #last = Promise.resolve();

  constructor(askEngine: () => Promise<unknown>) {
    this.#askEngine = askEngine;
  }

  /** Settles when the next frame may load. */
  turn(): Promise<void> {
    const turn = this.#last;
    this.#last = turn.then(() => this.#keepUp()).catch(() => {}); // the engine is gone
    return turn;
  }

  async #keepUp(): Promise<void> {
    const askedAt = performance.now();
    await this.#askEngine();
    const neededMs = performance.now() - askedAt;
    if (neededMs > ANSWER_MS) await sleep(neededMs * REST, null, { ref: false });
  }
}
