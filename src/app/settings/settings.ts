/*
 * Keeps the application's settings as strings in the `zivra` database and offers them through a
 * read and an update entry. Reading fills in defaults, so a fresh database needs no rows. An
 * update writes the complete settings, then passes keep-awake on to the running program.
 */
import { type Connection, settingsFor } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { type Entry, entryFactory } from '../../platform/registry/index.ts';
import type { AppSettings } from '../../shared/interface/app-settings.ts';
import type { Theme } from '../../shared/interface/ui-commands.ts';
import { settingsContracts } from '../../shared/platform-contracts/settings.ts';

export interface SettingsDeps {
  /** Of `zivra.db`. */
  zivra: Connection;
  setKeepAwake(enabled: boolean): void;
}

const entry = entryFactory(settingsContracts, { owner: 'app' });
const log = createLogger('settings');
const storeLog = createLogger('profile-db');

export function settingsEntries({ zivra, setKeepAwake }: SettingsDeps): Entry[] {
  return [
    entry('settings.get', { read: () => getAllSettings(zivra) }),
    entry('settings.update', {
      run({ settings }) {
        log.info(`update settings (keys=${Object.keys(settings).length})`);
        // Stored before it is applied: if writing throws, the running program keeps its former
        // keep-awake state.
        updateSettings(zivra, settings);
        setKeepAwake(settings.keepAwake);
        return {};
      },
    }),
  ];
}

export function getAllSettings(connection: Connection): AppSettings {
  return {
    theme: (settingsFor(connection, 'theme').get('theme') ?? 'light') as Theme,
    keepAwake: settingsFor(connection, 'keep_awake').get('keep_awake') !== 'false',
  };
}

export function updateSettings(connection: Connection, { theme, keepAwake }: AppSettings): void {
  settingsFor(connection, 'theme').set('theme', theme);
  // `String(false)` gives `false`, the one word that `getAllSettings` reads as off.
  settingsFor(connection, 'keep_awake').set('keep_awake', String(keepAwake));
  storeLog.info(`settings updated (theme=${theme}, keepAwake=${keepAwake})`);
}
