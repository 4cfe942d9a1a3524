import { randomUUID } from 'node:crypto';
import type { AccessService } from '../../../platform/access/index.ts';
import { type EntryCaller, isLiveCaller } from '../../../platform/registry/index.ts';
import type { Page } from '../../../shell/types.ts';
import { BROWSER_CONNECTION } from '../connector.ts';
import type { TabManager } from './tab-manager.ts';

export const APP_TAB_SIZE = { width: 1280, height: 900 };
/** How often a page or a caller is looked at again. */
export const POLL_MS = 100;

/** A tab in which an app works unseen. It has the user's sign-ins but none of the user's pages. */
export interface AppTab {
  readonly page: Page;
  close(): void;
}

export function openAppTab(tabs: TabManager, purpose: string): AppTab {
  const owner = `${purpose}:${randomUUID()}`;
  const { tabId } = tabs.openTab('about:blank', { owner, visible: false, opensPages: false });
  const { view } = tabs.getTab(tabId)!;
  view.setBounds({ x: 0, y: 0, ...APP_TAB_SIZE });
  view.page.setThrottling(false);
  return { page: view.page, close: () => void tabs.closeTab(tabId) };
}

/** Whether the app may still do this in the browser, and whoever calls for it is still there. */
export function mayUseBrowser(access: AccessService, caller: EntryCaller, action: string): boolean {
  if (caller.kind === 'phone' || !caller.appId) return false;
  return isLiveCaller(caller) && access.check(caller.appId, BROWSER_CONNECTION.id, action) !== 'off';
}
