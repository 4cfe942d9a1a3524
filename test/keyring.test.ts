import assert from 'node:assert/strict';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { runApp, startApp } from './driver/index.ts';

test('a keyring that lists nothing gets no new key for encrypted data', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  t.after(() => rm(userData, { recursive: true, maxRetries: 5 }));

  /** The options of a start with a keyring that nothing is in yet. */
  async function withNewKeyring() {
    const keyring = new TestKeyring();
    t.after(() => keyring[Symbol.asyncDispose]());
    return { mode: 'start', userData, env: { DBUS_SESSION_BUS_ADDRESS: await keyring.start('unlocked') } } as const;
  }

  const first = await startApp(await withNewKeyring());
  const page = await first.view('app://local/');
  await page.waitFor(`document.querySelector('[type=email]')`);
  assert.doesNotMatch(await page.evaluate('document.body.innerText'), /keyring/);
  await first.stop();
  const key = await readFile(join(userData, 'ZIVRA', 'db.key'));

  // With a key of its own the store would fail to open what another one has sealed.
  const second = await runApp(await withNewKeyring());
  assert.match(second.output, /the OS secure storage that opens it is missing or locked/);
  assert.equal(second.code, 1);
  assert.deepEqual(await readFile(join(userData, 'ZIVRA', 'db.key')), key);
});
