import { Button } from '../kit/index.ts';
import { WorkspacePane } from '../workspace/workspace-pane.tsx';
import { useWorkspace, workspaceStore } from '../workspace/workspace-store.ts';

/** The workspace of the screen, or how far its loading is. */
export function WorkspaceContent({
  workspaceKey,
  ...pane
}: {
  workspaceKey: string;
  visible: boolean;
  focus: boolean;
  onFocus(): void;
  onCollapse(): void;
}) {
  const { snapshot, loading, error } = useWorkspace();
  if (snapshot?.workspaceKey === workspaceKey) {
    return <WorkspacePane workspaceKey={workspaceKey} snapshot={snapshot} {...pane} />;
  }
  return (
    <section className="pane" aria-label="Workspace">
      {loading && <p className="empty">Loading workspace…</p>}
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
