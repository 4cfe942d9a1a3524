import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { VirtualFileSystem } from '../../../platform/vfs/index.ts';
import { createTestDisk } from '../../../platform/vfs/testing.ts';
import { searchFiles, type VfsSearchArgs } from './search-files.ts';

type Files = Record<string, string | Buffer>;

/** A disk whose folder /references holds the files. */
function diskWith(files: Files): VirtualFileSystem {
  const { disk } = createTestDisk();
  disk.mount('/references');
  for (const [name, content] of Object.entries(files)) write(disk, `/references/${name}`, Buffer.from(content));
  return disk;
}

function write(disk: VirtualFileSystem, path: string, bytes: Buffer): void {
  const folder = path.slice(0, path.lastIndexOf('/'));
  if (folder !== '/references') disk.mkdir('test', { path: folder, parents: true, requestKey: randomUUID() });
  let expectedRevision = disk.stat(path)?.revision ?? null;
  for (let offset = 0; offset === 0 || offset < bytes.length; offset += 65_536) {
    const content = bytes.subarray(offset, offset + 65_536).toString('base64');
    const place = { offset, truncate: offset === 0, expectedRevision, requestKey: randomUUID() };
    const { state, entry } = disk.write('test', { path, content, encoding: 'base64', ...place });
    assert.equal(state, 'ok');
    expectedRevision = entry!.revision;
  }
}

function remove(disk: VirtualFileSystem, path: string): void {
  const expectedRevision = disk.stat(path)!.revision;
  disk.remove('test', { path, recursive: true, expectedRevision, requestKey: randomUUID() });
}

const search = (disk: VirtualFileSystem, args: Partial<VfsSearchArgs>) =>
  searchFiles(disk, { path: '/references', query: 'needle', ...args });

const found: { name: string; text: string | Buffer; query: string; caseSensitive?: boolean; at: string[] }[] = [
  { name: 'a pattern sign is only itself', text: 'axb\na.b', query: 'a.b', at: ['2:1'] },
  { name: 'brackets and backslashes too', text: String.raw`x (a[b]\d)`, query: String.raw`(a[b]\d)`, at: ['1:3'] },
  { name: 'case does not matter', text: 'Äpfel', query: 'äPFEL', at: ['1:1'] },
  { name: 'case matters where asked', text: 'Äpfel\näpfel', query: 'äpfel', caseSensitive: true, at: ['2:1'] },
  { name: 'one character never finds two', text: 'STRASSE', query: 'straße', at: [] },
  { name: 'each line gives its first match', text: 'b a a a\n\n\na', query: 'a', at: ['1:3', '4:1'] },
  { name: 'a Windows line end is one break', text: 'x\r\ny\r\nz', query: 'z', at: ['3:1'] },
  { name: 'a lone carriage return is none', text: 'x\ry\rz', query: 'z', at: ['1:5'] },
  { name: 'a byte-order mark takes no column', text: '\ufeffz', query: 'z', at: ['1:1'] },
  { name: 'half a character is not found', text: '😀', query: '\ud83d', at: [] },
];

for (const { name, text, at, ...args } of found) {
  test(name, async () => {
    const { matches, complete } = await search(diskWith({ 'a.txt': text }), args);
    assert.deepEqual(
      matches.map(({ line, column }) => `${line}:${column}`),
      at,
    );
    assert.equal(complete, true);
  });
}

const snippets: { name: string; line: string; snippet: string }[] = [
  {
    name: 'near the start',
    line: `${'a'.repeat(10)}X${'b'.repeat(989)}`,
    snippet: `${'a'.repeat(10)}X${'b'.repeat(289)}`,
  },
  {
    name: 'further on',
    line: `${'a'.repeat(500)}X${'b'.repeat(499)}`,
    snippet: `${'a'.repeat(50)}X${'b'.repeat(249)}`,
  },
  {
    name: 'between surrogate pairs',
    line: `😀${'a'.repeat(49)}X${'b'.repeat(247)}😀😀`,
    snippet: `😀${'a'.repeat(49)}X${'b'.repeat(247)}`,
  },
];

for (const { name, line, snippet } of snippets) {
  test(`a snippet ${name}`, async () => {
    const { matches } = await search(diskWith({ 'a.txt': `first\r\n${line}\r\nlast` }), { query: 'X' });
    assert.deepEqual(
      matches.map((it) => it.snippet),
      [snippet],
    );
  });
}

test('matches come by folder and by name, until the limit', async () => {
  const disk = diskWith({ 'b/c.txt': 'needle', 'a/d/e.txt': 'needle', 'z.txt': 'needle\nneedle' });
  const all = await search(disk, { limit: 4 });
  assert.deepEqual(
    all.matches.map(({ path, line }) => `${path}:${line}`),
    ['/references/z.txt:1', '/references/z.txt:2', '/references/b/c.txt:1', '/references/a/d/e.txt:1'],
  );
  assert.equal(all.complete, true);
  const cut = await search(disk, { limit: 3 });
  assert.deepEqual(cut.matches, all.matches.slice(0, 3));
  assert.equal(cut.complete, false);
});

const skipped: { name: string; files: Files; counts: [files: number, bytes: number, skipped: number] }[] = [
  { name: 'a binary file is read but not searched', files: { a: Buffer.alloc(10_000) }, counts: [1, 10_000, 1] },
  { name: 'so is one that is not UTF-8', files: { a: Buffer.from([0x6e, 0xff]) }, counts: [1, 2, 1] },
  {
    name: 'a file over 256 KiB is not even read',
    files: { a: Buffer.alloc(262_144, 'a'), b: Buffer.alloc(262_145, 'a') },
    counts: [1, 262_144, 1],
  },
  {
    name: 'nor is more than 1 MiB in all',
    files: Object.fromEntries(['a', 'b', 'c', 'd', 'e'].map((name) => [name, Buffer.alloc(262_144, 'a')])),
    counts: [4, 1_048_576, 1],
  },
  {
    name: 'or more than 256 files',
    files: Object.fromEntries(Array.from({ length: 257 }, (_, index) => [`${index}`, 'a'])),
    counts: [256, 256, 0],
  },
];

for (const { name, files, counts } of skipped) {
  test(name, async () => {
    const { scannedFiles, scannedBytes, skippedFiles, complete } = await search(diskWith(files), {});
    assert.deepEqual([scannedFiles, scannedBytes, skippedFiles], counts);
    assert.equal(complete, false);
  });
}

test('a search of 50 MB reads the first 1 MiB and says so', async () => {
  const body = Buffer.from('needle'.padEnd(65_536));
  const names = Array.from({ length: 800 }, (_, index) => `${100 + index}`);
  const result = await search(diskWith(Object.fromEntries(names.map((name) => [name, body]))), { limit: 100 });
  const { scannedFiles, scannedBytes, skippedFiles, matches, complete } = result;
  assert.deepEqual([scannedFiles, scannedBytes, skippedFiles, matches.length], [16, 1_048_576, 784, 16]);
  assert.equal(complete, false);
});

test('of 600 folders it enters 512', async () => {
  const disk = diskWith({});
  for (let index = 100; index < 700; index++) {
    disk.mkdir('test', { path: `/references/${index}`, requestKey: randomUUID() });
  }
  for (const name of ['610', '611']) write(disk, `/references/${name}/a.txt`, Buffer.from('needle'));
  const { matches, complete } = await search(disk, {});
  assert.deepEqual(
    matches.map(({ path }) => path),
    ['/references/610/a.txt'],
  );
  assert.equal(complete, false);
});

const changes: { name: string; change: (disk: VirtualFileSystem) => void }[] = [
  { name: 'a file searched before', change: (disk) => write(disk, '/references/a.txt', Buffer.from('other')) },
  { name: 'a folder still to come', change: (disk) => remove(disk, '/references/c') },
];

for (const { name, change } of changes) {
  test(`a search is refused when ${name} changes meanwhile`, async () => {
    const disk = diskWith({ 'a.txt': 'needle', 'b.txt': 'needle', 'c/d.txt': 'needle' });
    const changing = {
      stat: (path: string) => disk.stat(path),
      list: (args: { path: string }) => disk.list(args),
      read(args: { path: string }) {
        if (args.path === '/references/b.txt') change(disk);
        return disk.read(args);
      },
    };
    await assert.rejects(searchFiles(changing, { path: '/references', query: 'needle' }), {
      code: 'invalid_args',
      userMessage: 'Search source changed. Repeat the search.',
    });
  });
}

const refused: { name: string; args: Partial<VfsSearchArgs>; code: string; userMessage?: string }[] = [
  { name: 'the root', args: { path: '/' }, code: 'invalid_args', userMessage: 'Use a path within a mount.' },
  { name: 'a missing folder', args: { path: '/references/x' }, code: 'not_found' },
  {
    name: 'a file',
    args: { path: '/references/a.txt' },
    code: 'invalid_args',
    userMessage: 'Search a virtual directory.',
  },
  ...[{ query: '' }, { query: 'a\nb' }, { query: 'a'.repeat(201) }, { limit: 0 }, { limit: 101 }].map((args) => ({
    name: JSON.stringify(args).slice(0, 20),
    args,
    code: 'invalid_args',
    userMessage: 'Use a single-line query and a limit from 1 to 100.',
  })),
];

for (const { name, args, ...error } of refused) {
  test(`a search is refused for ${name}`, async () => {
    await assert.rejects(search(diskWith({ 'a.txt': 'needle' }), args), error);
  });
}
