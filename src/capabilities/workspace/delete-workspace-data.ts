import type { Connection } from '../../platform/db/index.ts';

/** Part of a larger deletion, whose transaction the caller holds. */
export function deleteWorkspaceData(db: Connection): void {
  db.exec('DELETE FROM workspace_resources; DELETE FROM workspaces');
}
