import { usePseudoTabs } from '../workspace/pane-stores.ts';
import { pickWorkspaceView } from '../workspace/pane-view.ts';
import { useWorkspace } from '../workspace/workspace-store.ts';
import type { WorkspacePlace } from './workspace-place.ts';

/** Whether a native view is on screen in the pane. Such a view cannot follow an animation of the page. */
export function usePaneShowsNativeView(workspace: WorkspacePlace | null): boolean {
  const { snapshot } = useWorkspace();
  const { app, front } = usePseudoTabs(workspace?.workspaceKey ?? null);
  if (!workspace || workspace.place === 'hidden') return false;
  if (front === 'app') return app?.runtime === 'sandbox';
  if (front === 'file' || front === 'tool' || snapshot?.workspaceKey !== workspace.workspaceKey) return false;
  return pickWorkspaceView(snapshot, front === 'new-tab').page !== null;
}
