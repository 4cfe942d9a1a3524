import type { WindowRequest } from '../../../shell/types.ts';

/** The browser's tabs, as workspaces use them. */
export interface TabPort {
  /**
   * Opens a hidden tab for a resource of the workspace `owner`, and resolves as soon as the tab exists. With a window that
   * a site has opened, the tab takes it before the call returns.
   */
  create(url: string, owner: string, resourceId: string, window?: WindowRequest): Promise<OpenedTab>;
  /** Loads the page again if its process has ended. Resolves as the first load does. */
  revive(tabId: string): Promise<void>;
  /** Asks the user first if the page would lose something. */
  mayClose(tabId: string): Promise<boolean>;
  /** Gives the tab the keyboard as soon as it is seen, unless the user turns to something else before. */
  focus(tabId: string): void;
  /** Reports the closing through the service's `onTabClosed` before it returns. */
  close(tabId: string): void;
  /** Null for a tab that no longer exists. */
  info(tabId: string): TabState | null;
}

export interface TabState {
  url: string;
  /** Where it was when it had first loaded. */
  firstUrl: string | null;
  title: string;
  loading: boolean;
}

export interface OpenedTab {
  tabId: string;
  /** Resolves when the first load has ended, well or not, or with the tab. A page may load for ever. */
  loaded: Promise<void>;
}
