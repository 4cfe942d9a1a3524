/*
 * Runs `readProtectionStatus` over a table of played stores, platforms and database answers. A
 * case overrides just what differs from a healthy Linux desktop, and one without a reason must
 * come out as protected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readProtectionStatus } from './protection.ts';

const fail = () => {
  throw new Error('the store does not answer');
};

interface Case {
  name: string;
  platform?: NodeJS.Platform;
  isAvailable?: () => boolean;
  backend?: () => string;
  dbEncrypted?: () => boolean;
  reason?: string;
}

/**
 * The locked store also names `basic_text`, yet expects `vault_unavailable`: the backend counts
 * only once `isAvailable` has said yes. A question that throws must count as a no, not break the
 * check.
 */
const cases: Case[] = [
  { name: 'a keyring and encrypted databases' },
  { name: 'a fixed password', backend: () => 'basic_text', reason: 'vault_basic_text' },
  { name: 'a store that does not name its backend', backend: () => 'unknown', reason: 'vault_unavailable' },
  { name: 'a store that cannot be asked for it', backend: fail, reason: 'vault_unavailable' },
  { name: 'a locked store', isAvailable: () => false, backend: () => 'basic_text', reason: 'vault_unavailable' },
  { name: 'macOS, which has one backend', platform: 'darwin', backend: fail },
  { name: 'macOS without its keychain', platform: 'darwin', isAvailable: fail, reason: 'vault_unavailable' },
  { name: 'a database in plain text', dbEncrypted: () => false, reason: 'db_unencrypted' },
  { name: 'databases that cannot be asked', dbEncrypted: fail, reason: 'db_unencrypted' },
];

for (const { name, platform = 'linux', reason, dbEncrypted = () => true, ...asked } of cases) {
  test(`protection: ${name}`, () => {
    // `asked` comes last so that a case's own functions replace the healthy defaults.
    const storage = { isAvailable: () => true, backend: () => 'secret-service', ...asked };
    const status = readProtectionStatus({ storage, platform, dbEncrypted });
    assert.deepEqual(status, reason ? { protected: false, reason } : { protected: true });
  });
}
