import Type from 'typebox';
import { type Connection, settingsFor } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { AnyObject, EmptyArgs, type Entry, entryFactory } from '../../platform/registry/index.ts';
import type { PlatformEntries } from '../../shared/bridge/platform-entries.ts';
import type { AppSettings } from '../../shared/interface/app-settings.ts';
import { THEMES, type Theme } from '../../shared/interface/ui-commands.ts';
import { closed } from '../../shared/sdk/schemas.ts';

export interface SettingsDeps {
  /** The only file that these entries open, so that the settings screen works when another one is broken. */
  getZivraDb(): Connection;
  setKeepAwake(enabled: boolean): void;
}

const entry = entryFactory<PlatformEntries>();
const log = createLogger('settings');
const storeLog = createLogger('profile-db');

const UpdateArgs = closed({ settings: closed({ theme: Type.Enum([...THEMES]), keepAwake: Type.Boolean() }) });

export function settingsEntries({ getZivraDb, setKeepAwake }: SettingsDeps): Entry[] {
  return [
    entry('settings.get', {
      kind: 'read',
      owner: 'app',
      args: EmptyArgs,
      result: AnyObject,
      read: () => getAllSettings(getZivraDb()),
    }),
    entry('settings.update', {
      kind: 'mutate',
      owner: 'app',
      args: UpdateArgs,
      result: EmptyArgs,
      run({ settings }) {
        log.info(`update settings (keys=${Object.keys(settings).length})`);
        updateSettings(getZivraDb(), settings);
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
  settingsFor(connection, 'keep_awake').set('keep_awake', String(keepAwake));
  storeLog.info(`settings updated (theme=${theme}, keepAwake=${keepAwake})`);
}
