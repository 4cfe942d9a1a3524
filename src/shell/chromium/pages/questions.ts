import type { PageAnswer, PageBox, PagePlace, ProtocolEvent } from '../contract.ts';

/** What a page asks the user. Nobody is asked for a page that is not seen, and it gets the answer of one who cancels. */
export class Questions {
  readonly #place: PagePlace;
  #seen: AbortController | null = null;
  #returnOfUser = Promise.withResolvers<void>();
  /** Where the page would have needed the user, who did not see it. */
  missedUrl: string | null = null;
  /** By the frame that has to know before it goes on to another document. */
  readonly #leaving = new Map<string, AbortController>();
  /** Frames whose document is there, but not all that it loads. */
  readonly #loading = new Set<string>();

  constructor(place: PagePlace) {
    this.#place = place;
  }

  get isSeen(): boolean {
    return this.#seen !== null;
  }

  setSeen(isSeen: boolean): void {
    if (!isSeen && this.#seen) {
      this.#seen.abort();
      this.#returnOfUser = Promise.withResolvers();
    }
    this.#seen = isSeen ? (this.#seen ?? new AbortController()) : null;
    if (isSeen) this.#returnOfUser.resolve();
  }

  /** Settles when the user sees the page. */
  whenSeen(): Promise<void> {
    return this.#returnOfUser.promise;
  }

  async ask(box: PageBox, signal?: AbortSignal): Promise<PageAnswer> {
    if (!this.#seen) return { button: box.cancelId, values: {} };
    return this.#place.ask(box, AbortSignal.any([this.#seen.signal, ...(signal ? [signal] : [])]));
  }

  /** On the way of a frame to another document. Null when it has gone elsewhere or nowhere meanwhile. */
  async askOnTheWay(frameId: string, box: PageBox): Promise<PageAnswer | null> {
    const gone = new AbortController();
    this.#leaving.set(frameId, gone);
    const answer = await this.ask(box, gone.signal);
    return gone.signal.aborted ? null : answer;
  }

  /** An event of the page's session or of that of one of its frames. */
  handle({ method, params }: ProtocolEvent): void {
    if (method === 'Page.frameStartedNavigating' && !/sameDocument/i.test(params.navigationType)) {
      this.#leaving.get(params.frameId)?.abort();
    } else if (method === 'Page.frameStoppedLoading') {
      // The page that is left may tell of its own end only now.
      if (!this.#loading.delete(params.frameId)) this.#leaving.get(params.frameId)?.abort();
    } else if (method === 'Page.frameNavigated') {
      const { id, parentId } = params.frame;
      if (!parentId) this.#forgetFramesOf(id);
      this.#loading.add(id);
    }
  }

  #forgetFramesOf(mainFrameId: string): void {
    this.#loading.clear();
    for (const [id, gone] of this.#leaving) {
      if (id === mainFrameId) continue; // asked on the way to the next document
      gone.abort();
      this.#leaving.delete(id);
    }
  }
}

/** What the user knows a page by. Only addresses of the web have a name that says who it is. */
export function siteName(url: string): string {
  const { protocol = '', host } = URL.parse(url) ?? {};
  return host && /^https?:$/.test(protocol) ? host : 'This page';
}
