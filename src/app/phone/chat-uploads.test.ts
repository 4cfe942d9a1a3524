/*
 * Plays a phone that uploads files to a `ChatUploads` on a test disk, through the real file
 * handlers. The tests follow an upload over restarts and repeated chunks, fill the disk, send
 * chunks that must be refused, and look at what is answered about an image. `open` builds the
 * disk, the uploads and the phone, and `small` builds a valid chunk that each case then changes.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import { VirtualFileSystem } from '../../platform/vfs/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { ATTACHMENTS_FOLDER } from '../../shared/chat/attachments.ts';
import type { ImageCheckResult } from '../../shared/platform-contracts/image-check.ts';
import { ChatUploads } from './chat-uploads.ts';
import { fileHandlers } from './file-handlers.ts';
import type { RemoteHandlerSources } from './sources.ts';

const root = mkdtempSync(join(tmpdir(), 'phone-uploads-'));
after(() => rmSync(root, { recursive: true }));

const CHUNK = 16_384;
const CHANGED = 'The upload changed. Choose the file again.';
const NOT_VERIFIED = 'File verification failed. Choose the file again.';

const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/**
 * By default the disk is in memory, the phone knows of image checks, and a check fails. A test
 * replaces just what it is about.
 */
function open({
  minor = 10,
  file = ':memory:',
  check = async (): Promise<ImageCheckResult> => Promise.reject(new Error('no check')),
  now = Date.now,
} = {}) {
  const { db } = createTestDisk(file);
  const disk = new VirtualFileSystem(() => db, ATTACHMENTS_FOLDER, now);
  disk.mount('/references');
  // An answer waits 20 ms for a check instead of the usual 20 seconds, so the case of a check that
  // never ends stays quick.
  const uploads = new ChatUploads({ files: disk, images: { check }, checkMs: 20 });
  // Only `uploads` is filled in, so a test here can call no entry but `chat.upload`.
  const phone = new PlayedPhone(fileHandlers({ uploads } as RemoteHandlerSources), { minor });
  return { db, disk, phone };
}

type Chunk = Parameters<typeof PlayedPhone.prototype.change<'chat.upload'>>[1];

/** The only chunk of a small file. */
function small(parts: Partial<Chunk> = {}, bytes = Buffer.from('hello')): Chunk {
  // The size and digest fit the bytes, but `parts` is spread after them, so a case can claim
  // others.
  const facts = { size: bytes.length, sha256: digest(bytes), content: bytes.toString('base64') };
  return { uploadId: randomUUID(), name: 'a.txt', offset: 0, expectedRevision: null, ...facts, ...parts };
}

test('a large file arrives in chunks, though the desktop starts anew and each chunk comes twice', async () => {
  const file = join(root, 'apps.db');
  // Gives 21 chunks: 20 full ones and a last one of 5 bytes.
  const bytes = randomBytes(20 * CHUNK + 5);
  const facts = { uploadId: randomUUID(), name: 'Photo.JPG', size: bytes.length, sha256: digest(bytes) };
  let expectedRevision: string | null = null;
  for (let offset = 0; offset < bytes.length; offset += CHUNK) {
    // A new disk, uploads and phone for each chunk, over the same database file: what links the
    // chunks has to come from the database or from the phone, not from memory.
    const { db, disk, phone } = open({ file, minor: 8 });
    const content = bytes.subarray(offset, offset + CHUNK).toString('base64');
    const chunk: Chunk = { ...facts, content, offset, expectedRevision };
    const answer = await phone.change('chat.upload', chunk);
    // The repeat still carries the old `expectedRevision`. It gets the same answer because its
    // request key is made from the upload and the offset, which have not changed.
    assert.deepEqual(await phone.change('chat.upload', chunk), answer);
    const isLast = offset + CHUNK >= bytes.length;
    // The path comes with the last chunk only. `Photo.JPG` counts as an image, yet `image` is
    // absent, as minor version 8 is below the 9 from which checks are told.
    assert.deepEqual([answer.complete, answer.path !== null, answer.image], [isLast, isLast, undefined]);
    if (answer.path) assert.ok(disk.snapshotFile(answer.path, answer.revision, bytes.length).bytes.equals(bytes));
    expectedRevision = answer.revision;
    db.close();
  }
});

test('an upload that took minutes makes room on a full disk, as any other copy', async () => {
  let now = 0;
  const { db, disk, phone } = open({ now: () => now });
  const bytes = randomBytes(5 * CHUNK);
  // Lends the upload its id, name, whole size and digest; the content and offset are replaced for
  // each chunk, and the revision moves on with each answer.
  const slow = small({}, bytes);
  let path: string | null = null;
  for (let offset = 0; offset < bytes.length; offset += CHUNK) {
    const content = bytes.subarray(offset, offset + CHUNK).toString('base64');
    const answer = await phone.change('chat.upload', { ...slow, content, offset });
    slow.expectedRevision = answer.revision;
    path = answer.path;
    // A minute for each of the five chunks, so the clock stands at 300,000 ms when the small file
    // arrives.
    now += 60_000;
  }
  disk.write('user', { path: '/apps/rest', content: 'a', expectedRevision: null, requestKey: 'rest' });
  // Blows up the stored body directly in the database. With the 81,920 bytes of the upload, the
  // two bodies come to exactly 256 MiB.
  db.prepare(
    "UPDATE vfs_files SET body = zeroblob(?) WHERE node_id = (SELECT id FROM vfs_nodes WHERE name = 'rest')",
  ).run(256 * 2 ** 20 - bytes.length);

  // The small file gets its place because the finished upload gives way: afterwards its path is no
  // longer on the disk.
  assert.ok((await phone.change('chat.upload', small())).complete);
  assert.equal(disk.stat(path!), null);
});

/**
 * Each case breaks one rule. `_-_-` decodes to 3 bytes, so its size fits, but encoding them again
 * gives `/+/+`, which differs. With size 4, the 5 bytes of `hello` end beyond the whole. Cases
 * without a message are compared by their code alone.
 */
const refusals: { name: string; chunk: Chunk; message?: string }[] = [
  ...['..', 'a/b', 'a\\b', 'a\tb', '\u007f', '50%.pdf'].map((name) => ({
    name: `the name ${JSON.stringify(name)}`,
    chunk: small({ name }),
    message: 'Choose a file with a valid name.',
  })),
  { name: 'base64 of another alphabet', chunk: small({ content: '_-_-', size: 3 }) },
  { name: 'more than the whole', chunk: small({ size: 4 }) },
  { name: 'nothing of something', chunk: small({ content: '' }) },
  { name: 'a wrong digest', chunk: small({ sha256: '0'.repeat(64) }), message: NOT_VERIFIED },
  { name: 'a first chunk that follows another', chunk: small({ expectedRevision: 'r' }), message: CHANGED },
  {
    name: 'a chunk after a missing one',
    chunk: small({ offset: 5, size: 10, expectedRevision: 'r' }),
    message: CHANGED,
  },
];

test('refuses what is no upload', async () => {
  const { phone } = open();
  for (const { name, chunk, message } of refusals) {
    const expected = { code: 'invalid_args', ...(message && { message }) };
    await assert.rejects(phone.change('chat.upload', chunk), expected, name);
  }
  // An empty file is a valid upload: without content, a chunk is refused only if the size is above
  // 0.
  const empty = await phone.change('chat.upload', small({}, Buffer.alloc(0)));
  assert.ok(empty.complete);
});

test('a chunk that the computer has no room for is refused, and arrives once there is room', async () => {
  const { db, phone } = open();
  const chunk = small({}, randomBytes(CHUNK));
  db.pragma('max_page_count = 1'); // as many as it has
  // A full disk is answered as `internal`, unlike the `invalid_args` of a bad chunk, since nothing
  // is wrong with the request.
  await assert.rejects(phone.change('chat.upload', chunk), { code: 'internal' });
  db.pragma('max_page_count = 1000000');
  // The very same chunk, with the same upload id and so the same request key, now succeeds: the
  // failed attempt was not remembered as done.
  assert.ok((await phone.change('chat.upload', chunk)).complete);
});

/**
 * The phone gets one number for texts and faces together: 2 + 1 = 3.
 */
const ready = { state: 'ready', hiddenText: 2, hiddenFaces: 1, facesChecked: true } as ImageCheckResult;
const NOT_CHECKED = { state: 'failed', hidden: 0, facesChecked: false };
/**
 * The failing check is the default one of `open`. `png.txt` shows that the ending of the name
 * counts, and `A.PNG` that its case does not.
 */
const checks: {
  name: string;
  minor?: number;
  file?: string;
  check?: () => Promise<ImageCheckResult>;
  image: unknown;
}[] = [
  { name: 'checked', check: async () => ready, image: { state: 'ready', hidden: 3, facesChecked: true } },
  { name: 'one whose check takes too long', check: () => new Promise(() => {}), image: NOT_CHECKED },
  { name: 'one whose check fails', image: NOT_CHECKED },
  { name: 'one from an older phone', minor: 8, check: async () => ready, image: undefined },
  { name: 'a text', file: 'png.txt', check: async () => ready, image: undefined },
];

for (const { name, minor, file = 'A.PNG', check, image } of checks) {
  test(`an image is answered with what was hidden in it: ${name}`, async () => {
    const { phone } = open({ ...(minor && { minor }), ...(check && { check }) });
    assert.deepEqual((await phone.change('chat.upload', small({ name: file }))).image, image);
  });
}
