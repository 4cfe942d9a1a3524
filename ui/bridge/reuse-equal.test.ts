/*
 * Pins down when `reuseEqual` gives back the last value or its parts, and which differences must
 * yield the next value instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reuseEqual } from './reuse-equal.ts';

test('what did not change keeps its identity', () => {
  const last = {
    state: 'running',
    messages: [
      { id: 1, text: 'a', tools: [] },
      { id: 2, text: 'b' },
    ],
  };
  const next = reuseEqual(last, {
    state: 'running',
    messages: [
      { id: 1, text: 'a', tools: [] },
      { id: 2, text: 'b c' },
    ],
  });
  assert.deepEqual(next.messages[1], { id: 2, text: 'b c' });
  assert.equal(next.messages[0], last.messages[0]);
  // The clone shares no object with `next`, so equality has to be found by content, from the
  // innermost parts outwards.
  assert.equal(reuseEqual(next, structuredClone(next)), next);
});

/**
 * For `a` and `b` both undefined, key counts and values agree; the `key in before` check alone
 * tells them apart.
 */
const changes: { name: string; last: object; next: object }[] = [
  { name: 'a part that is gone', last: { a: 1, b: 2 }, next: { a: 1 } },
  { name: 'another part of no value', last: { a: undefined }, next: { b: undefined } },
  { name: 'a shorter list', last: [1, 2], next: [1] },
  { name: 'a list instead of a record', last: {}, next: [] },
];

for (const { name, last, next } of changes) {
  test(`${name} is a change`, () => assert.equal(reuseEqual(last, next), next));
}
