/*
 * Tests `ChatFileRequests` and `ChatFileTransfers` on one in-memory database, because making room
 * or deleting an answer affects the rows of both. Each test starts with two conversations, `chat`
 * and `other`, that have one answer each. The clock, the removed phones and the count of
 * notifications are module variables that tests set and read. The helpers follow a file's path:
 * `ask` makes a request, `queue` adds its file, and `received` confirms it as the phone would.
 * Tests see what was dropped by the call ids that are left, oldest first.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { CHAT_FILE_LIMITS } from '../../../shared/sdk/index.ts';
import { CHAT_FILE_REQUEST_SCHEMA, CHAT_FILE_TRANSFER_SCHEMA, CHAT_STORE_SCHEMA } from '../schema.ts';
import { ChatStore } from './chat-store.ts';
import { ChatFileRequests } from './file-requests.ts';
import { ChatFileTransfers, type FileSnapshot } from './file-transfers.ts';

/**
 * As long as `FAILED_KEPT_MS` in the code under test, so tests can stand exactly on the boundary.
 */
const DAY_MS = 86_400_000;
/**
 * Fingerprints must be 64 lowercase hex digits, and these two have that form.
 */
const PHONE = 'a'.repeat(64);
const OTHER = 'b'.repeat(64);
const MIB = 1_048_576;

const fullRequests = { code: 'rate_limited', userMessage: 'The saved file request limit was reached.' };
const fullTransfers = { code: 'rate_limited', userMessage: 'The saved file transfer limit was reached.' };
const refusedFile = { code: 'invalid_args', userMessage: 'Choose a file of at most 1 MiB.' };

let db: Database.Database;
let store: ChatStore;
let requests: ChatFileRequests;
let transfers: ChatFileTransfers;
let removed: string[];
let now: number;
let changes: number;

beforeEach(() => {
  db = new Database(':memory:').exec(CHAT_STORE_SCHEMA + CHAT_FILE_TRANSFER_SCHEMA + CHAT_FILE_REQUEST_SCHEMA);
  store = new ChatStore(db);
  for (const id of ['chat', 'other']) {
    store.createConversation({ id, title: id, sessionId: id, model: 'm', time: 1 });
    // Requests are made for a run, so each conversation needs a turn. A run that has none gives
    // `not_found`.
    store.addTurn({ conversationId: id, text: 'Send it', requestKey: `turn-${id}`, runId: `run-${id}`, time: 1 });
  }
  removed = [];
  now = 1;
  changes = 0;
  // The closures read `removed` and `now` at each call, so a test can change them after the
  // objects are built.
  const isRemoved = (phone: string) => removed.includes(phone);
  requests = new ChatFileRequests(db, isRemoved, () => now);
  transfers = new ChatFileTransfers(db, isRemoved, () => now);
  // Both classes add to one counter. Tests that look at it must account for requests and files
  // together.
  requests.onChange(() => changes++);
  transfers.onChange(() => changes++);
});

/**
 * Each call makes a new key and so a new intent. To repeat an intent, a test has to keep the
 * object and pass it again.
 */
const intent = (requestKey: string = randomUUID()) => ({ path: '/apps/a.md', expectedRevision: 'r1', requestKey });

const ask = (callId: string, input = intent(), chat = 'chat') => requests.create(`run-${chat}`, callId, input);

function snapshot(rest: Partial<FileSnapshot> = {}): FileSnapshot {
  const request = { runId: 'run-chat', callId: 'call', requestKey: randomUUID(), targetFingerprint: PHONE };
  const file = { path: '/apps/a.md', revision: 'r1', name: 'a.md', mediaType: 'text/markdown' };
  // `rest` comes last so that it can replace any default. Without a given key the snapshot has a
  // random one that belongs to no request, and it can still be queued.
  return { ...request, ...file, bytes: Buffer.from('hello'), ...rest };
}

/** A request with its file. */
function queue(callId: string, bytes: Uint8Array = Buffer.from('hello'), chat = 'chat') {
  // The file takes over the key and the call of its request, which ties the two together.
  const { request_key: requestKey } = ask(callId, undefined, chat);
  return transfers.enqueue(snapshot({ runId: `run-${chat}`, callId, requestKey, bytes }));
}

const received = ({ id, sha256 }: { id: string; sha256: string }, chat = 'chat') =>
  transfers.acknowledge(chat, id, PHONE, sha256);

/**
 * Ordered by rowid, which follows insertion, so the first entry is the oldest.
 */
const callsLeft = () => db.prepare('SELECT call_id FROM chat_file_requests ORDER BY rowid').pluck().all();
const filesLeft = () => db.prepare('SELECT call_id FROM chat_file_transfers ORDER BY rowid').pluck().all();

test('an intent has one request, and nothing else can take its key or its call', () => {
  const first = intent();
  const request = ask('call', first);
  assert.deepEqual([request.problem, request.conversation_id, changes], ['unavailable', 'chat', 1]);
  // A copy is passed, so the match must come from the values and not from the object.
  assert.deepEqual(ask('call', { ...first }), request);
  assert.equal(changes, 1);
  ask('second');
  const bound = { code: 'invalid_args', userMessage: 'This file request is already bound to another intent.' };
  // The four refusals with the `ask` helper differ: the call is taken under a new key, the key is
  // taken by another call, key and call match two different rows, and only the path differs.
  assert.throws(() => ask('call'), bound);
  assert.throws(() => ask('third', first), bound);
  assert.throws(() => ask('second', first), bound);
  assert.throws(() => ask('call', { ...first, path: '/apps/b.md' }), bound);
  assert.throws(() => requests.create('run-chat', 'call', { ...first, phoneId: PHONE }), bound);
  assert.throws(() => ask('', intent()), { code: 'invalid_args' });
  // 'no key' is not a valid request key, so the input is refused before the table is looked at.
  assert.throws(() => ask('call', intent('no key')), { code: 'invalid_args' });
  assert.throws(() => requests.create('run-unknown', 'call', intent()), { code: 'not_found' });
  assert.equal(callsLeft().length, 2);
});

test('a request keeps the phone that it was given first', () => {
  const { id } = ask('call');
  const named = requests.create('run-chat', 'named', { ...intent(), phoneId: OTHER });
  const other = {
    code: 'invalid_args',
    userMessage: 'Retry cannot change the selected phone. Start a new file request.',
  };
  // Creating the two requests has already counted, so the counter starts again here.
  changes = 0;
  assert.equal(requests.select('chat', id, PHONE).selected_target, PHONE);
  assert.equal(requests.select('chat', id, PHONE).selected_target, PHONE);
  assert.equal(changes, 1);
  assert.throws(() => requests.select('chat', id, OTHER), other);
  // The model named OTHER for this request, so not even the first selection can take another
  // phone.
  assert.throws(() => requests.select('chat', named.id, PHONE), other);
  assert.throws(() => requests.select('chat', id, 'A'.repeat(64)), { code: 'invalid_args' });
  assert.throws(() => requests.select('other', id, PHONE), { code: 'not_found' });
  requests.setProblem('chat', id, 'access');
  requests.setProblem('chat', id, 'access');
  // Two changes in all: one for the first selection and one for the first 'access'. The repeats
  // add nothing.
  assert.deepEqual([requests.get('chat', id).problem, changes], ['access', 2]);
});

test('with 32 requests in a chat the oldest that is over makes room, and what waits stays', () => {
  queue('waiting');
  const first = queue('received');
  const known = intent();
  ask('failed', known);
  // Three requests exist already, and calls 3 to 31 add 29, which makes 32.
  for (let call = 3; call < 32; call++) queue(`${call}`);
  assert.throws(() => ask('new'), fullRequests);
  // The conversation is full, but a known intent needs no room.
  assert.equal(ask('failed', known).call_id, 'failed');
  now += DAY_MS;
  assert.throws(() => ask('new'), fullRequests); // it failed a day ago, not longer
  received(first);
  // 'received' goes, as its phone now has the file. 'waiting' is older but stays, because its file
  // is still to be fetched.
  ask('new');
  assert.deepEqual(
    [callsLeft().slice(0, 3), filesLeft().slice(0, 2)],
    [
      ['waiting', 'failed', '3'],
      ['waiting', '3'],
    ],
  );
  // Now 'failed' is one millisecond older than a day, so it gives its place to 'newer'.
  now += 1;
  ask('newer');
  assert.deepEqual([callsLeft().slice(0, 2), callsLeft().at(-1)], [['waiting', '3'], 'newer']);
  // The files left still wait, and 'new' and 'newer' are too young to go.
  assert.throws(() => ask('newest'), fullRequests);
  assert.equal(callsLeft().length, 32);
});

test('files that wait for a removed phone make room, the oldest first', () => {
  for (let call = 0; call < 32; call++) queue(`${call}`);
  removed = [OTHER];
  // The files wait for PHONE, so the removal of another phone frees nothing.
  assert.throws(() => ask('new'), fullRequests);
  removed = [PHONE];
  ask('new');
  assert.deepEqual([callsLeft()[0], filesLeft()[0], callsLeft().length], ['1', '1', 32]);
});

test('with 4,096 requests in all, one of any chat makes room', () => {
  const file = queue('received', undefined, 'other');
  // Copies the one request 4,095 times, for n from 2 to 4,096, which makes 4,096 rows. The copies
  // have no problem set, so they do not count as failed.
  db.exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 2 UNION ALL SELECT n + 1 FROM numbers WHERE n < 4096)
    INSERT INTO chat_file_requests SELECT 'id-' || n, conversation_id, message_id, run_id, 'call-' || n, source_path,
      source_revision, 'key-' || n, NULL, NULL, NULL, created_at FROM chat_file_requests, numbers
  `);
  // `chat` has no request of its own here, so only the limit over all conversations can refuse
  // this.
  assert.throws(() => ask('new'), fullRequests);
  received(file, 'other');
  ask('new');
  assert.equal(callsLeft()[0], 'call-2');
});

test('at 16 MiB in a chat the oldest file that its phone has makes room, and no failed request goes for nothing', () => {
  const full = Buffer.alloc(MIB);
  ask('failed');
  // Sixteen files of 1 MiB fill the 16 MiB exactly.
  const files = Array.from({ length: 16 }, (_, call) => queue(`${call}`, full));
  now += 2 * DAY_MS;
  const latest = snapshot({ callId: 'latest', requestKey: ask('latest').request_key });
  // The failed request is two days old, but it has no file. Dropping it would free no bytes, so it
  // must stay.
  assert.throws(() => transfers.enqueue(latest), fullTransfers);
  // File 3 is confirmed before file 2, yet 2 is the one that goes: the age of the file counts, not
  // the time of the receipt.
  received(files[3]!);
  received(files[2]!);
  const small = transfers.enqueue(latest);
  assert.deepEqual(
    filesLeft(),
    [...files.keys()]
      .filter((call) => call !== 2)
      .map(String)
      .concat('latest'),
  );
  assert.ok(callsLeft().includes('failed') && !callsLeft().includes('2'));
  // In use are 15 MiB and the 5 bytes of 'latest'. Another 1 MiB would be 5 bytes too much, so
  // file 3 goes.
  queue('next', full);
  assert.ok(!callsLeft().includes('3'));
  received(small); // it takes less than the big file needs, and so it stays
  // Now 14 MiB, 5 bytes and 1 MiB are in use. A file of 1 MiB less 5 bytes fills the limit to the
  // last byte, so nothing has to go.
  queue('fits', full.subarray(5));
  assert.throws(() => queue('big', full), fullTransfers);
  assert.ok(filesLeft().includes('latest'));
});

// Each row spoils one field of an otherwise valid snapshot. All are refused with the same message,
// and nothing is stored.
for (const { name, file } of [
  { name: 'a file over 1 MiB', file: { bytes: Buffer.alloc(MIB + 1) } },
  { name: 'the name ".."', file: { name: '..' } },
  { name: 'a name with a slash', file: { name: 'a/b' } },
  { name: 'a name with half a character', file: { name: '\ud83d.md' } },
  { name: 'a media type with capitals', file: { mediaType: 'Text/Plain' } },
  { name: 'a key that is no fingerprint', file: { targetFingerprint: 'phone' } },
  { name: 'a request key that is no UUID', file: { requestKey: 'key' } },
  { name: 'a path that is too long', file: { path: `/${'a'.repeat(2_048)}` } },
] as { name: string; file: Partial<FileSnapshot> }[]) {
  test(`${name} is refused`, () => {
    assert.throws(() => transfers.enqueue(snapshot(file)), refusedFile);
    assert.deepEqual(filesLeft(), []);
  });
}

test('a phone fetches its file in chunks, and no other phone finds it', () => {
  // Two and a half times the chunk size, so three chunks are expected, the last one half full.
  const bytes = Buffer.alloc(2.5 * CHAT_FILE_LIMITS.chunkBytes, 'abcdefg');
  const { id, sha256, ...rest } = transfers.enqueue(snapshot({ bytes }));
  const expected = { name: 'a.md', mediaType: 'text/markdown', size: bytes.length, createdAt: 1 };
  assert.deepEqual(rest, { ...expected, state: 'queued', receivedAt: null });
  assert.equal(sha256, createHash('sha256').update(bytes).digest('hex'));
  const chunks: Buffer[] = [];
  // Follows `nextOffset` as a phone would, until null says that the last chunk was read.
  for (let offset: number | null = 0; offset !== null; ) {
    const chunk = transfers.chunk('chat', id, PHONE, offset);
    chunks.push(Buffer.from(chunk.bytes, 'base64'));
    offset = chunk.nextOffset;
  }
  assert.deepEqual([chunks.length, Buffer.concat(chunks).equals(bytes)], [3, true]);
  // Offsets count from 0, so the length itself is already past the last byte.
  for (const offset of [-1, 0.5, bytes.length]) {
    assert.throws(() => transfers.chunk('chat', id, PHONE, offset), { code: 'invalid_args' });
  }
  // Another phone, another chat and an unknown id all give the same `not_found`.
  for (const [chat, file, phone] of [
    ['chat', id, OTHER],
    ['other', id, PHONE],
    ['chat', randomUUID(), PHONE],
  ] as const) {
    assert.throws(() => transfers.chunk(chat, file, phone, 0), { code: 'not_found' });
    assert.throws(() => transfers.acknowledge(chat, file, phone, sha256), { code: 'not_found' });
  }
  assert.deepEqual(transfers.forConversation('chat', OTHER), []);
});

test('an empty file is one empty chunk, and a file of 1 MiB fits', () => {
  const { id, size } = transfers.enqueue(snapshot({ bytes: Buffer.alloc(0) }));
  assert.equal(size, 0);
  // Offset 0 equals the length here and is still accepted, so that an empty file can be fetched
  // like any other.
  assert.deepEqual(transfers.chunk('chat', id, PHONE, 0), { bytes: '', nextOffset: null });
  assert.throws(() => transfers.chunk('chat', id, PHONE, 1), { code: 'invalid_args' });
  const full = transfers.enqueue(snapshot({ bytes: Buffer.alloc(MIB), callId: 'full' }));
  assert.equal(transfers.chunk('chat', full.id, PHONE, MIB - 1).nextOffset, null);
});

test('a file is received once, with the digest of its bytes', () => {
  const file = snapshot();
  const receipt = transfers.enqueue(file);
  assert.deepEqual(transfers.enqueue({ ...file }), receipt);
  assert.equal(changes, 1);
  const used = { code: 'invalid_args', userMessage: 'This request was already used for another file snapshot.' };
  // 'hullo' has the same length as 'hello', so the size alone would not show the difference.
  assert.throws(() => transfers.enqueue({ ...file, bytes: Buffer.from('hullo') }), used);
  assert.throws(() => transfers.enqueue({ ...file, targetFingerprint: OTHER }), used);
  const wrong = { code: 'invalid_args', userMessage: 'The file digest does not match this receipt.' };
  assert.throws(() => received({ ...receipt, sha256: 'f'.repeat(64) }), wrong);
  now = 2;
  const first = received(receipt);
  assert.deepEqual([first.state, first.receivedAt], ['received', 2]);
  now = 3;
  // Confirming again keeps the first time, 2, and tells nobody. The two changes are the queueing
  // and the first receipt.
  assert.deepEqual([received(receipt), changes], [first, 2]);
  assert.deepEqual(transfers.forRequest('run-chat', 'call', file.requestKey), first);
  // The list for a conversation also carries the id of the message that each file belongs to.
  assert.deepEqual(transfers.forConversation('chat', PHONE), [
    { ...first, messageId: store.messages('chat', 1)[0]!.id },
  ]);
});

test('files and their requests go with their answer and with their chat', () => {
  const kept = queue('kept', undefined, 'other');
  const { id } = queue('call');
  // Only the answer's row is deleted, without a call to either class. Its request and its file
  // must go with it, while those of `other` stay.
  db.prepare('DELETE FROM chat_messages WHERE id = ?').run(store.messages('chat', 1)[0]!.id);
  assert.throws(() => transfers.chunk('chat', id, PHONE, 0), { code: 'not_found' });
  assert.deepEqual([callsLeft(), filesLeft()], [['kept'], ['kept']]);
  store.removeConversation('other');
  assert.throws(() => transfers.chunk('other', kept.id, PHONE, 0), { code: 'not_found' });
  assert.deepEqual([callsLeft(), filesLeft()], [[], []]);
});
