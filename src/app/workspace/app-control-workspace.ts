import type { AppControlWorkspace } from '../../capabilities/app-control/index.ts';
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import { USER_HAS_CONTROL } from '../chat-tools/phone-chat/phone-chat-browser.ts';

type Workspaces = Pick<WorkspaceService, 'snapshot' | 'select' | 'closeResource' | 'openPage'>;

const PAGE_IS_CLOSED = 'This page is closed. Open it again with open_page.';

interface LiveView {
  /** Whether a phone controls the page of this workspace. */
  isUserControlled(key: string): boolean;
}

/** Lets the agent read every workspace, but change only one whose page the user does not control from the phone. */
export function appControlWorkspace(service: Workspaces, live: LiveView): AppControlWorkspace {
  const refuseWhileControlled = (key: string) => {
    if (live.isUserControlled(key)) throw new Error(USER_HAS_CONTROL);
  };
  return {
    snapshot: (key) => service.snapshot(key),
    resource: (key, id) => service.snapshot(key).resources.find((it) => it.id === id) ?? null,
    select(input) {
      refuseWhileControlled(input.key);
      const chosen = service.snapshot(input.key).resources.find(({ id }) => id === input.resourceId);
      if (chosen?.kind === 'browser' && !chosen.live) throw new Error(PAGE_IS_CLOSED);
      service.select(input);
    },
    closeResource(key, resourceId) {
      refuseWhileControlled(key);
      service.closeResource(key, resourceId, { remove: true });
    },
    async openPage(input) {
      refuseWhileControlled(input.key);
      return service.openPage(input);
    },
  };
}
