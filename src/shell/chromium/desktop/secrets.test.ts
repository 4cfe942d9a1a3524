/*
 * Checks `KeyringSecrets` against a test keyring: sealing, the locked state, when a key may be
 * made, and the time limits. `start` puts the keyring's bus address into the environment, which
 * the store's child process inherits, so it must run before `open`. The first test relies on its
 * place, since later ones leave an address set.
 */
import assert from 'node:assert/strict';
import { after, afterEach, before, test } from 'node:test';
import { TestKeyring } from '../testing/keyring.ts';
import { KeyringSecrets } from './secrets.ts';

const SERVICE = 'shell-test';
const linux = { skip: process.platform !== 'linux' };
const keyring = new TestKeyring();

before(() => {
  delete process.env.DBUS_SESSION_BUS_ADDRESS;
  delete process.env.DISPLAY; // without both, nobody finds the bus of whoever runs the tests
});
afterEach(() => keyring.stop());
after(() => keyring[Symbol.asyncDispose]());

async function start(kind: string): Promise<void> {
  process.env.DBUS_SESSION_BUS_ADDRESS = await keyring.start(kind);
}

test('without a keyring nothing can be sealed', async () => {
  const secrets = new KeyringSecrets();
  await secrets.open(SERVICE, true);
  assert.equal(secrets.isAvailable(), false);
  assert.equal(secrets.isLocked(), false);
  assert.equal(secrets.backend(), 'none');
  assert.throws(() => secrets.encrypt('text'));
});

test('what was sealed opens again after a restart, and only unchanged', linux, async () => {
  await start('unlocked');
  const secrets = new KeyringSecrets();
  await secrets.open(SERVICE, true);
  assert.equal(secrets.backend(), 'secret-service');
  const sealed = secrets.encrypt('grüße');
  assert.notDeepEqual(secrets.encrypt('grüße'), sealed);

  await keyring.stop();
  await start('locked');
  // Opening replaces both the key and the locked flag, so one object can play several runs of the
  // program.
  await secrets.open(SERVICE, true);
  assert.equal(secrets.isAvailable(), false);
  assert.equal(secrets.isLocked(), true);

  await keyring.stop();
  await start('unlocked');
  await secrets.open(SERVICE, true);
  assert.equal(secrets.decrypt(sealed), 'grüße');
  // The sealed text has 1 + 12 + 16 + 7 = 36 bytes, so this flips a bit of the ciphertext, and the
  // GCM tag no longer fits.
  sealed[sealed.length - 1]! ^= 1;
  assert.throws(() => secrets.decrypt(sealed));
});

test('no key is made while something sealed exists', linux, async () => {
  await start('unlocked');
  const secrets = new KeyringSecrets();
  // The rows build on each other: two refusals leave no key behind, the third row makes one, and
  // the last finds it again.
  for (const [mayMakeKey, isAvailable] of [
    [false, false],
    [false, false],
    [true, true],
    [false, true],
  ] as const) {
    await secrets.open('another service', mayMakeKey);
    assert.equal(secrets.isAvailable(), isAvailable);
  }
});

for (const [name, command] of [
  ['never answers', 'exec sleep 10'],
  ['ends when it is asked', 'exit 1'],
] as const) {
  test(`a keyring that ${name} does not hold the program up`, linux, async () => {
    await start(command);
    const secrets = new KeyringSecrets();
    let turns = 0;
    const begin = Date.now();
    const turning = setInterval(() => turns++, 10);
    await secrets.open(SERVICE, true, { connect: 300, unlock: 300 });
    clearInterval(turning);
    assert.equal(secrets.isAvailable(), false);
    // In 300 ms about 30 ticks fit, and 3 are enough, so a slow machine passes but a blocked loop
    // does not.
    assert.ok(turns >= Math.floor((Date.now() - begin) / 100), 'the event loop went on');
  });
}
