/*
 * Checks the three outcomes of `endsWithin`: work that is done in time, a limit that runs out, and
 * work that fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { endsWithin } from './ends-within.ts';

test('waits for work, but not for ever', async () => {
  const never = new Promise(() => {});
  assert.equal(await endsWithin(60_000, Promise.resolve()), true);
  assert.equal(await endsWithin(1, never), false);
  await assert.rejects(endsWithin(60_000, Promise.reject(new Error('broken'))), /broken/);
});
