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
  browser: Pick<InstalledBrowser, 'holds' | 'liveView'>;
}

/** Joins the settings, and the deletion of all data, to the modules that they concern. */
export function installSettings(
  { databases, entries, remoteAccess }: Program,
  { account, accounts, models, agents, apps, access, filesystem, workspace, browser }: SettingsDeps,
): void {
  const setKeepAwake = (enabled: boolean) => browser.holds.setKeepAwake(enabled);
  entries.platform.register(
    appPlatformEntries({
      databases,
      setKeepAwake,
      resetRemoteAccess: () => remoteAccess.resetAllData(),
      clearAgentSessions: () => runAll([() => apps.close(), () => agents.clearSessions()]),
      closeWorkspaces: () => runAll([() => browser.liveView.close(), () => workspace.deleteAll()]),
      resetAccess() {
        access.reset();
        filesystem.seed();
        agents.chat.announceChange();
      },
      clearLocalSecrets: () =>
        runAll([() => accounts.clear(), () => models.clearCredentials(), () => account.deleteData()]),
      restartApps: () => apps.restart(),
    }),
  );
  try {
    setKeepAwake(getAllSettings(databases.zivra).keepAwake);
  } catch (error) {
    log.error('keep-awake setting not read:', errorMessage(error)); // the default, on, applies
  }
}
