/*
 * Writes files to a test disk and reads them back through `withTextReads`, which is wrapped around
 * a plain `fs_read`. To read a long text, the tests follow `nextOffset` from piece to piece until
 * there is none, and compare the joined pieces with the whole. Others check where a piece may end,
 * what the user is asked, and which files are refused as text or as bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ApprovalRequest } from '../../platform/interactions/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import { jsonResult } from './json-result.ts';
import { isPieceStart, withTextReads } from './text-reads.ts';

const { disk } = createTestDisk();
disk.mkdir('notes', { path: '/apps/notes', requestKey: 'folder' });
/**
 * Asks before it reads, so that a test which passes `interactions` can see the question.
 */
const execute: HostTool['tool']['execute'] = async (_callId, args, _onUpdate, { interactions }) => {
  await interactions?.approve({ args } as ApprovalRequest);
  return jsonResult(disk.read(args));
};
const host = { actions: [], tool: { name: 'fs_read', label: '', description: '', parameters: {}, execute } };
const { tool } = withTextReads(new Map([['fs_read', host]]), disk).get('fs_read')!;
let count = 0;

/**
 * Takes a new path in each call, so the tests do not meet each other's files. An empty buffer
 * would leave no file, as the loop would not run.
 */
function write(bytes: Buffer): string {
  const path = `/apps/notes/${++count}`;
  for (let offset = 0, expectedRevision: string | null = null; offset < bytes.length; offset += 60_000) {
    // Base64 carries the raw bytes, so a cut within a character does no harm.
    const content = bytes.subarray(offset, offset + 60_000).toString('base64');
    const place = { path, offset, truncate: false, expectedRevision };
    const written: { entry: { revision: string } | null } = disk.write('notes', {
      ...place,
      content,
      encoding: 'base64',
      requestKey: `${path} ${offset}`,
    });
    // The first write names null, and each later one the revision that the write before it made.
    expectedRevision = written.entry!.revision;
  }
  return path;
}

async function read(args: object, context: ToolContext = {}) {
  const { content } = await tool.execute('call', args, () => {}, context, undefined, { abortSignal: undefined });
  return JSON.parse((content[0] as { text: string }).text);
}

for (const [text, encoding, mark = ''] of [
  ['ab頁を読みます。', 'utf8'],
  ['aстраница ', 'utf8'],
  ['Grüße 👋 ', 'utf8'],
  ['Avery Page ', 'utf16le'],
  ['страница\n', 'utf16le', '\ufeff'],
] as const) {
  test(`a long text is read whole, piece by piece: ${text.trim()}`, async () => {
    // The first sample has 2 + 7 × 3 = 23 bytes, 276,000 in all. A cut at a fixed number of bytes
    // can fall inside one of its characters.
    const whole = text.repeat(12_000);
    // The mark goes into the file but not into the expected text, so it must not show up in the
    // content.
    const path = write(Buffer.from(mark + whole, encoding));
    let [content, offset] = ['', 0];
    do {
      const piece = await read({ path, offset });
      content += piece.content;
      offset = piece.nextOffset;
    } while (offset);
    assert.equal(content, whole);
  });
}

for (const encoding of ['utf8', 'utf16le', 'latin1'] as const) {
  for (const [text, end] of [
    ['Größe;212 555 0142\n', '\n'],
    ['{"phone":"212 555 0142"},', '"'],
  ] as const) {
    test(`no piece of a long text ends within a private value: ${encoding} ${JSON.stringify(text)}`, async () => {
      const path = write(Buffer.from(text.repeat(8_000), encoding));
      const first = await read({ path });
      const second = await read({ path, offset: first.nextOffset });
      // The second sample has no line breaks, so its piece has to end at a quote. The lower bound
      // keeps a piece from passing because it is tiny.
      assert.ok(first.content.length > 30_000 && first.content.endsWith(end));
      // Two pieces joined must be a beginning of the text, so nothing is lost or repeated between
      // them.
      assert.ok(text.repeat(8_000).startsWith(first.content + second.content));
      assert.ok(isPieceStart(path, first.nextOffset, disk));
    });
  }
}

/**
 * A line has 19 characters. `ö` and `ß` take two bytes each in UTF-8, so it has 21 bytes there and
 * 19 in Latin 1. Over 6,890 lines that makes 13,780 bytes more, and an offset in the plain text
 * can lie behind the end of the file.
 */
const LETTER = 'Größe;212 555 0142\n'.repeat(6_890);
const MAIL = 'MIME-Version: 1.0\nContent-Type: text/plain; charset=UTF-8\nContent-Transfer-Encoding: 8bit\n\n';
const mails = {
  'in Base64': Buffer.from(`${MAIL.replace('8bit', 'base64')}${Buffer.from(LETTER).toString('base64')}`),
  'in Latin 1, whose last piece begins behind the end of its file': Buffer.from(
    MAIL.replace('UTF-8', 'iso-8859-1') + LETTER,
    'latin1',
  ),
};
for (const [name, mail] of Object.entries(mails)) {
  test(`a long mail is read whole as its plain text, piece by piece: ${name}`, async () => {
    const path = write(mail);
    let [content, offset] = ['', 0];
    do {
      assert.ok(isPieceStart(path, offset, disk));
      const piece = await read({ path, offset });
      content += piece.content;
      offset = piece.nextOffset;
    } while (offset);
    // Both mails are compared with the headers of `MAIL`, so the text must say UTF-8 and 8bit even
    // where the file says otherwise.
    assert.equal(content.trimEnd(), (MAIL + LETTER).trimEnd());
  });
}

test('a text in another encoding is a text, and none is given as bytes', async () => {
  const text = 'Straße;Größe\r\n';
  const utf16 = Buffer.from(`\ufeff${text}`, 'utf16le');
  // `swap16` changes its buffer in place, so it gets a copy and `utf16` stays as it is.
  for (const bytes of [Buffer.from(text, 'latin1'), utf16, Buffer.from(utf16).swap16()]) {
    const path = write(bytes);
    const { content, encoding } = await read({ path });
    assert.deepEqual([content, encoding], [text, 'utf8']);
    await assert.rejects(read({ path, encoding: 'base64' }), { message: 'This is a text. Read it as utf8.' });
  }
});

test('the user is asked about the call as the model made it', async () => {
  const shown: unknown[] = [];
  const approve = async ({ args }: ApprovalRequest) => {
    shown.push(args);
    return 'approved' as const;
  };
  const path = write(Buffer.from([0xff, 0xd8, 0, 1, 2]));
  // The second call names no `encoding`, and the user must be shown it without one.
  const calls = [{ path, encoding: 'base64' }, { path: write(Buffer.from('Hello')) }];
  for (const args of calls) await read(args, { interactions: { ask: assert.fail, approve } });
  assert.deepEqual(shown, calls);
});

test('what is no text is read as bytes, and a text in an unknown encoding not at all', async () => {
  const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 0xff]);
  const path = write(picture);
  await assert.rejects(read({ path }), { message: 'The byte range is not valid UTF-8. Use base64.' });
  assert.equal((await read({ path, encoding: 'base64' })).content, picture.toString('base64'));

  // Its first four bytes are all above 7f and it is not UTF-8, so `decodedPiece` returns null for
  // it.
  const russian = write(Buffer.from([0xc8, 0xe2, 0xe0, 0xed, 0x2c])); // in windows-1251
  for (const encoding of ['utf8', 'base64'])
    await assert.rejects(read({ path: russian, encoding }), /save it as UTF-8/);
  // The nine equal bytes are counted as one, so this row does not fall under the rule against four
  // such bytes together.
  const letter = write(Buffer.concat([Buffer.from('K\xf6ln ', 'latin1'), Buffer.alloc(9, 0x97)])); // in windows-1252
  assert.equal((await read({ path: letter })).content, `K\xf6ln ${'—'.repeat(9)}`);
});
