import { useEffect } from 'react';
import { useStore } from 'zustand';
import { workspaceStore } from '../workspace/workspace-store.ts';
import {
  closeWorkspaceSheet,
  hideWorkspace,
  openWorkspaceSheet,
  ShellLayoutStore,
  setChatFocus,
  showWorkspace,
  usePane,
  WorkspaceSheetStore,
} from './layout-store.ts';
import { workspaceKeyForPath } from './nav-items.ts';

export interface WorkspacePlace {
  workspaceKey: string;
  /** Beside the page, in its stead, or over it in a window that is too narrow for both. */
  place: 'beside' | 'instead' | 'over' | 'hidden';
  /** Beside the page. */
  width: number;
  setOpen(isOpen: boolean): void;
}

/** Where the workspace of the screen stands, if it has one. */
export function useWorkspacePlace(pathname: string, isNarrow: boolean): WorkspacePlace | null {
  const workspaceKey = workspaceKeyForPath(pathname);
  const focus = useStore(ShellLayoutStore, (it) => it.chatFocus);
  const { collapsed, width } = usePane(workspaceKey);
  const sheetKey = useStore(WorkspaceSheetStore, (it) => it.openKey);
  const isSheetOpen = isNarrow && sheetKey !== null && sheetKey === workspaceKey;
  useEffect(() => {
    if (sheetKey !== null && !isSheetOpen) closeWorkspaceSheet(); // or it would come back with the path or the width
  }, [sheetKey, isSheetOpen]);
  useEffect(() => void workspaceStore.select(workspaceKey), [workspaceKey]);
  if (!workspaceKey) return null;

  const place = () => {
    if (focus === 'workspace') return 'instead';
    if (focus === 'conversation') return 'hidden';
    if (isNarrow) return isSheetOpen ? 'over' : 'hidden';
    return collapsed ? 'hidden' : 'beside';
  };
  const setOpen = (isOpen: boolean) => {
    if (!isNarrow) return isOpen ? showWorkspace(workspaceKey) : hideWorkspace(workspaceKey);
    setChatFocus('none');
    if (isOpen) openWorkspaceSheet(workspaceKey);
    else closeWorkspaceSheet();
  };
  return { workspaceKey, place: place(), width, setOpen };
}
