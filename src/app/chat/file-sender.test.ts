import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { CHAT_FILE_REQUEST_SCHEMA, CHAT_FILE_TRANSFER_SCHEMA, CHAT_STORE_SCHEMA } from '../../platform/chat/schema.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import type { RefusalCode } from '../../shared/bridge/messages.ts';
import { type FileSendProblem, type FileSendView, fileSendView } from '../../shared/chat/file-send.ts';
import { Listeners } from '../../shared/listeners.ts';
import { matchesSchema } from '../../shared/sdk/index.ts';
import { ChatFileSender, type SendAttempt } from './file-sender.ts';

const CHAT = randomUUID();
const PHONE = { id: 'a'.repeat(64), label: 'Phone aaaaaaaa' };
const OTHER = { id: 'b'.repeat(64), label: 'Phone bbbbbbbb' };
const PATH = '/apps/note.md';

type Call = DesktopDispatcher['call'];

/**
 * One disk serves all tests, while the database and the variables are made anew before each.
 */
const { disk } = createTestDisk();
let db: Database.Database;
let sender: ChatFileSender;
let remote: { ready: boolean; phones: (typeof PHONE)[] };
let policy: { version: number; level: 'off' | 'ask'; available: boolean };
/** The calls that asked for admission, what happens meanwhile, and how it may be refused. */
let admitted: Parameters<Call>[];
/**
 * Runs while an admission is pending, so a test can change phones, policy or the file in the
 * middle of an attempt.
 */
let meanwhile: () => void;
let refusal: RefusalCode | undefined;
const phonesChanged = new Listeners();

beforeEach(() => {
  // `exec` returns the database itself, which allows the assignment in one go.
  db = new Database(':memory:').exec(CHAT_STORE_SCHEMA + CHAT_FILE_TRANSFER_SCHEMA + CHAT_FILE_REQUEST_SCHEMA);
  db.prepare(`INSERT INTO chat_conversations VALUES (?, 'Chat', 's', NULL, 1, 1)`).run(CHAT);
  // Requests attach to the answer of a run, so a message with the run id `run` must exist before
  // anything is sent.
  db.prepare(
    `INSERT INTO chat_messages (id, conversation_id, seq, role, run_id, created_at) VALUES (?, ?, 1, 'assistant', 'run', 1)`,
  ).run(randomUUID(), CHAT);
  remote = { ready: true, phones: [PHONE] };
  policy = { version: 1, level: 'ask', available: true };
  admitted = [];
  meanwhile = () => {};
  refusal = undefined;
  const call: Call = async (...request) => {
    admitted.push(request);
    // Yields to the event loop, so that the attempt is truly suspended when `meanwhile` runs.
    await new Promise(setImmediate);
    meanwhile();
    if (refusal) return { ok: false, code: refusal };
    // The entry is read after `meanwhile`, so a file changed there is answered with its new
    // revision.
    return { ok: true, result: { entry: disk.stat((request[0].args as { path: string }).path) } };
  };
  sender = new ChatFileSender({
    db,
    files: disk,
    access: {
      available: () => policy.available,
      policyVersion: () => policy.version,
      check: (appId, connectionId, action) => {
        // Checks on every access question that reading is asked for the chat and for the mount of
        // the path.
        assert.deepEqual([appId, connectionId, action], ['chat', 'fs:mount:apps', 'fs.read']);
        return policy.level;
      },
    },
    dispatcher: { call },
    remoteAccess: {
      fileTargets: () => remote,
      isRemoved: () => false,
      onChange: (listener) => phonesChanged.listen(listener),
    },
    redact: (text) => text.replaceAll('Ada', '__PII_FIRST_NAME__'),
  });
  // Resets the note to known content, whatever the test before left on the shared disk.
  write('hello');
});

function write(content: string, path = PATH, offset = 0): void {
  const expectedRevision = disk.stat(path)?.revision ?? null;
  // Offset 0 starts the file over and a higher one adds to it, each time on top of the revision
  // that is there now.
  disk.write('test', { path, content, offset, truncate: offset === 0, expectedRevision, requestKey: randomUUID() });
}

async function send(path = PATH, attempt: SendAttempt = {}, phoneId?: string): Promise<FileSendView> {
  // A missing file gets a made-up revision, so that its request can still be created.
  const { revision: expectedRevision } = disk.stat(path) ?? { revision: 'none' };
  const input = { path, expectedRevision, requestKey: randomUUID(), ...(phoneId && { phoneId }) };
  const view = await sender.send('run', randomUUID(), input, attempt);
  assert.ok(matchesSchema(fileSendView, view), JSON.stringify(view));
  // The view that `send` returns must equal a fresh read, so nothing in it is known to the attempt
  // alone.
  assert.deepEqual(sender.get(CHAT, view.id), view);
  return view;
}

const stored = () => db.prepare('SELECT COUNT(*) FROM chat_file_transfers').pluck().get();

test('a file goes to the only phone under one admission, and is received there', async () => {
  write('hello', '/apps/Ada.MD');
  const caller = {
    kind: 'app-view',
    appId: 'chat',
    definitionRevision: 'r',
    runId: 'run',
    isLive: () => true,
  } as const;
  const attempt = { caller, signal: new AbortController().signal, confirm: async () => true };
  // The receipt is taken out because its id and hash are needed below, while the rest is compared
  // field by field.
  const { receipt, ...view } = await send('/apps/Ada.MD', attempt);
  assert.deepEqual(admitted, [
    [
      { bridge: 'cap', appId: 'chat', name: 'fs.stat', args: { path: '/apps/Ada.MD' } },
      ...[attempt.confirm, attempt.signal, caller],
    ],
  ]);
  const { name, state, problem, target, phones } = view;
  // The view shows the redacted name, while the transfer checked next keeps the real one for the
  // phone.
  assert.deepEqual([name, state, problem, target, phones], ['__PII_FIRST_NAME__.MD', 'queued', null, PHONE.label, []]);
  const [file] = sender.transfers.forConversation(CHAT, PHONE.id);
  assert.deepEqual([file?.name, file?.mediaType], ['Ada.MD', 'text/markdown']);
  sender.transfers.acknowledge(CHAT, receipt!.id, PHONE.id, receipt!.sha256);
  // With no phone left, a retry of a received file still reports `received` and asks for no second
  // admission.
  remote = { ready: false, phones: [] };
  assert.equal((await sender.retry(CHAT, view.id)).state, 'received');
  assert.equal(admitted.length, 1);
});

test('who follows a file hears of its request, of its delivery and of the phones', async () => {
  const heard: unknown[] = [];
  const { id, receipt } = await send();
  const stop = sender.onChange(() => heard.push(sender.get(CHAT, id).state));
  remote.ready = false;
  phonesChanged.emit();
  // The problem was already visible from the live phone state; storing it is what gives the second
  // `failed`.
  await sender.retry(CHAT, id); // stores the problem
  remote.ready = true;
  // The stored `remote_off` no longer counts once the phone can be reached, so the file reads as
  // queued without another attempt.
  phonesChanged.emit();
  sender.transfers.acknowledge(CHAT, receipt!.id, PHONE.id, receipt!.sha256);
  stop();
  // Comes after `stop`, so it must add nothing to the four states heard.
  phonesChanged.emit();
  assert.deepEqual(heard, ['failed', 'failed', 'queued', 'received']);
});

test('with two phones the owner chooses one, and it stays', async () => {
  // With two candidates and no choice the sender picks none, and the view lists both.
  remote.phones = [PHONE, OTHER];
  const { id, problem, phones } = await send();
  assert.deepEqual([problem, phones], ['choose_phone', [PHONE, OTHER]]);
  const { state, target } = await sender.retry(CHAT, id, OTHER.id);
  assert.deepEqual([state, target], ['queued', OTHER.label]);
  const other = { code: 'invalid_args', userMessage: 'Retry cannot change the phone. Start a new file request.' };
  await assert.rejects(sender.retry(CHAT, id, PHONE.id), other);
  // A phone named in the request itself needs no choice, even with two paired.
  assert.equal((await send(PATH, {}, PHONE.id)).target, PHONE.label);
});

/**
 * Has no `isLive` yet; the test that uses it adds one that returns false.
 */
const lostCaller = { kind: 'app-view', appId: 'chat', definitionRevision: 'r', runId: 'run' } as const;

const problems: {
  name: string;
  problem: FileSendProblem;
  /**
   * `before` sets the scene ahead of the request, `during` changes it while admission is pending,
   * and `refusal` is the code that the dispatcher answers.
   */
  before?: () => void;
  during?: () => void;
  refusal?: RefusalCode;
}[] = [
  { name: 'no phone is paired', problem: 'unpaired', before: () => Object.assign(remote, { phones: [] }) },
  { name: 'remote access is off', problem: 'remote_off', before: () => Object.assign(remote, { ready: false }) },
  { name: 'remote access is turned off', problem: 'remote_off', during: () => Object.assign(remote, { ready: false }) },
  { name: 'the phone is removed', problem: 'target_removed', during: () => Object.assign(remote, { phones: [OTHER] }) },
  { name: 'the user refuses', problem: 'access', refusal: 'denied' },
  { name: 'access is off', problem: 'access', refusal: 'unauthorized' },
  { name: 'the file cannot be asked for', problem: 'unavailable', refusal: 'internal' },
  { name: 'access is turned off', problem: 'access', during: () => Object.assign(policy, { level: 'off' }) },
  { name: 'access changes', problem: 'access', during: () => Object.assign(policy, { version: 2 }) },
  {
    name: 'the chat becomes unavailable',
    problem: 'access',
    during: () => Object.assign(policy, { available: false }),
  },
  { name: 'the file changes', problem: 'source_changed', during: () => write('changed') },
  {
    name: 'the file is too large',
    problem: 'too_large',
    before: () => {
      // Seventeen blocks of 65,536 bytes make 1,114,112, one block more than 1,048,576.
      for (let size = 0; size <= 1_048_576; size += 65_536) write('a'.repeat(65_536), PATH, size);
    },
  },
  {
    name: 'the chat holds 16 MiB already',
    problem: 'limit',
    during: () =>
      db.exec(`WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 16)
        INSERT INTO chat_file_transfers SELECT n, conversation_id, id, n, '', '', '', '', '', '', zeroblob(1048576), n, 1,
          NULL FROM chat_messages, numbers`),
  },
  {
    name: 'something breaks',
    problem: 'unavailable',
    during: () => {
      // Not an EntryError, so it takes the path of unexpected failures and must still end as a
      // problem in the view.
      throw new TypeError('broken');
    },
  },
];

for (const { name, problem, before, during = () => {}, ...rest } of problems) {
  test(`when ${name}, the request is kept with the problem "${problem}"`, async () => {
    before?.();
    meanwhile = during;
    refusal = rest.refusal;
    const view = await send();
    const isWaiting = problem === 'unpaired';
    assert.deepEqual([view.state, view.problem, view.receipt], ['failed', problem, null]);
    // A phone is bound before anything else can fail, so its label stays even when it was removed
    // meanwhile. Without any phone there is nothing to bind.
    assert.equal(view.target, isWaiting ? null : PHONE.label);
    // Phone problems known beforehand end the attempt before access is asked for. The size is
    // learned from the answer, so `too_large` costs an admission although it was set up before.
    assert.equal(admitted.length, before && problem !== 'too_large' ? 0 : 1);
  });
}

test('a file that changed stays so for its request, and a removed one too', async () => {
  // Without a phone the first attempt never reads the file, but the request already holds its
  // revision.
  remote.phones = [];
  const { id } = await send();
  remote.phones = [PHONE];
  write('changed');
  assert.equal((await sender.retry(CHAT, id)).problem, 'source_changed');
  assert.equal((await send('/apps/missing.md')).problem, 'source_changed');
});

test('what cannot become a request is refused, and leaves none', async () => {
  const signal = AbortSignal.abort();
  await assert.rejects(send('/'), { code: 'invalid_args', userMessage: 'Use a path within a mount.' });
  await assert.rejects(send(PATH, { signal }), { code: 'unauthorized' });
  await assert.rejects(send(PATH, { caller: { ...lostCaller, isLive: () => false } }), { code: 'unauthorized' });
  // All three were refused before the request was stored, so no row may be left.
  assert.equal(db.prepare('SELECT COUNT(*) FROM chat_file_requests').pluck().get(), 0);
});

test('attempts at the same time are one, and end when their answer is removed', async () => {
  remote.phones = [];
  const { id } = await send();
  remote.phones = [PHONE];
  const [first, second] = await Promise.all([sender.retry(CHAT, id), sender.retry(CHAT, id)]);
  // Both callers get one view from one admission.
  assert.deepEqual([first.state, first, admitted.length], ['queued', second, 1]);
  // The answer disappears while access is being asked for, so there is no request left to keep a
  // problem in, and the retry rejects.
  meanwhile = () => db.exec('DELETE FROM chat_messages');
  await assert.rejects(sender.retry(CHAT, id), { code: 'not_found' });
  // The transfer queued by the first retries has gone with the message.
  assert.equal(stored(), 0);
});

test('a file that waits is not read again, and waits on once its phone can come', async () => {
  const { id, receipt } = await send();
  write('changed');
  const again = await sender.retry(CHAT, id);
  // Access is asked for a second time, but the changed file does not matter: the transfer keeps
  // its bytes, and no second one is stored.
  assert.deepEqual([again.state, again.receipt, admitted.length, stored()], ['queued', receipt, 2, 1]);

  const now = () => {
    const { state, problem } = sender.get(CHAT, id);
    return [state, problem];
  };
  remote.ready = false;
  assert.deepEqual(now(), ['failed', 'remote_off']);
  // Stores `remote_off`, which must not hold the file back once the phone returns below.
  assert.equal((await sender.retry(CHAT, id)).problem, 'remote_off');
  remote = { ready: true, phones: [OTHER] };
  assert.deepEqual(now(), ['failed', 'target_removed']);
  remote.phones = [PHONE];
  assert.deepEqual(now(), ['queued', null]);
  refusal = 'denied';
  await sender.retry(CHAT, id);
  // Unlike a phone problem, a refused access stays in force although the phone can come.
  assert.deepEqual(now(), ['failed', 'access']);
});

// A name without a dot has no extension, `constructor` must not match a built-in property, and a
// name of 255 characters loses 55 from its front to end at 200.
for (const [file, name, mediaType] of [
  ['txt', 'txt', 'application/octet-stream'],
  ['a.constructor', 'a.constructor', 'application/octet-stream'],
  [`${'a'.repeat(250)}.json`, `${'a'.repeat(195)}.json`, 'application/json'],
] as const) {
  test(`the phone sees ${name.slice(-20)} as ${mediaType}`, async () => {
    write('{}', `/apps/${file}`);
    await send(`/apps/${file}`);
    const [sent] = sender.transfers.forConversation(CHAT, PHONE.id);
    assert.deepEqual([sent?.name, sent?.mediaType], [name, mediaType]);
  });
}
