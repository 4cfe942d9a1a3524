/*
 * Runs the file preview and the copying of files against a fake virtual disk that holds one file
 * and records each call. The fake numbers its revisions by the count of calls, which lets the
 * tests prove which answer a later call was built upon. Previews read the shared file variable,
 * while copies are checked by the recorded arguments alone.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { copyFileToDisk } from './copy-file.ts';
import { readVirtualFilePreview } from './file-preview.ts';

const READ_BYTES = 65_536;

let file: Buffer;
let calls: { name: string; args: Record<string, unknown> }[];
let writeState: 'ok' | 'conflict';

beforeEach(() => {
  calls = [];
  writeState = 'ok';
});

// The virtual disk with one file.
Object.assign(globalThis, {
  cap: {
    app: () => ({
      async call(name: string, args: Record<string, unknown>) {
        calls.push({ name, args });
        // The call is already recorded, so the first answer carries r1, the second r2.
        const entry = { revision: `r${calls.length}`, readOnly: false };
        if (name !== 'fs.read') return { ok: true, result: { state: writeState, entry } };
        const { offset = 0 } = args as { offset?: number };
        const end = offset + READ_BYTES;
        // A file of exactly 65,536 bytes ends with its first piece and gives null; one byte more
        // gives 65,536 as the next offset.
        const nextOffset = end < file.length ? end : null;
        return { ok: true, result: { entry, nextOffset, content: file.toString('base64', offset, end) } };
      },
    }),
  },
});

/**
 * At 131,073 bytes the image takes three reads, the last for a single byte.
 */
const png = Buffer.alloc(2 * READ_BYTES + 1);
png.set([137, 80, 78, 71]);
/**
 * The letters fill 65,535 bytes, so the first piece ends between the two bytes of é. The preview
 * must drop the half character instead of taking the file for binary.
 */
const cut = Buffer.from(`${'a'.repeat(READ_BYTES - 1)}é and more`);

const previews: { name: string; bytes: Buffer; preview: string; content?: string; truncated?: boolean }[] = [
  { name: 'a text', bytes: Buffer.from('Grüße\t\v\f\r\n'), preview: 'text', content: 'Grüße\t\v\f\r\n' },
  { name: 'a text with a mark', bytes: Buffer.from('\uFEFFHello'), preview: 'text', content: 'Hello' },
  { name: 'a cut text', bytes: cut, preview: 'text', content: 'a'.repeat(READ_BYTES - 1), truncated: true },
  { name: 'an empty file', bytes: Buffer.alloc(0), preview: 'text' },
  { name: 'a PDF', bytes: Buffer.from('%PDF-1.7'), preview: 'binary' },
  { name: 'control characters', bytes: Buffer.from('a\x0eb'), preview: 'binary' },
  { name: 'no UTF-8', bytes: Buffer.from([0xe9]), preview: 'binary' },
  { name: 'a large PNG', bytes: png, preview: 'image' },
  { name: 'a JPEG', bytes: Buffer.from([255, 216, 255]), preview: 'image' },
  { name: 'a GIF', bytes: Buffer.from('GIF89a'), preview: 'image' },
  { name: 'a WebP', bytes: Buffer.from('RIFF\0\0\0\0WEBP'), preview: 'image' },
];

for (const { name, bytes, preview, content = '', truncated = false } of previews) {
  test(`the preview of ${name}`, async () => {
    file = bytes;
    const found = await readVirtualFilePreview('/references/file');
    assert.deepEqual([found.preview, found.content, found.truncated], [preview, content, truncated]);
    if (found.image) assert.deepEqual(Buffer.from(await found.image.arrayBuffer()), bytes);
    // Has something to check only for the large PNG: its second and third read must both name the
    // revision of the first, although the fake answers them with r2 and r3.
    for (const { args } of calls.slice(1)) assert.equal(args.expectedRevision, 'r1');
  });
}

test('a copied file is written piece by piece, each upon the one before, and gets its name once it is whole', async () => {
  // 98,305 bytes make two full pieces and a third of one byte.
  const bytes = Buffer.alloc(2 * 49_152 + 1, 'x');
  const path = await copyFileToDisk(new File([bytes], 'a/b\\c\n100%.txt'));
  assert.match(path, /^\/references\/attachments\/[\da-f-]{36}\/a_b_c_100_\.txt$/);
  const [mkdir, ...writes] = calls;
  assert.equal(mkdir!.args.path, path.slice(0, path.lastIndexOf('/')));
  const rename = writes.pop();
  // The folder took r1 and the three writes r2 to r4, so the rename must build upon r4.
  assert.deepEqual([rename?.args.to, rename?.args.expectedRevision], [path, 'r4']);
  // The pieces go to another name in the same folder, so that nothing incomplete ever lies at the
  // final path.
  assert.ok(writes.every(({ args }) => args.path === rename?.args.path && args.path !== path));
  assert.deepEqual(
    writes.map(({ args }) => [args.offset, args.expectedRevision]),
    [
      [0, null],
      [49_152, 'r2'],
      [98_304, 'r3'],
    ],
  );
  assert.deepEqual(Buffer.concat(writes.map(({ args }) => Buffer.from(String(args.content), 'base64'))), bytes);
});

test('a name is shortened to what the disk takes', async () => {
  // 83 characters of three bytes and the four of the ending make 253 bytes; one more character
  // would make 256, over the limit of 255.
  assert.match(await copyFileToDisk(new File([], `${'関'.repeat(200)}.pdf`)), /\/関{83}\.pdf$/);
});

test('an empty file is copied too; one that is too large, or changed on the way, is not', async () => {
  assert.match(await copyFileToDisk(new File([], '')), /\/attachment$/);
  // The folder and one empty write: the loop writes once even without bytes, and a file of one
  // piece needs no rename.
  assert.equal(calls.length, 2);
  const large = new File([new Uint8Array(4_194_305)], 'large');
  await assert.rejects(copyFileToDisk(large), { message: 'Choose a file of 4 MiB or less.' });
  // The fake now answers the creation of the folder with this state too, but the copy looks at the
  // state only from the first write on.
  writeState = 'conflict';
  const message = 'The file could not be copied. Choose it again.';
  await assert.rejects(copyFileToDisk(new File(['a'], 'a')), { message });
});
