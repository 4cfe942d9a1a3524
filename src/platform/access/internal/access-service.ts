import type { AccessState } from '../../../shared/access-state.ts';
import { errorKind } from '../../../shared/error-message.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { onOneLine } from '../../../shared/plain-characters.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import type { RegistrationHandle } from '../../registry/index.ts';
import { type AccessPart, AccessRegistry, type RegisteredAction } from './access-registry.ts';
import { appScopeId, crossApp, isAppScope } from './app-scope.ts';
import {
  type AccessEdit,
  type ConnectorOff,
  checkedEdit,
  type LevelChange,
  limitNewActions,
  turnOffConnector,
  turnOffUnasked,
  writeChange,
} from './changes.ts';
import { Connections } from './connections.ts';
import { levelsOn, type StoredLevels } from './levels.ts';
import type { UserConnectionHandle } from './managed-user-connections.ts';
import type { AccessApp, AccessConnection, AccessLevel, AccessRegistration } from './model.ts';
import { accessState } from './state.ts';
import {
  bumpPolicyVersion,
  deleteAppAccess,
  hasAppAccess,
  readPolicyVersion,
  storedLevel,
  upsertConnections,
} from './store.ts';

const log = createLogger('access');

/**
 * Answers whether an app may do something on a resource, and keeps what the user decided.
 * Every change raises the policy version by one and then tells the listeners, inside the changing call.
 */
export class AccessService {
  readonly #db: () => Connection;
  readonly #registry: AccessRegistry;
  readonly #connections: Connections;
  readonly #changeListeners = new Listeners();
  readonly #resetListeners = new Listeners();

  constructor(db: () => Connection, registration: AccessRegistration) {
    this.#db = db;
    this.#registry = new AccessRegistry(registration);
    this.#connections = new Connections(db, this.#registry);
  }

  /** Reads what is stored at this moment, so an answer holds only until other code can run. */
  check(appId: string, connectionId: string, actionId: string): AccessLevel {
    const app = this.#registry.app(appId);
    const registered = this.#registry.action(actionId);
    if (!app || !registered || !this.available(appId)) return 'off';
    const { action, connector } = registered;
    const connection = this.#decidingConnection(app, connectionId);
    if (connection?.connectorId !== connector.id || !app.connectors.includes(connector.id)) return 'off';
    const isOwned = this.#connections.isOwned(connection.id);
    const stored: StoredLevels = (...ids) => storedLevel(this.#db(), ...ids);
    return levelsOn(app, { actions: [action] }, connection, isOwned, stored)[0]?.level ?? 'off';
  }

  available(appId: string): boolean {
    return this.#registry.available(appId);
  }

  /** The resources that exist at this moment, in the order in which they came. */
  connections(connectorId?: string): AccessConnection[] {
    return this.#connections.list(connectorId);
  }

  /** The connection of a call whose entry does not name one itself. */
  resolveConnection(actionId: string, args: unknown): AccessConnection | null {
    const registered = this.action(actionId);
    if (!registered) return null;
    const candidates = this.connections(registered.connector.id).filter((it) => !isAppScope(it));
    const selector =
      typeof args === 'object' && args !== null ? (args as { connection?: unknown }).connection : undefined;
    if (selector === undefined) return candidates.find((it) => it.isDefault) ?? candidates[0] ?? null;
    if (typeof selector !== 'string') return null;
    const name = selector.toLowerCase();
    const [ofAccount, another] = candidates.filter((it) => it.account?.toLowerCase() === name);
    return (
      candidates.find((it) => it.id === selector) ??
      candidates.find((it) => it.name.toLowerCase() === name) ??
      (another ? null : (ofAccount ?? null))
    );
  }

  action(id: string): RegisteredAction | undefined {
    return this.#registry.action(id);
  }

  /** Nothing for a tool that access does not gate. */
  actionForTool(name: string): RegisteredAction | undefined {
    return this.#registry.actionForTool(name);
  }

  /**
   * As questions to the user show it: on one line, and without the marks that would turn the words around it. Apps that
   * call themselves alike have their ids beside the name.
   */
  appName(appId: string): string {
    const name = onOneLine(this.#registry.app(appId)?.name ?? '');
    if (!name) return appId;
    const isShared = this.#registry.apps().some((it) => it.id !== appId && looksLike(it.name, name));
    return isShared ? `${name} (${appId})` : name;
  }

  connectionName(connectionId: string): string {
    return onOneLine(this.#connections.find(connectionId)?.name ?? '') || connectionId;
  }

  actionLabel(actionId: string): string {
    return this.action(actionId)?.action.label ?? actionId;
  }

  /** Whether anything of the app is left, so that no other app may take its id. */
  hasRetainedIdentity(appId: string): boolean {
    return this.#registry.app(appId) !== undefined || hasAppAccess(this.#db(), appId);
  }

  policyVersion(): number {
    return readPolicyVersion(this.#db());
  }

  state(): AccessState {
    return transaction(this.#db(), () => accessState(this.#db(), this.#registry, this.#connections));
  }

  ensureBuiltIns(): void {
    upsertConnections(this.#db(), this.#registry.builtIns);
  }

  register(part: AccessPart): RegistrationHandle {
    const { unregister } = this.#registry.register(part);
    return this.#registered(unregister);
  }

  /** For the data of an app, by the service that keeps it. Rows and levels outlive the registration. */
  registerOwnedConnections(owner: string, connections: readonly AccessConnection[]): RegistrationHandle {
    return this.#registered(this.#connections.registerOwned(owner, connections));
  }

  /** For a resource of the user that comes and goes with a service: an account, a mount, a device. */
  registerUserConnection(connection: AccessConnection): UserConnectionHandle {
    return this.#registered(this.#connections.registerUser(connection));
  }

  /** No new call of the app is admitted from now on, until it is registered anew. */
  disableApp(appId: string): void {
    this.#registry.disableApp(appId);
    this.#changed();
  }

  purgeApp(appId: string): void {
    deleteAppAccess(this.#db(), appId);
    this.#changed();
  }

  /** Writes nothing when the sender saw an older version, and answers a repeated request with its first result. */
  edit(input: AccessEdit, now: string): { policyVersion: number } {
    const { policyVersion, isRepeat } = checkedEdit(this.#db(), input, now, (change) => this.#write(change));
    if (!isRepeat) this.#changeListeners.emit();
    return { policyVersion };
  }

  setLevel(appId: string, connectionId: string, actionId: string, level: AccessLevel): void {
    this.#write({ appId, connectionId, actionId, level });
    this.#changed();
  }

  setConnectionLevel(appId: string, connectionId: string, level: AccessLevel): void {
    this.#write({ appId, connectionId, level });
    this.#changed();
  }

  /**
   * For an update, before it may call. What the app did not ask for until now waits for the user, and is off where the
   * user has turned off all else of the connector. Of an app that the user has not seen, all that cannot ask is off.
   */
  limitNewActions(app: AccessApp, known: readonly string[], isUnseen: boolean): void {
    turnOffUnasked(this.#db(), this.#registry, app, { known, isUnseen });
    limitNewActions(this.#db(), this.#registry, this.#connections, app, known);
    this.#changed();
  }

  setDefault(connectionId: string): void {
    this.#connections.setDefault(connectionId);
    this.#changed();
  }

  addConnection(connection: AccessConnection): void {
    this.#connections.add(connection);
    log.info(`connection added (connector=${connection.connectorId})`);
    this.#changed();
  }

  /** What the user has set for it goes, too, or passes to the connection that replaces it. */
  deleteConnection(id: string, replacedBy?: string): void {
    const deleted = this.#connections.delete(id, replacedBy);
    if (!deleted) return;
    log.info(`connection deleted (connector=${deleted.connectorId})`);
    this.#changed();
  }

  remove(connectionId: string): void {
    this.#connections.remove(connectionId);
    this.#changed();
  }

  /** Back to the defaults. What services have registered stays; the reset listeners add again what is theirs. */
  reset(): void {
    this.#connections.reset();
    this.#changed();
    this.#resetListeners.emit();
  }

  onChange(listener: () => void): () => void {
    return this.#changeListeners.listen(listener);
  }

  onReset(listener: () => void): () => void {
    return this.#resetListeners.listen(listener);
  }

  /** An app that works across apps uses a collection at the level of its owner's scope. */
  #decidingConnection(app: AccessApp, id: string): AccessConnection | undefined {
    const connection = this.#connections.find(id);
    if (!connection || isAppScope(connection) || !crossApp(app, connection.connectorId)) return connection;
    return this.#connections.find(appScopeId(connection.connectorId, connection.owner));
  }

  #write(change: LevelChange | ConnectorOff): void {
    if ('connectorId' in change) turnOffConnector(this.#db(), this.#registry, this.#connections, change);
    else writeChange(this.#db(), this.#registry, this.#connections, change);
  }

  /** The handle acts once, but a withdrawal that fails can be tried again. */
  #registered<Options extends unknown[]>(
    withdraw: (...options: Options) => void,
  ): { unregister(...options: Options): void } {
    this.#changed();
    let isRegistered = true;
    return {
      unregister: (...options) => {
        if (!isRegistered) return;
        withdraw(...options);
        isRegistered = false;
        this.#changed();
      },
    };
  }

  #changed(): void {
    try {
      bumpPolicyVersion(this.#db());
    } catch (error) {
      // The change itself is stored; the listeners must hear of it all the same.
      log.warn(`access policy version not saved (${errorKind(error)})`);
    }
    this.#changeListeners.emit();
  }
}

/** Whether the user could take one name for the other. */
function looksLike(one: string, other: string): boolean {
  const [a, b] = [one, other].map((it) =>
    onOneLine(it.replace(/\p{Default_Ignorable_Code_Point}/gu, '')).toLowerCase(),
  );
  return a === b;
}
