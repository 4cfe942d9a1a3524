import type { Connection } from './connection.ts';

/** Runs `fn` in one transaction, or in a savepoint when the connection is already inside one. `fn` must not wait. */
export function transaction<Result>(connection: Connection, fn: () => Result): Result {
  return connection.transaction(fn)();
}
