/**
 * SQL that creates the profile's tables and their indexes. Each statement has IF NOT EXISTS, so it
 * can run again, but a changed column does not reach a table that already exists. Of the tables
 * here, profile_fields alone has a foreign key: its rows go with their profile where SQLite
 * enforces such keys, while rows of the others need a deletion of their own. The keys allow one
 * pii entry per label in a profile, one version per profile and one receipt per request key.
 */
export const PROFILE_SCHEMA = `
CREATE TABLE IF NOT EXISTS user_profiles (
  id TEXT PRIMARY KEY,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  default_resume_markdown TEXT,
  default_resume_updated_at TEXT
);
CREATE TABLE IF NOT EXISTS profile_fields (
  id TEXT PRIMARY KEY,
  profile_id TEXT NOT NULL REFERENCES user_profiles(id) ON DELETE CASCADE,
  label TEXT NOT NULL,
  field_type TEXT NOT NULL,
  value TEXT NOT NULL,
  options TEXT,
  pii_type TEXT,
  sort_order INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_profile_fields_profile_id ON profile_fields(profile_id);
CREATE TABLE IF NOT EXISTS pii_entries (
  id TEXT PRIMARY KEY,
  profile_id TEXT NOT NULL,
  label TEXT NOT NULL,
  original_value TEXT NOT NULL,
  replacement TEXT NOT NULL,
  pii_type TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (profile_id, label)
);
CREATE INDEX IF NOT EXISTS idx_pii_entries_profile_id ON pii_entries(profile_id);
CREATE TABLE IF NOT EXISTS pii_numbers (
  profile_id TEXT NOT NULL,
  field_id TEXT NOT NULL,
  entry_id TEXT NOT NULL,
  number INTEGER NOT NULL,
  PRIMARY KEY (profile_id, field_id, entry_id)
);
CREATE TABLE IF NOT EXISTS profile_edit_versions (
  profile_id TEXT PRIMARY KEY,
  version INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS profile_edit_receipts (
  request_key TEXT PRIMARY KEY,
  payload_digest TEXT NOT NULL,
  result_version INTEGER NOT NULL,
  created_at TEXT NOT NULL
);
`;
