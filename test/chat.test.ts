/*
 * Starts the program twice on one data folder: the first run is killed right after it accepts a
 * second message, and the next must still have the messages. Requests go through the platform
 * object of the page, which the helpers reach by evaluating scripts in the window. Those that wait
 * for a state watch the conversation and settle from the callback, so they need no polling. The
 * folder is removed even when a check fails.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type App, startApp } from './driver/index.ts';

interface Message {
  role: string;
  text: string;
}

interface Conversation {
  title: string;
  state: string;
  messages: Message[];
}

test('a chat from the window keeps every message, also when the program is killed during an answer', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-chat-'));
  try {
    const { conversationId, text } = await chatUntilKilled(userData);
    await using app = await startApp({ mode: 'demo', userData });
    const { state, messages } = await settledChat(app, conversationId);
    assert.notEqual(state, 'running');
    // Only three messages are compared, as what became of the interrupted answer is left open. The
    // user's own message keeps the name, while the echo has a placeholder for it.
    assert.deepEqual(messages.slice(0, 3).map(textOf), [
      'hello, I am Avery',
      'Echo: hello, I am __PII_FIRST_NAME__',
      text,
    ]);
    await deleteAllWhileOpen(app, conversationId);
  } finally {
    await rm(userData, { recursive: true, force: true, maxRetries: 5 });
  }
});

async function chatUntilKilled(userData: string): Promise<{ conversationId: string; text: string }> {
  await using app = await startApp({ mode: 'demo', userData, env: { ZIVRA_DEMO: '1' } }); // with a seeded profile
  const hello = { conversationId: null, text: 'hello, I am Avery', model: null, requestKey: randomUUID() };
  const sent = await send(app, hello);
  assert.ok(sent.ok);
  // The same request key is sent again, and the equal result shows that it leads to the same
  // conversation.
  assert.deepEqual(await send(app, hello), sent); // no second run
  const { conversationId } = sent.result;
  assert.equal((await settledChat(app, conversationId)).title, 'hello, I am Avery');

  // The limit counts bytes, not characters: é takes two in UTF-8, so 8,192 of them are exactly
  // 16,384. The added exclamation mark makes 16,385, which is refused.
  const text = 'é'.repeat(8_192); // 16 KiB
  const next = { conversationId, text: `${text}!`, model: null, requestKey: randomUUID() };
  assert.equal((await send(app, next)).message, 'Enter a message of at most 16 KiB.');
  // Sent with the key of the refused message, so a refusal must not use the key up.
  assert.ok((await send(app, { ...next, text })).ok);
  // SIGKILL cannot be handled, so the program gets no chance to save anything: what it accepted
  // must already be stored.
  await app.stop('SIGKILL');
  return { conversationId, text };
}

async function send(app: App, message: object) {
  const page = await app.view('http://localhost:');
  return page.evaluate<{ ok: boolean; message?: string; result: { conversationId: string } }>(
    `platform.call('chat.send', ${JSON.stringify(message)})`,
  );
}

/** Settles once an open view of the conversation has heard that it is gone. */
async function deleteAllWhileOpen(app: App, conversationId: string): Promise<void> {
  const page = await app.view('http://localhost:');
  // The first callback with a conversation starts the deletion, so the view is surely open by
  // then. A later callback with null resolves the promise; without it the test would wait on.
  await page.evaluate(`new Promise((resolve) => {
    platform.watch('conversations.get', ${JSON.stringify({ conversationId })}, ({ conversation }) => {
      if (conversation === null) resolve();
      else platform.call('data.deleteAll', {});
    });
  })`);
}

/** The conversation as soon as nothing of it runs. */
async function settledChat(app: App, conversationId: string): Promise<Conversation> {
  const page = await app.view('http://localhost:');
  return page.evaluate(`new Promise((resolve) => {
    platform.watch('conversations.get', ${JSON.stringify({ conversationId })}, ({ conversation }) => {
      if (conversation.state !== 'running') resolve(conversation);
    });
  })`);
}

const textOf = ({ text }: Message) => text;
