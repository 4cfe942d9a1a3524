export const VFS_SCHEMA = `
CREATE TABLE IF NOT EXISTS vfs_mounts (
  path TEXT PRIMARY KEY,
  read_only INTEGER NOT NULL CHECK (read_only IN (0, 1))
);
CREATE TABLE IF NOT EXISTS vfs_nodes (
  id TEXT PRIMARY KEY,
  mount_path TEXT NOT NULL REFERENCES vfs_mounts(path),
  parent_id TEXT,
  name TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('file', 'directory')),
  revision TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  UNIQUE (mount_path, id),
  UNIQUE (parent_id, name),
  FOREIGN KEY (mount_path, parent_id) REFERENCES vfs_nodes(mount_path, id) ON DELETE CASCADE
);
CREATE UNIQUE INDEX IF NOT EXISTS vfs_root ON vfs_nodes(mount_path) WHERE parent_id IS NULL;
CREATE INDEX IF NOT EXISTS vfs_children ON vfs_nodes(parent_id, name);
-- The first 64 KiB of a file, or all of it where nothing was written to it since files were stored in pieces.
CREATE TABLE IF NOT EXISTS vfs_files (
  node_id TEXT PRIMARY KEY REFERENCES vfs_nodes(id) ON DELETE CASCADE,
  body BLOB NOT NULL
);
-- The rest, 64 KiB at a time. SQLite writes a body anew as a whole, so an append to a large one would take long.
CREATE TABLE IF NOT EXISTS vfs_pieces (
  node_id TEXT NOT NULL REFERENCES vfs_nodes(id) ON DELETE CASCADE,
  start INTEGER NOT NULL,
  body BLOB NOT NULL,
  PRIMARY KEY (node_id, start)
);
-- Each write adds up all sizes. Without the indexes that reads every small body on the disk.
CREATE INDEX IF NOT EXISTS vfs_sizes ON vfs_files(length(body));
CREATE INDEX IF NOT EXISTS vfs_piece_sizes ON vfs_pieces(length(body));
CREATE TABLE IF NOT EXISTS vfs_receipts (
  caller TEXT NOT NULL,
  request_key TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  result_json TEXT NOT NULL,
  PRIMARY KEY (caller, request_key)
);
`;
