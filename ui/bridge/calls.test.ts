/*
 * Feeds hand-made envelopes to `unwrapEnvelope` and a `cap` global of its own to `capClient`, to
 * pin down how refusals, broken calls and results reach a caller.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { capClient, unwrapEnvelope } from './calls.ts';

test('a refusal rejects with its code, and with its text when it has one', async () => {
  const refusals = [
    { envelope: { ok: false, code: 'denied' }, message: 'denied' },
    {
      envelope: { ok: false, code: 'not_found', message: 'This tab is already closed.' },
      message: 'This tab is already closed.',
    },
  ] as const;
  for (const { envelope, message } of refusals) {
    await assert.rejects(unwrapEnvelope(Promise.resolve(envelope)), (error) => {
      assert.ok(error instanceof RegistryError);
      assert.deepEqual([error.code, error.message, error.delivery], [envelope.code, message, 'confirmed']);
      return true;
    });
  }
  // A rejected promise brings no envelope, so the error leaves at the `await` and is not turned
  // into a `RegistryError`.
  const broken = new Error('the bridge is gone');
  await assert.rejects(unwrapEnvelope(Promise.reject(broken)), broken);
});

test('a client asks the bridge for its app only when it is used', async (t) => {
  // Made while `cap` does not exist yet: a lookup here instead of inside `call` would throw a
  // ReferenceError.
  const client = capClient('profile');
  const call = t.mock.fn(async (name: string, args: object) => ({ ok: true, result: { name, args } }));
  Object.assign(globalThis, { cap: { app: (appId: string) => (appId === 'profile' ? { call } : null) } });
  t.after(() => Reflect.deleteProperty(globalThis, 'cap'));
  assert.deepEqual(await client.call('profile.get', {}), { name: 'profile.get', args: {} });
});
