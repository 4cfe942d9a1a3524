import type { OwnedTab, TabManager } from '../../capabilities/browser/index.ts';
import type { TabPort, WorkspaceService } from '../../capabilities/workspace/index.ts';
import { whenDiskHasSpace } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { Late } from '../../shared/late.ts';
import type { WindowRequest } from '../../shell/types.ts';
import { currentChatTab } from '../chat-tools/phone-chat/phone-chat-browser.ts';

const log = createLogger('workspace-browser');

/** Every change that a workspace hears of is stored, and a page may change its title all the time. */
const CHANGE_PAUSE_MS = 100;

type PageOwner = Pick<
  WorkspaceService,
  'onTabClosed' | 'onTabChanged' | 'resourceForTab' | 'tabForResource' | 'openPage' | 'select' | 'snapshot'
>;

/** The browser's tabs as the workspaces use them. */
export function workspaceTabs(tabs: TabManager): TabPort {
  return {
    create: async (url, owner, resourceId, window) => tabs.openTab(url, { owner, resourceId, visible: false, window }),
    revive: (tabId) => tabs.reviveTab(tabId),
    mayClose: (tabId) => tabs.mayClose(tabId),
    focus: (tabId) => tabs.getTabPage(tabId)?.focus(),
    close: (tabId) => void tabs.closeTab(tabId),
    info(tabId) {
      const tab = tabs.getTab(tabId);
      if (!tab) return null;
      const { url, firstUrl, title, view } = tab;
      return { url, firstUrl, title, loading: view.page.isLoading };
    },
  };
}

/** What the browser tells and asks the workspaces, which are made after it. */
export function workspaceBrowserCallbacks(workspaces: Late<PageOwner>) {
  /** By the id of the tab that has changed. */
  const changes = new Map<string, NodeJS.Timeout>();
  return {
    onTabClosed(tabId: string): void {
      clearTimeout(changes.get(tabId));
      changes.delete(tabId);
      workspaces.current?.onTabClosed(tabId);
    },

    /** Tells once of all changes that follow each other closely. */
    onTabChanged(tabId: string): void {
      if (changes.has(tabId)) return;
      const tell = () => {
        changes.delete(tabId);
        try {
          workspaces.current?.onTabChanged(tabId);
        } catch (error) {
          log.warn('a workspace could not take the change of a tab:', errorMessage(error));
          void whenDiskHasSpace(error, () => workspaces.current?.onTabChanged(tabId)); // it would seem to load for ever
        }
      };
      changes.set(tabId, setTimeout(tell, CHANGE_PAUSE_MS).unref());
    },

    /** Takes a window that a page opens. False when no workspace owns the tab of that page. */
    openWorkspacePage(sourceTabId: string, window: WindowRequest): boolean {
      const service = workspaces.current;
      const source = service?.resourceForTab(sourceTabId);
      if (!service || !source) return false;
      const { key, resourceId: contextResourceId } = source;
      service
        .openPage({ key, url: window.url, contextResourceId, window })
        .catch(() => log.warn('workspace could not open a requested browser page'));
      return true;
    },

    /** False when no workspace owns the tab. */
    selectWorkspacePage(tabId: string): boolean {
      const page = workspaces.current?.resourceForTab(tabId);
      if (page) workspaces.current?.select(page);
      return Boolean(page);
    },

    /** The page of a chat, where its agent works. */
    currentTab(owner: string): string | null {
      const service = workspaces.current;
      const current = service && currentChatTab(service.snapshot(owner));
      return current?.kind === 'tab' ? current.tabId : null;
    },

    ownedTabs(owner: string): OwnedTab[] {
      const resources = workspaces.current?.snapshot(owner).resources ?? [];
      return resources.flatMap(({ live, title }) => (live ? [{ tabId: live.tabId, title }] : []));
    },

    /** The open tab of a workspace's resource. */
    resolveTab: (owner: string, resourceId: string) => workspaces.current?.tabForResource(owner, resourceId) ?? null,
  };
}
