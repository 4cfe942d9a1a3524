/*
 * Runs the store against a database in memory: packages go in, come back, are damaged by plain
 * SQL, fill the store up and are removed. Each test begins with start(), so none sees the rows of
 * another. The damage is done behind the store's back, which is how a change on the disk would
 * look to it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openConnection } from '../../db/index.ts';
import { APP_PACKAGES_SCHEMA } from '../schema.ts';
import { testAsset, testPackage } from '../testing.ts';
import { PackageStore } from './package-store.ts';

const MIB = 1_048_576;

function start() {
  const db = openConnection(':memory:', null).exec(APP_PACKAGES_SCHEMA);
  return { db, store: new PackageStore(() => db) };
}

test('a package comes back as it was, and is stored once', () => {
  const { db, store } = start();
  const snapshot = testPackage({}, [testAsset('view.js'), testAsset('a.css', '')]);
  assert.equal(store.hasIdentity('notes'), false);
  assert.equal(store.putSnapshot(snapshot), snapshot.revision);
  // The second call finds the revision, reads it back as a check and inserts nothing, so two file
  // rows remain.
  assert.equal(store.putSnapshot(snapshot), snapshot.revision);
  assert.equal(store.hasIdentity('notes'), true);
  assert.equal(db.prepare('SELECT count(*) FROM app_package_assets').pluck().get(), 2);
  const read = store.read('notes', snapshot.revision);
  // Spreading compares definition, revision and byteLength. The files sit in a private field that
  // a spread leaves out, so they are compared on their own below.
  assert.deepEqual({ ...read }, { ...snapshot });
  // Files come back sorted by key, not as given. The revision still agrees because it does not
  // depend on their order.
  assert.deepEqual(read.keys(), ['a.css', 'view.js']);
  assert.deepEqual(read.asset('view.js'), snapshot.asset('view.js'));
  assert.throws(() => store.read('tasks', snapshot.revision), { code: 'not_found', userMessage: undefined });
});

/**
 * Several cases leave rows that look sound by themselves. The lost a.css is named by no view, and
 * 'Noted' is a valid name, so the recomputed revision has to reveal them. The 262144 appended
 * spaces leave the JSON and its meaning intact, so it is the length limit that refuses them.
 */
const damages: { name: string; sql: string }[] = [
  { name: 'a changed byte', sql: "UPDATE app_package_assets SET body = CAST('// view.jS' AS BLOB)" },
  { name: 'a wrong length', sql: 'UPDATE app_package_assets SET byte_length = byte_length + 1' },
  { name: 'a file that became text', sql: 'UPDATE app_package_assets SET body = CAST(body AS TEXT)' },
  { name: 'a lost file', sql: "DELETE FROM app_package_assets WHERE asset_key = 'a.css'" },
  { name: 'a file that is too large', sql: `UPDATE app_package_assets SET body = zeroblob(${MIB + 1})` },
  {
    name: 'another name',
    sql: `UPDATE app_package_revisions SET definition_json = replace(definition_json, 'Notes', 'Noted')`,
  },
  {
    name: 'a definition that is too long',
    sql: `UPDATE app_package_revisions SET definition_json = definition_json || printf('%262144s', '')`,
  },
];
for (const { name, sql } of damages) {
  test(`a stored package with ${name} is neither read nor taken for stored`, () => {
    const { db, store } = start();
    const snapshot = testPackage({}, [testAsset('view.js'), testAsset('a.css')]);
    store.putSnapshot(snapshot);
    db.exec(sql);
    const refusal = { code: 'invalid_args', userMessage: 'Invalid app package.' };
    assert.throws(() => store.read('notes', snapshot.revision), refusal);
    // Storing the intact package again does not repair the damaged copy; it is refused as well.
    assert.throws(() => store.putSnapshot(snapshot), refusal);
  });
}

test('the store has room for 256 MiB, and always for what it holds', () => {
  const { db, store } = start();
  const stored = testPackage({ id: 'tasks' });
  store.putSnapshot(stored);
  const { byteLength } = testPackage();
  // The length column is set to 0 because capacity is measured on the body itself.
  const addAsset = db.prepare("INSERT INTO app_package_assets VALUES ('tasks', ?, ?, '', '', 0, zeroblob(?))");
  // Stored package, filler and new package come to exactly 256 MiB, which is still admitted. The
  // single byte added next tips it over.
  addAsset.run(stored.revision, 'rest', 256 * MIB - byteLength - stored.byteLength);
  store.checkCapacity(testPackage());
  addAsset.run(stored.revision, 'more', 1);
  assert.throws(() => store.checkCapacity(testPackage()), {
    code: 'rate_limited',
    userMessage: 'App storage is full.',
  });
  store.checkCapacity(stored);
});

test('of one app all revisions are removed, or all but one', () => {
  const { store } = start();
  // The differing names give three revisions of one app. Keeping the middle one shows that neither
  // the first nor the last is favoured.
  const [first, second, third] = ['1', '2', '3'].map((name) => store.putSnapshot(testPackage({ name })));
  const other = store.putSnapshot(testPackage({ id: 'tasks' }));
  store.remove('notes', second);
  assert.throws(() => store.read('notes', first!), { code: 'not_found' });
  assert.throws(() => store.read('notes', third!), { code: 'not_found' });
  // Reading without an error is the check: the revision and its files are still whole.
  store.read('notes', second!);
  store.remove('notes');
  assert.equal(store.hasIdentity('notes'), false);
  store.read('tasks', other);
});
