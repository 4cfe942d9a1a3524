import { type Connection, transaction } from '../../db/index.ts';
import type { AccessRegistry } from './access-registry.ts';
import { type AccessConnection, USER } from './model.ts';
import {
  deleteConnection,
  insertConnection,
  managedIds,
  markManaged,
  readConnection,
  upsertConnections,
} from './store.ts';

export interface UserConnectionHandle {
  /** With `retain` the row and its levels stay, hidden, until the same id is registered again. */
  unregister(options?: { retain?: boolean }): void;
}

/** The user's resources whose coming and going belongs to a service of the program: accounts, mounts, devices. */
export class ManagedUserConnections {
  readonly #db: () => Connection;
  readonly #registry: AccessRegistry;
  readonly #registered = new Map<string, AccessConnection>();

  constructor(db: () => Connection, registry: AccessRegistry) {
    this.#db = db;
    this.#registry = registry;
  }

  has(id: string): boolean {
    return this.#registered.has(id);
  }

  values(): AccessConnection[] {
    return [...this.#registered.values()];
  }

  /** Leaves out the rows that are kept for a resource which is not there at the moment. */
  visible(connections: readonly AccessConnection[]): AccessConnection[] {
    const managed = managedIds(this.#db());
    return connections.filter(({ id }) => !managed.has(id) || this.#registered.has(id));
  }

  /** Returns what withdraws the connection. */
  register(connection: AccessConnection): UserConnectionHandle['unregister'] {
    const db = this.#db();
    const { id } = connection;
    const stored = readConnection(db, id);
    if (!this.#isAcceptable(connection, stored)) throw new Error('Invalid managed user connection');

    transaction(db, () => {
      if (stored) upsertConnections(db, [connection]);
      else insertConnection(db, connection);
      markManaged(db, id);
    });
    const { name, isDefault } = stored ?? connection;
    this.#registered.set(id, Object.freeze({ ...connection, name, isDefault }));
    return ({ retain = false } = {}) => {
      if (!retain) deleteConnection(this.#db(), id);
      this.#registered.delete(id);
    };
  }

  #isAcceptable({ id, connectorId, owner, ref }: AccessConnection, stored: AccessConnection | undefined): boolean {
    if (owner !== USER || !this.#registry.connector(connectorId) || !id.startsWith(`${connectorId}:`)) return false;
    if (this.#registry.isBuiltIn(id) || this.#registered.has(id)) return false;
    return !stored || (stored.owner === USER && stored.connectorId === connectorId && stored.ref === ref);
  }
}
