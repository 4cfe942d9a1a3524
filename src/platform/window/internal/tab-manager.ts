import type { Page } from '../../../shell/types.ts';

/** What the window needs of the browser tabs. They come later than the window, so it asks for them each time. */
export interface TabManager {
  getActiveTabId(): string | null;
  getTabPage(tabId: string): Page | null;
  isVisible(tabId: string): boolean;
  hideAllViews(): void;
}

export type GetTabManager = () => TabManager | null | undefined;
