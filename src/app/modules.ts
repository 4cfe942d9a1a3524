/*
 * Builds the running program out of its modules, one after another, so that each step can take the
 * services that the earlier ones returned. Access comes early because most later modules take it.
 * Where two modules need each other, the earlier one gets an empty slot object and reads its
 * `current` once the later one exists. The agents are put together from the harness, the
 * interface, the browser and the workspace, and then passed on to the apps, the settings and the
 * phone. A failure in any awaited step rejects the whole start.
 */
import { install as installAppControl } from '../capabilities/app-control/index.ts';
import type { TabManager } from '../capabilities/browser/index.ts';
import { install as installDatabase } from '../capabilities/database/index.ts';
import { install as installProfile } from '../capabilities/profile/index.ts';
import { install as installAccess } from '../platform/access/index.ts';
import { getAppConfig } from '../platform/config/index.ts';
import { install as installUpdates } from '../platform/updates/index.ts';
import type { VirtualFileSystem } from '../platform/vfs/index.ts';
import type { Late } from '../shared/late.ts';
import { ACCESS_REGISTRATION } from './access-registration.ts';
import { installAccount } from './account/install-account.ts';
import { installAgents } from './agents/install-agents.ts';
import { installHarness } from './agents/install-harness.ts';
import { installModels } from './agents/install-models.ts';
import type { InstalledApps } from './apps/install-app-catalog.ts';
import { installApps } from './apps/install-apps.ts';
import { installMarketplaceCatalog } from './apps/marketplace.ts';
import { closeSourceViewsWithDocument, installSourceApps } from './apps/source-apps.ts';
import type { ChatAppPreviews } from './chat-tools/chat-app-previews.ts';
import type { AppRuns } from './chat-tools/shell-read-slot.ts';
import { installPersonalCapabilities } from './personal/install-personal-capabilities.ts';
import { installPhone } from './phone/install-phone.ts';
import { installSettings } from './settings/install-settings.ts';
import { getAllSettings } from './settings/settings.ts';
import type { Program } from './start/program.ts';
import type { TestMocks } from './test-mode/app-test-mode.ts';
import { installInterface } from './window/install-interface.ts';
import { appControlWorkspace } from './workspace/app-control-workspace.ts';
import { installWorkspaceWithTabs } from './workspace/install-workspace.ts';

/**
 * Installs every module after the databases, in the order of `INSTALL_ORDER`, and hands each what it needs of the others.
 */
export async function installModules(program: Program): Promise<void> {
  const { shell, composition, databases, entries } = program;
  const config = getAppConfig(shell.app.isPackaged); // an unusable setting of the build fails here, before anything starts

  // Used by modules that come before them. Each is filled as soon as it is made.
  const tabs: Late<TabManager> = {};
  // The harness takes this slot long before the file system is installed. Pass the object itself
  // and not its `current`, which is still undefined at that time and would stay so for the
  // receiver.
  const disk: Late<VirtualFileSystem> = {};
  // One object shared by the harness and the agents, so both must get this same reference to see
  // each other's entries.
  const runs: AppRuns = { harness: {}, script: {} };
  const apps: Late<InstalledApps> = {};
  const previews: Late<ChatAppPreviews> = {};

  const account = await installAccount(program, config);
  const access = await composition.install('access', (ctx) =>
    installAccess(ctx, { registration: ACCESS_REGISTRATION }),
  );
  const redactor = (await composition.install('profile', installProfile)).createRedactor();
  const accounts = await installPersonalCapabilities(program, access, config);
  const models = await installModels(program, access);
  await composition.install('updates', (ctx) =>
    installUpdates(ctx, { isPackaged: shell.app.isPackaged, version: shell.app.version, loadUpdater: null }),
  );
  const { harness, interactions } = await installHarness(program, { access, models, redactor, disk, runs });

  // Asks the harness at each call, so the interface gets the state of that moment and not the one
  // at start. This is why the harness has to exist before the interface.
  const hasActiveBrowserRun = () => harness.holdsExclusiveResource();
  const { host, dispatcher } = await installInterface(program, { access, hasActiveBrowserRun, tabs, apps });
  // The workspace gets this map now, and the test wiring gets the same one near the end. A copy
  // for either would cut the link between them.
  const testMocks: TestMocks = new Map();
  const { browser, workspace, listenToWorkspaces } = await installWorkspaceWithTabs(program, {
    host,
    access,
    testMocks,
  });
  // The interface was given `tabs` while it was still empty; before this line a reader of the slot
  // finds no tab manager.
  tabs.current = browser.tabs;
  const { collections } = await composition.install('database', (ctx) => installDatabase(ctx, { tables: [], access }));
  const filesystem = await composition.install('filesystem', (ctx) => installSourceApps(ctx, access, apps));
  disk.current = filesystem.service;
  closeSourceViewsWithDocument(host.page, apps);
  // App control and the agents share this check, so both go by the same live view when they ask
  // whether the user has taken over a tab.
  const isUserControlled = (key: string) => browser.liveView.isUserControlled(key);
  const appControl = await composition.install('app-control', (ctx) =>
    installAppControl(ctx, {
      workspace: appControlWorkspace(workspace, { isUserControlled }),
      settings: { read: () => getAllSettings(databases.zivra) },
    }),
  );

  const agents = installAgents(program, {
    host,
    access,
    interactions,
    redactor,
    harness,
    dispatcher,
    browser,
    workspace,
    collections,
    appControl,
    runs,
    previews,
    files: filesystem.service,
    userControl: isUserControlled,
  });
  const { readSource } = filesystem;
  const installed = await installApps(program, {
    host,
    access,
    dispatcher,
    agents,
    models: models.access,
    workspace,
    collections,
    readSource,
    apps,
    previews,
  });
  // The catalog is passed as a function, so it is read from `installed` at each call instead of
  // being fixed here.
  await installMarketplaceCatalog(composition, () => installed.catalog, entries.platform, config.marketplaceUrl);

  const settings = installSettings(program, {
    account,
    accounts,
    models,
    agents,
    apps: installed,
    access,
    filesystem,
    workspace,
    browser,
  });
  // Without a registrar the test code isn't even loaded, as its import is dynamic. It runs after
  // the apps and agents are installed because it takes both.
  const registrar = composition.appTesting();
  if (registrar) {
    const { wireAppTestMode } = await import('./test-mode/index.ts');
    wireAppTestMode(registrar, program, { testMocks, browser, host, apps: installed, ...agents });
  }

  await installPhone(program, {
    host,
    access,
    accounts,
    models: models.access,
    dispatcher,
    agents,
    apps: installed,
    files: filesystem.service,
    liveView: browser.liveView,
    listenToWorkspaces,
    hasLiveView: config.liveView,
    issuer: account.issuer,
    config: config.remoteAccess,
  });
  // Comes last and is awaited, so whatever the settings still have to delete is dealt with while
  // all modules are in place, and the start isn't complete before it.
  await settings.finishDeletion();
}
