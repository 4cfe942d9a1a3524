import { basename } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { createLogger } from '../../logging/index.ts';

/** An open database file. */
export type Connection = Database.Database;

export interface DbConnectionOptions {
  path(): string;
  /** 64 hex characters, or null for a file that is not encrypted. */
  resolveKeyHex(): string | null;
  /** Brings the file's schema up to date. */
  migrate(connection: Connection): void;
}

const log = createLogger('db');

/** One database file, opened at its first use. */
export class DbConnection {
  readonly #options: DbConnectionOptions;
  #connection: Connection | null = null;

  constructor(options: DbConnectionOptions) {
    this.#options = options;
  }

  get(): Connection {
    this.#connection ??= open(this.#options);
    return this.#connection;
  }

  close(): void {
    this.#connection?.close();
    this.#connection = null;
  }
}

export function createDbConnection(options: DbConnectionOptions): DbConnection {
  return new DbConnection(options);
}

function open({ path, resolveKeyHex, migrate }: DbConnectionOptions): Connection {
  const file = path();
  const keyHex = resolveKeyHex();
  log.info(`opening ${basename(file)} (${keyHex ? 'encrypted' : 'plaintext'})`);
  const connection = new Database(file);
  if (keyHex) connection.pragma(`key = "x'${keyHex}'"`);
  connection.pragma('journal_mode = WAL');
  connection.pragma('foreign_keys = ON');
  migrate(connection);
  return connection;
}
