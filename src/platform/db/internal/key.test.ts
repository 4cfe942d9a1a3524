import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import { resolveDbKeyHex } from './key.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'zivra-key-'));
  mkdirSync(join(userData, 'data'));
});
afterEach(() => rmSync(userData, { recursive: true }));

const resolve = (secrets = createMemoryShell().secrets, testMode = false) =>
  resolveDbKeyHex({ testMode, secrets, userData });

test('the first start makes the key, every later one reads it', () => {
  const keyHex = resolve();
  assert.match(keyHex!, /^[0-9a-f]{64}$/);
  assert.equal(resolve(), keyHex);
  assert.deepEqual(readdirSync(userData), ['data', 'db.key']);
  if (process.platform !== 'win32') assert.equal(statSync(join(userData, 'db.key')).mode & 0o777, 0o600);
});

test('no key is made without a secret store, in test mode, or for files that began without one', () => {
  const { secrets } = createMemoryShell();
  assert.equal(resolve(secrets, true), null);
  for (const state of ['unavailable', 'broken'] as const) {
    secrets.state = state;
    assert.equal(resolve(secrets), null);
  }
  secrets.state = 'available';
  const file = new Database(join(userData, 'data', 'chat.db'));
  file.pragma('user_version = 1');
  file.close();
  assert.equal(resolve(secrets), null);
  assert.deepEqual(readdirSync(userData), ['data']);
});

test('a stored key is never replaced', () => {
  const { secrets } = createMemoryShell();
  const path = join(userData, 'db.key');
  const theirs = 'ab'.repeat(32);
  const { encrypt } = secrets;
  secrets.encrypt = (text) => {
    writeFileSync(path, encrypt.call(secrets, theirs)); // another process is a little faster
    return encrypt.call(secrets, text);
  };
  assert.equal(resolve(secrets), theirs);
  assert.equal(resolve(secrets), theirs);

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
  result: 'the key' | 'a new key' | 'no key' | RegExp;
}[] = [
  { name: 'a key without files', hasKey: true, hasStore: true, result: 'the key' },
  { name: 'a key without files, and the store is gone', hasKey: true, hasStore: false, result: 'no key' },
  { name: 'plain files beside a key', hasKey: true, file: 'plain', hasStore: true, result: 'no key' },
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

for (const { name, hasKey, file, hasStore, result } of leftBehind) {
  test(`left behind: ${name}`, () => {
    const { secrets } = createMemoryShell();
    const keyHex = 'ab'.repeat(32);
    if (hasKey) writeFileSync(join(userData, 'db.key'), secrets.encrypt(keyHex));
    writeFileSync(join(userData, 'db.key.tmp'), 'half a key');
    if (file) {
      const database = new Database(join(userData, 'data', 'zivra.db'));
      if (file === 'encrypted') database.pragma(`key = "x'${keyHex}'"`);
      if (file !== 'empty') database.pragma('user_version = 1');
      database.close();
    }
    secrets.state = hasStore ? 'available' : 'unavailable';
    if (result instanceof RegExp) assert.throws(() => resolve(secrets), result);
    else if (result === 'a new key') assert.match(resolve(secrets)!, /^[0-9a-f]{64}$/);
    else assert.equal(resolve(secrets), result === 'the key' ? keyHex : null);
    assert.equal(existsSync(join(userData, 'db.key.tmp')), false);
  });
}
