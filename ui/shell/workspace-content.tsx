/*
 * Chooses between the workspace pane and its loading or error state. The pane gets its snapshot
 * from the workspace store, and its buttons write to the layout store, from which the place is
 * worked out again.
 */
import { Button, Loading } from '../kit/index.ts';
import { WorkspacePane } from '../workspace/workspace-pane.tsx';
import { useWorkspace, workspaceStore } from '../workspace/workspace-store.ts';
import { hideWorkspace, setChatFocus } from './layout-store.ts';
import type { WorkspacePlace } from './workspace-place.ts';

/** The workspace of the screen, or how far its loading is. */
export function WorkspaceContent({ workspaceKey, place }: WorkspacePlace) {
  const { snapshot, loading, error } = useWorkspace();
  const isMaximised = place === 'instead';
  // The store may still hold the snapshot of the screen before, which must not appear under this
  // key. Once the keys agree the pane stays, even while loading or error is set.
  if (snapshot?.workspaceKey === workspaceKey) {
    return (
      <WorkspacePane
        workspaceKey={workspaceKey}
        snapshot={snapshot}
        visible={place !== 'hidden'}
        focus={isMaximised}
        onFocus={() => setChatFocus(isMaximised ? 'none' : 'workspace')}
        onCollapse={() => hideWorkspace(workspaceKey)}
      />
    );
  }
  return (
    <section className="pane" aria-label="Workspace">
      {loading && (
        <div className="empty">
          <Loading>Loading workspace…</Loading>
        </div>
      )}
      {!loading && error && (
        <div className="empty" role="alert">
          <p>{error}</p>
          <Button size="sm" onClick={() => void workspaceStore.select(workspaceKey)}>
            Retry
          </Button>
        </div>
      )}
    </section>
  );
}
