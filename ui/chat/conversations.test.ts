import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followConversation, followedConversation } from './conversations.ts';

test('a word of a growing answer leaves the other messages as they are, for all views of the chat', (t) => {
  const streams: { onEvent(data: unknown): void; onEnd(): void }[] = [];
  const stop = t.mock.fn();
  const watch = (_name: string, _args: object, onEvent: (data: unknown) => void, onEnd: () => void) => {
    streams.push({ onEvent, onEnd });
    return stop;
  };
  Object.assign(globalThis, { platform: { watch } });
  t.after(() => Reflect.deleteProperty(globalThis, 'platform'));

  const views = [t.mock.fn(), t.mock.fn()];
  const unfollow = views.map((onChange) => followConversation('a', onChange));
  assert.equal(streams.length, 1);
  const show = (answer: string) => {
    streams[0]!.onEvent({ conversation: { id: 'a', messages: [{ text: 'question' }, { text: answer }] } });
    return followedConversation('a').view!.messages;
  };
  const [before, after] = [show('one'), show('one two')];
  assert.equal(after[0], before[0]);
  assert.equal(after[1]!.text, 'one two');
  for (const onChange of views) assert.equal(onChange.mock.callCount(), 2);

  streams[0]!.onEnd();
  assert.equal(followedConversation('a').status, 'gone');
  for (const leave of unfollow) leave();
  assert.equal(stop.mock.callCount(), 1);
  assert.equal(followedConversation('a').status, 'loading');
});
