/*
 * Checks the chat entries that the screen calls, from sending a message to removing its
 * conversation. The first test runs a real chat service on a temporary folder with a scripted
 * model; the other two use small stubs for images and for the list of chats. The helper call runs
 * an entry according to its kind, and seen waits on a subscription until a wanted value arrives.
 */
import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { answer, scriptedModel } from '../../capabilities/harness/testing.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { Entry, EntryCaller } from '../../platform/registry/index.ts';
import { Listeners } from '../../shared/listeners.ts';
import type { ConversationView } from '../../shared/sdk/index.ts';
import { CHAT_WITHOUT_TOOLS, openExecution } from '../agents/testing-execution.ts';
import { chatEntries } from './chat-entries.ts';
import { installChat } from './install-chat.ts';

/**
 * The desktop itself, as no app is named. The second test calls as the app notes and must be
 * turned away.
 */
const UI: EntryCaller = { kind: 'ui', appId: null };

function call(entries: Entry[], name: string, args: object = {}, caller = UI) {
  const entry = entries.find((it) => it.name === name)!;
  if (entry.kind === 'read') return entry.read(args, caller);
  return entry.kind === 'mutate' ? entry.run(args, caller, 'request') : entry.open(args, caller, () => {});
}

/** Follows a stream until a value is as wanted. */
function seen<Value>(entries: Entry[], name: string, args: object, isWanted: (value: Value) => boolean) {
  const entry = entries.find((it) => it.name === name)!;
  assert(entry.kind === 'subscribe');
  const { promise, resolve } = Promise.withResolvers<Value>();
  // Both the initial value and later ones go through here, so a state that is reached before the
  // stream opens is not missed. Further matches do nothing, since a promise settles once.
  const look = (value: Value) => isWanted(value) && resolve(value);
  // An entry can emit a value or a function that makes it.
  const stream = entry.open(args, UI, (emitted) => look(typeof emitted === 'function' ? emitted() : emitted));
  look(stream.initial);
  return promise.finally(() => stream.close());
}

test('a message from the screen becomes one run, whose answer stays in the chat until the chat is removed', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-chat-'));
  try {
    const model = scriptedModel();
    // Disposed of when the try block ends, and so before the folder is removed in the finally
    // block.
    await using opened = await openExecution(userData, model);
    const { service: execution, databases } = opened;
    const chat = installChat({ execution, db: databases.chat.get(), definition: CHAT_WITHOUT_TOOLS });
    const deleted: string[] = [];
    const entries = chatEntries(chat, { delete: (key) => void deleted.push(key) });

    const message = { conversationId: null, text: 'hello Ada', model: null, requestKey: randomUUID() };
    model.answers(answer('Hello!'));
    const sent = (await call(entries, 'chat.send', message)) as { conversationId: string };
    const { conversationId } = sent;
    type View = { conversation: ConversationView | null };
    // The answer is written after chat.send has returned, so the test waits until the conversation
    // is idle.
    const { conversation } = await seen<View>(
      entries,
      'conversations.get',
      { conversationId },
      (view) => view.conversation?.state === 'idle',
    );
    assert.equal(conversation?.title, 'hello Ada');
    // The user's own text stays readable, with the redacted form beside it. The answer has no
    // redacted form.
    assert.deepEqual(
      conversation.messages.map(({ text, redactedText }) => [text, redactedText]),
      [
        ['hello Ada', 'hello __PII_FIRST_NAME__'],
        ['Hello!', undefined],
      ],
    );
    // The same request key gives the first result again and starts no second run: the model still
    // has one request.
    assert.deepEqual(await call(entries, 'chat.send', message), sent);
    assert.equal(model.requests(), 1);

    // Opened before the removal, so that the null has to arrive as a change on a running stream.
    const gone = seen<View>(entries, 'conversations.get', { conversationId }, (view) => view.conversation === null);
    assert.deepEqual(await call(entries, 'conversations.remove', { conversationId }), {});
    await gone;
    assert.deepEqual(deleted, [`chat/${conversationId}`]);
    chat.close();
  } finally {
    rmSync(userData, { recursive: true });
  }
});

test('an image comes whole, and nobody but the desktop calls any of the entries', () => {
  const image = randomBytes(60_000);
  // 60,000 bytes come in three pieces, from offsets 0, 24,576 and 49,152. The entry has to follow
  // nextOffset until it is null.
  const chunk = 24_576;
  const chat = {
    image: (_conversation: string, _image: string, offset: number) => ({
      bytes: image.subarray(offset, offset + chunk).toString('base64'),
      nextOffset: offset + chunk < image.length ? offset + chunk : null,
    }),
  } as unknown as ChatService;
  const entries = chatEntries(chat);
  assert.deepEqual(call(entries, 'chat.image'), { base64: image.toString('base64') });
  // The stub can do nothing but give images. An entry that used the service before checking its
  // caller would fail with another error than unauthorized.
  for (const { name } of entries) {
    assert.throws(() => call(entries, name, {}, { kind: 'ui', appId: 'notes' }), { code: 'unauthorized' }, name);
  }
});

test('the list of chats says when it leaves out older ones, and is sent again only when it has changed', () => {
  // One count at the limit and one just above it: 100 chats are sent without hasMore, 101 as the
  // first 100 with hasMore set.
  for (const count of [100, 101]) {
    let list = Array.from({ length: count }, (_, index) => ({ id: index }));
    const changes = new Listeners();
    const chat = {
      mainId: () => 'main',
      listReader: (limit: number) => {
        // Asking for more than are shown is how the entry learns that older chats exist.
        assert.ok(limit > 100);
        return () => list;
      },
      onChange: (listener: () => void) => changes.listen(listener),
    };
    const entry = chatEntries(chat as unknown as ChatService).find(({ name }) => name === 'conversations.watch');
    assert(entry?.kind === 'subscribe');
    const sent: { conversations: unknown[]; hasMore?: true }[] = [];
    const { initial } = entry.open({}, UI, (make) => sent.push(make()));
    assert.deepEqual([initial.conversations.length, initial.hasMore], [100, count > 100 || undefined]);
    changes.emit();
    // A new array with the same content counts as a change. The emit before it found the same
    // array and so made null, which is why null comes first in what was sent.
    list = [...list];
    changes.emit();
    assert.deepEqual(sent, [null, initial]);
  }
});
