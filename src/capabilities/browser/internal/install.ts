/*
 * Builds the browser capability and connects its parts. A single `TabManager` is the centre: the
 * pane hosts, the website and debugging services, the live view and the test channels all work on
 * the tabs it holds. Entries are registered for two sides, `cap` and `platform`, and tab events
 * are passed on to the callbacks in the dependencies. The caller gets the shared parts back, with
 * one `close` for the end.
 */
import { join } from 'node:path';
import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import type { AppWindow, Shell } from '../../../shell/types.ts';
import { createAgentHolds } from './agent-holds.ts';
import { debugEntries } from './debugging/debug-entries.ts';
import { DebugSessions } from './debugging/debug-sessions.ts';
import { type BrowserHostDeps, BrowserHostRegistry } from './host-registry.ts';
import { createLiveView, type LiveTabs } from './live/create-live-view.ts';
import type { LiveView } from './live/live-view.ts';
import { browserPlatformEntries, type PaneEntriesDeps } from './pane-entries.ts';
import { wireTabEvents } from './tab-events.ts';
import { TAB_WEB_PREFERENCES, TabManager, type TabManagerOptions } from './tab-manager.ts';
import type { BridgedTabs } from './test-mode/tab-bridge.ts';
import { setupBrowserTestMode } from './test-mode/test-channels.ts';
import { serveFiles } from './test-mode/test-files.ts';
import { websiteBrowserEntries } from './websites/website-entries.ts';
import { WebsiteBrowser } from './websites/website-service.ts';

export interface BrowserInstallDeps
  extends Pick<TabManagerOptions, 'isDev' | 'openWorkspacePage' | 'selectWorkspacePage' | 'openExternal'>,
    Pick<BrowserHostDeps, 'resolveTab'>,
    Pick<PaneEntriesDeps, 'toWindow' | 'testMocks'> {
  /**
   * The same object goes on to the tab manager and the live view, so a part of the shell that they
   * come to need must be added here too.
   */
  shell: Pick<
    Shell,
    | 'app'
    | 'boxes'
    | 'createChannel'
    | 'createHiddenPage'
    | 'createView'
    | 'keepViewReady'
    | 'popupMenu'
    | 'clipboard'
    | 'power'
    | 'session'
  >;
  window: AppWindow;
  access: AccessService;
  onTabClosed(tabId: string): void;
  onTabChanged(tabId: string): void;
  live: LiveTabs;
}

export interface InstalledBrowser extends BridgedTabs {
  hosts: BrowserHostRegistry;
  liveView: LiveView;
  /** Signs the user out of all sites, whose pages go. */
  forgetSites(): Promise<void>;
  close(): void;
}

export function install(ctx: ModuleContext, deps: BrowserInstallDeps): InstalledBrowser {
  const { shell, window, access } = deps;
  const { entries, testMode } = ctx;
  const isTestMode = testMode !== null;
  // `deps` is passed whole here and below; what is built here comes after the spread and so wins
  // over a field of the same name.
  const tabs = new TabManager(shell, window, { ...deps, isTestMode });
  shell.keepViewReady(TAB_WEB_PREFERENCES.partition);
  wireTabEvents(tabs, { onClosed: deps.onTabClosed, onChanged: deps.onTabChanged });
  const hosts = new BrowserHostRegistry({ ...deps, tabs });

  const websites = new WebsiteBrowser(tabs, access);
  const debugging = new DebugSessions(tabs, access);
  entries.cap.register([...websiteBrowserEntries(websites), ...debugEntries(debugging)]);

  // One set of holds for the live view, the test channels and the caller, so that they all see the
  // same ones.
  const holds = createAgentHolds(shell.power);
  const liveView = createLiveView(shell, { tabs, holds }, deps.live);
  tabs.resized.listen((tabId) => liveView.tabResized(tabId));
  window.on('closed', () => liveView.close());
  entries.platform.register(browserPlatformEntries({ ...deps, tabs, hosts, liveView }));
  // Outside test mode neither the fixture files nor the reset handlers exist. A reset ends live
  // view, debugging and websites, but this code does not close the tabs then.
  if (testMode) {
    serveFiles(shell.session(TAB_WEB_PREFERENCES.partition), join(shell.app.root, 'ui', 'build', 'fixtures'));
    testMode.onReset(() => liveView.close());
    testMode.onReset(() => debugging.reset());
    testMode.onReset(() => websites.close());
    setupBrowserTestMode(testMode, { tabs, holds });
  }
  return {
    tabs,
    hosts,
    holds,
    liveView,
    // Tabs keep their data in this partition, so renewing its session reaches all sites at once.
    forgetSites: () => shell.session(TAB_WEB_PREFERENCES.partition).renew(),
    // The tabs go last, because the three services before them work on tabs.
    close() {
      liveView.close();
      websites.close();
      debugging.close();
      tabs.closeAllTabs();
    },
  };
}
