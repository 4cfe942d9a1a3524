/*
 * Checks both ways an image can pass the policy: as the object marked in this process, or by a
 * receipt signed with the same key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MaskedImagePolicy, markMasked } from './masked-images.ts';

const key = Buffer.alloc(32, 7);
/**
 * The way through JSON yields a new object that was never marked, so from here on only the receipt
 * can vouch for it.
 */
const stored = JSON.parse(
  JSON.stringify(new MaskedImagePolicy(key).verify(markMasked({ type: 'image', data: 'QUJD', mimeType: 'image/png' }))),
);

test('a masked image passes in a later process, with the receipt it had', () => {
  assert.deepEqual(new MaskedImagePolicy(Buffer.from(key)).verify(stored), stored);
});

/**
 * Each change is laid over the stored image. Data and type are both signed, and a receipt must be
 * a string of 64 lowercase hex digits.
 */
const forged: Record<string, object> = {
  'other data': { data: 'QUJE' },
  'another type': { mimeType: 'image/jpeg' },
  'no receipt': { zivraMask: undefined },
  'a receipt in capitals': { zivraMask: stored.zivraMask.toUpperCase() },
  'a receipt that is no text': { zivraMask: [stored.zivraMask] },
};
for (const [name, change] of Object.entries(forged)) {
  test(`refuses an image with ${name}`, () => {
    const verify = () => new MaskedImagePolicy(key).verify({ ...stored, ...change });
    assert.throws(verify, { message: 'Image must come from a verified masked screenshot' });
  });
}

test('needs a key of 32 bytes, and another key refuses the receipt', () => {
  assert.throws(() => new MaskedImagePolicy(Buffer.alloc(31)), { message: 'Invalid workload image signing key' });
  // Without an argument the policy draws a random key.
  assert.throws(() => new MaskedImagePolicy().verify(stored), /verified masked screenshot/);
});
