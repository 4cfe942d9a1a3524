import { addMissingColumn, type Connection, keptStatement, transaction } from '../../db/index.ts';
import type { StoredLevels } from './levels.ts';
import type { AccessConnection, AccessLevel } from './model.ts';

/** Brings a file forward that was made before connections had account columns and marks. */
export function ensureConnectionColumns(db: Connection): void {
  for (const column of ['account', 'plan', 'auth_kind']) addMissingColumn(db, 'connections', column, 'TEXT');
  db.exec(`CREATE TABLE IF NOT EXISTS managed_user_connections (
    connection_id TEXT PRIMARY KEY REFERENCES connections(id) ON DELETE CASCADE
  )`);
}

interface ConnectionRow {
  id: string;
  connector_id: string;
  name: string;
  owner: string;
  ref: string;
  is_default: number;
  account: string | null;
  plan: string | null;
  auth_kind: string | null;
}

/** In the order in which they were added. */
export function listConnections(db: Connection, connectorId?: string): AccessConnection[] {
  const sql = 'SELECT * FROM connections WHERE connector_id = coalesce(?, connector_id) ORDER BY rowid';
  return keptStatement<[string | null], ConnectionRow>(db, sql)
    .all(connectorId ?? null)
    .map(toConnection);
}

export function readConnection(db: Connection, id: string): AccessConnection | undefined {
  const row = keptStatement<[string], ConnectionRow>(db, 'SELECT * FROM connections WHERE id = ?').get(id);
  return row && toConnection(row);
}

function toConnection(row: ConnectionRow): AccessConnection {
  return {
    id: row.id,
    connectorId: row.connector_id,
    name: row.name,
    owner: row.owner,
    ref: row.ref,
    isDefault: row.is_default === 1,
    account: row.account,
    plan: row.plan,
    authKind: row.auth_kind,
  };
}

/** Inserts what is missing. The name, the default flag and the account of a present row are the user's and stay. */
export function upsertConnections(db: Connection, connections: readonly AccessConnection[]): void {
  const now = new Date().toISOString();
  const upsert = db.prepare(`INSERT INTO connections (id, connector_id, name, owner, ref, is_default, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (id) DO UPDATE SET connector_id = excluded.connector_id, owner = excluded.owner, ref = excluded.ref`);
  transaction(db, () => {
    for (const it of connections) {
      upsert.run(it.id, it.connectorId, it.name, it.owner, it.ref, Number(it.isDefault), now);
    }
  });
}

/** What an app may do on none of the connector's connections, it may not do on the new one either. */
export function insertConnection(db: Connection, it: AccessConnection): void {
  transaction(db, () => {
    noteTurnedOff(db, it.connectorId);
    db.prepare(`INSERT INTO connections
      (id, connector_id, name, owner, ref, is_default, created_at, account, plan, auth_kind)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`).run(
      it.id,
      it.connectorId,
      it.name,
      it.owner,
      it.ref,
      Number(it.isDefault),
      new Date().toISOString(),
      it.account ?? null,
      it.plan ?? null,
      it.authKind ?? null,
    );
    db.prepare(`INSERT INTO access (app_id, connection_id, action_id, level)
      SELECT app_id, ?, action_id, 'off' FROM access_turned_off WHERE connector_id = ?`).run(it.id, it.connectorId);
  });
}

/** Its mark and every app's levels on it go with the row. */
export function deleteConnection(db: Connection, id: string): void {
  transaction(db, () => {
    const connection = readConnection(db, id);
    if (connection) noteTurnedOff(db, connection.connectorId);
    db.prepare('DELETE FROM connections WHERE id = ?').run(id);
  });
}

/** Notes what is off on every connection of the user. Once there is none, the last note holds. */
function noteTurnedOff(db: Connection, connectorId: string): void {
  const count = db
    .prepare<[string], number>("SELECT count(*) FROM connections WHERE connector_id = ? AND owner = 'user'")
    .pluck()
    .get(connectorId);
  if (!count) return;
  db.prepare('DELETE FROM access_turned_off WHERE connector_id = ?').run(connectorId);
  db.prepare(`INSERT INTO access_turned_off (app_id, connector_id, action_id)
    SELECT app_id, connector_id, action_id FROM access JOIN connections ON id = connection_id
    WHERE connector_id = ? AND owner = 'user' AND level = 'off'
    GROUP BY app_id, action_id HAVING count(*) = ?`).run(connectorId, count);
}

/** Also on the connections that are away, and on the first one if there is none yet. */
export function turnOff(db: Connection, appId: string, connectorId: string, actionIds: readonly string[]): void {
  const connections = listConnections(db, connectorId).filter(({ owner }) => owner !== appId);
  const note = db.prepare('INSERT OR IGNORE INTO access_turned_off (app_id, connector_id, action_id) VALUES (?, ?, ?)');
  transaction(db, () => {
    for (const actionId of actionIds) {
      writeLevels(
        db,
        connections.map(({ id }) => ({ appId, connectionId: id, actionId, level: 'off' })),
      );
      note.run(appId, connectorId, actionId);
    }
  });
}

/**
 * Deletes the first connection and gives the second one its place, for the first in the list is the default until the user
 * chooses one, and what the user has set for it.
 */
export function replaceConnection(db: Connection, id: string, replacedBy: string): void {
  const old = db
    .prepare<[string], { place: number; isDefault: number }>(
      'SELECT rowid AS place, is_default AS isDefault FROM connections WHERE id = ?',
    )
    .get(id);
  if (!old) return;
  db.prepare('UPDATE OR IGNORE access SET connection_id = ? WHERE connection_id = ?').run(replacedBy, id);
  deleteConnection(db, id);
  db.prepare(`UPDATE connections SET rowid = min(rowid, @place), is_default = max(is_default, @isDefault)
    WHERE id = @replacedBy`).run({ ...old, replacedBy });
}

export function setDefaultConnection(db: Connection, connectorId: string, id: string): void {
  db.prepare('UPDATE connections SET is_default = (id = ?) WHERE connector_id = ?').run(id, connectorId);
}

export function markManaged(db: Connection, id: string): void {
  db.prepare('INSERT OR IGNORE INTO managed_user_connections (connection_id) VALUES (?)').run(id);
}

export function managedIds(db: Connection): Set<string> {
  const marks = keptStatement<[], { id: string }>(db, 'SELECT connection_id AS id FROM managed_user_connections').all();
  return new Set(marks.map(({ id }) => id));
}

export interface LevelRow {
  appId: string;
  connectionId: string;
  actionId: string;
  level: AccessLevel;
}

/** For many look-ups at once: reads every level first. */
export function readLevels(db: Connection): StoredLevels {
  const sql = 'SELECT app_id AS appId, connection_id AS connectionId, action_id AS actionId, level FROM access';
  const key = (connectionId: string, actionId: string) => `${connectionId}\n${actionId}`;
  const rows = Map.groupBy(keptStatement<[], LevelRow>(db, sql).all(), (it) => it.appId);
  const levels = new Map(
    [...rows].map(([appId, own]) => [appId, new Map(own.map((it) => [key(it.connectionId, it.actionId), it.level]))]),
  );
  return (appId, connectionId, actionId) => levels.get(appId)?.get(key(connectionId, actionId)) ?? null;
}

export function storedLevel(db: Connection, appId: string, connectionId: string, actionId: string): AccessLevel | null {
  const sql = 'SELECT level FROM access WHERE app_id = ? AND connection_id = ? AND action_id = ?';
  const row = keptStatement<string[], { level: AccessLevel }>(db, sql).get(appId, connectionId, actionId);
  return row?.level ?? null;
}

export function writeLevels(db: Connection, rows: readonly LevelRow[]): void {
  const write = db.prepare(`INSERT INTO access (app_id, connection_id, action_id, level) VALUES (?, ?, ?, ?)
    ON CONFLICT (app_id, connection_id, action_id) DO UPDATE SET level = excluded.level`);
  transaction(db, () => {
    for (const row of rows) write.run(row.appId, row.connectionId, row.actionId, row.level);
  });
}

export function hasAppAccess(db: Connection, appId: string): boolean {
  return (
    db
      .prepare('SELECT 1 FROM access WHERE app_id = ? UNION ALL SELECT 1 FROM connections WHERE owner = ? LIMIT 1')
      .get(appId, appId) !== undefined
  );
}

/** Forgets an app: its levels, the connections it owns, and every app's levels on these. */
export function deleteAppAccess(db: Connection, appId: string): void {
  transaction(db, () => {
    db.prepare('DELETE FROM access WHERE app_id = ?').run(appId);
    db.prepare('DELETE FROM access_turned_off WHERE app_id = ?').run(appId);
    db.prepare("DELETE FROM connections WHERE owner = ? AND owner <> 'user'").run(appId);
  });
}

export function resetAccess(db: Connection, kept: readonly AccessConnection[]): void {
  const keptIds = new Set(kept.map((it) => it.id));
  const restore = db.prepare('UPDATE connections SET name = ?, is_default = ? WHERE id = ?');
  transaction(db, () => {
    db.exec('DELETE FROM access; DELETE FROM access_turned_off');
    for (const { id } of listConnections(db)) if (!keptIds.has(id)) deleteConnection(db, id);
    for (const { id, name, isDefault } of kept) restore.run(name, Number(isDefault), id);
  });
}

export function readPolicyVersion(db: Connection): number {
  return db.prepare<[], number>('SELECT version FROM access_policy_version WHERE id = 1').pluck().get() ?? 0;
}

export function bumpPolicyVersion(db: Connection): number {
  const version = readPolicyVersion(db) + 1;
  db.prepare(`INSERT INTO access_policy_version (id, version) VALUES (1, ?)
    ON CONFLICT (id) DO UPDATE SET version = excluded.version`).run(version);
  return version;
}

export interface EditReceipt {
  payloadDigest: string;
  resultVersion: number;
}

export function readReceipt(db: Connection, requestKey: string): EditReceipt | undefined {
  return db
    .prepare<[string], EditReceipt>(
      'SELECT payload_digest AS payloadDigest, result_version AS resultVersion FROM access_edit_receipts WHERE request_key = ?',
    )
    .get(requestKey);
}

export function insertReceipt(db: Connection, requestKey: string, receipt: EditReceipt, now: string): void {
  db.prepare(
    'INSERT INTO access_edit_receipts (request_key, payload_digest, result_version, created_at) VALUES (?, ?, ?, ?)',
  ).run(requestKey, receipt.payloadDigest, receipt.resultVersion, now);
}
