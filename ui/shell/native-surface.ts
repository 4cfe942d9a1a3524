import { useStore } from 'zustand';
import {
  NewTabStore,
  ToolInspectionStore,
  WorkspaceAppSelection,
  WorkspaceFileSelection,
} from '../workspace/pane-stores.ts';
import { pickWorkspaceView } from '../workspace/pane-view.ts';
import { useWorkspace } from '../workspace/workspace-store.ts';

/** Whether the pane, where it is on screen, shows a native view. Such a view cannot follow an animation of the page. */
export function usePaneShowsNativeView(workspaceKey: string | null): boolean {
  const { snapshot } = useWorkspace();
  const isHere = (it: { key: string | null }) => it.key === workspaceKey;
  const app = useStore(WorkspaceAppSelection, (it) => (isHere(it) && it.selected ? it.app : null));
  const showsFile = useStore(WorkspaceFileSelection, (it) => isHere(it) && it.selected);
  const showsTool = useStore(ToolInspectionStore, (it) => isHere(it) && it.tool !== null);
  const showsNewTab = useStore(NewTabStore, (it) => isHere(it) && it.open);
  if (app) return app.runtime === 'sandbox';
  if (showsFile || showsTool || snapshot?.workspaceKey !== workspaceKey) return false;
  return snapshot !== null && pickWorkspaceView(snapshot, showsNewTab).page !== null;
}
