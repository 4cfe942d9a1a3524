/*
 * Holds the tables of the chat as SQL text, and the steps that bring an older `chat_messages`
 * table up to the same columns. Messages belong to a conversation; images, file transfers and file
 * requests belong to both a conversation and a message, and their foreign keys delete them along
 * with either. The statements can be run again, since they create only what does not exist yet.
 */
import { addMissingColumn, type Connection } from '../db/index.ts';

/**
 * A column added to a table here does not reach a database that already has the table, so it needs
 * a migration as well. `chat_main` holds at most one row, because its primary key may only be 1.
 * Its `conversation_id` is no foreign key: deleting the conversation leaves the row in place.
 */
export const CHAT_STORE_SCHEMA = `
CREATE TABLE IF NOT EXISTS chat_conversations (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  session_id TEXT NOT NULL UNIQUE,
  model TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS chat_conversations_recent ON chat_conversations(updated_at DESC, id DESC);
CREATE TABLE IF NOT EXISTS chat_messages (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES chat_conversations(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('user', 'assistant')),
  text TEXT,
  sent_text TEXT,
  thinking TEXT NOT NULL DEFAULT '',
  run_id TEXT,
  tools_json TEXT NOT NULL DEFAULT '[]',
  error TEXT,
  request_key TEXT UNIQUE,
  created_at INTEGER NOT NULL,
  UNIQUE (conversation_id, seq)
);
-- Each start looks for the answers that were live. Without the index that reads the whole history.
CREATE INDEX IF NOT EXISTS chat_messages_open ON chat_messages(created_at, seq) WHERE text IS NULL;
CREATE TABLE IF NOT EXISTS chat_images (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES chat_conversations(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL REFERENCES chat_messages(id) ON DELETE CASCADE,
  call_id TEXT NOT NULL,
  width INTEGER NOT NULL,
  height INTEGER NOT NULL,
  sha256 TEXT NOT NULL,
  bytes BLOB NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS chat_images_message ON chat_images(message_id, created_at);
CREATE INDEX IF NOT EXISTS chat_images_conversation ON chat_images(conversation_id, created_at);
CREATE TABLE IF NOT EXISTS chat_main (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  conversation_id TEXT NOT NULL UNIQUE,
  reserved_at INTEGER NOT NULL
);
`;

/**
 * A file may have up to 1048576 bytes, which is 1024 × 1024; one byte more and the insert fails.
 * `received_at` may be null, unlike `created_at`.
 */
export const CHAT_FILE_TRANSFER_SCHEMA = `
CREATE TABLE IF NOT EXISTS chat_file_transfers (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES chat_conversations(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL REFERENCES chat_messages(id) ON DELETE CASCADE,
  call_id TEXT NOT NULL,
  target_fingerprint TEXT NOT NULL,
  source_path TEXT NOT NULL,
  source_revision TEXT NOT NULL,
  name TEXT NOT NULL,
  media_type TEXT NOT NULL,
  sha256 TEXT NOT NULL,
  bytes BLOB NOT NULL CHECK (length(bytes) <= 1048576),
  request_key TEXT NOT NULL UNIQUE,
  created_at INTEGER NOT NULL,
  received_at INTEGER
);
CREATE INDEX IF NOT EXISTS chat_file_transfers_message ON chat_file_transfers(message_id, created_at);
CREATE INDEX IF NOT EXISTS chat_file_transfers_conversation ON chat_file_transfers(conversation_id);
`;

/**
 * One call of a message can have only one request, and a request key can't be used twice.
 */
export const CHAT_FILE_REQUEST_SCHEMA = `
CREATE TABLE IF NOT EXISTS chat_file_requests (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES chat_conversations(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL REFERENCES chat_messages(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL,
  call_id TEXT NOT NULL,
  source_path TEXT NOT NULL,
  source_revision TEXT NOT NULL,
  request_key TEXT NOT NULL UNIQUE,
  requested_target TEXT,
  selected_target TEXT,
  problem TEXT,
  created_at INTEGER NOT NULL,
  UNIQUE (message_id, call_id)
);
CREATE INDEX IF NOT EXISTS chat_file_requests_conversation ON chat_file_requests(conversation_id);
`;

/**
 * The default is needed because existing rows must get a value for a NOT NULL column; they get the
 * empty text.
 */
export function migrateChatThinking(connection: Connection): void {
  addMissingColumn(connection, 'chat_messages', 'thinking', "TEXT NOT NULL DEFAULT ''");
}

/**
 * Older rows keep null here, as the column has no default.
 */
export function migrateChatSentText(connection: Connection): void {
  addMissingColumn(connection, 'chat_messages', 'sent_text', 'TEXT');
}
