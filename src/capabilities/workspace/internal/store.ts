/*
 * Keeps workspaces and their resources in SQLite, read and written through synchronous functions
 * over one connection getter. Lookups of resources share one SELECT, bound to a workspace key, and
 * `resourceOf` shapes its rows. The selection and the revision have a second home in memory: once
 * `show` meets a full disk, an entry there answers for the workspace and takes its changes until
 * the row can be written. `transaction` therefore guards both, the database by rollback and the
 * memory by putting back the earlier map.
 */
import { type Connection, isDiskFullError, transaction, whenDiskHasSpace } from '../../../platform/db/index.ts';
import type { WorkspacePanel, WorkspaceResource } from '../../../shared/platform-contracts/workspace.ts';
import { deleteWorkspaceData } from '../delete-workspace-data.ts';

export type WorkspaceStore = ReturnType<typeof createSqliteWorkspaceStore>;
type Kind = WorkspaceResource['kind'];

export interface NewResource {
  id: string;
  workspaceKey: string;
  kind: Kind;
  entityKey: string | null;
  url: string | null;
  title: string;
  /** Finds the resource again when the call that made it is repeated. */
  requestKey: string | null;
  contextResourceId: string | null;
  detail?: string;
}

/** What outlives the process. Open tabs and previews are the service's, so no resource is live here. */
export function createSqliteWorkspaceStore(getDb: () => Connection) {
  const run = (sql: string, ...values: unknown[]) => void getDb().prepare(sql).run(values);
  const all = <Row>(sql: string, ...values: unknown[]) => getDb().prepare<unknown[], Row>(sql).all(values);
  const first = <Row>(sql: string, ...values: unknown[]) => getDb().prepare<unknown[], Row>(sql).get(values);
  const keys = (sql: string, ...values: unknown[]) => all<{ key: string }>(sql, ...values).map(({ key }) => key);

  // The key must be the first value, since the shared SELECT already ends in `workspace_key = ?`:
  // `findResource('id = ?', key, id)` binds the key there and the id to the condition. Where
  // several rows match, the oldest wins.
  const findResource = (condition: string, ...values: unknown[]): WorkspaceResource | null => {
    const row = first<ResourceRow>(`${SELECT_RESOURCES} AND ${condition} ${OLDEST_FIRST} LIMIT 1`, ...values);
    return row ? resourceOf(row) : null;
  };

  /** What a full disk has refused, by workspace. It holds in place of what is stored. */
  let unstored: ReadonlyMap<string, Shown> = new Map();
  // Builds a new map and leaves the old one untouched, so that the reference which `transaction`
  // holds in `before` still shows the earlier state.
  const keep = (key: string, shown: Shown) => {
    unstored = new Map(unstored).set(key, shown);
  };
  const forget = (key: string) => {
    unstored = new Map([...unstored].filter(([it]) => it !== key));
  };

  const store = {
    /** Joins a transaction that is open already: its outermost function decides for all. `fn` must not wait. */
    transaction<Result>(fn: () => Result): Result {
      const db = getDb();
      if (db.inTransaction) return fn();
      const before = unstored;
      try {
        return transaction(db, fn);
      } catch (error) {
        // A rollback reaches only the database; without this, a revision counted in memory would
        // survive the change that failed.
        unstored = before;
        throw error;
      }
    },

    /**
     * A transaction that changes only the panel and the revision of one workspace. On a full disk they change all the
     * same, and are stored once there is space: the user can still switch and close his tabs.
     */
    show<Result>(key: string, fn: () => Result): Result {
      // Inside an open transaction the error must reach the outermost function, as a retry here
      // could not bring back what is rolled back with it.
      if (getDb().inTransaction) return fn();
      try {
        return store.transaction(fn);
      } catch (error) {
        // With an entry there already, `fn` has just worked on memory and failed all the same, so
        // another try would gain nothing.
        if (!isDiskFullError(error) || unstored.has(key)) throw error;
        // Read after the rollback, so the second run starts from the stored values: at revision 7,
        // a failed bump is undone, 7 is kept, and the retry makes it 8 in memory. `fn` must bear
        // running twice.
        keep(key, { ...store.getPanel(key), revision: store.getRevision(key) });
        void whenDiskHasSpace(error, () => {
          // Looked up only now, so that the latest state is written: if 7 was kept and two changes
          // followed, the row gets 9.
          const shown = unstored.get(key);
          if (!shown) return; // deleted meanwhile
          const sql = 'UPDATE workspaces SET selected_resource_id = ?, revision = ? WHERE key = ?';
          run(sql, shown.selectedResourceId, shown.revision, key);
          // Only after the write, or an update that throws would lose the kept state.
          forget(key);
        });
        return store.transaction(fn);
      }
    },

    ensureWorkspace(key: string): void {
      run('INSERT INTO workspaces (key) VALUES (?) ON CONFLICT DO NOTHING', key);
    },

    getPanel(key: string): WorkspacePanel {
      const shown = unstored.get(key);
      if (shown) return { selectedResourceId: shown.selectedResourceId };
      const sql = 'SELECT selected_resource_id AS selectedResourceId FROM workspaces WHERE key = ?';
      return first<WorkspacePanel>(sql, key) ?? { selectedResourceId: null };
    },

    setPanel(key: string, panel: Partial<WorkspacePanel>): void {
      // A property left out of `panel` keeps its current value, while an explicit null clears the
      // selection.
      const { selectedResourceId } = { ...store.getPanel(key), ...panel };
      const shown = unstored.get(key);
      if (shown) keep(key, { ...shown, selectedResourceId });
      else run('UPDATE workspaces SET selected_resource_id = ? WHERE key = ?', selectedResourceId, key);
    },

    // Needs the workspace's row or a kept entry: without either, the update matches nothing and
    // the result stays 0.
    bumpRevision(key: string): number {
      const shown = unstored.get(key);
      if (shown) keep(key, { ...shown, revision: shown.revision + 1 });
      else run('UPDATE workspaces SET revision = revision + 1 WHERE key = ?', key);
      return store.getRevision(key);
    },

    getRevision(key: string): number {
      const shown = unstored.get(key);
      if (shown) return shown.revision;
      return first<{ revision: number }>('SELECT revision FROM workspaces WHERE key = ?', key)?.revision ?? 0;
    },

    insertResource(row: NewResource): WorkspaceResource {
      const now = new Date().toISOString();
      getDb()
        .prepare(
          `INSERT INTO workspace_resources
             (id, workspace_key, kind, entity_key, url, title, request_key, context_resource_id, detail, created_at, updated_at)
           VALUES
             (@id, @workspaceKey, @kind, @entityKey, @url, @title, @requestKey, @contextResourceId, @detail, @now, @now)`,
        )
        .run({ ...row, detail: row.detail ?? null, now });
      // Read back so that the caller gets the same shape as from a later lookup; the request key
      // is stored but is no part of it.
      const stored = store.getResource(row.workspaceKey, row.id);
      if (!stored) throw new Error(`resource ${row.id} was not stored`);
      return stored;
    },

    getResource: (key: string, id: string) => findResource('id = ?', key, id),

    findResourceByEntity: (key: string, kind: Kind, entityKey: string) =>
      findResource('kind = ? AND entity_key = ?', key, kind, entityKey),

    findResourceByUrl: (key: string, url: string) => findResource("kind = 'browser' AND url = ?", key, url),

    findResourceByRequestKey: (key: string, requestKey: string) => findResource('request_key = ?', key, requestKey),

    listResources: (key: string): WorkspaceResource[] =>
      all<ResourceRow>(`${SELECT_RESOURCES} ${OLDEST_FIRST}`, key).map(resourceOf),

    // Moves the workspace forward in `findKeysByResource`, but not the resource in its list, which
    // goes by creation.
    touchResource(key: string, id: string): void {
      const now = new Date().toISOString();
      run('UPDATE workspace_resources SET updated_at = ? WHERE workspace_key = ? AND id = ?', now, key, id);
    },

    updateDetail(key: string, id: string, detail: string): void {
      run('UPDATE workspace_resources SET detail = ? WHERE workspace_key = ? AND id = ?', detail, key, id);
      store.touchResource(key, id);
    },

    setContext(key: string, id: string, contextResourceId: string | null): void {
      const sql = 'UPDATE workspace_resources SET context_resource_id = ? WHERE workspace_key = ? AND id = ?';
      run(sql, contextResourceId, key, id);
    },

    /** A repeat of the call that made the resource then no longer finds it. */
    clearRequestKey(key: string, id: string): void {
      run('UPDATE workspace_resources SET request_key = NULL WHERE workspace_key = ? AND id = ?', key, id);
    },

    /** The workspaces that hold such a resource, the last one touched first. */
    findKeysByResource(kind: Kind, entityKey: string, app: string | null): string[] {
      // The slash ends the name: `notes/` matches `notes/1` but not `notes2/1`. Comparing with
      // `substr` instead of LIKE takes `%` and `_` in a name literally.
      const prefix = app === null ? '' : `${app}/`;
      return keys(
        `SELECT workspace_key AS key FROM workspace_resources
         WHERE kind = ? AND entity_key = ? AND substr(workspace_key, 1, length(?)) = ?
         ORDER BY updated_at DESC, workspace_key`,
        ...[kind, entityKey, prefix, prefix],
      );
    },

    /** The cards of the app's records, in the workspaces of any app. */
    recordCards(app: string): { key: string; id: string }[] {
      const prefix = `database:${app}:`;
      return all(
        `SELECT workspace_key AS key, id FROM workspace_resources
         WHERE kind = 'record' AND substr(entity_key, 1, length(?)) = ? ORDER BY workspace_key, id`,
        prefix,
        prefix,
      );
    },

    // Clears the selection if it was this resource, without a new revision, which is left to the
    // caller. Other rows may still name the id as their context, so a lookup of that can find
    // nothing.
    deleteResource(key: string, id: string): void {
      run('DELETE FROM workspace_resources WHERE workspace_key = ? AND id = ?', key, id);
      if (store.getPanel(key).selectedResourceId === id) store.setPanel(key, { selectedResourceId: null });
    },

    deleteWorkspace(key: string): void {
      // Otherwise the kept entry would go on answering for the key, and a new workspace under it
      // would start with the old revision. A write still waiting for space finds no entry and does
      // nothing.
      forget(key);
      run('DELETE FROM workspace_resources WHERE workspace_key = ?', key);
      run('DELETE FROM workspaces WHERE key = ?', key);
    },

    appKeys(app: string): string[] {
      const prefix = `${app}/`;
      return keys('SELECT key FROM workspaces WHERE substr(key, 1, length(?)) = ? ORDER BY key', prefix, prefix);
    },

    deleteAll(): void {
      unstored = new Map();
      deleteWorkspaceData(getDb());
    },
  };
  return store;
}

type Shown = WorkspacePanel & { revision: number };
type ResourceRow = Omit<WorkspaceResource, 'detail' | 'live' | 'preview'> & { detail: string | null };

/**
 * Ends inside its WHERE clause, so that a caller can append `AND` and a condition, or just the
 * order.
 */
const SELECT_RESOURCES = `
  SELECT id, workspace_key AS workspaceKey, kind, entity_key AS entityKey, url, title,
    context_resource_id AS contextResourceId, detail, created_at AS createdAt, updated_at AS updatedAt
  FROM workspace_resources WHERE workspace_key = ?`;
/**
 * The id settles the order of rows made in the same millisecond.
 */
const OLDEST_FIRST = 'ORDER BY created_at, id';

/**
 * A null detail leaves the property out altogether. `live` starts as null because the service adds
 * the tab.
 */
function resourceOf({ detail, ...row }: ResourceRow): WorkspaceResource {
  return { ...row, ...(detail !== null && { detail }), live: null };
}
