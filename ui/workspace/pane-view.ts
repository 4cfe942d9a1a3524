import type { WorkspaceResource, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';

export interface PaneView {
  view: 'new-tab' | 'app-preview' | 'details' | 'browser';
  page: WorkspaceResource | null;
  job: WorkspaceResource | null;
  record: WorkspaceResource | null;
  preview: WorkspaceResource | null;
}

/** What the pane shows of the workspace's own resources. */
export function pickWorkspaceView({ panel, resources }: WorkspaceSnapshot, newTabOpen: boolean): PaneView {
  const selected = resources.find(({ id }) => id === panel.selectedResourceId) ?? null;
  const job = resources.find(({ kind }) => kind === 'job') ?? null;
  const isLivePage = (it: WorkspaceResource) => it.kind === 'browser' && it.live !== null;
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
