import { type Connection, transaction } from '../../db/index.ts';
import type { AccessRegistry } from './access-registry.ts';
import type { AccessConnection } from './model.ts';
import {
  deleteConnection,
  insertConnection,
  listConnections,
  managedIds,
  markManaged,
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
  readonly #changed: () => void;
  readonly #registered = new Map<string, AccessConnection>();

  constructor(db: () => Connection, registry: AccessRegistry, changed: () => void) {
    this.#db = db;
    this.#registry = registry;
    this.#changed = changed;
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

  register(connection: AccessConnection): UserConnectionHandle {
    const db = this.#db();
    const { id } = connection;
    const stored = listConnections(db).find((row) => row.id === id);
    if (!this.#acceptable(connection, stored)) throw new Error('Invalid managed user connection');

    transaction(db, () => {
      if (stored) upsertConnections(db, [connection]);
      else insertConnection(db, connection);
      markManaged(db, id);
    });
    const { name, isDefault } = stored ?? connection;
    this.#registered.set(id, Object.freeze({ ...connection, name, isDefault }));
    this.#changed();

    let registered = true;
    return {
      unregister: ({ retain = false } = {}) => {
        if (!registered) return;
        registered = false;
        if (!retain) deleteConnection(this.#db(), id);
        this.#registered.delete(id);
        this.#changed();
      },
    };
  }

  #acceptable({ id, connectorId, owner, ref }: AccessConnection, stored: AccessConnection | undefined): boolean {
    if (owner !== 'user' || !this.#registry.connector(connectorId) || !id.startsWith(`${connectorId}:`)) return false;
    if (this.#registry.isBuiltIn(id) || this.#registered.has(id)) return false;
    return !stored || (stored.owner === 'user' && stored.connectorId === connectorId && stored.ref === ref);
  }
}
