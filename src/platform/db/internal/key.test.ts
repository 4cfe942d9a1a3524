/*
 * Plays through starts of the program against a real folder and a secret store in memory. One call
 * of `resolve` is one start, so two calls in a row are a restart, and what passes between them is
 * the store and the files on disk. The first tests cover making and reading the key, the later
 * ones prepare what an interrupted start leaves behind and check both the result and the files
 * that remain. Each test has its own folder, since `db.key` and `data` are the state under test.
 */
import assert from 'node:assert/strict';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import { openConnection } from './connection.ts';
import { writeEncryptedCopies } from './encrypted-copies.ts';
import { resolveDbKeyHex } from './key.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'zivra-key-'));
  // The folder `data` has to exist beforehand: the folder for the copies is made inside it without
  // creating parents.
  mkdirSync(join(userData, 'data'));
});
afterEach(() => rmSync(userData, { recursive: true }));

/**
 * The tables of these tests have no constraints that name functions, so there is nothing to
 * register.
 */
const prepare = () => {};
/**
 * Without arguments each call gets a new store, so a key that comes back must have been read from
 * `db.key`.
 */
const resolve = (secrets = createMemoryShell().secrets, testMode = false) =>
  resolveDbKeyHex({ testMode, secrets, userData, prepare });

test('the first start makes the key, every later one reads it', () => {
  const keyHex = resolve();
  assert.match(keyHex!, /^[0-9a-f]{64}$/);
  assert.equal(resolve(), keyHex);
  // The temporary file in which the key was written must be gone.
  assert.deepEqual(readdirSync(userData), ['data', 'db.key']);
  // The mask leaves only the permission bits. Windows does not keep them in this form.
  if (process.platform !== 'win32') assert.equal(statSync(join(userData, 'db.key')).mode & 0o777, 0o600);
});

test('no key is made without a secret store or in test mode', () => {
  const { secrets } = createMemoryShell();
  assert.equal(resolve(secrets, true), null);
  for (const state of ['unavailable', 'broken'] as const) {
    secrets.state = state;
    assert.equal(resolve(secrets), null);
  }
  // Not even a temporary key file may be left, and `data` stays empty.
  assert.deepEqual(readdirSync(userData), ['data']);
});

test('a stored key is never replaced', () => {
  const { secrets } = createMemoryShell();
  const path = join(userData, 'db.key');
  const theirs = 'ab'.repeat(32);
  const { encrypt } = secrets;
  // Runs after `createKey` was chosen because no file existed, and before the link is made. The
  // link then fails with EEXIST, and the stored key is read in place of the new one.
  secrets.encrypt = (text) => {
    writeFileSync(path, encrypt.call(secrets, theirs)); // another process is a little faster
    return encrypt.call(secrets, text);
  };
  assert.equal(resolve(secrets), theirs);
  // Now the file exists from the start, so it is read without a call of `encrypt`.
  assert.equal(resolve(secrets), theirs);

  // Unseals well, but only lowercase hex is accepted. The start must fail here, since a new key
  // could not open files encrypted with the old one.
  writeFileSync(path, encrypt.call(secrets, 'AB'.repeat(32)));
  assert.throws(() => resolve(secrets), /^Error: stored database key is malformed$/);
  writeFileSync(path, 'sealed by another store');
  assert.throws(() => resolve(secrets), /not sealed by this store/);
  assert.deepEqual(readdirSync(userData), ['data', 'db.key']);
});

/** What a start that ended early may leave behind, and what the next one makes of it. */
const leftBehind: {
  name: string;
  hasKey?: true;
  file?: 'plain' | 'encrypted' | 'empty';
  hasStore: boolean;
  /**
   * 'no key' stands for null, with which files are opened plain. A pattern means that the start
   * throws.
   */
  result: 'the key' | 'a new key' | 'no key' | RegExp;
}[] = [
  { name: 'a key without files', hasKey: true, hasStore: true, result: 'the key' },
  { name: 'a key without files, and the store is gone', hasKey: true, hasStore: false, result: 'no key' },
  { name: 'plain files beside a key', hasKey: true, file: 'plain', hasStore: true, result: 'the key' },
  { name: 'an empty file', file: 'empty', hasStore: true, result: 'a new key' },
  { name: 'an empty file beside a key', hasKey: true, file: 'empty', hasStore: false, result: 'no key' },
  {
    name: 'encrypted files, and the store is gone',
    hasKey: true,
    file: 'encrypted',
    hasStore: false,
    result: /^StartError: Your data is encrypted, and the OS secure storage that opens it is missing or locked/,
  },
];

// An encrypted file without a store stops the start, while an empty one counts as new and lets it
// go on without a key.
for (const { name, hasKey, file, hasStore, result } of leftBehind) {
  test(`left behind: ${name}`, () => {
    const { secrets } = createMemoryShell();
    const keyHex = 'ab'.repeat(32);
    if (hasKey) writeFileSync(join(userData, 'db.key'), secrets.encrypt(keyHex));
    // Present in every case, also the one that throws: it is removed before anything is decided.
    writeFileSync(join(userData, 'db.key.tmp'), 'half a key');
    if (file) {
      const database = new Database(join(userData, 'data', 'zivra.db'));
      if (file === 'encrypted') database.pragma(`key = "x'${keyHex}'"`);
      // This write creates the first page. Without it the file keeps zero bytes, and the key has
      // to be set before it to take effect.
      if (file !== 'empty') database.pragma('user_version = 1');
      database.close();
    }
    // Set only after the key was sealed, as if the store had gone away between two starts.
    secrets.state = hasStore ? 'available' : 'unavailable';
    if (result instanceof RegExp) assert.throws(() => resolve(secrets), result);
    else if (result === 'a new key') assert.match(resolve(secrets)!, /^[0-9a-f]{64}$/);
    else assert.equal(resolve(secrets), result === 'the key' ? keyHex : null);
    assert.equal(existsSync(join(userData, 'db.key.tmp')), false);
  });
}

/** Plain files as a killed start leaves them behind: what was written last is only in the WAL. */
function leavePlainFiles(): void {
  for (const name of ['chat.db', 'zivra.db']) {
    const original = join(userData, name);
    const file = new Database(original);
    file.exec(
      "PRAGMA journal_mode = WAL; CREATE TABLE names (name); INSERT INTO names VALUES ('Grace'), ('Ada Lovelace')",
    );
    // Leaves 'Ada Lovelace' at rowid 2 with no row 1, so a copy that numbers its rows anew would
    // be noticed.
    file.exec("DELETE FROM names WHERE name = 'Grace'");
    // Has to happen before the close, which would fold the WAL into the file and remove it.
    for (const ending of ['', '-wal']) copyFileSync(original + ending, join(userData, 'data', name + ending));
    file.close();
    rmSync(original);
  }
}

/** How far the start came that was to encrypt the plain files. */
const killed: { name: string; steps(data: string, keyHex: string): void; isDecided: boolean }[] = [
  {
    name: 'in the middle of a copy',
    // A copy under `encrypting` may be incomplete. The next start throws it away and the plain
    // files still count.
    steps(data) {
      mkdirSync(join(data, 'encrypting'));
      writeFileSync(join(data, 'encrypting', 'chat.db'), 'half a copy');
    },
    isDecided: false,
  },
  {
    name: 'with all copies written',
    // The last step renames `encrypting` to `encrypted`. From then on all copies are whole, and
    // any later start puts them in place.
    steps: (data, keyHex) => writeEncryptedCopies(data, keyHex, prepare),
    isDecided: true,
  },
  {
    name: 'with one file replaced',
    // One file is already encrypted and the other still plain. The next start moves the remaining
    // copy before it looks at any header.
    steps(data, keyHex) {
      writeEncryptedCopies(data, keyHex, prepare);
      renameSync(join(data, 'encrypted', 'chat.db'), join(data, 'chat.db'));
    },
    isDecided: true,
  },
];

for (const { name, steps, isDecided } of killed) {
  test(`plain files get encrypted although a start was killed ${name}, and the next one had no secret store`, () => {
    const { secrets } = createMemoryShell();
    // With `data` still empty this start only makes the key.
    const keyHex = resolve(secrets)!;
    const data = join(userData, 'data');
    leavePlainFiles();
    steps(data, keyHex);
    secrets.state = 'unavailable';
    // Copies that are whole are put in place even without a store, and then the files cannot be
    // opened. Otherwise the files are still plain and null lets them be used.
    if (isDecided) assert.throws(() => resolve(secrets), /Your data is encrypted/);
    else assert.equal(resolve(secrets), null);

    secrets.state = 'available';
    // Where nothing was decided, this start does the encrypting, with the key that was stored
    // first. In the other cases it only reads that key.
    assert.equal(resolve(secrets), keyHex);
    // Neither a folder of copies nor a plain WAL may remain, as such a WAL would be taken for that
    // of the new file.
    assert.deepEqual(readdirSync(data), ['chat.db', 'zivra.db']);
    for (const file of readdirSync(data)) {
      assert.equal(readFileSync(join(data, file)).includes('Ada Lovelace'), false);
      const connection = openConnection(join(data, file), keyHex);
      // The row and its number show that the content of the WAL got into the copy.
      assert.deepEqual(connection.prepare('SELECT rowid, name FROM names').all(), [{ rowid: 2, name: 'Ada Lovelace' }]);
      connection.close();
    }
  });
}

test('plain files stay in use as long as one of them cannot be copied', () => {
  leavePlainFiles();
  const data = join(userData, 'data');
  const other = new Database(join(data, 'zivra.db')); // of another program
  // The connection takes hold of the file only when it first reads. From then on the WAL cannot be
  // removed, which makes the copying fail.
  other.exec('SELECT * FROM names');
  // All copies or none: even if `chat.db` was copied already, its copy is dropped and both files
  // stay plain.
  assert.equal(resolve(), null);
  other.close();
  assert.deepEqual(
    readdirSync(data).filter((file) => !/-(wal|shm)$/.test(file)),
    ['chat.db', 'zivra.db'],
  );
  for (const file of ['chat.db', 'zivra.db']) {
    const connection = openConnection(join(data, file), null);
    assert.deepEqual(connection.prepare('SELECT name FROM names').all(), [{ name: 'Ada Lovelace' }]);
    connection.close();
  }
  // With the other program gone the next start tries again and gets through, using the key that
  // the failed one had stored.
  assert.notEqual(resolve(), null);
});
