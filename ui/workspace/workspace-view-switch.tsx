import type { ReactNode } from 'react';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { Button } from '../kit/index.ts';
import { BrowserPageView } from './browser-page-view.tsx';
import { NewTabView } from './new-tab-view.tsx';
import type { PaneView } from './pane-view.ts';
import { RecordDetails } from './record-details.tsx';

/** The view of the workspace's own resources. */
export function WorkspaceViewSwitch({
  workspaceKey,
  snapshot,
  view,
  page,
  job,
  record,
  actions,
  onNewTab,
}: PaneView & { workspaceKey: string; snapshot: WorkspaceSnapshot; actions?: ReactNode; onNewTab(): void }) {
  if (view === 'new-tab') return <NewTabView workspaceKey={workspaceKey} job={job} snapshot={snapshot} />;
  if (view === 'app-preview') return <PaneStatus text="Previews of apps are not available yet." />;
  if (view === 'details' && record) return <RecordDetails resource={record} />;
  if (view === 'details' && job) return <PaneStatus text="This resource is unavailable." />;
  if (page) return <BrowserPageView owner={workspaceKey} page={page} busy={false} actions={actions} />;
  return <BlankPage onNewTab={onNewTab} />;
}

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
