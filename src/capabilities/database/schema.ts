/*
 * Defines the tables for app collections and their records, and the SQL function that checks
 * string lengths. The statements can run again on a database that already has the tables. The
 * function is not stored in the file: SQLite knows it only on the connection where it was
 * registered.
 */
import type { Connection } from '../../platform/db/index.ts';
import { textLength } from '../../shared/sdk/index.ts';

/**
 * With foreign keys on, a collection's row must exist before its records and can go only after
 * them. Receipts carry no such reference.
 */
export const COLLECTIONS_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_collections (
  connection_id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  name TEXT NOT NULL,
  schema_fingerprint TEXT NOT NULL,
  UNIQUE (app_id, name)
);
CREATE TABLE IF NOT EXISTS app_records (
  connection_id TEXT NOT NULL REFERENCES app_collections(connection_id),
  id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  body TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (connection_id, id)
);
CREATE TABLE IF NOT EXISTS app_record_receipts (
  app_id TEXT NOT NULL,
  operation TEXT NOT NULL,
  connection_id TEXT NOT NULL,
  request_key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  result TEXT NOT NULL,
  PRIMARY KEY (app_id, operation, connection_id, request_key)
);
CREATE INDEX IF NOT EXISTS app_record_receipt_age ON app_record_receipts(app_id);
`;

export const COLLECTION_TABLES_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_collection_tables (
  connection_id TEXT PRIMARY KEY REFERENCES app_collections(connection_id),
  table_name TEXT NOT NULL UNIQUE,
  schema_json TEXT NOT NULL
);
`;

/**
 * Held weakly, so that this set does not keep a discarded connection in memory.
 */
const checked = new WeakSet<Connection>();

/**
 * Makes the function that the constraints of the collections' tables call. The engine asks for it at every change of
 * such a table, and when it rewrites the whole file.
 */
export function registerStringCheck(connection: Connection): void {
  if (checked.has(connection)) return;
  // Only a BLOB arrives as a Buffer; text, numbers and NULL give 0. Both bounds are inclusive:
  // with 0 and 9, a length of 9 passes and 10 does not.
  connection.function('zivra_string_valid', { deterministic: true }, (value, minimum, maximum) => {
    if (!Buffer.isBuffer(value)) return 0;
    const length = textLength(value.toString());
    return length >= Number(minimum) && length <= Number(maximum) ? 1 : 0;
  });
  checked.add(connection);
}
