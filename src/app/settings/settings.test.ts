/*
 * Runs the settings entries against an in-memory database, from the defaults through an update to
 * the stored result, and checks which arguments the update's schema accepts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { Check } from 'typebox/value';
import { settingsFor } from '../../platform/db/index.ts';
import { SETTINGS_SCHEMA } from '../../platform/db/schema.ts';
import { getAllSettings, settingsEntries } from './settings.ts';

test('the settings have defaults, and a change applies at once', async () => {
  const db = new Database(':memory:').exec(SETTINGS_SCHEMA);
  let isAwake: boolean | null = null;
  // Skips `settings.get`, the first of the two entries, and records what the update passes to
  // `setKeepAwake`.
  const [, update] = settingsEntries({ zivra: db, setKeepAwake: (enabled) => (isAwake = enabled) });
  assert.deepEqual(getAllSettings(db), { theme: 'light', keepAwake: true });

  assert.ok(update?.kind === 'mutate');
  const settings = { theme: 'dark', keepAwake: false };
  assert.deepEqual(await update.run({ settings }, { kind: 'ui', appId: null }, 'r'), {});
  assert.deepEqual(getAllSettings(db), settings);
  assert.equal(isAwake, false);

  settingsFor(db, 'keep_awake').set('keep_awake', 'FALSE');
  assert.equal(getAllSettings(db).keepAwake, true, 'only the exact word switches it off');

  assert.ok(Check(update.args, { settings }));
  // Three ways to be wrong: a missing key, a theme that is not in the list, and a key too many.
  for (const wrong of [{ theme: 'dark' }, { ...settings, theme: 'blue' }, { ...settings, extra: 1 }]) {
    assert.ok(!Check(update.args, { settings: wrong }));
  }
});
