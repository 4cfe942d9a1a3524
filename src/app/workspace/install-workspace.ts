import { join } from 'node:path';
import {
  type BrowserInstallDeps,
  type InstalledBrowser,
  install as installBrowser,
} from '../../capabilities/browser/index.ts';
import { install as installWorkspace, type WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import { liveViewHostUrl, prepareLiveViewSession, scaledBounds } from '../../platform/window/index.ts';
import type { Late } from '../../shared/late.ts';
import type { WorkspaceEvent } from '../../shared/platform-contracts/workspace.ts';
import type { Rectangle } from '../../shell/types.ts';
import type { Program } from '../start/program.ts';
import { workspaceBrowserCallbacks, workspaceTabs } from './workspace-browser.ts';

type ListenToWorkspaces = (listener: (event: WorkspaceEvent) => void) => () => void;

export interface WorkspaceDeps extends Pick<BrowserInstallDeps, 'access' | 'testMocks'> {
  /** The view of the user interface, whose pane shows the pages. */
  host: ChromeViewHost;
}

/** Installs the browser's tabs and the workspaces that own them. */
export async function installWorkspaceWithTabs(
  { composition, shell, isDev, openExternal }: Program,
  { host, ...deps }: WorkspaceDeps,
): Promise<{ browser: InstalledBrowser; workspace: WorkspaceService; listenToWorkspaces: ListenToWorkspaces }> {
  const { window, page, railOverlay } = host;
  const workspaces: Late<WorkspaceService> = {};
  const callbacks = workspaceBrowserCallbacks(workspaces);
  const { currentTab, ownedTabs, ...tabCallbacks } = callbacks;
  prepareLiveViewSession(shell.session('live-view'), isDev ? null : join(shell.app.root, 'ui', 'build'));
  const live = { hostUrl: liveViewHostUrl(isDev), currentTab, tabs: ownedTabs };
  const toWindow = (bounds: Rectangle) => scaledBounds(bounds, page.zoom, window.contentSize());
  const browser = await composition.install(
    'browser',
    (ctx) => installBrowser(ctx, { ...deps, ...tabCallbacks, live, shell, isDev, openExternal, window, toWindow }),
    { close: (installed) => installed.close() },
  );
  const { tabs, hosts } = browser;
  tabs.restacked.listen(() => railOverlay.raise());
  page.on('disconnected', () => hosts.documentClosed()); // a document on its way out still shows pages and opens menus
  const { service: workspace, listen: listenToWorkspaces } = await composition.install('workspace', (ctx) =>
    installWorkspace(ctx, { tabs: workspaceTabs(tabs) }),
  );
  workspaces.current = workspace;
  return { browser, workspace, listenToWorkspaces };
}
