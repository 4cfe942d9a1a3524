import { sdkPlatformContracts } from '../sdk/table.ts';
import { accessContracts } from './access.ts';
import { accountsContracts } from './accounts.ts';
import { uiContracts } from './app-control.ts';
import { appSourceContracts, installedAppsContracts } from './apps.ts';
import { browserPaneContracts } from './browser.ts';
import { chatFileContracts } from './chat-files.ts';
import { vfsContracts } from './filesystem.ts';
import { thinkingContracts } from './harness.ts';
import { imageCheckContracts } from './image-check.ts';
import { marketplaceContracts } from './marketplace.ts';
import { modelsContracts } from './models.ts';
import { nativeSourcesContracts } from './native-sources.ts';
import { remoteAccessContracts } from './remote-access.ts';
import { settingsContracts } from './settings.ts';
import { updatesContracts } from './updates.ts';
import { windowContracts } from './window.ts';
import { workspaceContracts } from './workspace.ts';
import { zivraAccountContracts } from './zivra-account.ts';

/** The entries that only the owner's own screens call. */
export const platformContracts = {
  ...sdkPlatformContracts,
  ...chatFileContracts,
  ...imageCheckContracts,
  ...nativeSourcesContracts,
  ...accountsContracts,
  ...installedAppsContracts,
  ...appSourceContracts,
  ...marketplaceContracts,
  ...vfsContracts,
  ...modelsContracts,
  ...thinkingContracts,
  ...uiContracts,
  ...workspaceContracts,
  ...browserPaneContracts,
  ...remoteAccessContracts,
  ...zivraAccountContracts,
  ...accessContracts,
  ...settingsContracts,
  ...windowContracts,
  ...updatesContracts,
};
