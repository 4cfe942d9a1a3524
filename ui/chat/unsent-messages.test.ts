/*
 * Tests when the unsent message of a chat is kept, moved or dropped. All tests share the one map
 * of messages inside the module, so each table case clears it before it starts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  forgetMessagesOfRemovedChats,
  forgetUnsentMessage,
  forgetUnsentMessages,
  keepNewMessageFor,
  unsentMessage,
} from './unsent-messages.ts';

/**
 * The chats have to be written newest first, because forgetMessagesOfRemovedChats takes the last
 * one as the oldest listed.
 */
const list = (times: Record<string, number>, hasMore = false) => ({
  mainId: 'main',
  conversations: Object.entries(times).map(([id, updatedAt]) => ({ id, updatedAt, title: id, state: 'idle' as const })),
  ...(hasMore && { hasMore }),
});

/**
 * Slot a is the one checked. With hasMore, the last time in the list is the cutoff: a at 5 is
 * newer than c at 3, so its absence means removal; against b at 6 it is older and may only have
 * been pushed out.
 */
const cases: { name: string; before: ReturnType<typeof list>; after: ReturnType<typeof list>; kept: string }[] = [
  { name: 'a chat that stays', before: list({ a: 5, b: 4 }), after: list({ a: 5, b: 4 }), kept: 'text' },
  { name: 'a chat that is removed', before: list({ a: 5, b: 4 }), after: list({ b: 4 }), kept: '' },
  {
    name: 'one of very many that is removed',
    before: list({ a: 5, b: 4 }),
    after: list({ b: 4, c: 3 }, true),
    kept: '',
  },
  { name: 'one that others push out', before: list({ b: 6, a: 5 }), after: list({ c: 7, b: 6 }, true), kept: 'text' },
  { name: 'one that no list has named yet', before: list({ b: 4 }), after: list({ b: 4 }), kept: 'text' },
];

for (const { name, before, after, kept } of cases) {
  test(`what was written for ${name} is ${kept ? 'kept' : 'forgotten'}`, () => {
    forgetUnsentMessages();
    unsentMessage('a').text.setState('text');
    // Notes the time of a if this list names it. Without that time the second list can't forget
    // the message.
    forgetMessagesOfRemovedChats(before);
    forgetMessagesOfRemovedChats(after);
    assert.equal(unsentMessage('a').text.getState(), kept);
  });
}

test('what was added to a message waits with its text until the chat is gone', async () => {
  const { tray, chips } = unsentMessage('a');
  // Without true, zustand would merge the array into a plain object.
  chips.setState([{ kind: 'web' }], true);
  await tray.add([new File(['x'], 'a.txt')]);
  assert.equal(unsentMessage('a').tray.state.getState().failed.length, 1); // there is no disk here
  assert.equal(unsentMessage('a').chips.getState().length, 1);
  forgetUnsentMessage('a');
  assert.deepEqual([tray.state.getState().failed, chips.getState()], [[], []]);
});

test('the message of a new chat moves on with it and leaves the next new chat empty', () => {
  const message = unsentMessage('new');
  message.text.setState('And then');
  keepNewMessageFor('a');
  assert.equal(unsentMessage('a'), message);
  assert.equal(unsentMessage('new').text.getState(), '');
});
