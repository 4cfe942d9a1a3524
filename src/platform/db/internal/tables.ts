import { basename } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { Connection } from './connection.ts';
import { transaction } from './transaction.ts';

type Row = Record<string, unknown>;

/** Adds a column to an existing table that lacks it. `definition` is its type with its constraints. */
export function addMissingColumn(connection: Connection, table: string, column: string, definition: string): void {
  const columns = connection.pragma(`table_info(${quotedName(table)})`) as { name: string }[];
  if (columns.some(({ name }) => name === column)) return;
  connection.exec(`ALTER TABLE ${quotedName(table)} ADD COLUMN ${quotedName(column)} ${definition}`);
}

/**
 * Deletes every row of every table, also of tables that other code has made in the file. Those to keep must refer to no
 * other.
 */
export function clearAllTables(connection: Connection, keep: readonly string[] = []): void {
  const tables = tablesBut(connection, keep);
  // With these the engine visits each row and writes each page, which held main for half a minute after years of use.
  const careful = ['foreign_keys', 'secure_delete'];
  for (const setting of careful) connection.pragma(`${setting} = OFF`);
  try {
    transaction(connection, () => {
      for (const table of tables) connection.exec(`DELETE FROM ${quotedName(table)}`);
    });
  } finally {
    for (const setting of careful) connection.pragma(`${setting} = ON`);
  }
  connection.exec('VACUUM'); // the deleted pages still hold what was in them
}

/** Deletes all rows of a table with what refers to them, some at a time, so that the program can do other work. */
export async function clearTableInSteps(connection: Connection, table: string): Promise<void> {
  const name = quotedName(table);
  const step = connection.prepare(`DELETE FROM ${name} WHERE rowid IN (SELECT rowid FROM ${name} LIMIT 10)`);
  while (step.run().changes > 0) await setImmediate();
}

/** Rewrites the file and empties its WAL, so that neither holds anything any more that was deleted or changed. */
export function purgeDeleted(connection: Connection): void {
  connection.exec('VACUUM');
  const [result] = connection.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[];
  if (result?.busy) throw new Error(`${basename(connection.name)} is in use, and its WAL still holds deleted data`);
}

/** Every row of every table, by table name, as they are at one moment. */
export function readAllTables(connection: Connection, omit: readonly string[] = []): Record<string, Row[]> {
  return transaction(connection, () => {
    const rowsOf = (table: string) => connection.prepare<[], Row>(`SELECT * FROM ${quotedName(table)}`).all();
    return Object.fromEntries(tablesBut(connection, omit).map((table) => [table, rowsOf(table)]));
  });
}

function tablesBut(connection: Connection, excluded: readonly string[]): string[] {
  const tables = connection
    .prepare<[], string>(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
    )
    .pluck()
    .all();
  return tables.filter((table) => !excluded.includes(table));
}

/** A name of a table or a column as it stands in an SQL text. */
export function quotedName(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
