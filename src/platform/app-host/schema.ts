/**
 * Creates the tables for app packages, stored by app and revision with their assets, and for the
 * installation of each app. Creating them again leaves existing tables alone.
 */
export const APP_PACKAGES_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_package_revisions (
  app_id TEXT NOT NULL,
  revision TEXT NOT NULL,
  definition_json TEXT NOT NULL,
  PRIMARY KEY (app_id, revision)
);
CREATE TABLE IF NOT EXISTS app_package_assets (
  app_id TEXT NOT NULL,
  revision TEXT NOT NULL,
  asset_key TEXT NOT NULL,
  mime TEXT NOT NULL,
  hash TEXT NOT NULL,
  byte_length INTEGER NOT NULL,
  body BLOB NOT NULL,
  PRIMARY KEY (app_id, revision, asset_key),
  FOREIGN KEY (app_id, revision) REFERENCES app_package_revisions(app_id, revision)
);
`;

/**
 * One row for each app. Removal is a state here, so the row can outlast the app's use.
 */
export const APP_INSTALLATIONS_SCHEMA = `
CREATE TABLE IF NOT EXISTS app_installations (
  app_id TEXT PRIMARY KEY,
  revision TEXT NOT NULL,
  name TEXT NOT NULL,
  source TEXT NOT NULL CHECK (source IN ('bundled', 'imported', 'development')),
  desired_state TEXT NOT NULL CHECK (desired_state IN ('enabled', 'disabled', 'removed')),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
`;
