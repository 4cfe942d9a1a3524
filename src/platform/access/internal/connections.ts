import { type Connection, transaction } from '../../db/index.ts';
import type { AccessRegistry } from './access-registry.ts';
import { appScopeId, isAppScope } from './app-scope.ts';
import { canSetDefault } from './levels.ts';
import { ManagedUserConnections, type UserConnectionHandle } from './managed-user-connections.ts';
import { type AccessConnection, USER } from './model.ts';
import {
  deleteConnection,
  insertConnection,
  listConnections,
  readConnection,
  replaceConnection,
  resetAccess,
  setDefaultConnection,
  upsertConnections,
} from './store.ts';

/**
 * The resources that exist at the moment. The rows of an app or an account that is away stay stored, with the user's
 * decisions on them, but are not shown. Everything is read anew each time.
 */
export class Connections {
  readonly #db: () => Connection;
  readonly #registry: AccessRegistry;
  readonly #users: ManagedUserConnections;
  /** What hosts have registered as the data of an app. */
  readonly #owned = new Map<string, AccessConnection>();

  constructor(db: () => Connection, registry: AccessRegistry) {
    this.#db = db;
    this.#registry = registry;
    this.#users = new ManagedUserConnections(db, registry);
  }

  list(connectorId?: string): AccessConnection[] {
    return this.#shown(listConnections(this.#db(), connectorId));
  }

  find(id: string): AccessConnection | undefined {
    const stored = readConnection(this.#db(), id);
    return stored && this.#shown([stored])[0];
  }

  get(id: string): AccessConnection {
    const connection = this.find(id);
    if (!connection) throw new Error(`Unknown connection '${id}'`);
    return connection;
  }

  /** Whether a host registered the connection as the data of an app. */
  isOwned(id: string): boolean {
    return this.#owned.has(id);
  }

  /** Whether the user cannot remove the connection. */
  isManaged(id: string): boolean {
    return this.#registry.isBuiltIn(id) || this.isOwned(id) || this.#users.has(id);
  }

  /** Returns what withdraws them. Their rows and the levels on them stay. */
  registerOwned(owner: string, connections: readonly AccessConnection[]): () => void {
    const ids = new Set(connections.map((it) => it.id));
    if (ids.size < connections.length || !connections.every((it) => this.#isAcceptable(owner, it))) {
      throw new Error('Invalid owned connection registration');
    }
    upsertConnections(this.#db(), connections);
    for (const connection of connections) this.#owned.set(connection.id, Object.freeze({ ...connection }));
    return () => {
      for (const id of ids) this.#owned.delete(id);
    };
  }

  registerUser(connection: AccessConnection): UserConnectionHandle['unregister'] {
    return this.#users.register(connection);
  }

  add(connection: AccessConnection): void {
    const { id, connectorId } = connection;
    if (!this.#registry.connector(connectorId)) throw new Error(`Unknown connector '${connectorId}'`);
    if (this.find(id)) throw new Error(`A connection '${id}' exists`);
    insertConnection(this.#db(), connection);
  }

  /** Deletes the row, shown or not, and returns what it was. */
  delete(id: string, replacedBy?: string): AccessConnection | undefined {
    this.#refuseManaged(id);
    const db = this.#db();
    return transaction(db, () => {
      const stored = readConnection(db, id);
      if (replacedBy) replaceConnection(db, id, replacedBy);
      else deleteConnection(db, id);
      return stored;
    });
  }

  /** Deletes a connection that no sign-in keeps. */
  remove(id: string): void {
    const { connectorId, name } = this.get(id);
    this.#refuseManaged(id);
    if (this.#registry.connector(connectorId)?.add === 'sign-in') throw new Error(`Disconnect ${name} to remove it`);
    deleteConnection(this.#db(), id);
  }

  setDefault(id: string): void {
    const connection = this.get(id);
    if (isAppScope(connection)) throw new Error(`${connection.name} cannot be the default`);
    const connector = this.#registry.connector(connection.connectorId)!;
    const count = this.list(connector.id).filter((it) => !isAppScope(it)).length;
    if (!canSetDefault(connector, count)) throw new Error(`${connector.name} has no default connection`);
    setDefaultConnection(this.#db(), connector.id, id);
  }

  /** Forgets what the user decided and added. What is built in or registered at the moment stays. */
  reset(): void {
    const db = this.#db();
    const hosted = [...this.#owned.values(), ...this.#users.values()];
    transaction(db, () => {
      resetAccess(db, [...this.#registry.builtIns, ...hosted]);
      upsertConnections(db, hosted);
    });
  }

  #shown(connections: AccessConnection[]): AccessConnection[] {
    return this.#users.visible(connections).filter(({ id, connectorId, owner }) => {
      if (!this.#registry.connector(connectorId)) return false;
      if (owner === USER) return true;
      if (!this.#registry.available(owner)) return false;
      return this.#registry.isBuiltIn(id) || this.isOwned(id) || !this.#registry.app(owner)?.actions;
    });
  }

  #refuseManaged(id: string): void {
    if (this.#users.has(id)) throw new Error('A connection is managed by its host');
    if (this.isOwned(id)) throw new Error('An app connection is managed by its host');
    if (this.#registry.isBuiltIn(id)) throw new Error('A built-in connection cannot be removed');
  }

  #isAcceptable(owner: string, { id, connectorId, ref, ...connection }: AccessConnection): boolean {
    const scope = appScopeId(connectorId, owner);
    if (connection.owner !== owner || owner === USER || !this.#registry.connector(connectorId)) return false;
    if (id !== scope && !id.startsWith(`${scope}:`)) return false;
    if (this.isOwned(id) || this.#registry.isBuiltIn(id)) return false;
    const stored = readConnection(this.#db(), id);
    return !stored || (stored.owner === owner && stored.connectorId === connectorId && stored.ref === ref);
  }
}
