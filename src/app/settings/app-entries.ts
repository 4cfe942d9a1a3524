import { isDiskFull, onDiskFullChange } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { type Entry, entryFactory } from '../../platform/registry/index.ts';
import type { PlatformEntries } from '../../shared/bridge/platform-entries.ts';
import { settingsContracts } from '../../shared/platform-contracts/settings.ts';
import { type DeleteAllSteps, deleteAllData } from './delete-all-data.ts';
import { type SettingsDeps, settingsEntries } from './settings.ts';

const entry = entryFactory<PlatformEntries>();
const log = createLogger('settings');

/** What the settings screen does with the application as a whole. */
export function appPlatformEntries(deps: Pick<SettingsDeps, 'setKeepAwake'> & DeleteAllSteps): Entry[] {
  return [
    ...settingsEntries({ ...deps, zivra: deps.databases.zivra }),
    entry('data.deleteAll', {
      ...settingsContracts['data.deleteAll'],
      kind: 'mutate',
      owner: 'app',
      async run() {
        log.info('delete all data requested');
        await deleteAllData(deps);
        deps.setKeepAwake(true); // the default: the stored choice is gone
        return {};
      },
    }),
    entry('data.diskFull', {
      ...settingsContracts['data.diskFull'],
      kind: 'subscribe',
      owner: 'app',
      open: (_args, _caller, emit) => ({
        initial: { isFull: isDiskFull() },
        close: onDiskFullChange((isFull) => emit({ isFull })),
      }),
    }),
  ];
}
