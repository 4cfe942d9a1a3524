import Database from 'better-sqlite3-multiple-ciphers';
import { type ScopedSettings, settingsFor } from './internal/settings.ts';
import { SETTINGS_SCHEMA } from './schema.ts';

/** The settings of one module, over a database in memory. */
export function createTestSettings(prefix: string): ScopedSettings {
  return settingsFor(new Database(':memory:').exec(SETTINGS_SCHEMA), prefix);
}
