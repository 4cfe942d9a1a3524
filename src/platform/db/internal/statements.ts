import type { Statement } from 'better-sqlite3-multiple-ciphers';
import type { Connection } from './connection.ts';

const statements = new WeakMap<Connection, Map<string, Statement<unknown[], unknown>>>();

/**
 * A statement that is made once for each connection, for what runs all the time. Making one takes longer than running
 * it. It gives whole rows; its users must not change that.
 */
export function keptStatement<Values extends unknown[], Row>(
  connection: Connection,
  sql: string,
): Statement<Values, Row> {
  let own = statements.get(connection);
  if (!own) {
    own = new Map();
    statements.set(connection, own);
  }
  let statement = own.get(sql);
  if (!statement) {
    statement = connection.prepare<unknown[], unknown>(sql);
    own.set(sql, statement);
  }
  return statement as unknown as Statement<Values, Row>;
}
