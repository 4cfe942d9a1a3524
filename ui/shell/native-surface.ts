import { usePseudoTabs } from '../workspace/pane-stores.ts';
import { pickWorkspaceView } from '../workspace/pane-view.ts';
import { useWorkspace } from '../workspace/workspace-store.ts';

/** Whether the pane, where it is on screen, shows a native view. Such a view cannot follow an animation of the page. */
export function usePaneShowsNativeView(workspaceKey: string | null): boolean {
  const { snapshot } = useWorkspace();
  const { app, front } = usePseudoTabs(workspaceKey);
  if (front === 'app') return app?.runtime === 'sandbox';
  if (front === 'file' || front === 'tool' || snapshot?.workspaceKey !== workspaceKey) return false;
  return snapshot !== null && pickWorkspaceView(snapshot, front === 'new-tab').page !== null;
}
