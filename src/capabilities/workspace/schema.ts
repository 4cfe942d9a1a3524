/**
 * Creates the tables of workspaces and their resources where they are missing, so it can run
 * repeatedly. Within a workspace, the partial unique indexes allow one resource per kind and
 * entity key and one per request key; rows with null there are not limited.
 */
export const WORKSPACE_SCHEMA = `
CREATE TABLE IF NOT EXISTS workspaces (
  key TEXT PRIMARY KEY,
  selected_resource_id TEXT,
  revision INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS workspace_resources (
  id TEXT NOT NULL,
  workspace_key TEXT NOT NULL REFERENCES workspaces(key) ON DELETE CASCADE,
  kind TEXT NOT NULL,
  entity_key TEXT,
  url TEXT,
  title TEXT NOT NULL DEFAULT '',
  request_key TEXT,
  context_resource_id TEXT,
  detail TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (workspace_key, id)
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_ws_res_entity
  ON workspace_resources(workspace_key, kind, entity_key) WHERE entity_key IS NOT NULL;
CREATE UNIQUE INDEX IF NOT EXISTS idx_ws_res_request
  ON workspace_resources(workspace_key, request_key) WHERE request_key IS NOT NULL;
`;
