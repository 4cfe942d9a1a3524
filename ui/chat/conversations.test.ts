/*
 * Checks how readers of one chat share a stream, against a fake platform that records each opened
 * stream and lets the test send events and ends by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followConversation, followedConversation } from './conversations.ts';

test('all views of a chat share one stream, which opens again after the page stood still', (t) => {
  const streams: { onEvent(data: unknown): void; onEnd(reason: string): void }[] = [];
  const stop = t.mock.fn();
  const watch = (_name: string, _args: object, onEvent: (data: unknown) => void, onEnd: (reason: string) => void) => {
    streams.push({ onEvent, onEnd });
    return stop;
  };
  Object.assign(globalThis, { platform: { watch } });
  t.after(() => Reflect.deleteProperty(globalThis, 'platform'));

  const leaves = [() => {}, () => {}].map((onChange) => followConversation('a', onChange));
  // Two readers, yet one stream.
  assert.equal(streams.length, 1);
  streams[0]!.onEvent({ conversation: { id: 'a' } });
  streams[0]!.onEnd('closed');
  assert.equal(followedConversation('a').status, 'ready');
  // The end "closed" opens a second stream, and the last view stays ready meanwhile.
  assert.equal(streams.length, 2);

  streams[1]!.onEnd('not_found');
  assert.equal(followedConversation('a').status, 'gone');
  for (const leave of leaves) leave();
  // Two readers leave, but the stream stops once, with the last. Its entry goes too, so the status
  // is loading again.
  assert.equal(stop.mock.callCount(), 1);
  assert.equal(followedConversation('a').status, 'loading');
});
