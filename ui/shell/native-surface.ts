import { useStore } from 'zustand';
import {
  NewTabStore,
  ToolInspectionStore,
  WorkspaceAppSelection,
  WorkspaceFileSelection,
} from '../workspace/pane-stores.ts';
import { pickWorkspaceView } from '../workspace/pane-view.ts';
import { useWorkspace } from '../workspace/workspace-store.ts';
import type { WorkspacePlace } from './workspace-place.ts';

/** Whether a native view is on screen in the pane. Such a view cannot follow an animation of the page. */
export function usePaneShowsNativeView(workspace: WorkspacePlace | null): boolean {
  const { snapshot } = useWorkspace();
  const isHere = ({ key }: { key: string | null }) => key !== null && key === workspace?.workspaceKey;
  const app = useStore(WorkspaceAppSelection, (it) => (isHere(it) && it.selected ? it.app : null));
  const showsFile = useStore(WorkspaceFileSelection, (it) => isHere(it) && it.selected);
  const showsTool = useStore(ToolInspectionStore, (it) => isHere(it) && it.tool !== null);
  const showsNewTab = useStore(NewTabStore, (it) => isHere(it) && it.open);

  if (!workspace || workspace.place === 'hidden') return false;
  if (app) return app.runtime === 'sandbox';
  if (showsFile || showsTool || snapshot?.workspaceKey !== workspace.workspaceKey) return false;
  return pickWorkspaceView(snapshot, showsNewTab).page !== null;
}
