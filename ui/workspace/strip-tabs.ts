import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { isChatWorkspace } from '../../src/shared/workspace-contracts.ts';
import {
  clearWorkspaceApp,
  clearWorkspaceFile,
  closeNewTab,
  closeToolInspection,
  type PseudoTabs,
} from './pane-stores.ts';
import { NEW_TAB_ID, TOOL_TAB_ID, type WorkspaceTab, workspaceTabs } from './pane-tabs.ts';
import type { PaneView } from './pane-view.ts';
import type { StripTab } from './tab-strip.tsx';
import { workspaceStore } from './workspace-store.ts';

interface Shown {
  workspaceKey: string;
  snapshot: WorkspaceSnapshot;
  pseudo: PseudoTabs;
  view: PaneView;
  isTasksActive: boolean;
}

/** The tabs of the pane in their order, with what closes each and which one is shown. */
export function stripTabs(shown: Shown): StripTab[] {
  const { workspaceKey, snapshot, pseudo, view } = shown;
  const { tool, file, app, isNewTabOpen } = pseudo;
  const chat = isChatWorkspace(workspaceKey);
  const tabs: StripTab[] = workspaceTabs({ chat, file, app, resources: snapshot.resources, job: view.job }).map(
    (tab) => ({
      id: tab.id,
      title: tab.title,
      kind: tab.kind,
      ...describe(tab, shown),
    }),
  );
  if (tool) {
    tabs.splice(chat ? 1 : 0, 0, {
      id: TOOL_TAB_ID,
      title: tool.service,
      active: true,
      onClose: closeToolInspection,
      closeLabel: 'Close tool details',
    });
  }
  if (isNewTabOpen) tabs.push({ id: NEW_TAB_ID, title: 'New tab', active: true, onClose: closeNewTab });
  return tabs;
}

function describe(
  { id, kind }: WorkspaceTab,
  { workspaceKey, snapshot, pseudo, view: shown, isTasksActive }: Shown,
): Partial<StripTab> {
  const isShown = (view: PaneView['view'], resource: { id: string } | null) =>
    !pseudo.front && !isTasksActive && shown.view === view && resource?.id === id;
  const close = () => workspaceStore.closePage(workspaceKey, id).catch(() => {}); // the tab stays
  switch (kind) {
    case 'tasks':
      return { active: isTasksActive };
    case 'file':
      return { active: pseudo.front === 'file', onClose: clearWorkspaceFile, closeLabel: 'Close file' };
    case 'app':
      return { active: pseudo.front === 'app', onClose: clearWorkspaceApp, closeLabel: 'Close mini app' };
    case 'app-preview':
      return { active: isShown('app-preview', shown.preview), onClose: close, closeLabel: 'Close preview' };
    case 'page': {
      const loading = snapshot.resources.some((it) => it.id === id && it.live?.loading);
      return { active: isShown('browser', shown.page), loading, onClose: close, closeLabel: 'Close page' };
    }
    case 'record':
      return { active: isShown('details', shown.record) };
    case 'job':
      return { active: !shown.record && isShown('details', shown.job) };
  }
}
