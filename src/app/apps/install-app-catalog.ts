/*
 * Connects the store of app packages, the host that runs apps, their views, the review of their
 * sources and the scheduler. The catalog is the centre: it acts on the rest through `ports`, which
 * reserve ids, revoke access, close views and purge data. Once the entries are registered, the
 * apps are started before the function returns, so a caller gets a running catalog. `restart`
 * repeats that same start later.
 */
import type { CollectionService } from '../../capabilities/database/index.ts';
import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import {
  AppCatalog,
  AppHost,
  type AppHostService,
  AppSourceReviews,
  AppViews,
  appEntries,
  type CatalogPorts,
  PackageStore,
  sourceEntries,
} from '../../platform/app-host/index.ts';
import type { Connection } from '../../platform/db/index.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import type { SandboxService } from '../../platform/sandbox/index.ts';
import { SchedulerService, scheduleEntries } from '../../platform/scheduler/index.ts';
import type { ScriptService } from '../../platform/scripts/index.ts';
import { runAll } from '../../shared/run-all.ts';
import { BUNDLED_APPS } from './bundled-apps.ts';
import { schedulerTargets } from './scheduler-targets.ts';

export interface AppCatalogDeps extends Pick<CatalogPorts, 'pickPackage'> {
  /** The open `apps.db`. */
  db: Connection;
  access: AccessService;
  execution: AppExecutionService;
  collections: CollectionService;
  scripts: ScriptService;
  sandbox: SandboxService;
  /** Gives each app its connections for scripts and schedules. */
  resources: AppHostService;
  workspace: WorkspaceService;
  dispatcher: DesktopDispatcher;
  entries: EntryRegistry;
  readSource: Parameters<typeof sourceEntries>[1];
}

/** The small apps, as the rest of the program reaches them. */
export interface InstalledApps {
  catalog: AppCatalog;
  views: AppViews;
  scheduler: SchedulerService;
  sources: AppSourceReviews;
  host: AppHost;
  /** Ends every app and its views. */
  close(): Promise<void>;
  /** Starts the apps that are installed now. */
  restart(): Promise<void>;
}

/** Joins what installs, runs and schedules small apps, and starts those that the user wants to run. */
export async function installAppCatalog(deps: AppCatalogDeps): Promise<InstalledApps> {
  const { db, access, execution, collections, scripts, sandbox, resources, dispatcher, entries } = deps;
  const packages = new PackageStore(() => db);
  const scheduler = new SchedulerService(db, schedulerTargets({ access, scripts, execution }));
  // The host is given each service that holds something per app; the scheduler has to exist by
  // now, as it is one of them.
  const host = new AppHost(access, [execution, collections, scripts, sandbox, resources, scheduler], packages);
  const ports: CatalogPorts = {
    // Works together with `purgeApp`, which clears access last: an id stays reserved as long as
    // access still keeps the app's identity.
    reserved: (appId) => access.hasRetainedIdentity(appId),
    purge: (appId) => purgeApp(appId, deps, scheduler),
    revoke: (appId) => access.disableApp(appId),
    // `views` is declared below, since it needs the catalog, which in turn needs these ports. The
    // callback may therefore run only after `views` has been made.
    closeViews: (appId) => views.closeApp(appId),
    schedules: scheduler,
    pickPackage: deps.pickPackage,
  };
  const catalog = new AppCatalog({ db, packages, host, builtins: BUNDLED_APPS, ports });
  const sources = new AppSourceReviews(catalog, sandbox, access);
  const views = new AppViews(
    catalog,
    sandbox,
    (owner) => dispatcher.closeOwner(owner),
    () => sources.documentClosed(),
  );
  entries.register(appEntries(catalog, views));
  entries.register(sourceEntries(sources, deps.readSource));
  entries.register(scheduleEntries(scheduler));
  // A schedule starts scripts or agent runs, so the scheduler is told of changes in either, and in
  // access. It is not told which run changed and has to look for itself.
  for (const source of [scripts, execution, access]) source.onChange(() => scheduler.runsChanged());

  const restart = async () => {
    // Awaited first, so that the scheduler does not start before the apps its schedules belong to.
    await catalog.start();
    scheduler.start();
    // Not awaited: removals left to finish must not hold up the start.
    void catalog.finishRemovals();
  };
  await restart();
  return {
    catalog,
    views,
    scheduler,
    sources,
    host,
    // The scheduler is listed first, as it starts work in apps, and the catalog last, after the
    // views that were built on it.
    close: () => runAll([() => scheduler.close(), () => views.documentClosed(), () => catalog.close()]),
    restart,
  };
}

/** Access goes last: while anything of the app is left, no other app may take its id. */
async function purgeApp(
  appId: string,
  { access, execution, collections, scripts, workspace }: AppCatalogDeps,
  scheduler: SchedulerService,
): Promise<void> {
  // The steps run one after another, and a failure skips those that follow. If the scripts cannot
  // be purged, for example, access is not reached and the id stays reserved.
  await execution.purgeApp(appId);
  await scripts.purgeApp(appId);
  execution.interactions.purgeApp(appId);
  collections.purgeApp(appId);
  workspace.deleteApp(appId);
  await scheduler.purgeApp(appId);
  access.purgeApp(appId);
}
