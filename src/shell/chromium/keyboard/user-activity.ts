import type { KeyboardView } from './owners.ts';

/** How long the user's last key must be past before the program borrows the keyboard. */
const PAUSE_MS = 60;
/** Whoever types without a pause does not stop the program's work; caught keys are handed on. */
const PATIENCE_MS = 250;
/** A loan would end a composition with half a word, so the program waits longer for it. */
const COMPOSING_PATIENCE_MS = 5_000;
/**
 * A drag of the user that begins between a press of the program in the same view and its release, as they turn the
 * keyboard, is the program's to the engine, which never starts it: the drag is lost, and the page waits for its end until
 * it is freed. So the program waits while the user holds a button, but not for one who holds it for long.
 */
const HOLDING_PATIENCE_MS = 5_000;
/** A page tells of its drag before the engine has started it. */
const DRAG_START_MS = 250;

/** What the user is doing just now, for which the program's input waits. */
export class UserActivity {
  #typedAt = 0;
  /** The view in which the user is about to compose a letter or a word. */
  #composing: KeyboardView | null = null;
  /** The view in which the user has pressed a button, and until when the program waits for its release. */
  #held: { view: KeyboardView; until: number } | null = null;
  #wake: () => void = () => {};

  type(): void {
    this.#typedAt = Date.now();
  }

  compose(view: KeyboardView, isComposing: boolean): void {
    this.#composing = isComposing ? view : null;
    this.#wake(); // the program may be waiting for the word
  }

  /** What was being composed is lost: in this view, or wherever it was. */
  endComposing(view?: KeyboardView): void {
    if (!view || view === this.#composing) this.#composing = null;
  }

  press(view: KeyboardView): void {
    this.#held = { view, until: Date.now() + HOLDING_PATIENCE_MS };
  }

  release(view: KeyboardView): void {
    if (view !== this.#held?.view) return;
    this.#held.until = Date.now() + DRAG_START_MS;
    this.#wake();
  }

  /** How long an input that has been waiting since then has still to wait. */
  pauseFor(since: number): number {
    const until = this.#composing
      ? since + COMPOSING_PATIENCE_MS
      : Math.min(this.#typedAt + PAUSE_MS, since + PATIENCE_MS);
    return Math.max(until, this.#held?.until ?? 0) - Date.now();
  }

  /** What the user does ends it early. */
  async pause(ms: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#wake = resolve;
    const timer = setTimeout(resolve, ms);
    await promise;
    clearTimeout(timer);
  }

  endPause(): void {
    this.#wake();
  }
}
