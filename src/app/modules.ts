import { join } from 'node:path';
import { install as installAppControl } from '../capabilities/app-control/index.ts';
import { buildBrowserBridge, type TabManager } from '../capabilities/browser/index.ts';
import { install as installDatabase } from '../capabilities/database/index.ts';
import { listGeneratedFiles } from '../capabilities/documents/index.ts';
import { restoreHidden } from '../capabilities/forms/index.ts';
import {
  AppExecutionService,
  executionEntries,
  install as installHarness,
  loadWorkloadImageKey,
  VfsSkillSource,
} from '../capabilities/harness/index.ts';
import { install as installModels } from '../capabilities/models/index.ts';
import { install as installProfile } from '../capabilities/profile/index.ts';
import { install as installAccess } from '../platform/access/index.ts';
import { CHAT_APP_ID, callPhrase } from '../platform/chat/index.ts';
import { getAppConfig } from '../platform/config/index.ts';
import type { ViewContext } from '../platform/ingress/ipc/index.ts';
import type { RemoteAccessSlot } from '../platform/ingress/remote/index.ts';
import { InteractionService, interactionEntries } from '../platform/interactions/index.ts';
import { createLogger, setCrashRedactor } from '../platform/logging/index.ts';
import type { EntryRegistry } from '../platform/registry/index.ts';
import { install as installUpdates } from '../platform/updates/index.ts';
import { errorMessage } from '../shared/error-message.ts';
import type { Shell } from '../shell/types.ts';
import { ACCESS_REGISTRATION } from './access-registration.ts';
import { installAccount } from './account/install-account.ts';
import { type AppViews, closeSourceViewsWithDocument, installSourceApps } from './apps/source-apps.ts';
import { chatEntries } from './chat/chat-entries.ts';
import { installImageCheck } from './chat/image-check.ts';
import { installChat } from './chat/install-chat.ts';
import { appTools } from './chat-tools/host-tool-set.ts';
import { PhoneChat } from './chat-tools/phone-chat/phone-chat.ts';
import { ShellReadSlot } from './chat-tools/shell-read-slot.ts';
import { withShownPaths } from './chat-tools/shown-paths.ts';
import { installPersonalCapabilities } from './personal/install-personal-capabilities.ts';
import { profileRecord } from './personal/profile-record.ts';
import { appPlatformEntries } from './settings/app-entries.ts';
import { getAllSettings } from './settings/settings.ts';
import type { Composition } from './start/composition.ts';
import { placeholders } from './start/placeholders.ts';
import type { PlatformWiring, StartedLogging } from './start/platform-wiring.ts';
import { runAll } from './start/run-all.ts';
import type { TestMocks } from './test-mode/app-test-mode.ts';
import { installInterface } from './window/install-interface.ts';
import { appControlWorkspace } from './workspace/app-control-workspace.ts';
import { installWorkspaceWithTabs } from './workspace/install-workspace.ts';

export interface ModulesDeps {
  shell: Shell;
  isDev: boolean;
  composition: Composition;
  entries: { platform: EntryRegistry; cap: EntryRegistry };
  platform: PlatformWiring;
  remoteAccess: RemoteAccessSlot;
  logging: StartedLogging;
}

/**
 * What is made after its user. It is read through a function each time; until then the user
 * behaves as if the thing did not exist.
 */
interface LateBindings {
  tabs?: TabManager;
  /** Whether a run still goes on, by the kind of its execution. */
  liveness: { harness?: Liveness; script?: Liveness };
  viewContext?: (viewId: string) => ViewContext | null;
  appViews?: AppViews;
}

type Liveness = (appId: string, runId: string) => boolean;

/**
 * Installs every module after the databases and joins them. A module that is not built yet
 * registers its entries, which refuse with `unavailable`.
 */
export async function installModules(deps: ModulesDeps): Promise<void> {
  const { shell, isDev, composition, entries, platform, remoteAccess, logging } = deps;
  const { databases, nativeUi } = platform;
  const late: LateBindings = { liveness: {} };
  const log = createLogger('main');

  const config = getAppConfig(shell.app.isPackaged); // an unusable setting of the build fails here, before anything starts
  const account = await installAccount(composition, { shell, platform, config });
  const access = await composition.install('access', (ctx) =>
    installAccess(ctx, { registration: ACCESS_REGISTRATION }),
  );
  const { createRedactor } = await composition.install('profile', installProfile);
  const accounts = await installPersonalCapabilities(composition, {
    shell,
    access,
    sessions: remoteAccess.sessions,
    google: config.google,
  });
  const models = await composition.install('models', (ctx) =>
    installModels(ctx, {
      access,
      secrets: shell.secrets,
      openExternal(url) {
        platform.openExternal(url).catch((error) => log.error('could not open the sign-in URL:', errorMessage(error)));
      },
      dataDir: shell.app.folders.userData,
      revealDataDir: () => shell.app.openFolder(shell.app.folders.userData),
    }),
  );

  const redactor = createRedactor();
  const profile = () => profileRecord(databases.zivra.get());
  const interactions = new InteractionService(databases.chat.get(), {
    key: loadWorkloadImageKey(databases.chat.get()),
    redact: (text) => redactor.redact(text),
    phrase: callPhrase,
    live: (appId, runId, kind) => late.liveness[kind]?.(appId, runId) ?? false,
  });
  setCrashRedactor((text) => interactions.redact(redactor.redact(text)));
  await composition.install('updates', (ctx) =>
    installUpdates(ctx, { isPackaged: shell.app.isPackaged, version: shell.app.version, loadUpdater: null }),
  );
  const skills = new VfsSkillSource(access);
  const registrar = composition.appTesting();
  const testing = registrar && { registrar, ...(await import('./test-mode/index.ts')) };
  const harness = await composition.install(
    'harness',
    (ctx) =>
      installHarness(ctx, {
        resolveDbKeyHex: platform.resolveDbKeyHex,
        models: testing ? testing.createOfflineModelSource(models.access) : models.access,
        redactor: {
          redact: (text) => interactions.redact(redactor.redact(text)),
          restore: (text) => restoreHidden(redactor.restore(interactions.restore(text)), profile),
        },
        profiles: [],
        access,
        skills,
      }),
    { close: (installed) => installed.close() },
  );
  // Nobody waits for it; a failure ends in the process-wide handler, which logs it.
  const openExternal = (url: string) => void platform.openExternal(url);
  const { host, dispatcher } = await installInterface(composition, {
    shell,
    nativeUi,
    isDev,
    entries,
    access,
    hasActiveBrowserRun: () => harness.holdsExclusiveResource(),
    getTabManager: () => late.tabs,
    openExternal,
    getFileSink: () => logging.fileSink,
    viewContext: (viewId) => late.viewContext?.(viewId),
  });

  const testMocks: TestMocks = new Map();
  const { browser, workspace } = await installWorkspaceWithTabs(composition, {
    shell,
    host,
    access,
    isDev,
    openExternal,
    testMocks,
  });
  late.tabs = browser.tabs;
  const { collections } = await composition.install('database', (ctx) => installDatabase(ctx, { tables: [], access }));
  const filesystem = await composition.install('filesystem', (ctx) => installSourceApps(ctx, access));
  skills.bind(filesystem.service);
  closeSourceViewsWithDocument(host.page, () => late.appViews);
  const live = { isUserControlled: () => false }; // no phone can be paired yet
  const appControl = await composition.install('app-control', (ctx) =>
    installAppControl(ctx, {
      workspace: appControlWorkspace(workspace, live),
      settings: { read: () => getAllSettings(databases.zivra.get()) },
    }),
  );
  const phoneChat = new PhoneChat({
    access,
    collections,
    appControl,
    workspace,
    redact: (text) => redactor.redact(text),
    tabs: browser.tabs,
    buildBridge: (page) => buildBrowserBridge({ page, holds: browser.holds }),
    profile,
    generatedFiles: () =>
      listGeneratedFiles(process.env.ZIVRA_GENERATED_ROOT || join(shell.app.folders.userData, 'generated')),
    preview: () => undefined, // no app can be previewed yet
    userControl: live.isUserControlled,
  });
  const reads = new ShellReadSlot(access);
  const testPages = () =>
    registrar ? { webSearchUrl: process.env.ZIVRA_TEST_WEB_SEARCH_URL, allowLocalPages: true } : {};
  const entryTools = () =>
    withShownPaths(
      appTools(entries.cap, () => dispatcher, reads, testPages()),
      filesystem.service,
      (text) => redactor.redact(text),
    );
  const tools = () => new Map([...entryTools(), ...phoneChat.tools()]);
  const execution = new AppExecutionService({
    interactions,
    db: databases.chat.get(),
    access,
    runtime: harness,
    redactor,
    tools,
    runResources: (run) => phoneChat.runResources(run),
    sequentialTools: (appId) => phoneChat.sequentialTools(appId),
    currentProfileOnContinue: (appId) => appId === CHAT_APP_ID,
  });
  late.liveness.harness = (appId, runId) => execution.live(appId, runId);
  entries.platform.register(interactionEntries(interactions));
  const imageCheck = installImageCheck(filesystem.service, redactor, entries.platform);
  const chat = installChat({ execution, db: databases.chat.get(), tools, imagesOf: imageCheck.forMessage });
  phoneChat.bindChat(chat);
  entries.platform.register(chatEntries(chat, workspace));
  await placeholders(
    composition,
    'app-host',
    {
      platform: ['app', 'scheduleAdmin', 'scriptRuns', 'conversations', 'chat', 'imageCheck'],
      cap: ['scripts', 'schedules'],
    },
    () => runAll([() => chat.close(), () => execution.close(), () => interactions.close()]),
  );
  reads.bind({ scripts: { recent: () => [] }, execution }); // no script can run yet
  entries.cap.register(executionEntries(execution));
  await placeholders(composition, 'marketplace', { platform: ['marketplace'] });
  const getDatabases = () => ({
    zivra: databases.zivra.get(),
    chat: databases.chat.get(),
    apps: databases.apps.get(),
  });
  const clearAgentSessions = () =>
    runAll([() => interactions.close(), () => execution.discardAll(), () => harness.discardAll()]);
  entries.platform.register(
    appPlatformEntries({
      getZivraDb: () => databases.zivra.get(),
      setKeepAwake: (enabled) => browser.holds.setKeepAwake(enabled),
      getDatabases,
      resetRemoteAccess: () => remoteAccess.resetAllData(),
      clearAgentSessions,
      closeWorkspaces: () => workspace.deleteAll(),
      resetAccess() {
        access.reset();
        filesystem.seed();
        chat.announceChange();
      },
      clearLocalSecrets: () => runAll([() => accounts.clear(), models.clearCredentials, () => account.deleteData()]),
    }),
  );
  try {
    browser.holds.setKeepAwake(getAllSettings(databases.zivra.get()).keepAwake);
  } catch (error) {
    log.error('keep-awake setting not read:', errorMessage(error)); // the default, on, applies
  }

  testing?.wireAppTestMode(testing.registrar, {
    getDatabases,
    testMocks,
    browser,
    chat,
    clearAgentSessions,
    send: (channel, payload) => host.page.send(channel, payload),
    resetModules: () => composition.reset(),
  });

  // No phone can be paired yet, so there is nothing that a reset would have to end.
  remoteAccess.install({ ready: () => false, resetAllData() {}, onChange: () => () => {}, shutdown() {} });
  await placeholders(composition, 'ingress-remote', { platform: ['remote'] }, () => remoteAccess.shutdown());
}
