/*
 * Drives the chat over an execution service in a temporary folder, with a scripted model in place
 * of a real one. Each test sends through answerInMain, which waits until the conversation no
 * longer runs, then looks at its state and messages. Failures are placed by swapping one call of
 * the function that gives the model, and the place of that call decides whether a message is
 * refused or taken and then failed.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { answer, scriptedModel } from '../../capabilities/harness/testing.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import { attestCheckedImage } from '../../platform/tool-base/index.ts';
import { ModelFailure } from '../../shared/models/model-failure.ts';
import { CHAT_WITHOUT_TOOLS, openExecution } from '../agents/testing-execution.ts';
import { installChat } from './install-chat.ts';

/**
 * Takes back the recorded end of the failed run: the run counts as running again, and its answer
 * has neither text nor error.
 */
const AS_A_KILL_LEAVES_IT = `
  UPDATE app_harness_runs SET state = 'running', error = NULL;
  UPDATE chat_messages SET text = NULL, error = NULL WHERE role = 'assistant'`;

const fails = async () => {
  throw new ModelFailure('connection', 'fetch failed');
};

for (const isKilled of [false, true]) {
  test(`Main goes on after ${isKilled ? 'a kill before' : 'an expired sign-in at'} its first answer`, async () => {
    const userData = mkdtempSync(join(tmpdir(), 'zivra-main-chat-'));
    const model = scriptedModel();
    const expires = mock.fn(async () => model);
    // Calls count from zero: call 0 gives the model, call 1 fails, and later ones give the model
    // again.
    expires.mock.mockImplementationOnce(fails, 1); // once the message is taken
    try {
      // The block's end disposes the first execution service, so the second opens the same folder
      // only after it.
      {
        await using opened = await openExecution(userData, model, {}, expires);
        const db = opened.databases.chat.get();
        const chat = installChat({ execution: opened.service, db, definition: CHAT_WITHOUT_TOOLS });
        assert.equal((await answerInMain(chat)).state, 'error');
        chat.close();
        if (isKilled) db.exec(AS_A_KILL_LEAVES_IT);
      }
      await using opened = await openExecution(userData, model);
      const db = opened.databases.chat.get();
      const chat = installChat({ execution: opened.service, db, definition: CHAT_WITHOUT_TOOLS });
      // Two rounds, because the first answer alone would not show that the conversation stays
      // usable.
      for (const text of ['I am back.', 'Still here.']) {
        model.answers(answer(text));
        const { state, messages } = await answerInMain(chat);
        assert.deepEqual([state, messages.at(-1)?.text], ['idle', text]);
      }
      chat.close();
    } finally {
      rmSync(userData, { recursive: true });
    }
  });
}

test('a message that cannot reach its model stays with the user, and goes when it is sent again', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-main-chat-'));
  const model = scriptedModel();
  const resolve = mock.fn(async () => model);
  try {
    await using opened = await openExecution(userData, model, {}, resolve);
    const db = opened.databases.chat.get();
    const chat = installChat({ execution: opened.service, db, definition: CHAT_WITHOUT_TOOLS });
    // Without an index the very next call fails, which is the one that send waits for, so the
    // message is refused instead of stored.
    resolve.mock.mockImplementationOnce(fails);
    const userMessage = 'The connection to the AI service failed. Check your network, then try again.';
    await assert.rejects(answerInMain(chat), { code: 'unavailable', userMessage });
    assert.deepEqual(chat.get(chat.mainId()).messages, []);
    model.answers(answer('Hi'));
    assert.equal((await answerInMain(chat)).messages.at(-1)?.text, 'Hi');
    chat.close();
  } finally {
    rmSync(userData, { recursive: true });
  }
});

test('a message that was stopped before the AI had it goes with the next one, and so does its picture', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-main-chat-'));
  const model = scriptedModel();
  const picture = attestCheckedImage({ type: 'image', data: 'QUJD', mimeType: 'image/png' });
  const imagesOf = async (message: string) => (message === 'See Ada.png' ? [picture] : []);
  try {
    await using opened = await openExecution(userData, model);
    const db = opened.databases.chat.get();
    const chat = installChat({ execution: opened.service, db, imagesOf, definition: CHAT_WITHOUT_TOOLS });
    // Two answers serve three messages, as the stopped one is not meant to reach the model. The
    // second answer repeats the last two messages it was given, so its text shows what the model
    // saw.
    model.answers(answer('Hi'), ({ messages }) => answer(JSON.stringify(messages.slice(-2))));
    await answerInMain(chat);
    await answerInMain(chat, 'See Ada.png', () => chat.cancel(chat.mainId()));
    const seen = (await answerInMain(chat, 'Go on')).messages.at(-1)?.text;
    // The first name arrives as its placeholder, and the picture's data comes after both texts.
    assert.match(seen!, /See __PII_FIRST_NAME__\.png.*Go on.*QUJD/);
    chat.close();
  } finally {
    rmSync(userData, { recursive: true });
  }
});

/** Main once the answer to a new message has ended. */
async function answerInMain(chat: ChatService, text = 'Hello', onSent = () => {}) {
  const id = chat.mainId();
  const ended = Promise.withResolvers<void>();
  const look = () => chat.get(id).state !== 'running' && ended.resolve();
  await chat.send({ conversationId: id, text, requestKey: randomUUID() });
  onSent();
  const stop = chat.onChange(look);
  // The answer may have ended before the listener was added, and then no further change would
  // come; this look keeps the wait from hanging. Resolving twice does no harm.
  look();
  await ended.promise;
  stop();
  return chat.get(id);
}
