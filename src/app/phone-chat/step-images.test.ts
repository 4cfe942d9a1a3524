/*
 * Checks that encode rejects instead of hanging when the thread's script throws on loading, at the
 * second attempt as at the first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { StepImages } from './step-images.ts';

test('nobody waits for the image of a thread that cannot work', async () => {
  const images = new StepImages(new URL('data:text/javascript,throw new Error("no image library")'));
  const signal = new AbortController().signal;
  for (const _attempt of [1, 2]) {
    await assert.rejects(images.encode('', signal), { message: 'The step image thread ended.' });
  }
});
