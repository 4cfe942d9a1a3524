/*
 * Checks, platform by platform, when a secret store counts as usable: on Linux the name of its
 * backend matters as well, while on macOS and Windows its availability decides.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSecretStoreUsable } from './usable.ts';

/**
 * Stands for a store that throws when asked; the expected answer is then a plain result, not an
 * error passed on.
 */
const fail = () => {
  throw new Error('the store does not answer');
};

/**
 * `linux` and `elsewhere` are the expected answers. Without `available` the store says that
 * encryption is available.
 */
interface Case {
  name: string;
  available?: () => boolean;
  backend: () => string;
  linux: boolean;
  elsewhere: boolean;
}

const cases: Case[] = [
  { name: 'a keyring', backend: () => 'secret-service', linux: true, elsewhere: true },
  { name: 'a fixed password', backend: () => 'basic_text', linux: false, elsewhere: true },
  { name: 'an unknown backend', backend: () => 'unknown', linux: false, elsewhere: true },
  { name: 'a backend without a name', backend: () => '', linux: false, elsewhere: true },
  { name: 'a backend that cannot be asked', backend: fail, linux: false, elsewhere: true },
  { name: 'no encryption', available: () => false, backend: () => 'keychain', linux: false, elsewhere: false },
  { name: 'a silent store', available: fail, backend: () => 'keychain', linux: false, elsewhere: false },
];

for (const { name, available = () => true, backend, linux, elsewhere } of cases) {
  test(name, () => {
    const store = { isAvailable: available, backend };
    assert.equal(isSecretStoreUsable(store, 'linux'), linux);
    assert.equal(isSecretStoreUsable(store, 'darwin'), elsewhere);
    assert.equal(isSecretStoreUsable(store, 'win32'), elsewhere);
  });
}
