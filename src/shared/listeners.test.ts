/*
 * Checks that listeners can leave and join during a call of `emit`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Listeners } from './listeners.ts';

test('a listener that comes or goes while another hears changes only the next call', () => {
  const listeners = new Listeners<number>();
  const heard: string[] = [];
  const last = (event: number) => void heard.push(`last ${event}`);
  let leave = listeners.listen(function again(event) {
    heard.push(`again ${event}`);
    // Joining again puts this listener last. If `emit` walked the live set instead of a copy, it
    // would reach it again without end.
    leave();
    leave = listeners.listen(again);
    leaveLast();
  });
  const leaveLast = listeners.listen(last);
  // Adds nothing, so `last` hears the first event once.
  listeners.listen(last);
  listeners.emit(1);
  listeners.emit(2);
  assert.deepEqual(heard, ['again 1', 'last 1', 'again 2']);
});
