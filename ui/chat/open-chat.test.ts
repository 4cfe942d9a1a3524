/*
 * Checks which chat opens, how chats are grouped by day and how a search narrows them. All but the
 * first test use one list of three chats.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { groupConversations, searchConversations } from './group-conversations.ts';
import { isConversationId, openChatId } from './open-chat.ts';

const MAIN = '00000000-0000-4000-8000-000000000000';
/**
 * The final letter matters: with digits alone, the upper-case form would be the same string and
 * still count as an id.
 */
const OTHER = '11111111-1111-4111-8111-11111111111a';

const chat = (id: string, title: string, updatedAt: Date) =>
  ({ id, title, state: 'idle', updatedAt: updatedAt.getTime() }) as const;

/**
 * Months count from zero, so 4 is May. `Roof quotes` falls on the first millisecond of 12 May and
 * `Budget` one millisecond earlier, on either side of midnight.
 */
const list = {
  mainId: MAIN,
  conversations: [
    chat(MAIN, 'Main', new Date(2026, 4, 1)),
    chat(OTHER, 'Roof quotes', new Date(2026, 4, 12, 0, 0, 0, 0)),
    chat('b', 'Budget', new Date(2026, 4, 11, 23, 59, 59, 999)),
  ],
};

test('only a lower-case UUID is a conversation', () => {
  assert.ok(isConversationId(OTHER));
  for (const value of [OTHER.toUpperCase(), `${OTHER}0`, 'new', '']) assert.ok(!isConversationId(value), value);
});

test('the last chat opens again while it is listed', () => {
  // `new` is kept although no list contains it; an unlisted id and `null` both lead to the main
  // chat.
  assert.deepEqual(
    ['new', OTHER, 'gone', null].map((stored) => openChatId(stored, list)),
    ['new', OTHER, MAIN, MAIN],
  );
});

test('the day begins at midnight, and the main chat is in no group', () => {
  const { main, today, earlier } = groupConversations(list, new Date(2026, 4, 12, 18));
  assert.deepEqual([main?.title, today[0]?.title, earlier[0]?.title], ['Main', 'Roof quotes', 'Budget']);
  assert.deepEqual([today.length, earlier.length], [1, 1]);
});

test('a search keeps the main chat', () => {
  const titles = (search: string) => searchConversations(list, search).conversations.map(({ title }) => title);
  assert.deepEqual(titles(' ROOF '), ['Main', 'Roof quotes']);
  assert.deepEqual(titles('nothing'), ['Main']);
  assert.equal(titles(' ').length, 3);
});
