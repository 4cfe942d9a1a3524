/*
 * Adds two entries for the whole application to those of settingsEntries: one that deletes all
 * data, and one that reports the state of the disk.
 */
import { diskState, onDiskChange } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { type Entry, entryFactory } from '../../platform/registry/index.ts';
import { settingsContracts } from '../../shared/platform-contracts/settings.ts';
import { type DeleteAllSteps, deleteAllData } from './delete-all-data.ts';
import { type SettingsDeps, settingsEntries } from './settings.ts';

const entry = entryFactory(settingsContracts, { owner: 'app' });
const log = createLogger('settings');

/** What the settings screen does with the application as a whole. */
export function appPlatformEntries(deps: Pick<SettingsDeps, 'setKeepAwake'> & DeleteAllSteps): Entry[] {
  return [
    ...settingsEntries({ ...deps, zivra: deps.databases.zivra }),
    entry('data.deleteAll', {
      async run() {
        log.info('delete all data requested');
        // A failure passes on from here to the caller, so the keep-awake choice is reset only
        // after a complete deletion.
        await deleteAllData(deps);
        deps.setKeepAwake(true); // the default: the stored choice is gone
        return {};
      },
    }),
    entry('data.diskFull', {
      // The present state goes out at once, and later changes follow through emit.
      open: (_args, _caller, emit) => ({
        initial: diskState(),
        close: onDiskChange(emit),
      }),
    }),
  ];
}
