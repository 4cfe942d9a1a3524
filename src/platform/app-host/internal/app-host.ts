import {
  type AccessApp,
  type AccessConnection,
  type AccessService,
  APP_SCOPE_REF,
  appScopeId,
} from '../../access/index.ts';
import { EntryError } from '../../registry/index.ts';
import { AppRegistration } from './app-registration.ts';
import type { AppHostService } from './contract.ts';
import type { PackageDefinition } from './definition.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import type { PackageStore } from './package-store.ts';

const MAX_REGISTERED_BYTES = 67_108_864;

/** Turns stored packages into running apps and back. Access control admits an app last and refuses it first. */
export class AppHost {
  readonly #access: AccessService;
  readonly #services: readonly AppHostService[];
  readonly #packages: Pick<PackageStore, 'read'>;
  readonly #registering = new Set<string>();
  readonly #apps = new Map<string, AppRegistration>();

  /** Apps are registered with the services in their order, and withdrawn in reverse. */
  constructor(access: AccessService, services: readonly AppHostService[], packages: Pick<PackageStore, 'read'>) {
    this.#access = access;
    this.#services = services;
    this.#packages = packages;
  }

  /** Throws when the package asks for something that does not exist, or that a service could not host. */
  validatePackage(snapshot: PackageSnapshot): void {
    const { definition } = snapshot;
    const connectorOf = (actionId: string) => this.#access.action(actionId)?.connector.id;
    if (!definition.actions.every(connectorOf)) throw new EntryError('invalid_args', 'Unknown requested action.');
    for (const { connection, actions } of definition.uses ?? []) {
      const connectorId = connection.slice(0, connection.indexOf(':'));
      if (actions.some((id) => connectorOf(id) !== connectorId)) {
        throw new EntryError('invalid_args', 'Invalid data use.');
      }
    }
    for (const service of this.#services) service.validate(definition, snapshot);
  }

  /** Starts the app at the stored revision, in place of the one that runs. */
  async registerStored(appId: string, revision: string): Promise<void> {
    if (this.#registering.has(appId)) throw new EntryError('unavailable');
    this.#registering.add(appId);
    try {
      const snapshot = this.#packages.read(appId, revision);
      this.#checkSize(snapshot);
      this.validatePackage(snapshot);
      if (this.#services.some((service) => service.busy(appId))) {
        throw new EntryError('unavailable', 'This app has active work.');
      }
      await this.disable(appId);
      await this.#register(snapshot);
    } finally {
      this.#registering.delete(appId);
    }
  }

  /** Before the package runs: `known` is what the installed revision could ask for. */
  limitNewActions({ definition }: PackageSnapshot, known: readonly string[], isUnseen: boolean): void {
    this.#access.limitNewActions(this.#accessApp(definition), known, isUnseen);
  }

  /** The package of a running app. */
  get(appId: string): PackageSnapshot {
    const app = this.#apps.get(appId);
    if (!app || !this.#access.available(appId)) throw new EntryError('unauthorized');
    return app.snapshot;
  }

  /** Ends the app's work. After a failure the app stays refused, and the next call tries again. */
  async disable(appId: string): Promise<void> {
    const app = this.#apps.get(appId);
    if (!app) return;
    await app.end();
    if (this.#apps.get(appId) === app) this.#apps.delete(appId);
  }

  /** Ends every app, also when one of them fails to. */
  async close(): Promise<void> {
    const ends = await Promise.allSettled([...this.#apps.keys()].map((appId) => this.disable(appId)));
    for (const end of ends) if (end.status === 'rejected') throw end.reason;
  }

  #checkSize({ definition, byteLength }: PackageSnapshot): void {
    const others = [...this.#apps.values()].filter(({ snapshot }) => snapshot.definition.id !== definition.id);
    const total = others.reduce((sum, { snapshot }) => sum + snapshot.byteLength, byteLength);
    if (total > MAX_REGISTERED_BYTES) throw new EntryError('rate_limited');
  }

  async #register(snapshot: PackageSnapshot): Promise<void> {
    const { definition, revision } = snapshot;
    const { id } = definition;
    const app = new AppRegistration(snapshot, () => this.#access.disableApp(id));
    this.#apps.set(id, app);
    try {
      for (const service of this.#services) app.addService(service.register(definition, revision, snapshot));
      app.addAdmission(this.#access.registerOwnedConnections(id, this.#ownedConnections(definition)));
      app.addAdmission(this.#access.register({ apps: [this.#accessApp(definition)] })); // from here on it may call
    } catch (error) {
      await this.disable(id).catch(() => {}); // the next attempt ends it
      throw error;
    }
  }

  #accessApp({ id, name, actions, uses = [] }: PackageDefinition): AccessApp {
    const connectors = [...new Set(actions.map((action) => this.#access.action(action)!.connector.id))];
    return { id, name, description: '', actions, uses, connectors };
  }

  #ownedConnections(definition: PackageDefinition): AccessConnection[] {
    const { id: owner, name, collections } = definition;
    const scope = appScopeId('database', owner);
    const owned = { connectorId: 'database', owner, isDefault: false };
    return [
      ...this.#services.flatMap((service) => service.connections?.(definition) ?? []),
      ...collections.map((it) => ({ ...owned, id: `${scope}:${it.name}`, name: `${name} / ${it.name}`, ref: it.name })),
      ...(collections.length > 0 ? [{ ...owned, id: scope, name, ref: APP_SCOPE_REF }] : []),
    ];
  }
}
