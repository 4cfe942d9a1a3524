export const ACCESS_SCHEMA = `
CREATE TABLE IF NOT EXISTS connections (
  id TEXT PRIMARY KEY,
  connector_id TEXT NOT NULL,
  name TEXT NOT NULL,
  owner TEXT NOT NULL,
  ref TEXT NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  account TEXT,
  plan TEXT,
  auth_kind TEXT
);
CREATE TABLE IF NOT EXISTS access (
  app_id TEXT NOT NULL,
  connection_id TEXT NOT NULL REFERENCES connections(id) ON DELETE CASCADE,
  action_id TEXT NOT NULL,
  level TEXT NOT NULL CHECK (level IN ('off', 'ask', 'allow')),
  PRIMARY KEY (app_id, connection_id, action_id)
);
CREATE TABLE IF NOT EXISTS access_turned_off (
  app_id TEXT NOT NULL,
  connector_id TEXT NOT NULL,
  action_id TEXT NOT NULL,
  PRIMARY KEY (app_id, action_id)
);
CREATE TABLE IF NOT EXISTS managed_user_connections (
  connection_id TEXT PRIMARY KEY REFERENCES connections(id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS access_policy_version (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  version INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS access_edit_receipts (
  request_key TEXT PRIMARY KEY,
  payload_digest TEXT NOT NULL,
  result_version INTEGER NOT NULL,
  created_at TEXT NOT NULL
);
`;

/** Runs of the harness need no connection any more. */
export const REMOVE_HARNESS_CONNECTIONS = `
DELETE FROM access
  WHERE action_id IN ('harness.read', 'harness.run')
    OR connection_id IN (SELECT id FROM connections WHERE connector_id = 'harness');
DELETE FROM connections WHERE connector_id = 'harness';
`;
