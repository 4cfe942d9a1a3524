/*
 * Checks, with a hand-made query that counts its handles, that each handle gives back its share
 * only once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { liveHandle } from './live-handle.ts';

test('a handle that is released twice counts once', () => {
  const query = { handles: 0, get: () => 'value', subscribe: () => () => {}, release: () => void query.handles-- };
  const [first, second] = [liveHandle(query), liveHandle(query)];
  assert.deepEqual([query.handles, first.get()], [2, 'value']);
  first.release();
  // Without the guard in the handle, this call would take the share of `second` and leave 0.
  first.release();
  assert.equal(query.handles, 1);
  second.release();
  assert.equal(query.handles, 0);
});
