import { errorMessage } from '../../../shared/error-message.ts';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { AppSummary } from '../../../shared/platform-contracts/apps.ts';
import { runAll } from '../../../shared/run-all.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AppHost } from './app-host.ts';
import type { PackageDefinition } from './definition.ts';
import { InstallCanceled, type InstallOperation } from './install-operations.ts';
import type { Installation, InstallationStore } from './installation-store.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import type { PackageStore } from './package-store.ts';

const log = createLogger('app-host');

/** An app that is part of the program. */
export interface BuiltinApp {
  readonly snapshot: PackageSnapshot;
  /** By the name of a view, the page of the user interface that shows it. */
  readonly trustedViews: Readonly<Record<string, string>>;
  /** The platform entries that its views may call. */
  readonly platformScope: readonly string[];
  readonly icon: string;
}

/** What the apps need of the modules that keep something for them. */
export interface CatalogPorts {
  /** Whether anything of an app with this id is left. */
  reserved(appId: string): boolean;
  /** Deletes all data of the app. May be tried again. */
  purge(appId: string): Promise<void>;
  /** Has every call of the app refused at once. */
  revoke(appId: string): void;
  closeViews(appId: string): Promise<void>;
  schedules: {
    /** Takes over those of the definition. A new revision pauses all of the app. Part of the caller's transaction. */
    install(definition: PackageDefinition, revision: string): void;
    pauseApp(appId: string): void;
  };
  /** Null when the user chose none. */
  pickPackage(): Promise<PackageSnapshot | null>;
}

export interface AppLifecycleOptions {
  db: Connection;
  packages: PackageStore;
  host: AppHost;
  builtins: readonly BuiltinApp[];
  ports: CatalogPorts;
}

type AppState = Pick<AppSummary, 'state' | 'error'>;

/** Brings the installed apps to what the user wants of them. A failure shows in the state of its app. */
export class AppLifecycle {
  readonly #options: AppLifecycleOptions;
  readonly #installations: InstallationStore;
  readonly #states = new Map<string, AppState>();
  readonly #changes = new Listeners();
  #isOpen = true;

  constructor(options: AppLifecycleOptions, installations: InstallationStore) {
    this.#options = options;
    this.#installations = installations;
  }

  /** Starts every enabled app. One that is being deleted stays refused. */
  async start(): Promise<void> {
    this.#isOpen = true;
    for (const builtin of this.#options.builtins) this.#saveBuiltin(builtin);
    for (const installation of this.#installations.list()) {
      const { appId, desiredState } = installation;
      if (desiredState === 'removed' || this.state(appId).state === 'unavailable') continue;
      await (desiredState === 'enabled' ? this.activate(installation) : this.stop(appId));
    }
  }

  /** Ends every app. Until the next start nothing is known of any. */
  async close(): Promise<void> {
    this.#isOpen = false;
    this.#states.clear();
    await this.#options.host.close();
  }

  requireOpen(): void {
    if (!this.#isOpen) throw new EntryError('unavailable');
  }

  state(appId: string): AppState {
    return this.#states.get(appId) ?? { state: 'loading', error: null };
  }

  onChange(listener: () => void): () => void {
    return this.#changes.listen(guarded(listener));
  }

  announceChange(): void {
    this.#changes.emit();
  }

  /** The app of the program that is exactly this one. */
  trusted(appId: string, revision: string): BuiltinApp | undefined {
    return this.#options.builtins.find(
      ({ snapshot }) => snapshot.definition.id === appId && snapshot.revision === revision,
    );
  }

  /** Stores a package with its installation and its schedules, or nothing of it. */
  save(snapshot: PackageSnapshot, source: Installation['source']): void {
    const { db, packages, ports } = this.#options;
    const { definition, revision } = snapshot;
    transaction(db, () => {
      packages.checkCapacity(snapshot);
      packages.putSnapshot(snapshot);
      this.#installations.save({ appId: definition.id, name: definition.name, revision, source });
      ports.schedules.install(definition, revision);
    });
  }

  /** Whether the app runs now. */
  async activate({ appId, revision, source }: Installation): Promise<boolean> {
    const { host, ports } = this.#options;
    this.#set(appId, 'loading');
    try {
      if (source !== 'imported' && !this.trusted(appId, revision)) throw new Error('not part of this build');
      await host.registerStored(appId, revision);
      if (!this.#isOpen) await host.disable(appId);
      this.#set(appId, 'ready');
      return this.#isOpen;
    } catch (error) {
      log.warn(`app ${appId} did not start: ${errorMessage(error)}`);
      ports.revoke(appId);
      this.#fail(appId, 'The app could not start. Retry to enable it.');
      return false;
    }
  }

  async stop(appId: string): Promise<void> {
    this.#set(appId, 'stopping');
    try {
      await this.end(appId);
      this.#set(appId, 'disabled');
    } catch (error) {
      log.warn(`app ${appId} did not stop: ${errorMessage(error)}`);
      this.#fail(appId, 'Cleanup failed. Retry this action.');
    }
  }

  /** Refuses the app from now on and ends its work. What fails can be tried again. */
  async end(appId: string): Promise<void> {
    const { host, ports } = this.#options;
    ports.revoke(appId);
    await runAll([() => ports.closeViews(appId), () => host.disable(appId)]);
  }

  /** The installed revision stays in force until the new one runs and is saved with its schedules. */
  async update(
    installed: Installation,
    snapshot: PackageSnapshot,
    { operation, isUnseen }: { operation: InstallOperation | undefined; isUnseen: boolean },
  ): Promise<void> {
    const { db, host, packages } = this.#options;
    const { appId, source } = installed;
    const isEnabled = installed.desiredState === 'enabled';
    packages.putSnapshot(snapshot);
    try {
      this.#set(appId, 'stopping');
      await this.end(appId);
      await operation?.checkpoint();
      this.requireOpen();
      operation?.commit();
      host.limitNewActions(snapshot, this.#actionsOf(installed), isUnseen);
      if (isEnabled) {
        this.#set(appId, 'loading');
        await host.registerStored(appId, snapshot.revision);
        this.requireOpen();
      }
      transaction(db, () => {
        this.save(snapshot, source);
        packages.remove(appId, snapshot.revision);
      });
    } catch (error) {
      log.warn(`app ${appId} was not updated: ${errorMessage(error)}`);
      await this.#restore(installed);
      if (error instanceof InstallCanceled) throw error;
      throw new EntryError('unavailable', 'The update failed. The previous app version is saved.');
    }
    this.#set(appId, isEnabled ? 'ready' : 'disabled');
  }

  /** Whether nothing of the app is left. */
  async delete(appId: string): Promise<boolean> {
    const { packages, ports } = this.#options;
    this.#set(appId, 'stopping');
    try {
      await this.end(appId);
      await ports.purge(appId);
      packages.remove(appId);
      this.#installations.delete(appId);
      this.#states.delete(appId);
      return true;
    } catch (error) {
      log.warn(`app ${appId} was not deleted: ${errorMessage(error)}`);
      this.#fail(appId, 'Deletion failed. Retry this action.');
      return false;
    }
  }

  #saveBuiltin({ snapshot }: BuiltinApp): void {
    const { host, packages } = this.#options;
    const { id } = snapshot.definition;
    const saved = this.#installations.get(id);
    if (saved?.desiredState === 'removed') return; // it comes back once it is deleted
    if (saved && saved.source !== 'bundled') {
      this.#fail(id, 'The saved app source does not match this build.');
      return;
    }
    try {
      host.validatePackage(snapshot);
      this.save(snapshot, 'bundled');
      packages.remove(id, snapshot.revision);
    } catch (error) {
      log.error(`built-in app ${id} was not saved: ${errorMessage(error)}`);
      this.#fail(id, 'The bundled app could not load.');
    }
  }

  /** None of a damaged package: all that its update asks for counts as new. */
  #actionsOf({ appId, revision }: Installation): readonly string[] {
    try {
      return this.#options.packages.read(appId, revision).definition.actions;
    } catch {
      return [];
    }
  }

  async #restore(installed: Installation): Promise<void> {
    const { appId, revision, desiredState } = installed;
    try {
      await this.end(appId);
      this.#options.packages.remove(appId, revision);
      if (!this.#isOpen || desiredState !== 'enabled') this.#set(appId, 'disabled');
      else if (!(await this.activate(installed))) throw new Error('the previous revision did not start');
    } catch (error) {
      log.warn(`app ${appId} was not restored: ${errorMessage(error)}`);
      this.#fail(appId, 'Update cleanup failed. The previous version is saved. Retry to enable it.');
      throw new EntryError('unavailable', 'Update cleanup failed. The previous version is saved.');
    }
  }

  #fail(appId: string, error: string): void {
    this.#set(appId, 'unavailable', error);
  }

  #set(appId: string, state: AppState['state'], error: string | null = null): void {
    if (!this.#isOpen) return;
    this.#states.set(appId, { state, error });
    this.announceChange();
  }
}
