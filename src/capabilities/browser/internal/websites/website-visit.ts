import { setTimeout as sleep } from 'node:timers/promises';
import { EntryError } from '../../../../platform/registry/index.ts';
import { APP_TAB_SIZE, type AppTab, POLL_MS } from '../app-tab.ts';
import { loadPage } from '../load-page.ts';
import { readWebsiteDom, type WebsiteReads } from './website-dom.ts';
import { isWebsiteUrl, websiteUrl } from './website-recipe.ts';

/** A command's stay on one origin, in a tab of its own. */
export class WebsiteVisit {
  readonly #tab: AppTab;
  readonly #origin: string;
  readonly #isAllowed: () => boolean;
  readonly #end = new AbortController();

  constructor(tab: AppTab, origin: string, isAllowed: () => boolean) {
    this.#tab = tab;
    this.#origin = origin;
    this.#isAllowed = isAllowed;
    tab.page.on('rendererGone', () => tab.close()); // a crashed page never answers
    tab.page.on('destroyed', () => this.stop(new EntryError('unavailable')));
    tab.page.on('navigationRequested', (request) => {
      if (!request.isMainFrame || isWebsiteUrl(request.url, origin)) return; // a frame may show an advertisement
      request.refuse();
      this.stop(new EntryError('unauthorized', 'Navigation left the website command origin.'));
    });
  }

  get url(): string {
    return this.#tab.page.url;
  }

  /** Fails with the refusal as soon as the visit is stopped, though a page may keep `work` waiting. */
  async run<Result>(work: (visit: WebsiteVisit) => Promise<Result>): Promise<Result> {
    const stopped = Promise.withResolvers<never>();
    const { signal } = this.#end;
    signal.addEventListener('abort', () => stopped.reject(signal.reason));
    return await Promise.race([stopped.promise, work(this)]);
  }

  /** The first refusal is the one that counts. */
  stop(refusal: EntryError): void {
    this.#end.abort(refusal);
    this.#tab.close();
  }

  stopUnlessAllowed(): void {
    if (!this.#isAllowed()) this.stop(new EntryError('unauthorized'));
  }

  async goTo(url: string): Promise<void> {
    const { page } = this.#tab;
    this.#check();
    await loadPage(page, websiteUrl(url, this.#origin).href);
    this.#checkPage();
    await page.emulate({ ...APP_TAB_SIZE, scale: 0, mobile: false });
  }

  /** Reads until the page has an answer. */
  async read<Mode extends keyof WebsiteReads>(
    mode: Mode,
    request: WebsiteReads[Mode]['request'],
    isPending: (answer: WebsiteReads[Mode]['answer']) => boolean = () => false,
  ): Promise<WebsiteReads[Mode]['answer']> {
    for (;;) {
      this.#checkPage();
      const answer = await readWebsiteDom(this.#tab.page, mode, request);
      this.#checkPage();
      if (!isPending(answer)) return answer;
      await sleep(POLL_MS);
    }
  }

  #check(): void {
    this.stopUnlessAllowed();
    this.#end.signal.throwIfAborted();
  }

  #checkPage(): void {
    this.#check();
    websiteUrl(this.url, this.#origin);
  }
}
