import type { WorkspaceService } from '../capabilities/workspace/index.ts';
import { createLogger } from '../platform/logging/index.ts';

const log = createLogger('workspace-browser');

type PageOwner = Pick<WorkspaceService, 'onTabClosed' | 'onTabChanged' | 'resourceForTab' | 'openPage' | 'select'>;

/** What the browser reports to the workspaces. It is there first, so until they are, nothing happens. */
export function workspaceBrowserCallbacks(getService: () => PageOwner | undefined) {
  return {
    onTabClosed: (tabId: string) => getService()?.onTabClosed(tabId),
    onTabChanged: (tabId: string) => getService()?.onTabChanged(tabId),

    /** Takes a page that a tab opens in a new window. False when no workspace owns the tab. */
    openWorkspacePage(sourceTabId: string, url: string): boolean {
      const service = getService();
      const source = service?.resourceForTab(sourceTabId);
      if (!service || !source) return false;
      const { key, resourceId: contextResourceId } = source;
      service
        .openPage({ key, url, contextResourceId })
        .then((page) => service.select({ key, resourceId: page.id }))
        .catch(() => log.warn('workspace could not open a requested browser page'));
      return true;
    },
  };
}
