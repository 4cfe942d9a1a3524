/*
 * Checks with an in-memory shell that a sealed text doesn't show its content and opens again, and
 * that the same sealer refuses everything once its store falls back to a backend that counts as
 * unusable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { accountProtection } from './account-protection.ts';

test('accounts are sealed by the secret store of the system, or not at all', () => {
  const { secrets } = createMemoryShell();
  const sealer = accountProtection(secrets, 'linux');
  const sealed = sealer.seal('token');
  assert.equal(sealed.includes('token'), false);
  assert.equal(sealer.open(sealed), 'token');

  // Changed after the sealer was made: the backend must be looked up at each call, or the old
  // answer would still hold.
  secrets.backend = () => 'basic_text';
  assert.equal(sealer.available(), false);
  assert.throws(() => sealer.seal('token'), /Account protection is unavailable/);
  assert.throws(() => sealer.open(sealed), /Account protection is unavailable/);
});
