/*
 * Stands in for the browser's tabs with maps in memory: a tab exists as long as its address is in
 * `#urls`, and its loading has ended at once.
 */
import type { OpenedTab, TabPort } from './internal/tab-port.ts';

/** Tabs that load nothing, for tests of workspaces. */
export class MemoryTabs implements TabPort {
  readonly #urls = new Map<string, string>();
  readonly #firstUrls = new Map<string, string>();
  readonly #onClosed: (tabId: string) => void;
  #created = 0;

  constructor(onClosed: (tabId: string) => void) {
    this.#onClosed = onClosed;
  }

  async create(url: string): Promise<OpenedTab> {
    const tabId = `tab_${++this.#created}`;
    this.#urls.set(tabId, url);
    this.#firstUrls.set(tabId, url);
    return { tabId, loaded: Promise.resolve() };
  }

  /** By a link in its page. */
  go(tabId: string, url: string): void {
    // The first address stays, so `info` shows a page that has gone elsewhere.
    this.#urls.set(tabId, url);
  }

  async revive(): Promise<void> {}
  focus(): void {}

  async mayClose(): Promise<boolean> {
    return true;
  }

  close(tabId: string): void {
    // Only a tab that still exists is reported, so a second close does nothing.
    if (this.#urls.delete(tabId)) this.#onClosed(tabId);
  }

  info(tabId: string): ReturnType<TabPort['info']> {
    const url = this.#urls.get(tabId);
    return url === undefined ? null : { url, firstUrl: this.#firstUrls.get(tabId)!, title: '', loading: false };
  }
}
