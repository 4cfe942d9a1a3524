/*
 * Builds the pane's tabs from the workspace's resources and the pseudo tabs. workspaceTabs gives
 * the basic order, describe adds what selects and closes each tab, and the tool and new tab are
 * inserted afterwards. Which tab is active is not decided here but taken from paneContent, which
 * therefore has to run first on the same snapshot and pseudo tabs.
 */
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { isChatWorkspace } from '../../src/shared/workspace-contracts.ts';
import {
  clearWorkspaceApp,
  clearWorkspaceFile,
  closeNewTab,
  closeToolInspection,
  type PaneChoice,
  type PseudoTabs,
} from './pane-stores.ts';
import { NEW_TAB_ID, TOOL_TAB_ID, type WorkspaceTab, workspaceTabs } from './pane-tabs.ts';
import type { PaneContent } from './pane-view.ts';
import type { StripTab } from './tab-strip.tsx';
import { workspaceStore } from './workspace-store.ts';

export interface PaneTab extends StripTab {
  /** What the pane shows once the tab is selected. */
  choice: PaneChoice;
}

/** The tabs of the pane in their order, with what selects and closes each, and which one is shown. */
export function stripTabs(snapshot: WorkspaceSnapshot, pseudo: PseudoTabs, { job, tabId }: PaneContent): PaneTab[] {
  const { workspaceKey, resources } = snapshot;
  const { tool, fileChange, file, app, isNewTabOpen } = pseudo;
  const chat = isChatWorkspace(workspaceKey);
  const tabs: PaneTab[] = workspaceTabs({ chat, file, app, resources, job }).map((tab) => ({
    id: tab.id,
    title: tab.title,
    kind: tab.kind,
    ...describe(tab, snapshot, pseudo),
  }));
  // In a chat the first tab keeps its place and the tool comes second; elsewhere the tool leads.
  if (tool) {
    tabs.splice(chat ? 1 : 0, 0, {
      id: TOOL_TAB_ID,
      title: tool.service,
      choice: { view: 'tool', tool, fileChange },
      onClose: closeToolInspection,
      closeLabel: 'Close tool details',
    });
  }
  if (isNewTabOpen) {
    tabs.push({ id: NEW_TAB_ID, title: 'New tab', choice: { view: 'new-tab' }, onClose: closeNewTab });
  }
  // A null tabId matches no tab, so an empty pane has no active one.
  return tabs.map((tab) => ({ ...tab, active: tab.id === tabId }));
}

function describe(
  { id, kind }: WorkspaceTab,
  { workspaceKey, resources }: WorkspaceSnapshot,
  { file, app }: PseudoTabs,
): Pick<PaneTab, 'choice' | 'loading' | 'onClose' | 'closeLabel'> {
  // Shared by all resource tabs: the choice names no resource, so the one shown depends on the
  // panel's selectedResourceId.
  const choice = { view: 'selection' } as const;
  const onClose = () => workspaceStore.closePage(workspaceKey, id).catch(() => {}); // the tab stays
  switch (kind) {
    case 'tasks':
      return { choice: { view: 'tasks' } };
    // The assertions here and for the app rely on workspaceTabs listing these tabs only when
    // `pseudo` holds their file or app.
    case 'file':
      return { choice: { view: 'file', path: file! }, onClose: clearWorkspaceFile, closeLabel: 'Close file' };
    case 'app':
      return { choice: { view: 'app', app: app! }, onClose: clearWorkspaceApp, closeLabel: 'Close mini app' };
    case 'app-preview':
      return { choice, onClose, closeLabel: 'Close preview' };
    case 'page': {
      const loading = resources.some((it) => it.id === id && it.live?.loading);
      return { choice, loading, onClose, closeLabel: 'Close page' };
    }
    case 'record':
    case 'job':
      return { choice };
  }
}
