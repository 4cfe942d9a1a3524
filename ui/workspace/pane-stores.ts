import { useStore } from 'zustand';
import { createStore, type StoreApi } from 'zustand/vanilla';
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
  /** Counts every opening, also of the file that is open: the user wants to see how it reads now. */
  openings: number;
  /** What the composer of a chat takes into its field. */
  draft: { key: string; text: string } | null;
  /** Paths opened since the window started, the last one first. */
  recent: string[];
}

export const WorkspaceFileSelection = createStore<FileSelection>(() => ({
  key: null,
  path: null,
  selected: false,
  openings: 0,
  draft: null,
  recent: [],
}));

export function openWorkspaceFile(key: string, path: string): void {
  WorkspaceFileSelection.setState(({ recent, openings }) => ({
    key,
    path,
    selected: true,
    openings: openings + 1,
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

interface PaneOverlay {
  /** The tasks come before what main has selected. */
  isTasksForced: boolean;
  /** Lies over the shown tab until something is picked. */
  picker: 'app-picker' | 'file-picker' | null;
}

/** Lasts as long as the pane shows the same workspace, until main selects something to be seen. */
const PaneOverlayStore = createStore<PaneOverlay>(() => ({ isTasksForced: false, picker: null }));

export function resetPaneOverlay(): void {
  PaneOverlayStore.setState(PaneOverlayStore.getInitialState());
}

export function closePicker(): void {
  PaneOverlayStore.setState({ picker: null });
}

/** What can be asked for. A new kind of view begins here: the compiler and the table of cases ask for the rest. */
export type PaneChoice =
  | { view: 'tool'; tool: ChatToolRow; fileChange?: FileChange | undefined }
  | { view: 'file'; path: string }
  | { view: 'app'; app: WorkspaceAppChoice }
  /** A `selection` is the resource that main has selected. */
  | { view: 'new-tab' | 'tasks' | 'selection' | 'app-picker' | 'file-picker' };

/** The one way to bring something to the front of a workspace's pane. `paneContent` decides what is seen of it. */
export function showInPane(key: string, choice: PaneChoice): void {
  closePicker();
  if (choice.view === 'tool') {
    inspectTool(key, choice.tool, choice.fileChange); // its closing leads back to what it covers
    return;
  }
  closeToolInspection();
  setFileSelected(false);
  setAppSelected(false);
  if (choice.view === 'app-picker' || choice.view === 'file-picker') {
    PaneOverlayStore.setState({ picker: choice.view }); // whoever picks nothing comes back to a new tab
    return;
  }
  if (choice.view !== 'new-tab') closeNewTab();
  switch (choice.view) {
    case 'file':
      openWorkspaceFile(key, choice.path);
      break;
    case 'app':
      selectWorkspaceApp(key, choice.app);
      break;
    case 'new-tab':
      PaneOverlayStore.setState({ isTasksForced: false });
      openNewTab(key);
      break;
    case 'tasks':
    case 'selection':
      PaneOverlayStore.setState({ isTasksForced: choice.view === 'tasks' });
      break;
    default:
      choice.view satisfies never;
  }
}

/** What one workspace has open that only the interface knows. Each store holds one for the whole interface. */
export interface PseudoTabs extends PaneOverlay {
  tool: ChatToolRow | null;
  fileChange: FileChange | undefined;
  isNewTabOpen: boolean;
  /** The path of the open file. */
  file: string | null;
  isFileSelected: boolean;
  app: WorkspaceAppChoice | null;
  isAppSelected: boolean;
}

export function pseudoTabs(workspaceKey: string | null): PseudoTabs {
  const own = <State extends { key: string | null }>(store: StoreApi<State>): State => {
    const { key } = store.getState();
    return key !== null && key === workspaceKey ? store.getState() : store.getInitialState();
  };
  const { tool, fileChange } = own(ToolInspectionStore);
  const { path: file, selected: isFileSelected } = own(WorkspaceFileSelection);
  const { app, selected: isAppSelected } = own(WorkspaceAppSelection);
  const { open: isNewTabOpen } = own(NewTabStore);
  return { ...PaneOverlayStore.getState(), tool, fileChange, isNewTabOpen, file, isFileSelected, app, isAppSelected };
}

export function usePseudoTabs(workspaceKey: string | null): PseudoTabs {
  useStore(ToolInspectionStore);
  useStore(NewTabStore);
  useStore(WorkspaceFileSelection);
  useStore(WorkspaceAppSelection);
  useStore(PaneOverlayStore);
  return pseudoTabs(workspaceKey);
}
