import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { ChatToolRow } from '../../src/shared/sdk/index.ts';
import type { FileChange } from '../chat/tools/file-changes.ts';
import { setPaneCollapsed } from '../shell/layout-store.ts';

/** How many opened files the file picker offers again. */
const RECENT_FILES = 12;

/** The view of a mini app that the user has picked for a workspace. */
export interface WorkspaceAppChoice {
  appId: string;
  name: string;
  revision: string;
  view: string;
  runtime: 'trusted-ui' | 'sandbox';
}

interface ToolInspection {
  key: string | null;
  tool: ChatToolRow | null;
  /** What the call changed, if that is recorded. */
  fileChange?: FileChange | undefined;
}

/** The tool call whose details the pane shows. */
export const ToolInspectionStore = createStore<ToolInspection>(() => ({ key: null, tool: null }));

export function inspectTool(key: string, tool: ChatToolRow, fileChange?: FileChange): void {
  ToolInspectionStore.setState({ key, tool, fileChange });
}

export function closeToolInspection(): void {
  ToolInspectionStore.setState({ key: null, tool: null, fileChange: undefined });
}

export const NewTabStore = createStore<{ open: boolean; key: string | null }>(() => ({ open: false, key: null }));

export function openNewTab(key: string): void {
  setPaneCollapsed(key, false);
  NewTabStore.setState({ open: true, key });
}

/** With a key, only that workspace's: the user may have opened one elsewhere meanwhile. */
export function closeNewTab(key?: string): void {
  if (key === undefined || key === NewTabStore.getState().key) NewTabStore.setState({ open: false, key: null });
}

interface AppSelection {
  key: string | null;
  app: WorkspaceAppChoice | null;
  selected: boolean;
}

export const WorkspaceAppSelection = createStore<AppSelection>(() => ({ key: null, app: null, selected: false }));

export function selectWorkspaceApp(key: string, app: WorkspaceAppChoice): void {
  WorkspaceAppSelection.setState({ key, app, selected: true });
}

export function setAppSelected(selected: boolean): void {
  WorkspaceAppSelection.setState({ selected });
}

export function clearWorkspaceApp(): void {
  WorkspaceAppSelection.setState({ key: null, app: null, selected: false });
}

interface FileSelection {
  key: string | null;
  path: string | null;
  selected: boolean;
  /** What the composer of a chat takes into its field. */
  draft: { key: string; text: string } | null;
  /** Paths opened since the window started, the last one first. */
  recent: string[];
}

export const WorkspaceFileSelection = createStore<FileSelection>(() => ({
  key: null,
  path: null,
  selected: false,
  draft: null,
  recent: [],
}));

export function openWorkspaceFile(key: string, path: string): void {
  WorkspaceFileSelection.setState(({ recent }) => ({
    key,
    path,
    selected: true,
    recent: [path, ...recent.filter((it) => it !== path)].slice(0, RECENT_FILES),
  }));
}

export function setFileSelected(selected: boolean): void {
  WorkspaceFileSelection.setState({ selected });
}

export function clearWorkspaceFile(): void {
  WorkspaceFileSelection.setState({ key: null, path: null, selected: false });
}

export function askAboutFile(key: string, path: string): void {
  WorkspaceFileSelection.setState({ draft: { key, text: `Read the file ${path} and help me understand it.` } });
}

export function clearFileDraft(): void {
  WorkspaceFileSelection.setState({ draft: null });
}

/** The tabs of one workspace that only the interface knows. Each store holds one for the whole interface. */
export interface PseudoTabs {
  tool: ChatToolRow | null;
  fileChange: FileChange | undefined;
  isNewTabOpen: boolean;
  /** The path of the open file. */
  file: string | null;
  app: WorkspaceAppChoice | null;
  /** The one that is shown; null while the tasks or a resource are. */
  front: 'tool' | 'new-tab' | 'file' | 'app' | null;
}

export function usePseudoTabs(workspaceKey: string | null): PseudoTabs {
  const isOwn = ({ key }: { key: string | null }) => key !== null && key === workspaceKey;
  const inspection = useStore(ToolInspectionStore);
  const tool = isOwn(inspection) ? inspection.tool : null;
  const isNewTabOpen = isOwn(useStore(NewTabStore));
  const files = useStore(WorkspaceFileSelection);
  const file = isOwn(files) ? files.path : null;
  const apps = useStore(WorkspaceAppSelection);
  const app = isOwn(apps) ? apps.app : null;
  return {
    tool,
    fileChange: tool ? inspection.fileChange : undefined,
    isNewTabOpen,
    file,
    app,
    front: tool
      ? 'tool'
      : isNewTabOpen
        ? 'new-tab'
        : file && files.selected
          ? 'file'
          : app && apps.selected
            ? 'app'
            : null,
  };
}

/** The open file and mini app stay in the strip, but neither is shown; the details of a tool call close. */
export function leavePseudoTabs(): void {
  setFileSelected(false);
  setAppSelected(false);
  closeToolInspection();
}
