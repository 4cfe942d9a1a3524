/*
 * Turns the modules it is given into one set of deletion steps and hands that set to two users:
 * the platform entries registered here, and the `finishDeletion` it returns for the caller to run
 * later. Each step is a closure, so installing deletes and closes nothing. On the way, the stored
 * keep-awake setting is read and passed on to the browser's holds.
 */
import { setImmediate } from 'node:timers/promises';
import type { InstalledBrowser } from '../../capabilities/browser/index.ts';
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import { runAll } from '../../shared/run-all.ts';
import type { InstalledApps } from '../apps/install-app-catalog.ts';
import type { Program } from '../start/program.ts';
import { appPlatformEntries } from './app-entries.ts';
import { type DeleteAllSteps, finishDeletion } from './delete-all-data.ts';
import { getAllSettings } from './settings.ts';

const log = createLogger('main');

/** Each forgets its part of the user's data. */
export interface SettingsDeps {
  account: { deleteData(): unknown };
  accounts: { clear(): unknown };
  models: { clearCredentials(): unknown };
  agents: { clearSessions(): unknown; chat: Pick<ChatService, 'announceChange'> };
  apps: Pick<InstalledApps, 'close' | 'restart'>;
  access: Pick<AccessService, 'reset'>;
  filesystem: { seed(): unknown };
  workspace: Pick<WorkspaceService, 'deleteAll'>;
  browser: Pick<InstalledBrowser, 'holds' | 'liveView' | 'forgetSites'>;
}

/** Joins the settings, and the deletion of all data, to the modules that they concern. */
export function installSettings(
  { composition, databases, entries, fileSink, remoteAccess, resolveDbKeyHex }: Program,
  { account, accounts, models, agents, apps, access, filesystem, workspace, browser }: SettingsDeps,
) {
  const setKeepAwake = (enabled: boolean) => browser.holds.setKeepAwake(enabled);
  const deletion: DeleteAllSteps = {
    databases,
    resolveDbKeyHex,
    // Asked anew at each call, so a deletion also notices a shutdown that began after the
    // installation.
    isEnding: () => composition.isClosing,
    resetRemoteAccess: () => remoteAccess.resetAllData(),
    clearAgentSessions: () => runAll([() => apps.close(), () => agents.clearSessions()]),
    closeWorkspaces: () => runAll([() => browser.liveView.close(), () => workspace.deleteAll()]),
    async resetAccess() {
      access.reset();
      // Lets one turn of the event loop pass, so that promise callbacks queued by the access reset
      // have run before the files are seeded and the chat is told of a change.
      await setImmediate();
      filesystem.seed();
      agents.chat.announceChange();
    },
    clearLocalSecrets: () =>
      runAll([
        () => browser.forgetSites(),
        () => accounts.clear(),
        () => models.clearCredentials(),
        () => account.deleteData(),
        () => fileSink?.clear(), // it names the sites that were visited
      ]),
    restartApps: () => apps.restart(),
  };
  // The spread passes on the same step functions that `finishDeletion` uses below, so both ways in
  // clear the same data.
  entries.platform.register(appPlatformEntries({ ...deletion, setKeepAwake }));
  // A failure here is only logged, so the caller still gets `finishDeletion` when the settings
  // can't be read.
  try {
    setKeepAwake(getAllSettings(databases.zivra).keepAwake);
  } catch (error) {
    log.error('keep-awake setting not read:', errorMessage(error)); // the default, on, applies
  }
  /** Once every module is installed. */
  return { finishDeletion: () => finishDeletion(deletion) };
}
