import type { DebuggerBridge, TabManager } from '../../../capabilities/browser/index.ts';
import type { DrivenTab, TabSource } from '../../../capabilities/forms/index.ts';
import type { WorkspaceService } from '../../../capabilities/workspace/index.ts';
import type { WorkspaceSnapshot } from '../../../shared/platform-contracts/workspace.ts';
import { shownAddress } from '../../../shared/web/parse-url.ts';
import type { Download, Page, Undo } from '../../../shell/types.ts';

const NO_PAGE = "No page or app preview is open in this chat's workspace. Use open_page or apps_open_preview first.";
export const USER_HAS_CONTROL = 'The user controls this page from the phone.';

export interface PhoneChatPages {
  workspace: Pick<WorkspaceService, 'snapshot'>;
  tabs: Pick<TabManager, 'getTabPage' | 'keepFromLocal' | 'downloads'>;
  /** The live preview behind a resource of the workspace. */
  preview(key: string, resourceId: string): { viewId: string; page: Page } | undefined;
  /** Whether a phone controls the page of this workspace. */
  userControl(key: string): boolean;
  buildBridge(page: Page): Promise<DebuggerBridge>;
}

/** The pages of one chat's workspace, as one run drives them. */
export class PhoneChatBrowser implements TabSource {
  readonly #key: string;
  readonly #pages: PhoneChatPages;
  /** By the id of the tab, or of the view of a preview. */
  readonly #bridges = new Map<string, Promise<DebuggerBridge>>();
  #pageOfCall: { tabId: string; url: string } | undefined;
  #letGo: Undo | undefined;
  /** The latest state of each file since the last `takeDownloads`, by its address. */
  readonly #downloads = new Map<string, Download>();
  #wasKeptFromLocal = false;
  #isClosed = false;

  constructor(key: string, pages: PhoneChatPages) {
    this.#key = key;
    this.#pages = pages;
  }

  /** From the first step on, no site leads the run to a local address, and it hears of the files that pages save. */
  guard(): void {
    if (this.#isClosed || this.#letGo) return;
    const { tabs } = this.#pages;
    const allowLocal = tabs.keepFromLocal(this.#key, () => {
      this.#wasKeptFromLocal = true;
    });
    const stopHearing = tabs.downloads.listen(({ owner, download }) => {
      if (owner === this.#key) this.#downloads.set(download.url, download);
    });
    this.#letGo = () => {
      allowLocal();
      stopHearing();
    };
  }

  /** Whether a site tried that since this was last asked. */
  takeRefusal(): boolean {
    const wasKept = this.#wasKeptFromLocal;
    this.#wasKeptFromLocal = false;
    return wasKept;
  }

  /** What has become of files since this was last asked. */
  takeDownloads(): Download[] {
    const downloads = [...this.#downloads.values()];
    this.#downloads.clear();
    return downloads;
  }

  async current(): Promise<DrivenTab> {
    if (this.#isClosed) throw new Error('This run has ended.'); // or a late capture would hold its page for ever
    if (this.#pages.userControl(this.#key)) throw new Error(USER_HAS_CONTROL);
    const open = this.#currentPage();
    if (!open) throw new Error(NO_PAGE);
    return { tabId: open.tabId, bridge: await this.#bridgeOf(open.tabId, open.page) };
  }

  noteCall(): void {
    const open = this.#currentPage();
    this.#pageOfCall = open && { tabId: open.tabId, url: open.page.url };
  }

  /** As the user knows it, so none for the preview of an app. */
  addressOfCall(): string | undefined {
    const url = this.#pageOfCall?.url;
    return url && /^https?:/.test(url) ? shownAddress(url) : undefined;
  }

  /** True also when there was none. A page that was left by a link is another one, too. */
  isPageOfCall(): boolean {
    if (!this.#pageOfCall) return true;
    const { tabId, url } = this.#pageOfCall;
    const open = this.#currentPage();
    return open?.tabId === tabId && open.page.url === url;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#letGo?.();
    const bridges = [...this.#bridges.values()];
    this.#bridges.clear();
    await Promise.allSettled(bridges.map(async (bridge) => (await bridge).close()));
  }

  #currentPage(): { tabId: string; page: Page } | undefined {
    const { workspace, tabs, preview } = this.#pages;
    const target = currentChatTab(workspace.snapshot(this.#key));
    if (target?.kind === 'preview') {
      const open = preview(this.#key, target.resourceId);
      if (open) return { tabId: open.viewId, page: open.page };
    }
    const page = target?.kind === 'tab' && tabs.getTabPage(target.tabId);
    return page ? { tabId: target.tabId, page } : undefined;
  }

  #bridgeOf(tabId: string, page: Page): Promise<DebuggerBridge> {
    const known = this.#bridges.get(tabId);
    if (known) return known;
    const bridge = this.#pages.buildBridge(page);
    this.#bridges.set(tabId, bridge);
    bridge.catch(() => this.#bridges.delete(tabId)); // the next call tries again
    return bridge;
  }
}

/** The page that a chat is about: the selected one, else the last that was opened and still is. */
export function currentChatTab({
  panel,
  resources,
}: Pick<WorkspaceSnapshot, 'panel' | 'resources'>):
  | { kind: 'preview'; resourceId: string }
  | { kind: 'tab'; tabId: string }
  | null {
  const selected = resources.find(({ id }) => id === panel.selectedResourceId);
  if (selected?.kind === 'app-preview') return { kind: 'preview', resourceId: selected.id };
  const live = selected?.live ?? resources.findLast((it) => it.live)?.live;
  return live ? { kind: 'tab', tabId: live.tabId } : null;
}
