/*
 * Runs the composed program on an in-memory shell and drives it through the same channels that a
 * page uses, with calls for actions and short watches for reading state. Each test has its own
 * user data folder, removed afterwards. Programs are held with `await using`, so one has quit
 * before the next opens the same folder or the folder is deleted.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { REGISTRY_CHANNELS } from '../../shared/bridge/channels.ts';
import type { FileSendView } from '../../shared/chat/file-send.ts';
import type { ConversationView } from '../../shared/sdk/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { compose } from '../compose.ts';

interface Reply<Result = { conversationId: string; messageId: string }> {
  ok: boolean;
  code?: string;
  result?: Result;
}

/** The whole program with a model that echoes. */
async function start(userData: string) {
  const shell = createMemoryShell({ folders: { userData, temp: tmpdir(), crashes: userData } });
  await compose({ shell, testMode: true, isDev: true, appRoot: process.cwd() });
  const page = shell.pages[0]!;
  const call = <Result>(name: string, args: object, request: object = { bridge: 'platform' }) =>
    page.invoke(REGISTRY_CHANNELS.call, { ...request, name, args }) as Promise<Reply<Result>>;
  // A new request key by default makes each send a message of its own; a test passes a key to
  // repeat one. A null conversation starts a new chat.
  const send = (text: string, conversationId: string | null = null, requestKey: string = randomUUID()) => {
    return call<Reply['result']>('chat.send', { conversationId, text, model: null, requestKey }) as Promise<Reply>;
  };
  /** What a watch gives first. */
  const first = async <Result>(name: string, args: object) => {
    // The watch is ended as soon as its first value has come, so no later updates are needed or
    // awaited. The caller's id ties the two requests together.
    const id = randomUUID();
    const reply = (await page.invoke(REGISTRY_CHANNELS.watch, { bridge: 'platform', name, id, args })) as Reply<Result>;
    await page.invoke(REGISTRY_CHANNELS.unwatch, { id });
    return reply.result!;
  };
  const view = async (conversationId: string) =>
    (await first<{ conversation: ConversationView }>('conversations.get', { conversationId })).conversation;
  return {
    call,
    send,
    first,
    view,
    // Polls with a fresh watch every 10 ms until the chat leaves `running`. There is no time limit
    // here, so a run that never ends would hang the test.
    async answered(conversationId: string) {
      for (;;) {
        const conversation = await view(conversationId);
        if (conversation.state !== 'running') return conversation;
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    },
    async [Symbol.asyncDispose]() {
      shell.app.quit();
      // Quitting takes a while; without waiting for the exit code, a second program could open the
      // folder while the first still uses it.
      while (shell.app.exitCode === null) await new Promise((resolve) => setTimeout(resolve, 5));
    },
  };
}

const texts = ({ messages }: ConversationView) => messages.map(({ text }) => text);

test('chats answer side by side, at most four at once, and go on after a restart that cut one off', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-chat-'));
  t.after(() => rmSync(userData, { recursive: true }));
  let id: string;
  // The block sets the lifetime of the first program: it quits at the closing brace, before the
  // restart below.
  {
    await using program = await start(userData);
    const key = randomUUID();
    const first = await program.send('hello', null, key);
    // The same key and text give the same reply, so a repeated request adds no second chat or
    // message.
    assert.deepEqual(await program.send('hello', null, key), first);
    id = first.result!.conversationId;
    const conversation = await program.answered(id);
    assert.deepEqual([conversation.title, texts(conversation)], ['hello', ['hello', 'Echo: hello']]);

    // Five new chats start together and four may run, so exactly one reply is the refusal. Which
    // of them it is does not matter to the filter.
    const replies = await Promise.all(['a', 'b', 'c', 'd', 'e'].map((text) => program.send(text)));
    const message = 'Zivra is busy with too much at once. Wait, or stop something first.';
    const refused = { ok: false, code: 'rate_limited', message };
    assert.deepEqual(
      replies.filter(({ ok }) => !ok),
      [refused],
    );
    // The four accepted runs must end first, or `again` could meet the same limit.
    for (const { result } of replies) if (result) await program.answered(result.conversationId);
    // Its answer is not awaited, so leaving the block stops the program during this run.
    assert.equal((await program.send('again', id)).ok, true);
  }
  await using program = await start(userData);
  const cut = await program.view(id);
  // The cut chat is idle and keeps its question. Comparing three texts leaves open whether
  // anything follows `again`.
  assert.deepEqual([cut.state, texts(cut).slice(0, 3)], ['idle', ['hello', 'Echo: hello', 'again']]);
  await program.send('more', id);
  assert.equal(texts(await program.answered(id)).at(-1), 'Echo: more');
});

test('a chat without a phone keeps its file request, which goes with the chat', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-chat-'));
  t.after(() => rmSync(userData, { recursive: true }));
  await using program = await start(userData);
  // A null revision says that the file does not exist yet.
  const file = { path: '/apps/phone-file.md', content: 'hello', expectedRevision: null, requestKey: randomUUID() };
  await program.call('fs.write', file, { bridge: 'cap', appId: 'chat' });
  // Changing an access level requires the policy version it is based on, so that is read just
  // before.
  const { policyVersion: expectedVersion } = await program.first<{ policyVersion: number }>('access.state', {});
  const level = { appId: 'chat', connectionId: 'fs:mount:apps', level: 'allow' };
  await program.call('access.setLevel', { ...level, expectedVersion, requestKey: randomUUID() });
  const { result } = await program.send('Send the phone file.');
  const { conversationId } = result!;
  // Message 0 is the user's text and message 1 the answer, whose last tool call holds the file
  // request as JSON.
  const answer = (await program.answered(conversationId)).messages[1]!;
  assert.equal(answer.text, 'Prepared the phone file request.');
  const sent: FileSendView = JSON.parse(answer.tools!.at(-1)!.details!.output!);
  assert.deepEqual([sent.name, sent.state, sent.problem, sent.phones], ['phone-file.md', 'failed', 'unpaired', []]);
  const request = { conversationId, requestId: sent.id };
  assert.deepEqual(await program.first('chat.fileRequest', request), { file: sent });
  // Still without a phone, another try ends in the same problem and gives an equal view.
  assert.deepEqual((await program.call('chat.retryFile', request)).result, sent);
  // In a chat that exists, an unknown request shows as no file rather than refusing the watch.
  assert.deepEqual(await program.first('chat.fileRequest', { ...request, requestId: randomUUID() }), { file: null });
  await program.call('conversations.remove', { conversationId });
  assert.equal((await program.call('chat.retryFile', request)).code, 'not_found');
});
