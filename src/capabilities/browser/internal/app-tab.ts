import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AccessService } from '../../../platform/access/index.ts';
import type { EntryCaller } from '../../../platform/registry/index.ts';
import { LoadError, type Page } from '../../../shell/types.ts';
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
  const isLive = caller.kind === 'ui' || caller.isLive();
  return isLive && access.check(caller.appId, BROWSER_CONNECTION.id, action) !== 'off';
}

/** Settles when the page has loaded, or the one to which it went on by itself meanwhile. */
export async function loadPage(page: Page, url: string): Promise<void> {
  let hasArrived = false;
  const undo = page.on('navigationCommitted', ({ isMainFrame }) => {
    hasArrived ||= isMainFrame;
  });
  try {
    await page.load(url);
  } catch (error) {
    if (!(error instanceof LoadError && error.aborted)) throw error;
    while (page.isLoading) await sleep(POLL_MS);
    if (!hasArrived) throw error; // there was nothing to show
  } finally {
    undo();
  }
}
