import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { REGISTRY_CHANNELS } from '../../shared/bridge/channels.ts';
import type { ConversationView } from '../../shared/sdk/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { compose } from '../compose.ts';

interface Reply {
  ok: boolean;
  code?: string;
  result?: { conversationId: string; messageId: string };
}

/** The whole program with a model that echoes. */
async function start(userData: string) {
  const shell = createMemoryShell({ folders: { userData, temp: tmpdir(), crashes: userData } });
  await compose({ shell, testMode: true, isDev: true, appRoot: process.cwd() });
  const page = shell.pages[0]!;
  const send = (text: string, conversationId: string | null = null, requestKey: string = randomUUID()) => {
    const args = { conversationId, text, model: null, requestKey };
    return page.invoke(REGISTRY_CHANNELS.call, { bridge: 'platform', name: 'chat.send', args }) as Promise<Reply>;
  };
  const view = async (conversationId: string) => {
    const id = randomUUID();
    const args = { conversationId };
    const request = { bridge: 'platform', name: 'conversations.get', id, args };
    const reply = (await page.invoke(REGISTRY_CHANNELS.watch, request)) as {
      result: { conversation: ConversationView };
    };
    await page.invoke(REGISTRY_CHANNELS.unwatch, { id });
    return reply.result.conversation;
  };
  return {
    send,
    view,
    async answered(conversationId: string) {
      for (;;) {
        const conversation = await view(conversationId);
        if (conversation.state !== 'running') return conversation;
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    },
    async [Symbol.asyncDispose]() {
      shell.app.quit();
      while (shell.app.exitCode === null) await new Promise((resolve) => setTimeout(resolve, 5));
    },
  };
}

const texts = ({ messages }: ConversationView) => messages.map(({ text }) => text);

test('chats answer side by side, at most four at once, and go on after a restart that cut one off', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-chat-'));
  t.after(() => rmSync(userData, { recursive: true }));
  let id: string;
  {
    await using program = await start(userData);
    const key = randomUUID();
    const first = await program.send('hello', null, key);
    assert.deepEqual(await program.send('hello', null, key), first);
    id = first.result!.conversationId;
    const conversation = await program.answered(id);
    assert.deepEqual([conversation.title, texts(conversation)], ['hello', ['hello', 'Echo: hello']]);

    const replies = await Promise.all(['a', 'b', 'c', 'd', 'e'].map((text) => program.send(text)));
    const refused = { ok: false, code: 'rate_limited' };
    assert.deepEqual(
      replies.filter(({ ok }) => !ok),
      [refused],
    );
    for (const { result } of replies) if (result) await program.answered(result.conversationId);
    assert.equal((await program.send('again', id)).ok, true);
  }
  await using program = await start(userData);
  const cut = await program.view(id);
  assert.deepEqual([cut.state, texts(cut).slice(0, 3)], ['idle', ['hello', 'Echo: hello', 'again']]);
  await program.send('more', id);
  assert.equal(texts(await program.answered(id)).at(-1), 'Echo: more');
});
