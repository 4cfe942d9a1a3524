export const AGENT_SESSIONS_SCHEMA = `
CREATE TABLE IF NOT EXISTS agent_sessions (
  id TEXT PRIMARY KEY,
  pi_session_id TEXT NOT NULL UNIQUE,
  profile_id TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'running', 'completed', 'failed', 'cancelled', 'interrupted')),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS agent_session_runs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES agent_sessions(id) ON DELETE CASCADE,
  attempt INTEGER NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'running', 'completed', 'failed', 'cancelled', 'interrupted')),
  provider TEXT NOT NULL,
  model_id TEXT NOT NULL,
  pii_policy TEXT NOT NULL,
  profile_snapshot TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  started_at INTEGER,
  finished_at INTEGER,
  error TEXT,
  UNIQUE (session_id, attempt)
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_session_one_open_run
  ON agent_session_runs(session_id) WHERE state IN ('queued', 'running');
CREATE INDEX IF NOT EXISTS idx_agent_session_runs_session ON agent_session_runs(session_id, attempt);
CREATE TABLE IF NOT EXISTS workload_image_key (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  key_hex TEXT NOT NULL
);
`;

export const APP_EXECUTION_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_harness_sessions (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  profile TEXT NOT NULL,
  profile_snapshot TEXT NOT NULL,
  definition_revision TEXT NOT NULL,
  runtime_session_id TEXT,
  created_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS app_harness_runs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES app_harness_sessions(id) ON DELETE CASCADE,
  app_id TEXT NOT NULL,
  model TEXT NOT NULL,
  message TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'running', 'completed', 'failed', 'cancelled', 'interrupted')),
  output TEXT NOT NULL DEFAULT '',
  revision INTEGER NOT NULL DEFAULT 1,
  partial INTEGER NOT NULL DEFAULT 0,
  error TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_app_harness_active_session
  ON app_harness_runs(session_id) WHERE state IN ('queued', 'running');
CREATE INDEX IF NOT EXISTS app_harness_session_pages ON app_harness_sessions(app_id, created_at, id);
CREATE INDEX IF NOT EXISTS app_harness_session_runs ON app_harness_runs(session_id, created_at);
CREATE INDEX IF NOT EXISTS app_harness_recent_runs ON app_harness_runs(updated_at, id);
CREATE TABLE IF NOT EXISTS app_harness_receipts (
  app_id TEXT NOT NULL,
  operation TEXT NOT NULL,
  request_key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  session_id TEXT NOT NULL,
  run_id TEXT NOT NULL REFERENCES app_harness_runs(id) ON DELETE CASCADE,
  PRIMARY KEY (app_id, operation, request_key)
);
CREATE INDEX IF NOT EXISTS app_harness_run_receipts ON app_harness_receipts(run_id);
CREATE TABLE IF NOT EXISTS app_harness_parents (
  run_id TEXT PRIMARY KEY REFERENCES app_harness_runs(id) ON DELETE CASCADE,
  app_id TEXT NOT NULL,
  parent_run_id TEXT NOT NULL,
  session_id TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS app_harness_parent_runs ON app_harness_parents(app_id, parent_run_id);
CREATE INDEX IF NOT EXISTS app_harness_parent_sessions ON app_harness_parents(session_id);
CREATE TABLE IF NOT EXISTS app_harness_known_values (
  session_id TEXT NOT NULL REFERENCES app_harness_sessions(id) ON DELETE CASCADE,
  mark TEXT NOT NULL,
  PRIMARY KEY (session_id, mark)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS app_harness_unread (
  run_id TEXT PRIMARY KEY REFERENCES app_harness_runs(id) ON DELETE CASCADE
) WITHOUT ROWID;
`;
