/*
 * Defines the tables and indexes of script runs and their receipts, and the SQL condition that
 * says which runs are active. The partial index and the queries of the store share that condition.
 * `migrateScriptProgress` serves tables that exist already, which `CREATE TABLE IF NOT EXISTS`
 * leaves unchanged.
 */
import { addMissingColumn, type Connection } from '../db/index.ts';

/** Queries about active runs must say it in these words: only then does the engine use the small index below. */
export const IS_ACTIVE = "state IN ('queued', 'running', 'finishing', 'cancelling')";

/**
 * Receipts are inserted without column names, so the order of their columns must stay.
 */
export const SCRIPTS_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_script_runs (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  initiator_app_id TEXT,
  script TEXT NOT NULL,
  definition_revision TEXT NOT NULL,
  state TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 1,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deadline_at INTEGER NOT NULL,
  result TEXT,
  error TEXT,
  cleanup_error INTEGER NOT NULL DEFAULT 0,
  progress TEXT
);
CREATE INDEX IF NOT EXISTS app_script_history ON app_script_runs(app_id, created_at, id);
CREATE INDEX IF NOT EXISTS app_script_newest ON app_script_runs(app_id, script, created_at, id);
CREATE INDEX IF NOT EXISTS app_script_kept ON app_script_runs(app_id);
CREATE INDEX IF NOT EXISTS app_script_active ON app_script_runs(created_at, id) WHERE ${IS_ACTIVE};
CREATE INDEX IF NOT EXISTS app_script_recent ON app_script_runs(updated_at, id);
CREATE TABLE IF NOT EXISTS app_script_receipts (
  app_id TEXT NOT NULL,
  request_key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  run_id TEXT NOT NULL REFERENCES app_script_runs(id),
  PRIMARY KEY (app_id, request_key)
);
CREATE INDEX IF NOT EXISTS app_script_run_receipts ON app_script_receipts(run_id);
`;

/**
 * The column allows null and has no default, so existing runs read as having no progress.
 */
export function migrateScriptProgress(connection: Connection): void {
  addMissingColumn(connection, 'app_script_runs', 'progress', 'TEXT');
}
