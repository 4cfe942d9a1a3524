import type { Connection } from './connection.ts';
import { transaction } from './transaction.ts';

/** Adds a column to an existing table that lacks it. `definition` is its type with its constraints. */
export function addMissingColumn(connection: Connection, table: string, column: string, definition: string): void {
  const columns = connection.pragma(`table_info(${quote(table)})`) as { name: string }[];
  if (columns.some(({ name }) => name === column)) return;
  connection.exec(`ALTER TABLE ${quote(table)} ADD COLUMN ${quote(column)} ${definition}`);
}

/** Deletes every row of every table, also of tables that other code has made in the file. */
export function clearAllTables(connection: Connection, keep: readonly string[] = []): void {
  const tables = connection
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .pluck()
    .all() as string[];
  transaction(connection, () => {
    connection.pragma('defer_foreign_keys = ON'); // so the order of the deletions does not matter
    for (const table of tables) {
      if (!keep.includes(table)) connection.exec(`DELETE FROM ${quote(table)}`);
    }
  });
}

function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
