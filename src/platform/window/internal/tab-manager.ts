import type { Page } from '../../../shell/types.ts';

/** What the window needs of the browser tabs. */
export interface TabManager {
  getActiveTabId(): string | null;
  getTabPage(tabId: string): Page | null;
  isVisible(tabId: string): boolean;
  hideAllViews(): void;
  holdsUnsaved(): Promise<boolean>;
}
