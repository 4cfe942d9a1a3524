/**
 * Creates the tables for schedules and their occurrences. Running it again changes nothing, so an
 * existing table keeps its columns even when this text differs. CHECKs make each row either a
 * script or a harness target, with the other kind's columns null. Unique keys stop duplicates: a
 * schedule has one occurrence per `local_key`, and a request key occurs once. Null `manifest_key`
 * and `create_key` values are exempt, since SQLite treats nulls as distinct. Occurrences hold
 * their own rule, zone and target names, so later edits to the schedule leave history alone. The
 * partial indexes cover just pending rows or rows with a run.
 */
export const SCHEDULES_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_schedules (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  creator_app_id TEXT,
  app_name TEXT NOT NULL,
  name TEXT NOT NULL,
  cron TEXT NOT NULL,
  time_zone TEXT NOT NULL,
  definition_revision TEXT NOT NULL,
  delivery_revision TEXT NOT NULL,
  source TEXT NOT NULL CHECK (source IN ('manifest', 'user')),
  manifest_key TEXT,
  user_modified INTEGER NOT NULL DEFAULT 0 CHECK (user_modified IN (0, 1)),
  version INTEGER NOT NULL DEFAULT 1 CHECK (version > 0),
  removed_at INTEGER,
  create_key TEXT UNIQUE,
  create_fingerprint TEXT,
  enabled INTEGER NOT NULL DEFAULT 0 CHECK (enabled IN (0, 1)),
  next_at INTEGER,
  retired INTEGER NOT NULL DEFAULT 0 CHECK (retired IN (0, 1)),
  target_kind TEXT NOT NULL CHECK (target_kind IN ('script', 'harness')),
  script TEXT,
  input_json TEXT,
  profile TEXT,
  model TEXT,
  message TEXT,
  CHECK (
    (target_kind = 'script' AND script IS NOT NULL AND input_json IS NOT NULL
      AND profile IS NULL AND model IS NULL AND message IS NULL)
    OR (target_kind = 'harness' AND script IS NULL AND input_json IS NULL
      AND profile IS NOT NULL AND model IS NOT NULL AND message IS NOT NULL)
  ),
  UNIQUE (app_id, manifest_key)
);
CREATE TABLE IF NOT EXISTS schedule_occurrences (
  id TEXT PRIMARY KEY,
  schedule_id TEXT NOT NULL REFERENCES app_schedules(id),
  at INTEGER NOT NULL,
  local_key TEXT NOT NULL,
  request_key TEXT NOT NULL UNIQUE,
  state TEXT NOT NULL CHECK (state IN ('pending', 'started', 'skipped')),
  reason TEXT,
  run_id TEXT,
  schedule_version INTEGER NOT NULL,
  definition_revision TEXT NOT NULL,
  target_kind TEXT NOT NULL CHECK (target_kind IN ('script', 'harness')),
  script TEXT,
  profile TEXT,
  model TEXT,
  cron TEXT NOT NULL,
  time_zone TEXT NOT NULL,
  CHECK (
    (target_kind = 'script' AND script IS NOT NULL AND profile IS NULL AND model IS NULL)
    OR (target_kind = 'harness' AND script IS NULL AND profile IS NOT NULL AND model IS NOT NULL)
  ),
  UNIQUE (schedule_id, local_key)
);
CREATE INDEX IF NOT EXISTS schedule_history ON schedule_occurrences(schedule_id, at DESC);
CREATE INDEX IF NOT EXISTS schedule_pending ON schedule_occurrences(state) WHERE state = 'pending';
CREATE INDEX IF NOT EXISTS schedule_started ON schedule_occurrences(schedule_id, at DESC) WHERE run_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS schedule_runs ON schedule_occurrences(run_id) WHERE run_id IS NOT NULL;
`;
