/*
 * Three turns are taken at once: the first opens without waiting, each later one only after the
 * answer before it. The clock stands at 0, so no answer counts as slow and no rest follows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { FrameQueue } from './frame-queue.ts';

test('frames are opened one by one, as fast as the engine answers', async (t) => {
  t.mock.method(performance, 'now', () => 0); // on a busy machine the engine seems slow
  const asked: (() => void)[] = [];
  const queue = new FrameQueue(() => new Promise<void>((resolve) => asked.push(resolve)));
  let opened = 0;
  for (let i = 0; i < 3; i++) void queue.turn().then(() => opened++);
  for (const expected of [1, 2, 3]) {
    await settled();
    assert.equal(opened, expected);
    asked.shift()?.();
  }
});
