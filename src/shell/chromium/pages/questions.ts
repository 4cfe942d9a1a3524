import type { PageAnswer, PageBox, PagePlace } from '../contract.ts';

/** What a page asks the user. Nobody is asked for a page that is not seen, and it gets the answer of one who cancels. */
export class Questions {
  readonly #place: PagePlace;
  #seen: AbortController | null = null;

  constructor(place: PagePlace) {
    this.#place = place;
  }

  get isSeen(): boolean {
    return this.#seen !== null;
  }

  setSeen(isSeen: boolean): void {
    if (!isSeen) this.#seen?.abort();
    this.#seen = isSeen ? (this.#seen ?? new AbortController()) : null;
  }

  async ask(box: PageBox, signal?: AbortSignal): Promise<PageAnswer> {
    if (!this.#seen) return { button: box.cancelId, values: {} };
    return this.#place.ask(box, AbortSignal.any([this.#seen.signal, ...(signal ? [signal] : [])]));
  }
}

/** What the user knows a page by. Only addresses of the web have a name that says who it is. */
export function siteOf(url: string): string {
  const { protocol = '', host } = URL.parse(url) ?? {};
  return host && /^https?:$/.test(protocol) ? host : 'This page';
}
