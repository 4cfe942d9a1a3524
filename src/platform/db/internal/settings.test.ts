import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { SETTINGS_SCHEMA } from '../schema.ts';
import { deleteSettingsStartingWith, settingsFor } from './settings.ts';

const open = () => new Database(':memory:').exec(SETTINGS_SCHEMA);

test('an owner reaches its own keys only', () => {
  const connection = open();
  const models = settingsFor(connection, 'models');
  for (const key of ['models', 'models.', 'models.a.b']) {
    assert.equal(models.get(key), null);
    models.set(key, 'first');
    models.set(key, key);
    assert.equal(models.get(key), key);
  }
  models.delete('models');
  assert.equal(models.get('models'), null);
  for (const call of [models.get, models.delete, (key: string) => models.set(key, '')]) {
    assert.throws(() => call('modelsx'), /^Error: setting modelsx is outside the prefix models$/);
  }
  assert.throws(() => settingsFor(connection, ''), /^Error: a settings prefix must not be empty$/);
});

test('a key start is compared letter by letter', () => {
  const connection = open();
  for (const key of ['a_%:1', 'a_%:2', 'ab%:1', 'a_c:1', 'A_%:1', 'x a_%:']) settingsFor(connection, key).set(key, '');
  deleteSettingsStartingWith(connection, 'a_%:');
  assert.deepEqual(connection.prepare('SELECT key FROM settings ORDER BY rowid').pluck().all(), [
    'ab%:1',
    'a_c:1',
    'A_%:1',
    'x a_%:',
  ]);
  assert.throws(() => deleteSettingsStartingWith(connection, ''), /^Error: a settings key start must not be empty$/);
});
