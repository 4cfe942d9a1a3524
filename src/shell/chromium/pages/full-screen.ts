import type { Undo } from '../../types.ts';
import type { PageNotice, PagePlace } from '../contract.ts';
import { siteName } from './questions.ts';

const NOTICE_MS = 5_000;
/** Whoever types after so long a pause may have another thing before them. */
const PAUSE_MS = 3_000;

/**
 * A page that has the whole screen could draw the program and ask for a password. So the user reads whose page it is, and
 * again when they begin to type.
 */
export function watchFullScreen(place: PagePlace, url: () => string): Undo {
  const fullScreen = new FullScreen(place, url);
  const undo = [place.onFullScreen((isOn) => fullScreen.set(isOn)), place.onTyping(() => fullScreen.typed())];
  return () => {
    for (const it of undo) it();
    fullScreen.set(false);
  };
}

class FullScreen {
  readonly #place: PagePlace;
  readonly #url: () => string;
  #isOn = false;
  #notice: PageNotice | null = null;
  #timer: NodeJS.Timeout | undefined;
  #typedAt = Number.NEGATIVE_INFINITY;

  constructor(place: PagePlace, url: () => string) {
    this.#place = place;
    this.#url = url;
  }

  set(isOn: boolean): void {
    this.#isOn = isOn;
    if (isOn) this.#say();
    else this.#close();
  }

  typed(): void {
    const hasBegun = performance.now() - this.#typedAt > PAUSE_MS;
    this.#typedAt = performance.now();
    if (hasBegun && this.#isOn) this.#say();
  }

  #say(): void {
    this.#notice ??= this.#place.openNotice();
    this.#notice.say(`${siteName(this.#url())} fills the screen. Press Esc to leave it.`);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#close(), NOTICE_MS).unref();
  }

  #close(): void {
    clearTimeout(this.#timer);
    this.#notice?.close();
    this.#notice = null;
  }
}
