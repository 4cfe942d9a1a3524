/*
 * Chooses what a pane shows from `view` and passes each component the props it needs. It keeps no
 * state: the caller supplies the data, and a missing record or page leads to a fallback instead.
 */
import type { ReactElement, ReactNode } from 'react';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { Button } from '../kit/index.ts';
import { BrowserPageView } from './browser-page-view.tsx';
import { NewTabView } from './new-tab-view.tsx';
import type { PaneView } from './pane-view.ts';
import { RecordDetails } from './record-details.tsx';
import { SourcePreviewHost } from './source-preview-host.tsx';

/** The view of the workspace's own resources. */
export function WorkspaceViewSwitch({
  workspaceKey,
  snapshot,
  view,
  page,
  job,
  record,
  preview,
  actions,
  onNewTab,
}: PaneView & {
  workspaceKey: string;
  snapshot: WorkspaceSnapshot;
  actions?: ReactNode;
  onNewTab(): void;
}): ReactElement {
  switch (view) {
    case 'new-tab':
      return <NewTabView workspaceKey={workspaceKey} job={job} snapshot={snapshot} />;
    // This view requires `preview` and its inner `preview`. The `!` marks check nothing at run
    // time, and without the outer object the access throws.
    case 'app-preview':
      return (
        <div className="pane-body">
          <SourcePreviewHost {...preview!.preview!} />
        </div>
      );
    case 'details':
      return record ? <RecordDetails resource={record} /> : <PaneStatus text="This resource is unavailable." />;
    case 'browser':
      // No page is a normal case here: the pane offers a button that calls `onNewTab`.
      if (!page) return <BlankPage onNewTab={onNewTab} />;
      return <BrowserPageView owner={workspaceKey} page={page} busy={false} actions={actions} />;
  }
}

/**
 * `role="status"` lets screen readers announce the text without moving the focus.
 */
function PaneStatus({ text }: { text: string }) {
  return (
    <div className="pane-body">
      <p className="empty" role="status">
        {text}
      </p>
    </div>
  );
}

function BlankPage({ onNewTab }: { onNewTab(): void }) {
  return (
    <div className="pane-body pane-blank">
      <Button onClick={onNewTab}>New tab</Button>
    </div>
  );
}
