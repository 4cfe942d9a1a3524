import type { ModuleContext } from '../../../platform/context/index.ts';
import type { AppWindow, Shell } from '../../../shell/types.ts';
import { type AgentHolds, createAgentHolds } from './agent-holds.ts';
import { browserPlatformEntries, type PaneEntriesDeps } from './pane-entries.ts';
import { wireTabEvents } from './tab-events.ts';
import { TabManager, type TabManagerOptions } from './tab-manager.ts';

export interface BrowserInstallDeps
  extends Pick<TabManagerOptions, 'isDev' | 'openWorkspacePage' | 'openExternal'>,
    Pick<PaneEntriesDeps, 'getHosts' | 'toWindow' | 'testMocks'> {
  shell: Pick<Shell, 'createView' | 'popupMenu' | 'clipboard' | 'power'>;
  window: AppWindow;
  onTabClosed(tabId: string): void;
  onTabChanged(tabId: string): void;
}

export interface InstalledBrowser {
  tabs: TabManager;
  holds: AgentHolds;
  close(): void;
}

export function install(ctx: ModuleContext, deps: BrowserInstallDeps): InstalledBrowser {
  const { shell, window, isDev, openWorkspacePage, openExternal } = deps;
  const allowFileUrls = ctx.testMode !== null;
  const tabs = new TabManager(shell, window, { allowFileUrls, isDev, openWorkspacePage, openExternal });
  wireTabEvents(tabs, { onClosed: deps.onTabClosed, onChanged: deps.onTabChanged });
  ctx.entries.platform.register(browserPlatformEntries({ ...deps, tabs }));
  ctx.testMode?.onReset(() => tabs.closeAllTabs());
  return { tabs, holds: createAgentHolds(shell.power), close: () => tabs.closeAllTabs() };
}
