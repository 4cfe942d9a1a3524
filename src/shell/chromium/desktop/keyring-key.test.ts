/*
 * Runs `findKey` against a keyring in memory, once for each row of a table that gives the
 * keyring's state, whether it holds a key and whether one may be made. Whatever the outcome, a
 * stored key must survive and the trial entry must be gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findKey, type KeyringEntry } from './keyring-key.ts';

/** Lists nothing while it is locked, and asks for its password only when something is to be stored. */
class Keyring {
  readonly secrets = new Map<string, ArrayLike<number>>();
  state: 'open' | 'locked' | 'locked for good' = 'open';

  entry(name: string): KeyringEntry {
    return {
      // Locked and empty look alike from here: both give null, which is why `findKey` stores its
      // trial secret before it decides.
      getSecret: () => (this.state === 'open' && this.secrets.get(name)) || null,
      setSecret: (secret) => {
        // Thrown before anything is stored, so the refused case leaves no trial entry either.
        if (this.state === 'locked for good') throw new Error('the prompt was dismissed');
        this.state = 'open';
        this.secrets.set(name, secret);
      },
      deleteCredential: () => this.secrets.delete(name),
    };
  }
}

const OLD_KEY = Uint8Array.of(1, 2, 3);
const cases: {
  name: string;
  state: Keyring['state'];
  stored?: true;
  mayMakeKey: boolean;
  found: 'old' | 'new' | 'none' | 'refused';
}[] = [
  { name: 'the first start makes a key', state: 'open', mayMakeKey: true, found: 'new' },
  { name: 'also in a locked keyring', state: 'locked', mayMakeKey: true, found: 'new' },
  { name: 'an old key is found', state: 'open', stored: true, mayMakeKey: true, found: 'old' },
  { name: 'a locked keyring keeps its key', state: 'locked', stored: true, mayMakeKey: true, found: 'old' },
  {
    name: 'one that stays locked does too',
    state: 'locked for good',
    stored: true,
    mayMakeKey: true,
    found: 'refused',
  },
  { name: 'it opens for what is sealed already', state: 'locked', stored: true, mayMakeKey: false, found: 'old' },
  { name: 'a lost key is not replaced', state: 'open', mayMakeKey: false, found: 'none' },
];

for (const { name, state, stored, mayMakeKey, found } of cases) {
  test(name, () => {
    const keyring = new Keyring();
    // Put into the map directly, because `setSecret` would open the keyring. The state is set
    // afterwards.
    if (stored) keyring.secrets.set('key', OLD_KEY);
    keyring.state = state;
    const find = () => findKey(keyring.entry('key'), keyring.entry('trial'), mayMakeKey);
    if (found === 'refused') assert.throws(find, /dismissed/);
    else if (found === 'new') assert.equal(find()?.length, 32);
    else assert.equal(find(), found === 'old' ? OLD_KEY : null);
    // Compared by identity: a stored key must still be the same object.
    assert.equal(keyring.secrets.get('key') === OLD_KEY, stored === true);
    assert.equal(keyring.secrets.has('trial'), false);
  });
}
