import type { RegistrationHandle } from '../../registry/index.ts';
import { levelsOf, manifestDefault } from './levels.ts';
import {
  type AccessApp,
  type AccessConnection,
  type AccessRegistration,
  type ConnectorAction,
  type ConnectorManifest,
  USER,
} from './model.ts';

export interface RegisteredAction {
  action: ConnectorAction;
  connector: ConnectorManifest;
}

export type AccessPart = Partial<Pick<AccessRegistration, 'connectors' | 'apps'>>;

/** What code declares about access: connectors, their actions and tools, and the apps. Holds no decision of the user. */
export class AccessRegistry {
  readonly builtIns: readonly AccessConnection[];
  readonly #connectors = new Map<string, ConnectorManifest>();
  readonly #actions = new Map<string, RegisteredAction>();
  readonly #tools = new Map<string, RegisteredAction>();
  readonly #apps = new Map<string, AccessApp>();
  readonly #disabledApps = new Set<string>();
  readonly #builtInIds = new Set<string>();

  constructor(registration: AccessRegistration) {
    for (const connector of registration.connectors) this.#addConnector(connector);
    for (const app of registration.apps) this.#addApp(app);
    const names = new Set<string>();
    for (const { id, connectorId, name } of registration.connections) {
      if (!this.#connectors.has(connectorId)) {
        throw new Error(`Connection '${id}' has unknown connector '${connectorId}'`);
      }
      if (this.#builtInIds.has(id)) throw new Error(`Duplicate connection '${id}'`);
      const address = `${connectorId}:${name.trim().toLowerCase()}`;
      if (names.has(address)) throw new Error(`Two '${connectorId}' connections have the same name`);
      names.add(address);
      this.#builtInIds.add(id);
    }
    this.builtIns = registration.connections;
  }

  connector(id: string): ConnectorManifest | undefined {
    return this.#connectors.get(id);
  }

  connectors(): ConnectorManifest[] {
    return [...this.#connectors.values()];
  }

  action(id: string): RegisteredAction | undefined {
    return this.#actions.get(id);
  }

  actionForTool(name: string): RegisteredAction | undefined {
    return this.#tools.get(name);
  }

  app(id: string): AccessApp | undefined {
    return this.#apps.get(id);
  }

  apps(): AccessApp[] {
    return [...this.#apps.values()];
  }

  available(appId: string): boolean {
    return this.#apps.has(appId) && !this.#disabledApps.has(appId);
  }

  /** The app stays listed, but may do nothing until it is registered anew. */
  disableApp(appId: string): void {
    this.#disabledApps.add(appId);
  }

  isBuiltIn(connectionId: string): boolean {
    return this.#builtInIds.has(connectionId);
  }

  /** Takes the whole part or nothing of it. The apps may name connectors of the same part. */
  register(part: AccessPart): RegistrationHandle {
    const connectors: ConnectorManifest[] = [];
    const apps: string[] = [];
    const remove = () => this.#remove(connectors.splice(0), apps.splice(0));
    try {
      for (const connector of part.connectors ?? []) {
        this.#addConnector(connector);
        connectors.push(connector);
      }
      for (const app of part.apps ?? []) {
        this.#addApp(app);
        apps.push(app.id);
      }
    } catch (error) {
      remove();
      throw error;
    }
    for (const id of apps) this.#disabledApps.delete(id);
    return { unregister: remove };
  }

  #addConnector(connector: ConnectorManifest): void {
    if (this.#connectors.has(connector.id)) throw new Error(`Duplicate connector '${connector.id}'`);
    const actions = new Set<string>();
    const tools = new Set<string>();
    for (const action of connector.actions) {
      if (!action.id.startsWith(`${connector.id}.`)) {
        throw new Error(`Action '${action.id}' must start with '${connector.id}.'`);
      }
      if (this.#actions.has(action.id) || actions.has(action.id)) throw new Error(`Duplicate action '${action.id}'`);
      if (!levelsOf(action).includes(manifestDefault(action))) {
        throw new Error(`Action '${action.id}' defaults to a level it does not offer`);
      }
      actions.add(action.id);
      for (const tool of action.tools) {
        if (this.#tools.has(tool) || tools.has(tool)) throw new Error(`Tool '${tool}' is named by two actions`);
        tools.add(tool);
      }
    }
    this.#connectors.set(connector.id, connector);
    for (const action of connector.actions) {
      const registered = { action, connector };
      this.#actions.set(action.id, registered);
      for (const tool of action.tools) this.#tools.set(tool, registered);
    }
  }

  #addApp(app: AccessApp): void {
    if (app.id === USER) throw new Error(`App id '${USER}' is reserved`); // it would own all that is the user's
    if (this.#apps.has(app.id)) throw new Error(`Duplicate app '${app.id}'`);
    for (const id of app.connectors) {
      if (!this.#connectors.has(id)) throw new Error(`App '${app.id}' lists unknown connector '${id}'`);
    }
    for (const id of app.crossAppConnectors ?? []) {
      if (!app.connectors.includes(id)) {
        throw new Error(`App '${app.id}' lists an unknown cross-app connector '${id}'`);
      }
    }
    for (const id of Object.keys(app.appDefaults ?? {})) {
      if (!this.#actions.has(id)) throw new Error(`App '${app.id}' sets a default for unknown action '${id}'`);
    }
    if (app.actions && new Set(app.actions).size < app.actions.length) {
      throw new Error(`Duplicate requested action for ${app.id}`);
    }
    for (const id of app.actions ?? []) {
      const connector = this.#actions.get(id)?.connector.id;
      if (!connector || !app.connectors.includes(connector)) throw new Error(`Unknown requested action ${id}`);
    }
    this.#apps.set(app.id, frozenCopy(app));
  }

  /** A record that meanwhile belongs to another registration stays. */
  #remove(connectors: ConnectorManifest[], apps: string[]): void {
    for (const id of apps) this.#apps.delete(id);
    for (const connector of connectors) {
      if (this.#connectors.get(connector.id) !== connector) continue;
      this.#connectors.delete(connector.id);
      for (const action of connector.actions) {
        if (this.#actions.get(action.id)?.action !== action) continue;
        this.#actions.delete(action.id);
        for (const tool of action.tools) if (this.#tools.get(tool)?.action === action) this.#tools.delete(tool);
      }
    }
  }
}

function frozenCopy(app: AccessApp): AccessApp {
  return Object.freeze({
    ...app,
    connectors: Object.freeze([...app.connectors]),
    ...(app.actions && { actions: Object.freeze([...app.actions]) }),
  });
}
