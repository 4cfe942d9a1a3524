/*
 * Pins the key of one known input and checks that it matters where the parts divide.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scopedRequestKey } from './scoped-request-key.ts';

test('a scoped request key is laid out as a UUID of version 8', () => {
  // The digest of "abc" has "cfea" and "4141" in the third and fourth groups; their first digits
  // give way to the version 8 and the variant, (4 & 3) | 8 = 8.
  assert.equal(scopedRequestKey(['abc']), 'ba7816bf-8f01-8fea-8141-40de5dae2223');
  assert.notEqual(scopedRequestKey(['a', 'b']), scopedRequestKey(['ab']));
});
