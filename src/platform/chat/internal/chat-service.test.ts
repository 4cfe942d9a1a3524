/*
 * Tests ChatService on a database in memory, with runs that do only what the test tells them.
 * Sending a message begins a run in FakeRuns; the test then changes that run or emits tool and
 * thinking events, and reads the result back through the chat. A run stays `running` until the
 * test ends it, and until then its conversation refuses another message. `runs.last` moves on with
 * each message, so a test that needs an older run keeps its id.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { Listeners } from '../../../shared/listeners.ts';
import type { ChatModelList, RunSnapshot } from '../../../shared/sdk/index.ts';
import type { Connection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { NoRuntimeError } from '../../tool-base/index.ts';
import { CHAT_STORE_SCHEMA } from '../schema.ts';
import { type ChatMessage, ChatService } from './chat-service.ts';
import type { ChatRunReceipt, ChatRunsPort, ChatThinkingEvent, ChatToolEvent, ChatTurn } from './runs-port.ts';

/** The harness as the chat sees it. A run does what the test says. */
class FakeRuns implements ChatRunsPort {
  /**
   * Changing a run keeps its place in the map, so the last key is the run that began last, not the
   * one changed last.
   */
  readonly runs = new Map<string, RunSnapshot>();
  /**
   * Sessions that no agent knows: going on with one fails, while `start` is not affected.
   */
  readonly deadSessions = new Set<string>();
  readonly tools = new Listeners<ChatToolEvent>();
  readonly thinking = new Listeners<ChatThinkingEvent>();
  readonly #changes = new Listeners();
  /**
   * A field and not a method, like the others here, so that a test can put its own function in its
   * place.
   */
  models = async (): Promise<ChatModelList> => ({
    default: 'ai/one',
    connections: [{ connection: 'ai', label: 'AI', models: ['ai/one', 'ai/two'].map((ref) => ({ ref, name: ref })) }],
  });
  start = (turn: ChatTurn) => this.#begin(turn, randomUUID());
  continue = async ({ sessionId, ...turn }: ChatTurn & { sessionId: string }) => {
    if (this.deadSessions.has(sessionId)) throw new NoRuntimeError();
    return this.#begin(turn, sessionId);
  };
  input = (runId: string) => this.runs.get(runId)!.output.replace('Ada', '__PII_FIRST_NAME__');
  run = (runId: string) => {
    const run = this.runs.get(runId);
    if (!run) throw new EntryError('not_found');
    return run;
  };
  /**
   * The run is already cancelled, and its listeners told, when the caller gets the answer.
   */
  cancel = (runId: string) => {
    this.set(runId, { state: 'cancelled' });
    return { state: 'cancel_requested' } as const;
  };
  onChange = (listener: () => void) => this.#changes.listen(listener);
  onToolEvent = (listener: (event: ChatToolEvent) => void) => this.tools.listen(listener);
  onThinking = (listener: (event: ChatThinkingEvent) => void) => this.thinking.listen(listener);

  /**
   * Announces a change without making one, for tests that alter what the runs answer.
   */
  changed = () => this.#changes.emit();

  /** The run of the newest message. */
  get last(): string {
    return [...this.runs.keys()].at(-1)!;
  }

  /**
   * Puts a new snapshot in place of the old one and then tells the listeners. An unknown run
   * throws before anything is stored.
   */
  set(runId: string, change: Partial<RunSnapshot>): void {
    this.runs.set(runId, { ...this.run(runId), ...change });
    this.#changes.emit();
  }

  async #begin({ model, message }: ChatTurn, sessionId: string): Promise<ChatRunReceipt> {
    const runId = randomUUID();
    // Beginning announces nothing: the caller learns of the run from the receipt.
    this.runs.set(runId, {
      ...{ sessionId, runId, appId: 'chat', profile: 'chat', definitionRevision: '1', model, state: 'running' },
      ...{ createdAt: 1, updatedAt: 1, revision: 1, pendingInteractions: [], output: message, partial: true },
      error: null,
    });
    return { sessionId, runId };
  }
}

let db: Connection;
let runs: FakeRuns;
let chat: ChatService;

beforeEach(() => {
  db = new Database(':memory:').exec(CHAT_STORE_SCHEMA);
  runs = new FakeRuns();
  chat = new ChatService(db, runs);
});

/**
 * Begins a new conversation unless one is given. The fresh request key makes each call a message
 * of its own.
 */
const send = (message: Partial<ChatMessage> = {}) =>
  chat.send({ conversationId: null, text: 'Hello', requestKey: randomUUID(), ...message });
/**
 * Without a text the error must have no `userMessage` either, since the assertion compares that
 * property too.
 */
const refusal = (code: string, userMessage?: string) => ({ code, userMessage });
const STILL_ANSWERING = refusal('unavailable', 'This chat is still answering. Wait, or stop it first.');

test('an answer grows with its run and stays as the run ended', async () => {
  const { conversationId } = await send({ text: 'I am Ada' });
  // Read anew at each call, because the answer changes with its run.
  const answer = () => chat.get(conversationId).messages.at(-1)!;
  const runId = runs.last;
  assert.equal(chat.get(conversationId).messages[0]?.redactedText, 'I am __PII_FIRST_NAME__');

  // A finished thought and the one under way are shown as one text, with an empty line between
  // them.
  runs.thinking.emit({ runId, text: 'First', complete: true });
  runs.thinking.emit({ runId, text: 'then', complete: false });
  const call = { runId, toolCallId: 'a', toolName: 'submit', isError: false };
  runs.tools.emit({ ...call, phase: 'start', input: '{}' });
  // One open question makes the whole chat wait, and the tool call that has not ended with it.
  runs.set(runId, { output: 'Wait', pendingInteractions: ['question'] });
  assert.equal(chat.get(conversationId).state, 'waiting');
  assert.deepEqual(
    [answer().text, answer().thinking, answer().tools[0]?.state, answer().interactionIds],
    ['Wait', 'First\n\nthen', 'waiting', ['question']],
  );

  runs.tools.emit({ ...call, phase: 'end', output: 'sent' });
  // None of these calls is flagged as an error. They count as failed for what their output says:
  // `ok` is false, or the state is a conflict or a cancellation.
  for (const output of ['{"ok":false,"error":"no button"}', '{"state":"conflict"}', '{"state":"cancelled"}']) {
    runs.tools.emit({ ...call, toolCallId: output, phase: 'start', input: '{}' });
    runs.tools.emit({ ...call, toolCallId: output, phase: 'end', output });
  }
  runs.set(runId, { state: 'completed', output: 'Done', pendingInteractions: [] });
  // The runs are forgotten without an announcement, so what is read from here on must be what the
  // chat has kept itself.
  runs.runs.clear();
  assert.equal(chat.get(conversationId).state, 'idle');
  const states = answer().tools.map(({ state }) => state);
  assert.deepEqual([answer().text, states, answer().error], ['Done', ['done', 'failed', 'failed', 'failed'], null]);
});

// The loss shows either at the next change that is announced, or when a new service takes up the
// same database.
for (const { name, lose } of [
  { name: 'while the chat follows it', lose: () => runs.changed() },
  {
    name: 'before the next start',
    lose() {
      chat = new ChatService(db, runs);
    },
  },
]) {
  test(`an answer ends when its run is gone: ${name}`, async () => {
    const { conversationId } = await send();
    const call = { toolCallId: 'a', toolName: 'submit', isError: false };
    runs.tools.emit({ ...call, runId: runs.last, phase: 'start', input: '{}' });
    runs.run = () => {
      throw new EntryError('not_found');
    };
    lose();
    const { state, messages } = chat.get(conversationId);
    const { text, error, tools } = messages.at(-1)!;
    // Nothing was kept of the output, so the text is empty. A lost run is no error to the user,
    // but its open tool call counts as failed.
    assert.deepEqual([state, text, error, tools[0]?.state], ['idle', '', null, 'failed']);
    await assert.doesNotReject(send({ conversationId }));
  });
}

test('a request key names one message', async () => {
  const requestKey = randomUUID();
  // Not awaited, so that the next lines meet the message while it is being sent. Its key is known
  // by then, and using it again is refused like any message to a chat that is answering.
  const sending = send({ requestKey });
  assert.ok(chat.conversationOfRequest(requestKey));
  await assert.rejects(send({ requestKey }), STILL_ANSWERING);
  const sent = await sending;
  // Once sent, the same message with the same key gives the first result again and begins no
  // second run.
  assert.deepEqual(await send({ requestKey }), sent);
  assert.equal(runs.runs.size, 1);
  const reused = refusal('invalid_args', 'This request was already used for another message.');
  await assert.rejects(send({ requestKey, text: 'Other' }), reused);
  // The key also belongs to its conversation: the same text sent to Main is another message.
  await assert.rejects(send({ requestKey, conversationId: chat.mainId() }), reused);
  await assert.rejects(send({ conversationId: sent.conversationId }), STILL_ANSWERING);
});

test('a message has a text of at most 16 KiB', async () => {
  const refused = refusal('invalid_args', 'Enter a message of at most 16 KiB.');
  await send({ text: 'a'.repeat(16_384) });
  // The limit counts bytes, not characters: "€" takes three, so 5,462 of them make 16,386, two
  // more than the 16,384 allowed. A text of white space alone counts as empty.
  for (const text of ['a'.repeat(16_385), '€'.repeat(5_462), ' \n ']) await assert.rejects(send({ text }), refused);
});

test('a conversation keeps its model while that is offered', async () => {
  const { conversationId } = await send({ model: 'ai/two' });
  // Ends the newest run first, since the conversation would otherwise refuse the message as still
  // answering.
  const next = async (model?: string) => {
    runs.set(runs.last, { state: 'completed' });
    await send({ conversationId, model });
    return chat.get(conversationId).model;
  };
  assert.equal(await next(), 'ai/two');
  const refused = refusal('unavailable', 'That model is not available. Pick another model.');
  // A model that the user names must be on offer. Only the one a conversation remembers gives way
  // to the default, as the next step shows.
  await assert.rejects(next('ai/three'), refused);
  runs.models = async () => ({ default: 'ai/new', connections: [] });
  assert.equal(await next(), 'ai/new');
  runs.models = async () => ({ default: null, connections: [] });
  await assert.rejects(next(), refusal('unavailable', 'Connect an AI account on your desktop.'));
});

test('a conversation goes on with the account that takes the place of its own, else with the default', async () => {
  const offer = (...refs: string[]) => {
    const connections = refs.map((ref) => ({ connection: ref, label: '', models: [{ ref, name: '' }] }));
    runs.models = async () => ({ default: refs[0]!, connections });
  };
  offer('ai:xai:1/a', 'ai:xai:2/a');
  const { conversationId } = await send({ model: 'ai:xai:2/a' });
  runs.set(runs.last, { state: 'completed' });
  // Account 2 is gone. The conversation moves to account 3, although account 1 is still there with
  // the very model it had.
  offer('ai:xai:3/b', 'ai:xai:1/a');
  await send({ conversationId });
  assert.equal(chat.get(conversationId).model, 'ai:xai:3/b');

  const models = [{ ref: 'ai:xai:3/newer', name: '' }];
  const connections = [{ connection: 'ai:xai:3', label: '', models }];
  // The default now belongs to another provider, but account 3 is still connected and goes first,
  // with the one model it has left.
  runs.models = async () => ({ default: 'ai:other:1/a', connections });
  runs.set(runs.last, { state: 'completed' });
  await send({ conversationId });
  assert.equal(chat.get(conversationId).model, 'ai:xai:3/newer', 'its own account has another model');
  offer('ai:xai:3/b');
  runs.set(runs.last, { state: 'completed' });
  // Named outright to bring the conversation back to `ai:xai:3/b`, which the replacement below
  // starts from.
  await send({ conversationId, model: 'ai:xai:3/b' });

  runs.set(runs.last, { state: 'completed' });
  offer('ai:xai:1/a', 'ai:xai:4/b');
  // The map leads from the old model to the new one. It outweighs the default, which is
  // `ai:xai:1/a` by now.
  chat.replaceModels(new Map([['ai:xai:3/b', 'ai:xai:4/b']]));
  await send({ conversationId });
  assert.equal(chat.get(conversationId).model, 'ai:xai:4/b');
});

test('Main is there before its first message, and for good', async () => {
  const id = chat.mainId();
  assert.deepEqual(chat.get(id), { id, title: 'Main', state: 'idle', model: null, messages: [] });
  assert.deepEqual(chat.cancel(id), { state: 'no_active_run' });
  await send({ conversationId: id });
  await send();
  // Main comes first although the other chat is newer. It also keeps its title, while the other
  // takes its title from its message.
  assert.deepEqual(
    chat.listWithMain(100).map(({ title }) => title),
    ['Main', 'Hello'],
  );
  assert.throws(() => chat.remove(id), refusal('invalid_args', 'Main cannot be removed.'));
});

test('what the user has written is their own texts, the newest first', async () => {
  const { conversationId } = await send({ text: 'One' });
  // The answer gets a text of its own, to show that it is left out along with the text from the
  // other conversation.
  runs.set(runs.last, { state: 'completed', output: 'An answer' });
  await send({ conversationId, text: 'Two' });
  await send({ text: 'Elsewhere' });
  assert.deepEqual(chat.userTexts(conversationId), ['Two', 'One']);
});

test('a conversation says when it leaves out older messages', async () => {
  const { conversationId } = await send();
  runs.set(runs.last, { state: 'completed' });
  await send({ conversationId });
  // Two turns make four messages, a text and an answer each. When all of them fit, the field is
  // absent and not false.
  assert.equal(chat.get(conversationId, 4).hasMore, undefined);
  assert.equal(chat.get(conversationId, 3).hasMore, true);
});

test('a chat goes on in a new session when its first run never reached an agent', async () => {
  for (const isMain of [true, false]) {
    const { conversationId } = await send({ conversationId: isMain ? chat.mainId() : null });
    const { sessionId } = runs.run(runs.last);
    runs.set(runs.last, { state: 'failed' });
    assert.equal(chat.get(conversationId).messages[1]?.error, 'The chat could not finish this answer.');
    // Going on with this session now fails, so the chat has to start a new one for the same
    // conversation.
    runs.deadSessions.add(sessionId);
    await send({ conversationId });
    const { title, messages } = chat.get(conversationId);
    assert.equal(title === 'Main', isMain);
    assert.equal(chat.sessionTitle(runs.run(runs.last).sessionId), title);
    // The title follows the new session, and the old one no longer leads to any chat.
    assert.equal(chat.sessionTitle(sessionId), null);
    // The failed turn stays: two messages from before and two from the new session.
    assert.equal(messages.length, 4);
  }
});

test('a reader sees every change, and what has not changed is not made again', async () => {
  const { conversationId } = await send();
  const image = { callId: 'a', width: 1, height: 1, jpeg: Buffer.alloc(1) };
  const addImage = () => assert.ok(chat.addImage({ ...image, runId: runs.last }));
  const call = { toolCallId: 'a', toolName: 'submit', isError: false };
  const startCall = () => runs.tools.emit({ ...call, runId: runs.last, phase: 'start', input: '{}' });
  startCall();
  // The image belongs to the tool call begun just before, whose row it needs in order to show.
  addImage();
  runs.set(runs.last, { state: 'completed' });
  const { conversationId: other } = await send({ text: 'Other' });
  runs.set(runs.last, { state: 'completed' });

  const read = chat.reader(conversationId);
  const list = chat.listReader(100);
  // Kept from before the steps, so that the loop can tell whether the ended answer is still the
  // very same object.
  const ended = read().messages;
  const line = list().find(({ id }) => id === other);
  // `isSameList` marks the steps that alter only the inside of an answer. The list shows nothing
  // of that, so its reader must return the same array.
  const steps: { name: string; step(): unknown; isSameList?: true }[] = [
    { name: 'a new turn', step: () => send({ conversationId }) },
    { name: 'a word', step: () => runs.set(runs.last, { output: 'Hel' }), isSameList: true },
    { name: 'a tool call', step: startCall, isSameList: true },
    {
      name: 'a thought',
      step: () => runs.thinking.emit({ runId: runs.last, text: 'Hm', complete: false }),
      isSameList: true,
    },
    { name: 'a question', step: () => runs.set(runs.last, { pendingInteractions: ['question'] }) },
    { name: 'an answer to it', step: () => runs.set(runs.last, { pendingInteractions: [] }) },
    { name: 'an image', step: addImage },
    { name: 'a failure', step: () => runs.set(runs.last, { state: 'failed' }) },
  ];
  for (const { name, step, isSameList } of steps) {
    const before = list();
    await step();
    // A reader keeps what it made earlier, so after each step it is compared with a conversation
    // read afresh.
    assert.deepEqual(read(), chat.get(conversationId), name);
    assert.deepEqual(list(), chat.listWithMain(100), name);
    // Strict equality of objects means identity here: an equal copy would fail, because it would
    // have been made again.
    assert.equal(read().messages[1], ended[1], name);
    if (isSameList) assert.equal(list(), before, name);
  }
  assert.equal(read().state, 'error');
  assert.equal(read(), read());
  assert.deepEqual(
    list().find(({ id }) => id === other),
    line,
  );

  chat.remove(conversationId);
  assert.throws(read, refusal('not_found'));
  assert.deepEqual(list(), chat.listWithMain(100));
  // The rows go without the service knowing, so the change has to be announced by hand. Main is
  // then listed all the same, as the only chat.
  db.exec('DELETE FROM chat_conversations');
  chat.announceChange();
  assert.equal(list().length, 1);
});

test('a reader shows no deleted message when an answer begins during the deletion of all data', async () => {
  const { conversationId } = await send();
  runs.set(runs.last, { state: 'completed' });
  const read = chat.reader(conversationId);
  read();
  // The function can be called by itself because an arrow function in a field keeps its `this`.
  const { continue: begin } = runs;
  // Deletes everything after the message was accepted but before its run begins. The reader has
  // already shown the old messages and must not bring them back.
  runs.continue = async (turn) => {
    db.exec('DELETE FROM chat_messages; DELETE FROM chat_conversations');
    chat.announceChange();
    return begin(turn);
  };
  await send({ conversationId, text: 'New' });
  assert.deepEqual(read(), chat.get(conversationId));
});

test('a reader of a long conversation lets go of its oldest messages and images', async () => {
  const { conversationId } = await send();
  const read = chat.reader(conversationId);
  // Each pass gives the answer before it an image and then sends the next message, which makes 52
  // turns and 51 images in the end.
  for (let turn = 2; turn <= 52; turn++) {
    const { last: runId } = runs;
    runs.tools.emit({ runId, toolCallId: 'a', toolName: 'submit', isError: false, phase: 'start' });
    assert.ok(chat.addImage({ runId, callId: 'a', width: 1, height: 1, jpeg: Buffer.alloc(1) }));
    assert.deepEqual(read(), chat.get(conversationId));
    runs.set(runId, { state: 'completed' });
    await send({ conversationId });
  }
  const { messages, hasMore } = read();
  // Of 104 messages the newest 100 remain, from turn 3 on. 49 of those answers were given an
  // image, but only the newest 40 still show theirs.
  assert.deepEqual([messages.length, messages.filter(({ images }) => images).length, hasMore], [100, 40, true]);
});

test('after a restart an answer ends as its run was left', async () => {
  const { conversationId } = await send();
  runs.tools.emit({ runId: runs.last, toolCallId: 'a', toolName: 'submit', isError: false, phase: 'start' });
  // The run changes between the two services, so the new one has to find out for itself how it
  // ended.
  chat.close();
  runs.set(runs.last, { state: 'interrupted', output: 'Half', error: 'Desktop restarted.' });
  chat = new ChatService(db, runs);
  const answer = chat.get(conversationId).messages[1]!;
  // An interruption is not shown as an error, even though the run has one. The half answer is
  // kept, and the tool call without an end counts as failed.
  assert.deepEqual([answer.text, answer.error, answer.tools[0]?.state], ['Half', null, 'failed']);
});

test('an answer whose end could not be stored ends when the user stops it, or with the next message', async () => {
  const { conversationId } = await send();
  // Lets the run complete while the trigger makes each update of a message fail, then removes the
  // trigger. The run is over, but the chat could not write that down.
  const failToEnd = () => {
    db.exec("CREATE TRIGGER full BEFORE UPDATE ON chat_messages BEGIN SELECT RAISE(ABORT, 'disk is full'); END");
    runs.set(runs.last, { state: 'completed', output: 'Done' });
    db.exec('DROP TRIGGER full');
  };
  failToEnd();
  // There is nothing left to cancel, yet asking for it stores the end that was missed, and the
  // chat is idle again.
  assert.deepEqual(chat.cancel(conversationId), { state: 'no_active_run' });
  assert.equal(chat.get(conversationId).state, 'idle');
  await send({ conversationId });
  failToEnd();
  await send({ conversationId });
  // The second answer, at index 3, was completed by the next message with the output its run had.
  assert.equal(chat.get(conversationId).messages[3]?.text, 'Done');
});

test('an answer that ends on a full disk is over by itself once there is space', async () => {
  const { conversationId } = await send();
  db.exec('CREATE TABLE filler (bytes); PRAGMA max_page_count = 1'); // as many as there are
  // The database may not grow, so the megabyte that the trigger adds to each update finds no room
  // and the update fails as on a full disk.
  db.exec(
    `CREATE TRIGGER full BEFORE UPDATE ON chat_messages BEGIN INSERT INTO filler VALUES (zeroblob(${1024 * 1024})); END`,
  );
  runs.set(runs.last, { state: 'completed', output: 'Done' });
  assert.equal(chat.get(conversationId).state, 'running');
  // The test does nothing more to the run after this. The change can come only from the chat
  // trying again by itself.
  const changed = new Promise<void>((resolve) => chat.onChange(resolve));
  db.exec('DROP TRIGGER full');
  await changed;
  const { state, messages } = chat.get(conversationId);
  assert.deepEqual([state, messages[1]?.text], ['idle', 'Done']);
});

test('an answer has 50 tool rows, and images only for them', async () => {
  const { conversationId } = await send();
  const runId = runs.last;
  // One call more than an answer has rows for: the last gets none.
  for (let i = 1; i <= 51; i++) {
    runs.tools.emit({ runId, toolCallId: `${i}`, toolName: 'submit', isError: false, phase: 'start' });
  }
  const image = { runId, callId: '50', width: 1280, height: 1, jpeg: Buffer.alloc(60_000, 7) };
  assert.ok(chat.addImage(image));
  // Accepted although call 51 has no row, but the image is not among those shown below.
  assert.ok(chat.addImage({ ...image, callId: '51' }));
  // Each of these breaks one rule: wider than 1,280, no height, one byte more than 256 KiB, or a
  // run that the chat does not know. They are refused by a false result, not by an error.
  for (const wrong of [{ width: 1281 }, { height: 0 }, { jpeg: Buffer.alloc(262_145) }, { runId: 'other' }]) {
    assert.ok(!chat.addImage({ ...image, ...wrong }));
  }
  const { tools, images } = chat.get(conversationId).messages[1]!;
  assert.equal(tools.length, 50);
  assert.deepEqual(
    images?.map(({ tool }) => tool),
    ['50'],
  );
  const { id } = images![0]!;
  const chunks: Buffer[] = [];
  // Each piece names the offset of the next one, and null after the last. They are decoded one by
  // one, since each is base64 in its own right. The 60,000 bytes take three pieces.
  for (let offset: number | null = 0; offset !== null; ) {
    const chunk = chat.image(conversationId, id, offset);
    chunks.push(Buffer.from(chunk.bytes, 'base64'));
    offset = chunk.nextOffset;
  }
  assert.deepEqual([chunks.length, Buffer.concat(chunks).equals(image.jpeg)], [3, true]);
  // The offset right after the last byte is not an empty piece but an error.
  assert.throws(() => chat.image(conversationId, id, 60_000), refusal('not_found'));
});

test('a chat is cancelled, then removed; a failing listener disturbs nobody', async () => {
  const { conversationId } = await send();
  let changes = 0;
  // Added first, so that its failure would keep the counting listener from being called if it were
  // not caught.
  chat.onChange(() => {
    throw new Error('gone');
  });
  chat.onChange(() => void changes++);
  assert.throws(() => chat.remove(conversationId), refusal('unavailable', 'Stop this chat before removing it.'));
  assert.deepEqual(chat.cancel(conversationId), { state: 'cancel_requested' });
  assert.equal(chat.get(conversationId).state, 'idle');
  chat.remove(conversationId);
  assert.throws(() => chat.get(conversationId), refusal('not_found'));
  // One change for the cancellation and one for the removal. The refused attempt to remove the
  // chat announces nothing.
  assert.equal(changes, 2);
});
