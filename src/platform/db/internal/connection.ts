import { statSync } from 'node:fs';
import { basename } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/index.ts';
import { isEncryptedOnDisk } from './header.ts';

/** An open database file. */
export type Connection = Database.Database;

export interface DbConnectionOptions {
  path(): string;
  /** 64 hex characters, or null for a file that is not encrypted. */
  resolveKeyHex(): string | null;
  /** Brings the file's schema up to date. Runs on every open. */
  migrate(connection: Connection): void;
}

export type OpenOptions = Pick<Database.Options, 'fileMustExist' | 'readonly'>;

const log = createLogger('db');

/** One database file, opened at its first use. */
export class DbConnection {
  readonly #options: DbConnectionOptions;
  #open: { connection: Connection; name: string; isKeyed: boolean; isConfirmedEncrypted: boolean } | null = null;

  constructor(options: DbConnectionOptions) {
    this.#options = options;
  }

  /** The open connection. After a failure the next call tries again. */
  get(): Connection {
    if (this.#open) return this.#open.connection;
    const path = this.#options.path();
    const keyHex = this.#options.resolveKeyHex();
    const name = basename(path);
    log.info(`opening ${name} (${keyHex ? 'encrypted' : 'plaintext'})`);
    try {
      const connection = openAndMigrate(path, keyHex, this.#options.migrate);
      this.#open = { connection, name, isKeyed: keyHex !== null, isConfirmedEncrypted: false };
      log.info(`${name} ready`);
      return connection;
    } catch (error) {
      log.error(`failed to open ${name}:`, errorMessage(error));
      throw error;
    }
  }

  /** True only when the file was opened with a key and what lies on disk is not plain SQLite. */
  isEncrypted(): boolean {
    if (!this.#open?.isKeyed) return false;
    this.#open.isConfirmedEncrypted ||= isEncryptedOnDisk(this.#open.connection);
    return this.#open.isConfirmedEncrypted;
  }

  close(): void {
    if (!this.#open) return;
    const { connection, name } = this.#open;
    this.#open = null;
    connection.close();
    log.info(`${name} closed`);
  }
}

export function createDbConnection(options: DbConnectionOptions): DbConnection {
  return new DbConnection(options);
}

function openAndMigrate(path: string, keyHex: string | null, migrate: (connection: Connection) => void): Connection {
  const connection = openConnection(path, keyHex);
  try {
    // A change of the mode writes to the file, and `migrate` may refuse a file that is not new.
    const isNew = connection.pragma('page_count', { simple: true }) === 0;
    if (isNew) connection.pragma('journal_mode = WAL');
    migrate(connection);
    if (!isNew) connection.pragma('journal_mode = WAL');
    return connection;
  } catch (error) {
    closeRefused(connection, keyHex);
    throw error;
  }
}

/** Opens a file with its key, proves that the key reads it, and makes the connection as careful as all others. */
export function openConnection(path: string, keyHex: string | null, options?: OpenOptions): Connection {
  const connection = new Database(path, options);
  try {
    if (keyHex) setKey(connection, keyHex);
    connection.prepare('SELECT count(*) FROM sqlite_master').get();
    connection.pragma('foreign_keys = ON');
    connection.pragma('secure_delete = ON'); // the engine overwrites what is deleted by itself only with a key
    connection.pragma('wal_autocheckpoint = 250'); // the usual 1,000 pages hold main for over 10 ms at a time
    connection.pragma('temp_store = MEMORY'); // its temporary files are not encrypted, and hold rows that it sorts
    return connection;
  } catch (error) {
    closeRefused(connection, keyHex);
    throw keyHex ? new Error(`${basename(path)} cannot be opened with the key`, { cause: error }) : error;
  }
}

/** Must be the first statement. In this form the engine takes the 32 bytes as they are and derives nothing from them. */
function setKey(connection: Connection, keyHex: string): void {
  connection.pragma(`key = "x'${keyHex}'"`);
}

/**
 * Closes a connection and leaves its file as it was. The last connection to close folds a WAL that a crash left
 * behind into the file, unless that connection is a read-only one.
 */
function closeRefused(connection: Connection, keyHex: string | null): void {
  const path = connection.name;
  let reader: Connection | null = null;
  try {
    if (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size) {
      reader = new Database(path, { readonly: true });
      if (keyHex) setKey(reader, keyHex);
      reader.pragma('user_version'); // holds the file from here on
    }
  } catch {
    // The file may be unreadable, which is why it is refused.
  } finally {
    connection.close();
    reader?.close();
  }
}
