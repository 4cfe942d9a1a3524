/*
 * Checks on real files how a database is opened, refused and closed, and in memory how nested
 * transactions undo. `connect` describes a database `a.db` in a folder that `newFolder` has made,
 * and the opening itself waits for `get()`. The refusal tests come from a table: one connection
 * writes a file under one key, a copy is opened under another, and the bytes before and after must
 * agree. All folders lie under one root, which is removed once the tests are over.
 */
import assert from 'node:assert/strict';
import { closeSync, cpSync, mkdtempSync, openSync, readdirSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { type Connection, createDbConnection } from './connection.ts';
import { runMigrations } from './migrations.ts';
import { transaction } from './transaction.ts';

const KEY = 'ab'.repeat(32);
const OTHER_KEY = 'cd'.repeat(32);
const root = mkdtempSync(join(tmpdir(), 'zivra-db-'));
after(() => rmSync(root, { recursive: true }));

const newFolder = () => mkdtempSync(join(root, 'f-'));

/**
 * Opens nothing yet: whatever the path, the key or `migrate` causes is thrown by `get()`, and
 * `migrate` runs again at each new opening.
 */
function connect(folder: string, keyHex: string | null, migrate: (connection: Connection) => void = () => {}) {
  return createDbConnection({ path: () => join(folder, 'a.db'), resolveKeyHex: () => keyHex, migrate });
}

test('the key is taken as 32 raw bytes', () => {
  const folder = newFolder();
  const file = connect(folder, KEY, (it) => it.exec('CREATE TABLE IF NOT EXISTS t (x)'));
  file.get();
  // The first page may still wait in the WAL here. `isEncrypted` runs a checkpoint before it reads
  // the header.
  assert.equal(file.isEncrypted(), true);
  file.close();
  // The file on disk is still encrypted, but without an open connection the answer is false.
  assert.equal(file.isEncrypted(), false);

  // A bare connection, without the checks of `openConnection`. Setting a key does not prove it, so
  // a wrong one shows only when the SELECT reads the file.
  const opensWith = (key: string) => {
    const connection = new Database(join(folder, 'a.db'));
    try {
      connection.pragma(`key = ${key}`);
      connection.prepare('SELECT * FROM t').all();
      return true;
    } catch {
      return false;
    } finally {
      connection.close();
    }
  };
  assert.equal(opensWith(`"x'${KEY.toUpperCase()}'"`), true, 'other letters, same bytes');
  // Without the x'' form the 64 letters are a passphrase from which the engine derives another
  // key.
  assert.equal(opensWith(`'${KEY}'`), false, 'the same letters as a password');
  assert.equal(opensWith(`"x'${OTHER_KEY}'"`), false);
});

test('a failed opening is tried again, and a plain file is never called encrypted', () => {
  let attempts = 0;
  const file = connect(newFolder(), null, () => {
    attempts += 1;
    if (attempts === 1) throw new Error('not yet');
  });
  // The failed `migrate` closes the connection and nothing is kept, so the next `get()` starts
  // from the beginning.
  assert.throws(() => file.get(), /not yet/);
  const connection = file.get();
  assert.equal(file.get(), connection);
  assert.equal(file.isEncrypted(), false);
  assert.equal(connection.pragma('journal_mode', { simple: true }), 'wal');
  assert.equal(connection.pragma('foreign_keys', { simple: true }), 1);
  assert.equal(connection.pragma('secure_delete', { simple: true }), 1);
  assert.equal(connection.pragma('temp_store', { simple: true }), 2, 'in memory');
  file.close();
  // The second close finds nothing open and returns.
  file.close();
  assert.notEqual(file.get(), connection);
  // One failed opening, one repeated and one after the close make three. The `get()` that returned
  // the same connection ran no `migrate`.
  assert.equal(attempts, 3);
  file.close();
});

/**
 * `written` is the key that made the file, `read` the one it is opened with. With a key, a failed
 * first read is reported under the file's name; without one the engine's own message comes
 * through.
 */
const refused: { name: string; written: string | null; read: string | null; damage?: true; error: RegExp }[] = [
  { name: 'a newer file', written: KEY, read: KEY, error: /^database version 9 is newer than this build \(2\)$/ },
  {
    name: 'a newer plain file',
    written: null,
    read: null,
    error: /^database version 9 is newer than this build \(2\)$/,
  },
  { name: 'another key', written: KEY, read: OTHER_KEY, error: /^a\.db cannot be opened with the key$/ },
  { name: 'no key', written: KEY, read: null, error: /^file is not a database$/ },
  { name: 'a key for a plain file', written: null, read: KEY, error: /^a\.db cannot be opened with the key$/ },
  { name: 'damage', written: KEY, read: KEY, damage: true, error: /^a\.db cannot be opened with the key$/ },
  { name: 'damage to a plain file', written: null, read: null, damage: true, error: /^file is not a database$/ },
];

for (const { name, written, read, damage, error } of refused) {
  // Damage is tried without a WAL only: an intact first page in the WAL could be read in place of
  // the overwritten one.
  for (const crashed of damage ? [false] : [false, true]) {
    test(`refused and left as it was${crashed ? ' with the WAL of a crash' : ''}: ${name}`, () => {
      const source = newFolder();
      const folder = newFolder();
      const file = connect(source, written, (it) => it.exec('CREATE TABLE t (x); PRAGMA user_version = 9'));
      file.get();
      // Copied while the connection is open, the folder still has its WAL, as after a crash. The
      // close folds the WAL into the file, so the other copy is made after it.
      if (crashed) cpSync(source, folder, { recursive: true });
      file.close();
      if (!crashed) cpSync(source, folder, { recursive: true });
      if (damage) overwriteStart(join(folder, 'a.db'));

      const before = contents(folder);
      // The plan ends at version 2 and the file says 9, so the refusal must come before the
      // baseline or a migration runs.
      const plan = { baseline: () => assert.fail('nothing may run'), migrations: [{ version: 2, sql: '' }] };
      // The object form matches the message alone, without the leading "Error: ", so the anchored
      // patterns fit.
      assert.throws(() => connect(folder, read, (it) => runMigrations(it, plan)).get(), { message: error });
      // Names are compared as well as bytes, so a WAL folded into the file or a new file beside it
      // would fail too.
      assert.deepEqual(contents(folder), before);
    });
  }
}

test('an inner transaction that fails undoes only itself', () => {
  const connection = new Database(':memory:').exec('CREATE TABLE t (x)');
  const insert = (value: number) => connection.prepare('INSERT INTO t VALUES (?)').run(value);
  const values = () => connection.prepare('SELECT x FROM t').pluck().all();
  const failing = (value: number) => () => {
    insert(value);
    throw new Error('no');
  };
  const result = transaction(connection, () => {
    insert(1);
    // The error is caught inside the outer transaction, which goes on and commits 1 while 2 is
    // undone.
    assert.throws(() => transaction(connection, failing(2)));
    return 'done';
  });
  assert.equal(result, 'done');
  // With no transaction around it, the failure undoes 3 and still reaches the caller.
  assert.throws(() => transaction(connection, failing(3)));
  assert.deepEqual(values(), [1]);
});

function overwriteStart(path: string): void {
  const file = openSync(path, 'r+');
  // Replaces the first 100 bytes in place and keeps the length, so the plain header is gone but
  // the file is not empty.
  writeSync(file, Buffer.alloc(100, 7));
  closeSync(file);
}

/** All but the index of the WAL, which holds no data and is made anew by whoever opens the file. */
function contents(folder: string): Record<string, string> {
  const names = readdirSync(folder).filter((name) => !name.endsWith('-shm'));
  return Object.fromEntries(names.map((name) => [name, readFileSync(join(folder, name), 'base64')]));
}
