import { randomUUID } from 'node:crypto';
import type { AppSummary, InstallPreview } from '../../../shared/platform-contracts/apps.ts';
import { runAll } from '../../../shared/run-all.ts';
import { transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { AppLifecycle, type AppLifecycleOptions, type BuiltinApp } from './app-lifecycle.ts';
import { InstallCanceled, InstallOperations } from './install-operations.ts';
import { type Installation, InstallationStore } from './installation-store.ts';
import type { PackageSnapshot } from './package-snapshot.ts';

const REVIEW_MS = 300_000;
/** Pages of the user interface that stand where the pages of apps do. */
const SHELL_ROUTE_IDS = ['marketplace', 'scripts'];
const RESERVED_IDS = new Set([...SHELL_ROUTE_IDS, 'user']); // `user` owns what belongs to no app

export interface AppCatalogOptions extends AppLifecycleOptions {
  now?: () => number;
}

interface InstallOptions {
  /** Runs once nothing speaks against the package. */
  consume?: () => void;
  /** Exactly this one must be installed, or with null none. */
  expectedRevision?: string | null;
  operationId?: string | undefined;
  /** The app that loads the package, without the user having seen what is in it. */
  loadedBy?: string | undefined;
}

/** A package that waits for the user's consent. */
interface Review {
  snapshot: PackageSnapshot;
  token: string;
  expiresAt: number;
  installedRevision: string | null;
}

/** The installed apps. What the user wants of each is saved before it is done, so an interrupted change is made good. */
export class AppCatalog {
  readonly #options: AppLifecycleOptions;
  readonly #now: () => number;
  readonly #installations: InstallationStore;
  readonly #lifecycle: AppLifecycle;
  readonly #operations: InstallOperations;
  /** By app, the end of the change that is under way. */
  readonly #changing = new Map<string, Promise<void>>();
  /** The document of the user interface. A review ends with the one that shows it. */
  #document: { review?: Review | undefined } = {};
  #isPicking = false;

  constructor({ now = Date.now, ...options }: AppCatalogOptions) {
    this.#options = options;
    this.#now = now;
    this.#installations = new InstallationStore(options.db);
    this.#lifecycle = new AppLifecycle(options, this.#installations);
    this.#operations = new InstallOperations(now);
  }

  start(): Promise<void> {
    return this.#lifecycle.start();
  }

  /** Deletes what the last end of the program left. No start waits for it: the history of an app can take a minute. */
  async finishRemovals(): Promise<void> {
    const removed = this.#installations.list().filter(({ desiredState }) => desiredState === 'removed');
    await Promise.allSettled(removed.map(({ appId }) => this.remove(appId))); // the state of the app shows a failure
  }

  /** Ends every app and waits for the changes that are under way. */
  async close(): Promise<void> {
    this.documentClosed();
    await runAll([() => this.#lifecycle.close(), () => Promise.all(this.#changing.values())]);
  }

  /** An app that is being deleted shows only when that has failed. */
  list(): { apps: AppSummary[] } {
    const summaries = this.#installations.list().map((installation) => this.#summary(installation));
    return { apps: summaries.filter((it) => it.desiredState !== 'removed' || it.state === 'unavailable') };
  }

  get(appId: string): AppSummary {
    return this.#summary(this.#installation(appId));
  }

  /** The app of the program that is exactly this one. No package can claim to be it. */
  trusted(appId: string, revision: string): BuiltinApp | undefined {
    return this.#lifecycle.trusted(appId, revision);
  }

  installedRevision(appId: string): string | null {
    return this.#installations.get(appId)?.revision ?? null;
  }

  onChange(listener: () => void): () => void {
    return this.#lifecycle.onChange(listener);
  }

  documentClosed(): void {
    this.#document = {};
  }

  /** Lets the user choose a package file. Null when none was chosen. */
  async preview(): Promise<InstallPreview | null> {
    this.#lifecycle.requireOpen();
    if (this.#isPicking) throw new EntryError('unavailable');
    const document = this.#document;
    document.review = undefined;
    this.#isPicking = true;
    try {
      const snapshot = await this.#options.ports.pickPackage();
      if (document !== this.#document) throw new EntryError('unavailable');
      return snapshot && this.previewSnapshot(snapshot);
    } finally {
      this.#isPicking = false;
    }
  }

  /** Keeps the package for the user's consent, in place of the one before. */
  previewSnapshot(snapshot: PackageSnapshot): InstallPreview {
    this.#lifecycle.requireOpen();
    this.#document.review = undefined;
    this.checkImport(snapshot);
    const { id, name, actions, uses = [], views, scripts, schedules = [] } = snapshot.definition;
    const review = { snapshot, token: randomUUID(), expiresAt: this.#now() + REVIEW_MS };
    this.#document.review = { ...review, installedRevision: this.installedRevision(id) };
    return {
      token: review.token,
      expiresAt: review.expiresAt,
      id,
      name,
      revision: snapshot.revision,
      byteLength: snapshot.byteLength,
      actions,
      uses,
      views: views.map((view) => view.name),
      scriptCount: scripts.length,
      schedules: schedules.map(({ input: _, ...schedule }) => schedule),
    };
  }

  cancelInstall(operationId: string): { state: 'cancel_requested' | 'already_finished' } {
    this.#lifecycle.requireOpen();
    return this.#operations.cancel(operationId);
  }

  /** Installs the reviewed package. After a failure the same review still holds. */
  async install(token: string, operationId?: string): Promise<AppSummary> {
    const document = this.#document;
    const { review } = document;
    if (review?.token !== token || review.expiresAt <= this.#now()) {
      throw new EntryError('invalid_args', 'Review the app again.');
    }
    const consume = () => {
      document.review = undefined;
    };
    try {
      const { installedRevision: expectedRevision } = review;
      return await this.installSnapshot(review.snapshot, { consume, expectedRevision, operationId });
    } catch (error) {
      const isUnchanged = this.installedRevision(review.snapshot.definition.id) === review.installedRevision;
      if (!(error instanceof InstallCanceled) && isUnchanged) document.review ??= review;
      throw error;
    }
  }

  /**
   * Installs a package to which the user has consented. One that an app loads can replace only that app, and gets nothing
   * by itself.
   */
  async installSnapshot(
    snapshot: PackageSnapshot,
    { consume, expectedRevision, operationId, loadedBy }: InstallOptions = {},
  ): Promise<AppSummary> {
    const { id } = snapshot.definition;
    const isUnseen = loadedBy !== undefined;
    const operation = operationId === undefined ? undefined : this.#operations.begin(operationId);
    try {
      return await this.#change(id, async () => {
        this.checkImport(snapshot);
        if (expectedRevision !== undefined && this.installedRevision(id) !== expectedRevision) {
          throw new EntryError('invalid_args', 'The installed app changed. Review the new version again.');
        }
        const installed = this.#installations.get(id);
        const isUpdate = installed !== undefined && installed.revision !== snapshot.revision;
        if (isUpdate && isUnseen && loadedBy !== id) {
          throw new EntryError(
            'invalid_args',
            'Only the user can replace another app. Preview it to have it installed.',
          );
        }
        consume?.();
        await operation?.checkpoint();
        this.#lifecycle.requireOpen();
        if (isUpdate) {
          await this.#lifecycle.update(installed, snapshot, { operation, isUnseen });
        } else {
          operation?.commit();
          if (!installed) await this.#installNew(snapshot, isUnseen);
        }
        return this.get(id);
      });
    } finally {
      operation?.finish();
    }
  }

  async updateSnapshot(
    appId: string,
    snapshot: PackageSnapshot,
    options: InstallOptions & { expectedRevision: string },
  ): Promise<AppSummary> {
    if (snapshot.definition.id !== appId) {
      throw new EntryError('invalid_args', 'The package app ID must match the installed app.');
    }
    this.#installation(appId);
    return this.installSnapshot(snapshot, options);
  }

  /** Throws when the package may not be installed. */
  checkImport(snapshot: PackageSnapshot): void {
    const { builtins, host, packages, ports } = this.#options;
    const { id } = snapshot.definition;
    const installed = this.#installations.get(id);
    const refuse = (text: string) => {
      throw new EntryError('invalid_args', text);
    };
    if (installed?.desiredState === 'removed') refuse('This app is being deleted.');
    if (id.startsWith('preview-')) refuse('This app ID is reserved for previews.');
    const isBuiltin = builtins.some((it) => it.snapshot.definition.id === id);
    if (RESERVED_IDS.has(id) || isBuiltin || (installed && installed.source !== 'imported')) {
      refuse('This app ID is reserved.');
    }
    if (!installed && (ports.reserved(id) || packages.hasIdentity(id))) refuse('This app ID has retained data.');
    host.validatePackage(snapshot);
    packages.checkCapacity(snapshot);
  }

  enable(appId: string): Promise<AppSummary> {
    return this.#change(appId, async () => {
      const installation = this.#kept(appId);
      if (this.#lifecycle.state(appId).state !== 'ready') {
        await this.#lifecycle.end(appId); // what an earlier attempt may have left
        this.#lifecycle.requireOpen();
        this.#installations.state(appId, 'enabled');
        await this.#lifecycle.activate(installation);
      }
      return this.get(appId);
    });
  }

  /** Its schedules stay off when the app is enabled again. */
  disable(appId: string): Promise<AppSummary> {
    return this.#change(appId, async () => {
      this.#kept(appId);
      this.#saveEnd(appId, 'disabled');
      await this.#lifecycle.stop(appId);
      return this.get(appId);
    });
  }

  /** Deletes the app with all its data. A deletion that failed can be tried again. */
  remove(appId: string): Promise<void> {
    return this.#change(appId, async () => {
      const { desiredState } = this.#installation(appId);
      const isBuiltin = this.#options.builtins.some(({ snapshot }) => snapshot.definition.id === appId);
      if (isBuiltin && desiredState !== 'removed') {
        throw new EntryError('invalid_args', 'Built-in apps can be disabled, not removed.');
      }
      this.#saveEnd(appId, 'removed');
      if (!(await this.#lifecycle.delete(appId))) {
        throw new EntryError('unavailable', 'Deletion failed. Retry this action.');
      }
    });
  }

  async #installNew(snapshot: PackageSnapshot, isUnseen: boolean): Promise<void> {
    const { db, host } = this.#options;
    const { id } = snapshot.definition;
    transaction(db, () => {
      this.#lifecycle.save(snapshot, 'imported');
      if (isUnseen) this.#installations.state(id, 'disabled'); // a start must not run it before its levels are saved
    });
    if (isUnseen) {
      host.limitNewActions(snapshot, [], isUnseen);
      this.#installations.state(id, 'enabled');
    }
    await this.#lifecycle.activate(this.#installation(id));
  }

  #saveEnd(appId: string, desiredState: 'disabled' | 'removed'): void {
    const { db, ports } = this.#options;
    transaction(db, () => {
      this.#installations.state(appId, desiredState);
      ports.schedules.pauseApp(appId);
    });
  }

  #installation(appId: string): Installation {
    const installation = this.#installations.get(appId);
    if (!installation) throw new EntryError('not_found');
    return installation;
  }

  #kept(appId: string): Installation {
    const installation = this.#installation(appId);
    if (installation.desiredState === 'removed') throw new EntryError('unavailable', 'This app is being deleted.');
    return installation;
  }

  #summary({ appId, revision, ...saved }: Installation): AppSummary {
    const { state, error } = this.#lifecycle.state(appId);
    const views: AppSummary['views'] = [];
    if (state === 'ready') {
      const { definition } = this.#options.host.get(appId);
      const trusted = Object.keys(this.trusted(appId, revision)?.trustedViews ?? {});
      views.push(
        ...definition.views.map(({ name }) => ({ name, runtime: 'sandbox' as const })),
        ...trusted.map((name) => ({ name, runtime: 'trusted-ui' as const })),
      );
    }
    return { id: appId, revision, ...saved, state, error, views };
  }

  /** One change of an app at a time: a second is refused. */
  async #change<Result>(appId: string, run: () => Promise<Result>): Promise<Result> {
    this.#lifecycle.requireOpen();
    if (this.#changing.has(appId)) throw new EntryError('unavailable');
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#changing.set(appId, promise);
    try {
      return await run();
    } finally {
      this.#changing.delete(appId);
      resolve();
      this.#lifecycle.announceChange();
    }
  }
}
