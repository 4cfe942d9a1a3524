import { createLogger } from '../../logging/index.ts';
import type { Connection } from './connection.ts';
import { keptStatement } from './statements.ts';

/** One owner's view of the settings table: the key equal to its prefix and the keys `<prefix>.<name>`. */
export interface ScopedSettings {
  get(key: string): string | null;
  set(key: string, value: string): void;
  delete(key: string): void;
}

const log = createLogger('db');

export function settingsFor(connection: Connection, prefix: string): ScopedSettings {
  if (!prefix) throw new Error('a settings prefix must not be empty');

  function assertOwn(key: string): void {
    if (key !== prefix && !key.startsWith(`${prefix}.`)) {
      throw new Error(`setting ${key} is outside the prefix ${prefix}`);
    }
  }

  return {
    get(key) {
      assertOwn(key);
      const sql = 'SELECT value FROM settings WHERE key = ?';
      return keptStatement<[string], { value: string }>(connection, sql).get(key)?.value ?? null;
    },
    set(key, value) {
      assertOwn(key);
      connection.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(key, value);
      log.debug(`setting written (key=${key})`);
    },
    delete(key) {
      assertOwn(key);
      connection.prepare('DELETE FROM settings WHERE key = ?').run(key);
      log.debug(`setting deleted (key=${key})`);
    },
  };
}

/** For what a test should neither find nor leave behind. */
export function memorySettings(): ScopedSettings {
  const values = new Map<string, string>();
  return {
    get: (key) => values.get(key) ?? null,
    set: (key, value) => void values.set(key, value),
    delete: (key) => void values.delete(key),
  };
}

export function deleteAllSettings(connection: Connection): void {
  connection.prepare('DELETE FROM settings').run();
}

export function deleteSettingsStartingWith(connection: Connection, start: string): void {
  if (!start) throw new Error('a settings key start must not be empty');
  connection.prepare('DELETE FROM settings WHERE substr(key, 1, length(@start)) = @start').run({ start });
}
