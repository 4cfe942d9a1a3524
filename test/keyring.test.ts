import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { startApp } from './driver/index.ts';

test('a keyring that lists nothing gets no new key for encrypted data', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  t.after(() => rm(userData, { recursive: true, maxRetries: 5 }));

  /** Starts the program with a keyring that nothing is in yet, and ends it once its log says so. */
  async function startUntil(text: string): Promise<void> {
    await using keyring = new TestKeyring();
    const env = { DBUS_SESSION_BUS_ADDRESS: await keyring.start('unlocked') };
    await using app = await startApp({ mode: 'start', userData, env });
    while (!app.log().includes(text)) await sleep(20);
  }

  await startUntil('window created');
  const key = await readFile(join(userData, 'ZIVRA', 'db.key'));
  // With a key of its own the store would fail to open what another one has sealed.
  await startUntil('the database files are encrypted, and the OS secure storage that opens them is missing or locked');
  assert.deepEqual(await readFile(join(userData, 'ZIVRA', 'db.key')), key);
});
