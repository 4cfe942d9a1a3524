/*
 * Checks which ids InstallOperations takes and how long it remembers an attempt. The clock is a
 * function that the tests control, so five minutes pass without waiting.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { InstallOperations } from './install-operations.ts';

const LIFETIME_MS = 300_000;

test('an operation is named by a random UUID, in letters of either case', () => {
  const operations = new InstallOperations(() => 0);
  operations.begin(randomUUID().toUpperCase());
  // The second id is a well-formed UUID, but of version 1: its third group starts with 1 instead
  // of 4.
  for (const id of ['', 'c232ab00-9414-11ec-b3c8-9f6bdeced846', `${randomUUID()}0`]) {
    assert.throws(() => operations.cancel(id), { code: 'invalid_args' });
  }
});

test('what is under way is never forgotten, and everything else after five minutes', () => {
  let now = 0;
  const operations = new InstallOperations(() => now);
  const [running, ended] = [randomUUID(), randomUUID()];
  const operation = operations.begin(running);
  operations.begin(ended).finish();
  // These 1,022 ids and the two above fill all 1,024 places. Known ids still get an answer then.
  for (let number = 2; number < 1_024; number++) operations.cancel(randomUUID());
  assert.throws(() => operations.cancel(randomUUID()), { code: 'rate_limited' });
  assert.deepEqual(operations.cancel(ended), { state: 'already_finished' });

  // An attempt expires at exactly this moment, so `ended` can begin anew.
  now = LIFETIME_MS;
  operations.begin(ended);
  assert.throws(() => operations.begin(running), { userMessage: 'Review the app again.' });
  operation.commit();
  operation.finish();
  // One millisecond before the finished attempt would be forgotten.
  now += LIFETIME_MS - 1;
  assert.deepEqual(operations.cancel(running), { state: 'already_finished' });
});
