import { usePseudoTabs } from '../workspace/pane-stores.ts';
import { paneContent } from '../workspace/pane-view.ts';
import { useWorkspace } from '../workspace/workspace-store.ts';
import type { WorkspacePlace } from './workspace-place.ts';

/** Whether a native view is on screen in the pane. Such a view cannot follow an animation of the page. */
export function usePaneShowsNativeView(workspace: WorkspacePlace | null): boolean {
  const { snapshot } = useWorkspace();
  const tabs = usePseudoTabs(workspace?.workspaceKey ?? null);
  if (!workspace || workspace.place === 'hidden' || snapshot?.workspaceKey !== workspace.workspaceKey) return false;
  const { view, page } = paneContent(snapshot, tabs);
  return view === 'app' ? tabs.app?.runtime === 'sandbox' : view === 'app-preview' || page !== null;
}
