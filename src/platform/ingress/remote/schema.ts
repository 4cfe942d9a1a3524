/**
 * Creates the state row per environment, the phones paired under it and the commits that track
 * each activation. A phone is keyed by environment and fingerprint, so the same key cannot have a
 * second row there, even after it was revoked. A check ties revoked_at to the status: an active
 * phone must have none and a revoked one must have it. The partial index allows one active phone
 * per environment, account and installation, but any number of revoked ones. Existing tables are
 * left as they are, so an edited column here does not reach them.
 */
export const REMOTE_ACCESS_SCHEMA = `
CREATE TABLE IF NOT EXISTS remote_access_state (
  environment TEXT PRIMARY KEY CHECK (environment IN ('development', 'staging', 'production')),
  account_id TEXT,
  desktop_id TEXT,
  installation_id TEXT,
  enabled INTEGER NOT NULL DEFAULT 0 CHECK (enabled IN (0, 1)),
  continuity_id TEXT NOT NULL,
  policy_version INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS remote_paired_phones (
  environment TEXT NOT NULL REFERENCES remote_access_state(environment),
  peer_fingerprint TEXT NOT NULL CHECK (length(peer_fingerprint) = 64),
  account_id TEXT NOT NULL,
  phone_installation_id TEXT NOT NULL,
  public_key TEXT NOT NULL,
  capabilities TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('active', 'revoked')),
  policy_version INTEGER NOT NULL,
  approved_at TEXT NOT NULL,
  revoked_at TEXT,
  PRIMARY KEY (environment, peer_fingerprint),
  CHECK ((status = 'revoked') = (revoked_at IS NOT NULL))
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_remote_paired_phones_active_installation
  ON remote_paired_phones(environment, account_id, phone_installation_id) WHERE status = 'active';
CREATE TABLE IF NOT EXISTS remote_pairing_commits (
  invitation_id TEXT PRIMARY KEY,
  environment TEXT NOT NULL,
  peer_fingerprint TEXT NOT NULL,
  phone_installation_id TEXT NOT NULL,
  activation_state TEXT NOT NULL CHECK (activation_state IN ('pending', 'activated', 'expired')),
  activation_attempts INTEGER NOT NULL DEFAULT 0,
  next_attempt_at TEXT,
  expires_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  FOREIGN KEY (environment, peer_fingerprint) REFERENCES remote_paired_phones(environment, peer_fingerprint)
);
`;

/**
 * Needs the phones table of REMOTE_ACCESS_SCHEMA. A phone has at most one grant row, and with
 * foreign keys enforced the cascade deletes it together with the phone.
 */
export const REMOTE_ACCESS_GRANTS_SCHEMA = `
CREATE TABLE IF NOT EXISTS remote_phone_grants (
  environment TEXT NOT NULL,
  peer_fingerprint TEXT NOT NULL,
  invitation_id TEXT NOT NULL,
  grant_id TEXT,
  grant_version INTEGER,
  cloud_revoke_state TEXT NOT NULL DEFAULT 'none'
    CHECK (cloud_revoke_state IN ('none', 'pending', 'done', 'not_needed')),
  updated_at TEXT NOT NULL,
  PRIMARY KEY (environment, peer_fingerprint),
  FOREIGN KEY (environment, peer_fingerprint)
    REFERENCES remote_paired_phones(environment, peer_fingerprint) ON DELETE CASCADE
);
`;
