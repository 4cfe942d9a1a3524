import { endsWithin } from '../../../shared/ends-within.ts';
import type { KeyboardView } from './owners.ts';

/**
 * A page that hangs keeps the keyboard no longer than this. What the user pressed meanwhile may then come out of order,
 * so it is longer than pages usually take after a click, also on a busy machine.
 */
export const ANSWER_LIMIT_MS = 1_000;

/** Waits for pages, but not for one that hangs or stands still. */
export class PageWaits {
  /** Views whose page stands still until somebody has answered its dialog. */
  readonly #still = new Set<KeyboardView>();
  readonly #waits = new Set<{ view: KeyboardView; end: () => void }>();

  /** Waits for the end, whatever it is. True when it came in time. */
  async settled(view: KeyboardView, work: Promise<unknown> | undefined, limitMs = ANSWER_LIMIT_MS): Promise<boolean> {
    let isDone = false;
    const { promise, resolve: end } = Promise.withResolvers<void>();
    const finish = () => {
      isDone = true;
      end();
    };
    Promise.resolve(work).then(finish, finish);
    const wait = { view, end };
    this.#waits.add(wait);
    if (this.#still.has(view)) end();
    await endsWithin(limitMs, promise);
    this.#waits.delete(wait);
    return isDone;
  }

  setStill(view: KeyboardView, isStill: boolean): void {
    if (isStill) this.#still.add(view);
    else this.#still.delete(view);
    for (const wait of this.#waits) if (isStill && wait.view === view) wait.end();
  }

  forget(view: KeyboardView): void {
    this.#still.delete(view);
  }
}
