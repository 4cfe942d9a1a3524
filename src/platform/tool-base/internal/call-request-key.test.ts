/*
 * Pins the key of a tool call and the two refusals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callRequestKey } from './call-request-key.ts';

test('one call of one run always has the same key', () => {
  // The 4 and the 8 that open the third and fourth groups are fixed and replace digits of the
  // hash.
  assert.equal(callRequestKey('run-1', 'call-1'), '8f47a924-30cf-4e94-8f3f-e33bcf128384');
  assert.notEqual(callRequestKey('run-2', 'call-1'), callRequestKey('run-1', 'call-1'));
  assert.throws(() => callRequestKey('', 'call-1'), { message: 'This run has no run id.' });
  assert.throws(() => callRequestKey('run-1', ''), { message: 'The model sent a tool call with no id.' });
});
