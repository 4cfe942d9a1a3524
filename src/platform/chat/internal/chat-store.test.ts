/*
 * Runs the chat's row store against an in-memory SQLite database built from the chat schema, so
 * the queries, constraints and indexes themselves take part. Each test opens its own database and
 * shares no rows with another. Rows are built in order: a conversation, then a turn, then images
 * on the answer id which that turn returned. Times are small numbers passed in by hand, which lets
 * a test set the clock apart from the insertion order.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { CHAT_STORE_SCHEMA } from '../schema.ts';
import { ChatStore } from './chat-store.ts';

function setUp() {
  const db = new Database(':memory:').exec(CHAT_STORE_SCHEMA);
  const store = new ChatStore(db);
  // Counts over all conversations of one set-up, because a request key that comes twice makes
  // addTurn throw.
  let turns = 0;
  const addConversation = (id: string, time = 1) =>
    store.createConversation({ id, title: `About ${id}`, sessionId: `session-${id}`, model: 'm', time });
  const addTurn = (conversationId: string, time = 1) => {
    turns += 1;
    return store.addTurn({ conversationId, text: 'Hello', requestKey: `key-${turns}`, runId: `run-${turns}`, time });
  };
  const addImage = (conversationId: string, messageId: string, time = 1, bytes = Buffer.from('jpeg')) =>
    store.addImage({ conversationId, messageId, callId: 'call', width: 3, height: 2, bytes, time });
  return { db, store, addConversation, addTurn, addImage };
}

test('the Main chat keeps its id until all data is deleted', () => {
  const { db, store } = setUp();
  assert.equal(store.mainRow(), undefined);
  const main = store.reserveMain(5);
  // The later time is ignored: the row reserved at 5 comes back, id and time alike.
  assert.deepEqual(store.reserveMain(6), main);
  assert.deepEqual(store.mainRow(), main);
  db.exec('DELETE FROM chat_main');
  assert.notEqual(store.reserveMain(7).id, main.id);
});

test('conversations are listed by their last change', () => {
  const { store, addConversation, addTurn } = setUp();
  // All four start at time 1, then b moves to 2 and a to 3. That leaves c and d tied, where the
  // higher id goes first, so the limit of 3 cuts off c.
  for (const id of ['a', 'b', 'c', 'd']) addConversation(id);
  addTurn('b', 2);
  store.touch('a', 3);
  assert.deepEqual(
    store.conversations(3).map((it) => it.id),
    ['a', 'b', 'd'],
  );
  assert.equal(store.titleOfSession('session-c'), 'About c');
  assert.equal(store.titleOfSession('other'), null);
  store.setSession('c', 'other');
  assert.equal(store.conversation('c').session_id, 'other');
  assert.throws(() => store.conversation('x'), { code: 'not_found' });
});

test('a chat is read from its newest messages on', () => {
  const { store, addConversation, addTurn } = setUp();
  addConversation('a');
  // Each turn takes two numbers, so 125 turns fill 1 to 250 and the newest 100 start at 151, an
  // odd number and thus a user's message.
  for (let turn = 1; turn <= 125; turn++) addTurn('a');
  const messages = store.messages('a', 100);
  assert.deepEqual(
    messages.map((it) => it.seq),
    Array.from({ length: 100 }, (_, index) => 151 + index),
  );
  assert.deepEqual([messages[0]?.role, messages[1]?.role], ['user', 'assistant']);
});

test('an answer is open until it is finished', () => {
  const { store, addConversation, addTurn } = setUp();
  addConversation('a');
  addConversation('b');
  // Added first but with the later time, so the expected order can come only from the time.
  const later = addTurn('a', 9).assistantMessageId;
  const first = addTurn('b', 8).assistantMessageId;
  assert.deepEqual(
    store.openMessages().map((it) => it.id),
    [first, later],
  );

  const calls = [{ callId: 'c', tool: 'click', state: 'done' as const }];
  store.setThinking(first, 'Hm.');
  // An empty text still closes the answer, since only null counts as open. The thinking was stored
  // on its own and must survive this update.
  store.finishMessage({ id: first, conversationId: 'b', text: '', error: 'Broken.', calls, time: 10 });
  assert.deepEqual(
    store.openMessages().map((it) => it.id),
    [later],
  );
  const [answer] = store.messages('b', 1);
  assert.ok(answer);
  assert.deepEqual([answer.text, answer.error, answer.thinking, store.calls(answer)], ['', 'Broken.', 'Hm.', calls]);
  assert.equal(store.conversation('b').updated_at, 10);
});

test('the answers that a start looks for are found without reading the history', () => {
  let asked = '';
  const db = new Database(':memory:', { verbose: (sql) => (asked = String(sql)) }).exec(CHAT_STORE_SCHEMA);
  new ChatStore(db).openMessages();
  // The statement has no parameters, so the captured text can be explained as it is. A separate
  // sort would add a second row to the plan.
  const plan = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${asked}`).all();
  assert.deepEqual(
    plan.map(({ detail }) => detail),
    ['SCAN chat_messages USING INDEX chat_messages_open'],
  );
});

test('a turn whose request key is taken leaves nothing', () => {
  const { store, addConversation } = setUp();
  addConversation('a');
  const turn = { conversationId: 'a', text: 'Ann', sentText: '[NAME]', requestKey: 'k', runId: 'r', time: 1 };
  const { userMessageId } = store.addTurn(turn);
  // The throw rolls back the whole transaction, so only the two rows of the first turn remain.
  assert.throws(() => store.addTurn({ ...turn, time: 2 }));
  assert.equal(store.messages('a', 9).length, 2);
  const message = store.messageByKey('k');
  assert.deepEqual([message?.id, message?.text, message?.sent_text], [userMessageId, 'Ann', '[NAME]']);
});

test('an answer keeps four images, a chat its forty newest', () => {
  const { store, addConversation, addTurn, addImage } = setUp();
  addConversation('a');
  addConversation('b');
  const other = addTurn('b').assistantMessageId;
  addImage('b', other);

  const answers = Array.from({ length: 11 }, () => addTurn('a').assistantMessageId);
  // Ten answers with four images each reach the chat's limit of 40 exactly, and the eleventh
  // answer has none yet.
  const ids = answers.slice(0, 10).flatMap((answer) => [1, 2, 3, 4].map(() => addImage('a', answer)));
  const [first = '', last = ''] = [answers[0], answers[10]];
  // A fifth image is refused before anything is inserted, so it pushes no older one out.
  assert.equal(addImage('a', first), null);
  assert.deepEqual(
    store.images(first).map((it) => it.id),
    ids.slice(0, 4),
  );

  const bytes = Buffer.from('newest');
  // This 41st image has the lowest time of all. Eviction goes by insertion order, so the first
  // image goes and this one stays.
  const newest = addImage('a', last, 0, bytes) ?? ''; // after the clock was set back
  assert.deepEqual(
    store.images(first).map((it) => it.id),
    ids.slice(1, 4),
  );
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  assert.deepEqual(store.images(last), [{ id: newest, call_id: 'call', width: 3, height: 2, size: 6, sha256 }]);
  assert.deepEqual(store.imageBytes('a', newest), bytes);
  assert.equal(store.imageBytes('b', newest), undefined);
  assert.equal(store.images(other).length, 1);
});

test('removing a conversation leaves the others whole', () => {
  const { db, store, addConversation, addTurn, addImage } = setUp();
  for (const id of ['a', 'b']) {
    addConversation(id);
    addImage(id, addTurn(id).assistantMessageId);
  }
  store.removeConversation('a');
  assert.equal(store.hasConversation('a'), false);
  // Gives one conversation id per row left, hence b twice for its message and answer.
  const left = (table: string) => db.prepare(`SELECT conversation_id FROM ${table}`).pluck().all();
  assert.deepEqual([left('chat_messages'), left('chat_images')], [['b', 'b'], ['b']]);
});
