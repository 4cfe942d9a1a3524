import type { SqliteSessionRepoOptions } from '@earendil-works/pi-session-backend-sqlite-node';
import {
  type Connection,
  keptStatement,
  type OpenOptions,
  openConnection,
  transaction,
} from '../../../../platform/db/index.ts';

type DatabaseFactory = SqliteSessionRepoOptions['databaseFactory'];
type ToolkitDatabase = Awaited<ReturnType<DatabaseFactory['open']>>;
type ToolkitStatement = ReturnType<ToolkitDatabase['prepare']>;

/** One more connection to `chat.db`, for the agent toolkit, which keeps its sessions in tables of its own there. */
export function openPiChatDatabase(
  path: string,
  options: OpenOptions,
  resolveDbKeyHex: () => string | null,
): Connection {
  return openConnection(path, resolveDbKeyHex(), options);
}

/** Gives the agent toolkit its database connections. */
export class ZivraSqliteFactory implements DatabaseFactory {
  readonly #open: (path: string, options: OpenOptions) => Connection;

  constructor(open: (path: string, options: OpenOptions) => Connection) {
    this.#open = open;
  }

  async open(path: string): Promise<ToolkitDatabase> {
    return adapt(this.#open(path, {}));
  }

  async openExisting(path: string): Promise<ToolkitDatabase> {
    return adapt(this.#open(path, { fileMustExist: true }));
  }

  async openReadOnly(path: string): Promise<ToolkitDatabase> {
    return adapt(this.#open(path, { fileMustExist: true, readonly: true }));
  }
}

function adapt(connection: Connection): ToolkitDatabase {
  return {
    exec: (sql) => void connection.exec(sql),
    prepare: (sql) => adaptStatement(connection, sql),
    // Both connections to the file write on one event loop: a transaction that waited would lock out the other one.
    transaction: (callback) => transaction(connection, callback),
    close: () => void connection.close(),
  };
}

/** The toolkit prepares its statements anew for each use. */
function adaptStatement(connection: Connection, sql: string): ToolkitStatement {
  const statement = keptStatement<unknown[], object>(connection, sql);
  return {
    run(...values) {
      const { changes, lastInsertRowid } = statement.run(...values);
      return { changes, lastInsertRowid: Number(lastInsertRowid) };
    },
    get: <Row extends object>(...values: unknown[]) => statement.get(...values) as Row | undefined,
    all: <Row extends object>(...values: unknown[]) => statement.all(...values) as Row[],
    iterate: <Row extends object>(...values: unknown[]) => statement.iterate(...values) as Iterable<Row>,
  };
}
