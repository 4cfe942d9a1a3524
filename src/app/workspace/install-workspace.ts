import {
  BrowserHostRegistry,
  type BrowserInstallDeps,
  type InstalledBrowser,
  install as installBrowser,
} from '../../capabilities/browser/index.ts';
import { install as installWorkspace, type WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import { scaledBounds } from '../../platform/window/index.ts';
import type { Rectangle } from '../../shell/types.ts';
import type { Composition } from '../start/composition.ts';
import { workspaceBrowserCallbacks, workspaceTabs } from './workspace-browser.ts';

export interface WorkspaceDeps
  extends Pick<BrowserInstallDeps, 'shell' | 'access' | 'isDev' | 'openExternal' | 'testMocks'> {
  /** The view of the user interface, whose pane shows the pages. */
  host: ChromeViewHost;
}

/** Installs the browser's tabs and the workspaces that own them. */
export async function installWorkspaceWithTabs(
  composition: Composition,
  { host, ...deps }: WorkspaceDeps,
): Promise<{ browser: InstalledBrowser; workspace: WorkspaceService }> {
  const { window, page, railOverlay } = host;
  const toWindow = (bounds: Rectangle) => scaledBounds(bounds, page.zoom, window.contentSize());
  let workspace: WorkspaceService | undefined;
  const browser = await composition.install(
    'browser',
    (ctx) => {
      const callbacks = workspaceBrowserCallbacks(() => workspace);
      return installBrowser(ctx, { ...deps, ...callbacks, window, toWindow, getHosts: () => hosts });
    },
    { close: (installed) => installed.close() },
  );
  const { tabs } = browser;
  tabs.setOnTabRestacked(() => railOverlay.raise());
  const { service } = await composition.install('workspace', (ctx) =>
    installWorkspace(ctx, { tabs: workspaceTabs(tabs) }),
  );
  workspace = service;
  const resolveTab = (owner: string, resourceId: string) => service.tabForResource(owner, resourceId);
  const hosts = new BrowserHostRegistry({ tabs, resolveTab, toWindow });
  page.on('disconnected', () => hosts.documentClosed()); // a document on its way out still shows pages and opens menus
  return { browser, workspace };
}
