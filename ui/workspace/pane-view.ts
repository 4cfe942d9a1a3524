import type { WorkspaceResource, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { isChatWorkspace } from '../../src/shared/workspace-contracts.ts';
import type { PseudoTabs } from './pane-stores.ts';
import { APP_TAB_ID, FILE_TAB_ID, NEW_TAB_ID, TASKS_TAB_ID, TOOL_TAB_ID } from './pane-tabs.ts';

export interface PaneView {
  view: 'new-tab' | 'app-preview' | 'details' | 'browser';
  page: WorkspaceResource | null;
  job: WorkspaceResource | null;
  record: WorkspaceResource | null;
  preview: WorkspaceResource | null;
}

const PSEUDO_TAB_IDS = {
  tool: TOOL_TAB_ID,
  'new-tab': NEW_TAB_ID,
  file: FILE_TAB_ID,
  app: APP_TAB_ID,
  tasks: TASKS_TAB_ID,
};

export interface PaneContent extends Omit<PaneView, 'view'> {
  view: PaneView['view'] | keyof typeof PSEUDO_TAB_IDS | 'app-picker' | 'file-picker';
  /** Of the shown tab, also while a picker lies over it. An empty pane has none. */
  tabId: string | null;
}

/** What the pane shows, whatever else is open in the workspace. */
export function paneContent(snapshot: WorkspaceSnapshot, tabs: PseudoTabs): PaneContent {
  const resources = pickWorkspaceView(snapshot, tabs.isNewTabOpen);
  const { page, preview, record, job } = resources;
  const pseudo = pickPseudoTab(snapshot, tabs);
  const view = tabs.picker ?? pseudo ?? resources.view;
  const resource = page ?? preview ?? (resources.view === 'details' ? (record ?? job) : null);
  return {
    ...resources,
    view,
    page: view === 'browser' ? page : null,
    tabId: pseudo ? PSEUDO_TAB_IDS[pseudo] : (resource?.id ?? null),
  };
}

/** The first that wants to be in front; null leaves the pane to the workspace's own resources. */
function pickPseudoTab(
  { workspaceKey, panel, resources }: WorkspaceSnapshot,
  tabs: PseudoTabs,
): keyof typeof PSEUDO_TAB_IDS | null {
  if (tabs.tool) return 'tool';
  if (tabs.isNewTabOpen) return 'new-tab';
  if (tabs.isFileSelected) return 'file';
  if (tabs.isAppSelected) return 'app';
  const selected = resources.find(({ id }) => id === panel.selectedResourceId);
  // A page of the last start is still selected, but has no tab.
  const isEmpty = (!selected || selected.kind === 'browser') && !resources.some(isLivePage);
  return isChatWorkspace(workspaceKey) && (tabs.isTasksForced || isEmpty) ? 'tasks' : null;
}

/** What the pane shows of the workspace's own resources. */
export function pickWorkspaceView({ panel, resources }: WorkspaceSnapshot, newTabOpen: boolean): PaneView {
  const selected = resources.find(({ id }) => id === panel.selectedResourceId) ?? null;
  const job = resources.find(({ kind }) => kind === 'job') ?? null;
  const firstPage = resources.find(isLivePage) ?? null;

  const view = newTabOpen
    ? 'new-tab'
    : selected?.kind === 'app-preview' && selected.preview
      ? 'app-preview'
      : selected?.kind === 'job' || selected?.kind === 'record'
        ? 'details'
        : selected?.kind !== 'browser' && job && !firstPage
          ? 'details'
          : 'browser';
  return {
    view,
    page: view !== 'browser' ? null : selected && isLivePage(selected) ? selected : firstPage,
    job,
    record: selected?.kind === 'record' ? selected : null,
    preview: view === 'app-preview' ? selected : null,
  };
}

function isLivePage({ kind, live }: WorkspaceResource): boolean {
  return kind === 'browser' && live !== null;
}
