/** As the tables were before `INTERACTIONS_MIGRATION`, which every file runs once. */
export const INTERACTIONS_BASELINE_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_interactions (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  run_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  display TEXT NOT NULL,
  binding_digest TEXT NOT NULL,
  state TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL,
  response_key TEXT,
  response_digest TEXT,
  response TEXT
);
CREATE TABLE IF NOT EXISTS interaction_private_values (
  token TEXT PRIMARY KEY,
  value TEXT NOT NULL
);
`;

export const INTERACTIONS_MIGRATION =
  "ALTER TABLE app_interactions ADD COLUMN execution_kind TEXT NOT NULL DEFAULT 'harness';";
