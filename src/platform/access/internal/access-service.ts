import type { AccessState } from '../../../shared/access-state.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import type { RegistrationHandle } from '../../registry/index.ts';
import { type AccessPart, AccessRegistry, type RegisteredAction } from './access-registry.ts';
import { appScopeId, crossApp, isAppScope, visibleTo } from './app-scope.ts';
import { type AccessEdit, checkedEdit, writeConnectionLevel, writeLevel } from './changes.ts';
import { canSetDefault, foreignAppData, foreignDefault, resolveLevel, usableActions } from './levels.ts';
import { ManagedUserConnections, type UserConnectionHandle } from './managed-user-connections.ts';
import type { AccessApp, AccessConnection, AccessLevel, AccessRegistration, ConnectorManifest } from './model.ts';
import { accessState } from './state.ts';
import {
  bumpPolicyVersion,
  deleteAppAccess,
  deleteConnection,
  hasAppAccess,
  insertConnection,
  listConnections,
  readPolicyVersion,
  resetAccess,
  setDefaultConnection,
  storedLevel,
  upsertConnections,
} from './store.ts';

const log = createLogger('access');

/**
 * Answers whether an app may do something on a resource, and keeps what the user decided.
 * Every change raises the policy version by one and then tells the listeners, inside the changing call.
 */
export class AccessService {
  readonly registry: AccessRegistry;
  readonly #db: () => Connection;
  readonly #userConnections: ManagedUserConnections;
  readonly #owned = new Map<string, AccessConnection>();
  readonly #disabled = new Set<string>();
  readonly #changeListeners = new Listeners();
  readonly #resetListeners = new Listeners();

  constructor(db: () => Connection, registration: AccessRegistration) {
    this.#db = db;
    this.registry = new AccessRegistry(registration);
    this.#userConnections = new ManagedUserConnections(db, this.registry, () => this.#changed());
  }

  check(appId: string, connectionId: string, actionId: string): AccessLevel {
    return this.checkerFor(appId, this.connections())(connectionId, actionId);
  }

  /**
   * `check` for many levels of one app. The visible connections are read once, by the caller,
   * so it serves only until other code can run.
   */
  checkerFor(
    appId: string,
    visible: readonly AccessConnection[],
  ): (connectionId: string, actionId: string) => AccessLevel {
    const app = this.registry.app(appId);
    if (!app || !this.available(appId)) return () => 'off';
    const db = this.#db();
    const connections = new Map(visible.map((it) => [it.id, it]));
    return (connectionId, actionId) => {
      const registered = this.registry.action(actionId);
      let connection = connections.get(connectionId);
      if (connection && !isAppScope(connection) && crossApp(app, connection.connectorId)) {
        connection = connections.get(appScopeId(connection.connectorId, connection.owner));
      }
      if (!registered || !connection) return 'off';
      const { action, connector } = registered;
      if (connection.connectorId !== connector.id || !app.connectors.includes(connector.id)) return 'off';
      if (!visibleTo(app, connection)) return 'off';
      if (!this.usableActions(app, connector, connection).includes(actionId)) return 'off';
      return resolveLevel({
        owner: connection.owner === appId,
        stored: storedLevel(db, appId, connection.id, actionId),
        appDefault: foreignAppData(app, connection, this.isOwned(connection.id))
          ? foreignDefault(app)
          : app.appDefaults?.[actionId],
        action,
      });
    };
  }

  /** The connection of a call whose entry does not name one itself. */
  resolveConnection(actionId: string, args: unknown): AccessConnection | null {
    const registered = this.registry.action(actionId);
    if (!registered) return null;
    const candidates = this.connections(registered.connector.id).filter((it) => !isAppScope(it));
    const selector =
      typeof args === 'object' && args !== null ? (args as { connection?: unknown }).connection : undefined;
    if (selector === undefined) return candidates.find((it) => it.isDefault) ?? candidates[0] ?? null;
    if (typeof selector !== 'string') return null;
    const name = selector.toLowerCase();
    return (
      candidates.find((it) => it.id === selector) ?? candidates.find((it) => it.name.toLowerCase() === name) ?? null
    );
  }

  /** Read anew on every call, so every answer reflects what is stored at this moment. */
  connections(connectorId?: string): AccessConnection[] {
    return this.#userConnections
      .visible(listConnections(this.#db()))
      .filter((it) => (!connectorId || it.connectorId === connectorId) && this.#isShown(it));
  }

  usableActions(app: AccessApp, connector: ConnectorManifest, connection: AccessConnection): string[] {
    return usableActions(app, connector, connection, this.isOwned(connection.id));
  }

  action(id: string): RegisteredAction | undefined {
    return this.registry.action(id);
  }

  /** Nothing for a tool that access does not gate. */
  actionForTool(name: string): RegisteredAction | undefined {
    return this.registry.actionForTool(name);
  }

  appName(appId: string): string {
    return this.registry.app(appId)?.name ?? appId;
  }

  actionLabel(actionId: string): string {
    return this.registry.action(actionId)?.action.label ?? actionId;
  }

  available(appId: string): boolean {
    return this.registry.app(appId) !== undefined && !this.#disabled.has(appId);
  }

  hasRetainedIdentity(appId: string): boolean {
    return this.registry.app(appId) !== undefined || hasAppAccess(this.#db(), appId);
  }

  policyVersion(): number {
    return readPolicyVersion(this.#db());
  }

  state(): AccessState {
    return transaction(this.#db(), () => accessState(this)); // its many small reads take the file's lock once
  }

  /** Whether the user cannot remove the connection. */
  isManaged(connectionId: string): boolean {
    return (
      this.registry.isBuiltIn(connectionId) || this.isOwned(connectionId) || this.#userConnections.has(connectionId)
    );
  }

  /** Whether a host registered the connection as the data of an app. */
  isOwned(connectionId: string): boolean {
    return this.#owned.has(connectionId);
  }

  ensureBuiltIns(): void {
    upsertConnections(this.#db(), this.registry.builtIns);
  }

  register(part: AccessPart): RegistrationHandle {
    const handle = this.registry.register(part);
    for (const app of part.apps ?? []) this.#disabled.delete(app.id);
    this.#changed();
    return this.#once(() => handle.unregister());
  }

  registerOwnedConnections(owner: string, connections: readonly AccessConnection[]): RegistrationHandle {
    this.#refuseForeignRows(owner, connections);
    upsertConnections(this.#db(), connections);
    for (const connection of connections) this.#owned.set(connection.id, Object.freeze({ ...connection }));
    this.#changed();
    return this.#once(() => {
      for (const { id } of connections) this.#owned.delete(id);
    });
  }

  registerUserConnection(connection: AccessConnection): UserConnectionHandle {
    return this.#userConnections.register(connection);
  }

  /** No new call of the app is admitted from now on, until it is registered anew. */
  disableApp(appId: string): void {
    this.#disabled.add(appId);
    this.#changed();
  }

  purgeApp(appId: string): void {
    deleteAppAccess(this.#db(), appId);
    this.#changed();
  }

  /** Writes nothing when the sender saw an older version, and answers a repeated request with its first result. */
  edit(input: AccessEdit, now: string): { policyVersion: number } {
    const { policyVersion, isRepeat } = checkedEdit(this, this.#db(), input, now);
    if (!isRepeat) this.#changeListeners.emit();
    return { policyVersion };
  }

  setLevel(appId: string, connectionId: string, actionId: string, level: AccessLevel): void {
    writeLevel(this, this.#db(), { appId, connectionId, actionId, level });
    this.#changed();
  }

  setConnectionLevel(appId: string, connectionId: string, level: AccessLevel): void {
    writeConnectionLevel(this, this.#db(), { appId, connectionId, level });
    this.#changed();
  }

  setDefault(connectionId: string): void {
    const connection = this.#visible(connectionId);
    if (isAppScope(connection)) throw new Error(`${connection.name} cannot be the default`);
    const connector = this.registry.connector(connection.connectorId)!;
    const count = this.connections(connector.id).filter((it) => !isAppScope(it)).length;
    if (!canSetDefault(connector, count)) throw new Error(`${connector.name} has no default connection`);
    setDefaultConnection(this.#db(), connector.id, connectionId);
    this.#changed();
  }

  addConnection(connection: AccessConnection): void {
    const { id, connectorId } = connection;
    if (!this.registry.connector(connectorId)) throw new Error(`Unknown connector '${connectorId}'`);
    if (this.connections().some((it) => it.id === id)) throw new Error(`A connection '${id}' exists`);
    insertConnection(this.#db(), connection);
    log.info(`connection added (connector=${connectorId})`);
    this.#changed();
  }

  deleteConnection(id: string): void {
    this.#refuseManaged(id);
    const stored = listConnections(this.#db()).find((it) => it.id === id);
    if (!stored) return;
    deleteConnection(this.#db(), id);
    log.info(`connection deleted (connector=${stored.connectorId})`);
    this.#changed();
  }

  remove(connectionId: string): void {
    const connection = this.#visible(connectionId);
    this.#refuseManaged(connectionId);
    if (this.registry.connector(connection.connectorId)?.add === 'sign-in') {
      throw new Error(`Disconnect ${connection.name} to remove it`);
    }
    deleteConnection(this.#db(), connectionId);
    this.#changed();
  }

  /** Back to the defaults. What services have registered stays; the reset listeners add again what is theirs. */
  reset(): void {
    const db = this.#db();
    const hosted = [...this.#owned.values(), ...this.#userConnections.values()];
    transaction(db, () => {
      resetAccess(db, [...this.registry.builtIns, ...hosted]);
      upsertConnections(db, hosted);
    });
    this.#changed();
    this.#resetListeners.emit();
  }

  onChange(listener: () => void): () => void {
    return this.#changeListeners.listen(listener);
  }

  onReset(listener: () => void): () => void {
    return this.#resetListeners.listen(listener);
  }

  /** The rows of an app that is gone, or of data it no longer has, stay stored but are not shown. */
  #isShown({ id, connectorId, owner }: AccessConnection): boolean {
    if (!this.registry.connector(connectorId)) return false;
    if (owner === 'user') return true;
    if (!this.available(owner)) return false;
    return this.registry.isBuiltIn(id) || this.isOwned(id) || !this.registry.app(owner)?.actions;
  }

  #visible(connectionId: string): AccessConnection {
    const connection = this.connections().find(({ id }) => id === connectionId);
    if (!connection) throw new Error(`Unknown connection '${connectionId}'`);
    return connection;
  }

  #refuseManaged(id: string): void {
    if (this.#userConnections.has(id)) throw new Error('A connection is managed by its host');
    if (this.isOwned(id)) throw new Error('An app connection is managed by its host');
    if (this.registry.isBuiltIn(id)) throw new Error('A built-in connection cannot be removed');
  }

  #refuseForeignRows(owner: string, connections: readonly AccessConnection[]): void {
    const stored = new Map(listConnections(this.#db()).map((row) => [row.id, row]));
    const seen = new Set<string>();
    for (const it of connections) {
      const scope = appScopeId(it.connectorId, owner);
      const row = stored.get(it.id);
      const acceptable =
        it.owner === owner &&
        owner !== 'user' &&
        this.registry.connector(it.connectorId) &&
        (it.id === scope || it.id.startsWith(`${scope}:`)) &&
        !seen.has(it.id) &&
        !this.isOwned(it.id) &&
        !this.registry.isBuiltIn(it.id) &&
        (!row || (row.owner === owner && row.connectorId === it.connectorId && row.ref === it.ref));
      if (!acceptable) throw new Error('Invalid owned connection registration');
      seen.add(it.id);
    }
  }

  #once(undo: () => void): RegistrationHandle {
    let registered = true;
    return {
      unregister: () => {
        if (!registered) return;
        registered = false;
        undo();
        this.#changed();
      },
    };
  }

  #changed(): void {
    try {
      bumpPolicyVersion(this.#db());
    } catch (error) {
      // The change itself is stored; the listeners must hear of it all the same.
      log.warn(`access policy version not saved (${error instanceof Error ? error.constructor.name : 'error'})`);
    }
    this.#changeListeners.emit();
  }
}
