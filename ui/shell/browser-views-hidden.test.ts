/*
 * Checks the counting of holds, with recorded steps instead of real calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refCountedHide } from './browser-views-hidden.ts';

test('native views come back when the last holder has let go, however often one does', () => {
  const steps: string[] = [];
  const hold = refCountedHide({ hide: () => steps.push('hide'), show: () => steps.push('show') });
  const [first, second] = [hold(), hold()];
  first();
  // If this counted again, two holds would be down to zero while the second holder still needs the
  // views hidden.
  first();
  assert.deepEqual(steps, ['hide']);
  second();
  assert.deepEqual(steps, ['hide', 'show']);
});
