import { randomUUID } from 'node:crypto';
import { createLogger } from '../../../platform/logging/index.ts';
import type { BrowserHostAnswer, BrowserHostUpdate } from '../../../shared/platform-contracts/browser.ts';
import type { Rectangle } from '../../../shell/types.ts';
import type { TabManager } from './tab-manager.ts';

const log = createLogger('browser-host');

interface Host {
  token: string;
  owner: string;
  /** Of the last report that counted. */
  seq: number;
}

export interface BrowserHostDeps {
  tabs: TabManager;
  /** The open tab of a workspace's resource. */
  resolveTab(owner: string, resourceId: string): string | null;
  /** Where a rectangle of the user interface lies in the window. */
  toWindow(bounds: Rectangle): Rectangle;
}

/** Shows a tab where the one pane that hosts tabs reports to be. Reports of earlier panes change nothing. */
export class BrowserHostRegistry {
  readonly #deps: BrowserHostDeps;
  #current: Host | null = null;
  #last: BrowserHostUpdate | null = null;
  #isSuppressed = false;

  constructor(deps: BrowserHostDeps) {
    this.#deps = deps;
  }

  acquire(owner: string): { hostToken: string } {
    if (this.#current) this.#deps.tabs.hideAllViews();
    this.#last = null;
    this.#current = { token: randomUUID(), owner, seq: 0 };
    log.debug(`host acquired (${owner})`);
    return { hostToken: this.#current.token };
  }

  update(report: BrowserHostUpdate): BrowserHostAnswer {
    const host = this.#current;
    if (report.hostToken !== host?.token) return { accepted: false, reason: 'stale-token' };
    if (report.seq <= host.seq) return { accepted: false, reason: 'stale-seq' };
    const tabId = this.#tabToShow(host.owner, report);
    if (tabId === undefined) return { accepted: false, reason: 'not-owned' };

    host.seq = report.seq;
    this.#last = report;
    this.#show(tabId, report.bounds);
    return { accepted: true };
  }

  release(hostToken: string): void {
    if (hostToken === this.#current?.token) this.#forget();
  }

  /** While a dialog or a menu of the user interface lies over the pane, which the tab there would cover. */
  setSuppressed(isSuppressed: boolean): void {
    this.#isSuppressed = isSuppressed;
    if (isSuppressed) this.#deps.tabs.hideAllViews();
    else if (this.#current && this.#last) {
      const tabId = this.#tabToShow(this.#current.owner, this.#last);
      if (tabId !== undefined) this.#show(tabId, this.#last.bounds);
    }
  }

  /** The document of the user interface is gone, and with it its pane and its dialogs. */
  documentClosed(): void {
    this.#isSuppressed = false;
    this.#forget();
  }

  /** Null to show none; undefined when what is asked for does not belong to the owner. */
  #tabToShow(owner: string, { visibleTabId, visibleResourceId }: BrowserHostUpdate): string | null | undefined {
    const { tabs, resolveTab } = this.#deps;
    if (visibleTabId) return tabs.getTab(visibleTabId)?.owner === owner ? visibleTabId : undefined;
    if (visibleResourceId) return resolveTab(owner, visibleResourceId) ?? undefined;
    return null;
  }

  #show(tabId: string | null, bounds: Rectangle): void {
    const { tabs, toWindow } = this.#deps;
    if (this.#isSuppressed || tabId === null || bounds.width <= 0 || bounds.height <= 0) {
      tabs.hideAllViews();
      return;
    }
    tabs.setContentBounds(toWindow(bounds));
    tabs.showTab(tabId);
  }

  #forget(): void {
    this.#deps.tabs.hideAllViews();
    this.#current = null;
    this.#last = null;
  }
}
