import Database from 'better-sqlite3-multiple-ciphers';

export type Connection = Database.Database;

/** Holds no secret that would open anything, only hashes. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE
  ) STRICT;
  CREATE TABLE IF NOT EXISTS sign_ins (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL,
    challenge TEXT NOT NULL,
    began_at INTEGER NOT NULL,
    guesses INTEGER NOT NULL DEFAULT 0,
    code_hash BLOB,
    link_hash BLOB
  ) STRICT;
  CREATE INDEX IF NOT EXISTS sign_ins_by_email ON sign_ins (email);
  CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts,
    access_hash BLOB NOT NULL,
    refresh_hash BLOB NOT NULL,
    former_refresh_hash BLOB,
    renewed_at INTEGER NOT NULL
  ) STRICT;
`;

/** `keyHex` are the 64 hex characters of the key that encrypts the file, or null. */
export function openDatabase(file: string, keyHex: string | null): Connection {
  const database = new Database(file);
  try {
    if (keyHex) database.pragma(`key = "x'${keyHex}'"`); // must come first
    database.pragma('journal_mode = WAL');
    database.pragma('secure_delete = ON');
    database.exec(SCHEMA);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
