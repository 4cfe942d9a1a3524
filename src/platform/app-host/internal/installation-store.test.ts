/*
 * Runs InstallationStore against a database in memory that has the real table. Rows are inserted
 * directly, past save(), so that a test can choose the source and the age, which save() would set
 * itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openConnection } from '../../db/index.ts';
import { APP_INSTALLATIONS_SCHEMA } from '../schema.ts';
import { InstallationStore } from './installation-store.ts';

function start() {
  const db = openConnection(':memory:', null).exec(APP_INSTALLATIONS_SCHEMA);
  const row = db.prepare("INSERT INTO app_installations VALUES (?, 'r1', 'App', ?, 'disabled', ?, 0)");
  const insert = (appId: string, source = 'imported', createdAt = 0) => void row.run(appId, source, createdAt);
  return { store: new InstallationStore(db), insert };
}

test('the apps of the program come first, then the others by their age', () => {
  // Inserted against the expected order; b and c share an age, so their ids decide.
  const { store, insert } = start();
  insert('d', 'imported', 2);
  insert('c', 'imported', 1);
  insert('b', 'imported', 1);
  insert('z', 'bundled', 3);
  insert('y', 'development', 4);
  assert.deepEqual(
    store.list().map(({ appId }) => appId),
    ['z', 'y', 'b', 'c', 'd'],
  );
});

test('there are at most 256 apps, and each can still be replaced', () => {
  const { store, insert } = start();
  for (let number = 1; number <= 256; number++) insert(`app-${number}`);
  const app = { appId: 'app-1', revision: 'r2', name: 'New', source: 'bundled' } as const;
  assert.throws(() => store.save({ ...app, appId: 'one-more' }), {
    code: 'rate_limited',
    userMessage: 'Too many saved app identities.',
  });
  // The table is full, yet a known app needs no new place. Revision and name change, while the
  // source stays 'imported' and the app stays disabled.
  store.save(app);
  assert.deepEqual(store.get('app-1'), { ...app, source: 'imported', desiredState: 'disabled' });
});
