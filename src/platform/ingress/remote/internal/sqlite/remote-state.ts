/*
 * Reads and writes the one remote_access_state row of an environment, which holds the binding and
 * the switch. Both readers go through one kept SELECT and turn the row into objects, with null for
 * a missing row. The order of the writers matters: setRemoteEnabled creates the row and
 * bindRemoteAccount only updates it, so binding before the first switch throws.
 */
import { randomUUID } from 'node:crypto';
import { type Connection, keptStatement, transaction } from '../../../../db/index.ts';

// Which account and which installation the desktop is bound to, and whether remote access is on. Times are ISO texts.

export interface DesktopBinding {
  accountId: string;
  desktopId: string;
  installationId: string;
  enabled: boolean;
}

interface StateRow {
  account_id: string | null;
  desktop_id: string | null;
  installation_id: string | null;
  enabled: 0 | 1;
}

export function getRemoteState(
  db: Connection,
  environment: string,
): { accountId: string | null; enabled: boolean } | null {
  const row = readState(db, environment);
  return row ? { accountId: row.account_id, enabled: row.enabled === 1 } : null;
}

export function getRemoteBinding(db: Connection, environment: string): DesktopBinding | null {
  const row = readState(db, environment);
  // A partial binding counts as none: if one of the three columns is null or empty, the caller
  // gets null.
  if (!row?.account_id || !row.desktop_id || !row.installation_id) return null;
  return {
    accountId: row.account_id,
    desktopId: row.desktop_id,
    installationId: row.installation_id,
    enabled: row.enabled === 1,
  };
}

/**
 * The random continuity_id and created_at take effect only on the first insert. On conflict just
 * the switch and updated_at change, so turning access off and on keeps the binding.
 */
export function setRemoteEnabled(db: Connection, environment: string, enabled: boolean, now: string): void {
  db.prepare(
    `INSERT INTO remote_access_state (environment, enabled, continuity_id, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (environment) DO UPDATE SET enabled = excluded.enabled, updated_at = excluded.updated_at`,
  ).run(environment, enabled ? 1 : 0, randomUUID(), now, now);
}

export function bindRemoteAccount(
  db: Connection,
  environment: string,
  { accountId, installationId }: { accountId: string; installationId: string },
  now: string,
): void {
  const { changes } = db
    .prepare(
      `UPDATE remote_access_state SET account_id = ?, desktop_id = ?, installation_id = ?, updated_at = ?
       WHERE environment = ?`,
    )
    .run(accountId, installationId, installationId, now, environment);
  if (changes !== 1) throw new Error('remote access state row is missing');
}

/** In every environment. */
export function resetRemoteAccessData(db: Connection): void {
  transaction(db, () => {
    // Children go before parents: commits refer to phones and phones to the state row, so enforced
    // foreign keys would refuse the reverse order.
    for (const table of ['remote_pairing_commits', 'remote_paired_phones', 'remote_access_state']) {
      db.exec(`DELETE FROM ${table}`); // the grants go with their phones
    }
  });
}

function readState(db: Connection, environment: string): StateRow | undefined {
  const sql = 'SELECT * FROM remote_access_state WHERE environment = ?';
  return keptStatement<[string], StateRow>(db, sql).get(environment);
}
