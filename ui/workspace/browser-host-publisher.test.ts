/*
 * Tests the order in which BrowserHostPublisher talks to main, with a recorded fake in place of
 * the platform call. The token stays pending until a test resolves it, so publishing and releasing
 * can be placed before main's answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { callPlatform } from '../bridge/calls.ts';
import { BrowserHostPublisher } from './browser-host-publisher.ts';

function openPublisher() {
  const token = Promise.withResolvers<{ hostToken: string }>();
  const calls: { name: string; args: object }[] = [];
  const call = (name: string, args: object) => {
    calls.push({ name, args });
    return name === 'browser.hostAcquire' ? token.promise : Promise.resolve({});
  };
  return { publisher: new BrowserHostPublisher('chat/a', call as typeof callPlatform), token, calls };
}

const box = { x: 0.5, y: 0.5, width: 10.5, height: 20.4 };

test('of several places published while main is asked, only the last is sent, in whole pixels', async () => {
  const { publisher, token, calls } = openPublisher();
  // All three calls stop at the pending token with the numbers 1, 2 and 3. Once it resolves, the
  // first two find a newer number and send nothing.
  const published = [null, null, box].map((bounds) => publisher.publish(bounds, { resourceId: 'page' }));
  token.resolve({ hostToken: 'key' });
  await Promise.all(published);
  assert.deepEqual(calls, [
    { name: 'browser.hostAcquire', args: { owner: 'chat/a' } },
    {
      name: 'browser.hostUpdate',
      args: {
        hostToken: 'key',
        seq: 3,
        bounds: { x: 1, y: 1, width: 11, height: 20 },
        visibleResourceId: 'page',
        visibleTabId: null,
      },
    },
  ]);
});

test('a publisher released before main has answered shows nothing and gives its place back', async () => {
  const { publisher, token, calls } = openPublisher();
  const published = publisher.publish(box, { resourceId: 'page' });
  // The token is still pending here, so the release is chained to it and sent only after it
  // resolves.
  publisher.release();
  token.resolve({ hostToken: 'key' });
  await published;
  // Returns at once after a release, without asking for another token.
  await publisher.publish(box, { resourceId: 'page' });
  assert.deepEqual(calls.slice(1), [{ name: 'browser.hostRelease', args: { hostToken: 'key' } }]);
});
