/*
 * Follows one file from a chat to a phone: it is listed, read in chunks and acknowledged, and then
 * the chat is removed. A real chat with a scripted model stands behind the handlers, and a second
 * phone shows that files are visible to their target only. The steps build on each other, and the
 * played clocks must pass before a stream shows a change.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { answer, scriptedModel } from '../../capabilities/harness/testing.ts';
import { ChatFileTransfers } from '../../platform/chat/index.ts';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import { CHAT_WITHOUT_TOOLS, openExecution } from '../agents/testing-execution.ts';
import { installChat } from '../chat/install-chat.ts';
import { fileHandlers } from './file-handlers.ts';
import type { RemoteHandlerSources } from './sources.ts';

const root = mkdtempSync(join(tmpdir(), 'phone-files-'));
after(() => rmSync(root, { recursive: true }));

const SECOND = 1_000;
const PHONE = 'a'.repeat(64);

test('a phone sees the files that a chat sent to it, gets them and tells so', async () => {
  const model = scriptedModel();
  await using desktop = await openExecution(root, model);
  const db = desktop.databases.chat.get();
  const chat = installChat({ execution: desktop.service, db, definition: CHAT_WITHOUT_TOOLS });
  const files = new ChatFileTransfers(db, () => false);
  const handlers = fileHandlers({ chat, files } as RemoteHandlerSources);
  const phone = new PlayedPhone(handlers, { fingerprint: PHONE });
  const other = new PlayedPhone(handlers, { fingerprint: 'b'.repeat(64) });
  // A chat without files gives an empty list, not an error.
  assert.deepEqual((await phone.watch('chat.files', { conversationId: chat.mainId() })).values, [{ files: [] }]);

  model.answers(answer('Here it is.'));
  const ended = Promise.withResolvers<void>();
  const { conversationId } = await chat.send({ conversationId: null, text: 'Send it', requestKey: randomUUID() });
  const look = () => chat.get(conversationId, 1).state === 'idle' && ended.resolve();
  chat.onChange(look);
  // Looks once by hand, as the run may have ended before the listener was added; otherwise the
  // wait could last forever.
  look();
  await ended.promise;
  const stream = await phone.watch('chat.files', { conversationId });
  const strangers = await other.watch('chat.files', { conversationId });

  const bytes = randomBytes(30_000);
  // A file belongs to a run, so the id is taken from the answer that the model has just given.
  const runId = db.prepare("SELECT run_id FROM chat_messages WHERE role = 'assistant'").pluck().get() as string;
  // Without credit the stream cannot deliver the change. Once there is credit again, the list has
  // to arrive by a resync, which is counted below.
  phone.hasCredit = false;
  phone.clock.pass(SECOND);
  const { id: fileId, sha256 } = files.enqueue({
    ...{ runId, callId: 'c', targetFingerprint: PHONE, requestKey: randomUUID(), path: '/apps/a.md', revision: 'r' },
    ...{ name: 'a.md', mediaType: 'text/markdown', bytes },
  });
  phone.hasCredit = true;
  phone.clock.pass(SECOND);
  const listed = () => stream.values.at(-1)!.files.map(({ name, state }) => [name, state]);
  assert.deepEqual([stream.resyncs, listed()], [1, [['a.md', 'queued']]]);

  const file = { conversationId, fileId };
  const first = await phone.read('chat.file', { ...file, offset: 0 });
  // The 30,000 bytes need two chunks: the first names the offset of the second, and the second
  // ends with null.
  const second = await phone.read('chat.file', { ...file, offset: first.nextOffset! });
  const whole = Buffer.concat([first, second].map((chunk) => Buffer.from(chunk.bytes, 'base64')));
  assert.deepEqual([createHash('sha256').update(whole).digest('hex'), second.nextOffset], [sha256, null]);
  // The offset just behind the last byte is refused instead of giving an empty chunk.
  await assert.rejects(phone.read('chat.file', { ...file, offset: 30_000 }), { code: 'invalid_args' });
  // To another phone the file does not exist, even with the right chat and file ids.
  await assert.rejects(other.read('chat.file', { ...file, offset: 0 }), { code: 'not_found' });

  const wrong = { ...file, sha256: '0'.repeat(64) };
  const message = 'The file digest does not match this receipt.';
  await assert.rejects(phone.change('chat.fileReceived', wrong), { code: 'invalid_args', message });
  const receipt = await phone.change('chat.fileReceived', { ...file, sha256 });
  // A phone that missed the answer can acknowledge again and gets the same receipt.
  assert.deepEqual(await phone.change('chat.fileReceived', { ...file, sha256 }), receipt);
  phone.clock.pass(SECOND);
  other.clock.pass(SECOND);
  assert.deepEqual([listed(), strangers.values.at(-1)], [[['a.md', 'received']], { files: [] }]);

  chat.remove(conversationId);
  phone.clock.pass(SECOND);
  // An open stream ends as `unavailable`, while a new watch of the removed chat is refused as
  // `not_found`.
  assert.equal(stream.end, 'unavailable');
  await assert.rejects(phone.watch('chat.files', { conversationId }), { code: 'not_found' });
  phone.end();
  other.end();
  chat.close();
});
