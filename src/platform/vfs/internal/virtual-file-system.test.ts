/*
 * Tests the disk through its public methods, and goes to the tables only to set up states or to
 * look for leftover rows. Most tests share one disk and keep to paths of their own, while those
 * that fill or reset a disk make another. The helpers look up the present revision and take a new
 * request key, so that a test names only what it is about. Order matters in one place: the /notes
 * mount of an early test serves a later one.
 */
import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { EntryError } from '../../registry/index.ts';
import { createTestDisk } from '../testing.ts';
import type { VfsMutationResult, VfsWriteArgs } from './types.ts';
import { VirtualFileSystem } from './virtual-file-system.ts';

const { db, disk } = createTestDisk();
disk.mount('/skills', true);

const requestKey = () => randomUUID();
/**
 * The word matches no revision, so a path that goes away or appears still counts as changed in a
 * comparison.
 */
const revisionOf = (path: string) => disk.stat(path)?.revision ?? 'missing';
const read = (path: string) => disk.read({ path }).content;

/**
 * What is in `more` comes last and so can replace the revision that was looked up here.
 */
function write(path: string, content: string, more: Partial<VfsWriteArgs> = {}): VfsMutationResult {
  const expectedRevision = disk.stat(path)?.revision ?? null;
  return disk.write('app:a', { path, content, expectedRevision, requestKey: requestKey(), ...more });
}

function mkdir(path: string): VfsMutationResult {
  return disk.mkdir('app:a', { path, parents: true, requestKey: requestKey() });
}

function rename(path: string, to: string): VfsMutationResult {
  return disk.rename('app:a', { path, to, expectedRevision: revisionOf(path), requestKey: requestKey() });
}

function remove(path: string, recursive?: boolean): VfsMutationResult {
  return disk.remove('app:a', { path, recursive, expectedRevision: revisionOf(path), requestKey: requestKey() });
}

/**
 * Without a message the error must have none either, as with a plain not_found.
 */
function refuses(operation: () => unknown, code: string, message?: string): void {
  assert.throws(
    operation,
    (error) => error instanceof EntryError && error.code === code && error.userMessage === message,
    `${code} ${message}`,
  );
}

test('paths that spell the same name reach the same file', () => {
  mkdir('/apps/names');
  // Written with e and a combining accent, and stored in the composed form that both spellings
  // below lead to.
  write('/apps/names/re\u0301sume\u0301.md', 'one');
  const spellings = ['//apps///names/résumé.md/', '/apps/names/re\u0301sume\u0301.md'];
  for (const path of spellings) assert.equal(disk.stat(path)?.path, '/apps/names/résumé.md');
  assert.equal(disk.stat('/apps/names/RÉSUMÉ.md'), null);
});

test('refuses what is no path of the disk', () => {
  const absolute = 'Use an absolute virtual path.';
  const refused = 'Invalid virtual path.';
  // The first group fails before the path is split, the second after it. In the first, 1,500 times
  // é/ is only 3,000 characters but 4,506 bytes with the mount, over the 4,096 allowed. In the
  // second, 128 times é is 256 bytes, one more than a segment may have, and the last path has 65
  // segments where 64 are allowed.
  const cases: [string, string][] = [
    ['', absolute],
    ['apps/a', absolute],
    ['/apps/%2e%2e', absolute],
    ['/apps\\a', absolute],
    ['/file://a', absolute],
    ['/apps/a\u0000', absolute],
    ['/apps/\ud800', absolute],
    [`/apps/${'é/'.repeat(1_500)}`, absolute],
    ['/apps/../skills', refused],
    ['/apps/.', refused],
    [`/apps/${'é'.repeat(128)}`, refused],
    ['/a'.repeat(65), refused],
  ];
  for (const [path, message] of cases) refuses(() => disk.stat(path), 'invalid_args', message);
});

test('a mount keeps its policy', () => {
  assert.deepEqual(disk.mount('/notes'), disk.mount('/notes'));
  refuses(() => disk.mount('/notes', true), 'invalid_args', 'Mount policy already exists.');
  for (const path of ['/Notes', '/notes/a', '/']) {
    refuses(() => disk.mount(path), 'invalid_args', 'Use a top-level mount such as /references.');
  }
  // The two pages together must give each mount once and in order, so a cursor that skips or
  // repeats one shows.
  const root = disk.list({ path: '/', limit: 2 });
  assert.deepEqual(
    [...root.entries, ...disk.list({ path: '/', cursor: root.nextCursor ?? '' }).entries].map((it) => it.path),
    disk.mounts().map((it) => it.path),
  );
});

test('pages of a directory end with the first change below it', () => {
  mkdir('/apps/pages/deep');
  // With the directory `deep` these make 250 entries, which come as pages of 100, 100 and 50.
  for (let file = 0; file < 249; file++) write(`/apps/pages/${file}`, '');
  // An entry that came twice would count once here but twice in the sizes.
  const names = new Set<string>();
  const sizes: number[] = [];
  let cursor: string | undefined;
  do {
    const page = disk.list({ path: '/apps/pages', cursor });
    for (const entry of page.entries) names.add(entry.path);
    sizes.push(page.entries.length);
    cursor = page.nextCursor ?? undefined;
    write('/apps/elsewhere', String(names.size)); // changes nothing below the directory
  } while (cursor);
  assert.deepEqual([sizes, names.size], [[100, 100, 50], 250]);

  const { nextCursor } = disk.list({ path: '/apps/pages', limit: 1 });
  const stale = 'Directory changed or cursor is invalid. Restart listing.';
  // The cursor carries the path it was made for, so even the parent directory refuses it.
  refuses(() => disk.list({ path: '/apps', cursor: nextCursor ?? '' }), 'invalid_args', stale);
  refuses(() => disk.list({ path: '/apps/pages', cursor: 'bnVsbA' }), 'invalid_args', stale);
  // The file lies two levels down, but its write gives new revisions to all directories above it.
  write('/apps/pages/deep/file', '');
  refuses(() => disk.list({ path: '/apps/pages', cursor: nextCursor ?? '' }), 'invalid_args', stale);
});

test('a file of the greatest size is written and read in pieces, and moved', () => {
  const piece = 65_536;
  const path = '/apps/large';
  // 64 pieces of 65,536 bytes make exactly the greatest size. Each is filled with its own number,
  // so a lost or swapped piece would show when they are read back.
  for (let offset = 0; offset < 4_194_304; offset += piece) {
    const content = Buffer.alloc(piece, offset / piece).toString('base64');
    write(path, content, { encoding: 'base64', offset, truncate: false });
  }
  refuses(() => write(path, 'a', { offset: 4_194_304, truncate: false }), 'rate_limited', 'File size limit reached.');
  rename(path, '/apps/moved');
  const expectedRevision = revisionOf('/apps/moved');
  let offset: number | null = 0;
  while (offset !== null) {
    const answer = disk.read({ path: '/apps/moved', encoding: 'base64', offset, expectedRevision });
    assert.ok(Buffer.from(answer.content, 'base64').equals(Buffer.alloc(piece, offset / piece)));
    offset = answer.nextOffset;
  }
  assert.equal(disk.snapshotFile('/apps/moved', expectedRevision, 4_194_304).bytes.length, 4_194_304);
  // The last argument is the most bytes the caller takes, here one fewer than the file has.
  refuses(() => disk.snapshotFile('/apps/moved', expectedRevision, 4_194_303), 'rate_limited');
});

test('a file that was stored as a whole is read, and written over anywhere', () => {
  // Longer than one piece, so that the row inserted below takes the path for bodies stored whole.
  const old = randomBytes(300_000);
  // Offset and length of each write. Among them are one that runs past the old end, one of no
  // bytes that only makes the file longer, one across the border between two pieces and one that
  // leaves a gap.
  const writes = [
    [70_000, 65_536],
    [0, 1],
    [131_072, 65_536],
    [299_990, 20],
    [400_000, 0],
    [65_535, 2],
    [500_000, 40_000],
  ] as const;
  // Only the first write meets the whole body, since it splits it into pieces. Each round
  // therefore starts with another write and runs the others on pieces.
  for (const [index] of writes.entries()) {
    const path = `/apps/whole-${index}`;
    // An empty file has a node but no body row, so the insert below does not collide with one.
    write(path, '');
    const row = db.prepare('INSERT INTO vfs_files SELECT id, ? FROM vfs_nodes WHERE name = ?');
    row.run(old, `whole-${index}`);
    let expected = old;
    for (const [offset, length] of [...writes.slice(index), ...writes.slice(0, index)]) {
      const bytes = randomBytes(length);
      write(path, bytes.toString('base64'), { encoding: 'base64', offset, truncate: false });
      // The expected bytes are built in plain memory: zeros, then the old content, then the new
      // bytes over it.
      const longer = Buffer.alloc(Math.max(expected.length, offset + length));
      expected.copy(longer);
      bytes.copy(longer, offset);
      expected = longer;
      const { entry, bytes: whole } = disk.snapshotFile(path, revisionOf(path), 4_194_304);
      assert.ok(entry.size === expected.length && whole.equals(expected), `${index}: ${offset}`);
      // The range from 60,000 to 125,536 crosses the border at 65,536, so it is joined from the
      // first row and a piece.
      const part = disk.read({ path, encoding: 'base64', offset: 60_000, length: 65_536 }).content;
      assert.ok(Buffer.from(part, 'base64').equals(expected.subarray(60_000, 125_536)));
    }
    // The size comes from the last piece, so a piece left over from the longer body would show
    // here.
    write(path, 'short');
    assert.deepEqual([read(path), disk.stat(path)?.size], ['short', 5]);
    remove(path);
  }
  assert.equal(
    db.prepare('SELECT count(*) FROM vfs_pieces WHERE node_id NOT IN (SELECT id FROM vfs_nodes)').pluck().get(),
    0,
  );
});

test('text comes back byte for byte', () => {
  write('/apps/empty', '');
  assert.equal(read('/apps/empty'), '');
  const text = '\ufeffone\r\ntwo €\n';
  write('/apps/text', text);
  assert.equal(read('/apps/text'), text);
  // The text has 12 bytes before the euro sign, which takes three. A length of 14 cuts it after
  // the second.
  refuses(
    () => disk.read({ path: '/apps/text', length: 14 }),
    'invalid_args',
    'The byte range is not valid UTF-8. Use base64.',
  );
  const size = Buffer.byteLength(text);
  // Reading at the very end is allowed and tells that nothing follows. One byte further is
  // refused.
  assert.deepEqual(disk.read({ path: '/apps/text', offset: size }).nextOffset, null);
  refuses(() => disk.read({ path: '/apps/text', offset: size + 1 }), 'invalid_args', 'Invalid byte range.');
  refuses(
    () => disk.read({ path: '/apps/text', expectedRevision: 'old' }),
    'invalid_args',
    'File changed. Read its current revision.',
  );
});

test('a write beyond the end leaves zeros between', () => {
  write('/apps/gap', 'abcd');
  write('/apps/gap', 'xy', { offset: 6, truncate: false });
  // One byte inside the file changes neither its length of 8 nor the zeros at 4 and 5.
  write('/apps/gap', 'B', { offset: 1, truncate: false });
  assert.equal(read('/apps/gap'), 'aBcd\0\0xy');
});

test('refuses contents that are not what they say', () => {
  write('/apps/bytes', 'AAE=', { encoding: 'base64' });
  assert.equal(disk.stat('/apps/bytes')?.size, 2);
  const base64 = { encoding: 'base64' } as const;
  // Node would decode each of these, but encoding the bytes again gives another text: the padding
  // is missing, a newline is added, the alphabet is the one for URLs, or the unused last bits are
  // not zero.
  for (const content of ['AAE', 'AAE=\n', '-_8=', 'AAF=']) {
    refuses(() => write('/apps/bytes', content, base64), 'invalid_args', 'Invalid base64 content.');
  }
  refuses(() => write('/apps/bytes', '\udc00'), 'invalid_args', 'Invalid file content.');
  refuses(() => write('/apps/bytes', '€'.repeat(22_000)), 'rate_limited', 'Write at most 64 KiB at a time.');
  refuses(() => write('/apps/bytes', 'a', { offset: 5 }), 'invalid_args', 'Invalid write offset.');
});

test('of two writers that saw the same revision, the second learns of the first', () => {
  write('/apps/shared', 'start');
  const expectedRevision = revisionOf('/apps/shared');
  const first = write('/apps/shared', 'first', { expectedRevision });
  const second = write('/apps/shared', 'second', { expectedRevision });
  // The conflict carries the entry that the first write left, so the second writer has the
  // revision to go on from.
  assert.deepEqual([first.state, second], ['ok', { state: 'conflict', entry: first.entry }]);
  assert.deepEqual(write('/apps/shared', 'third', { expectedRevision: null }).state, 'conflict');
  assert.equal(read('/apps/shared'), 'first');
});

test('a repeated request gets its first answer, and another one under its key is refused', () => {
  const args = { path: '/apps/once', content: 'one', expectedRevision: null, requestKey: 'once' };
  const first = disk.write('app:a', args);
  write('/apps/once', 'two');
  // The path is spelled differently and the encoding is written out, yet it must count as the same
  // request, so both are settled before the fingerprint is taken.
  assert.deepEqual(disk.write('app:a', { ...args, path: '//apps/once/', encoding: 'utf8' }), first);
  // The repetition answered from the receipt and did not put the old text back.
  assert.equal(read('/apps/once'), 'two');
  const used = 'Request key was used for another operation.';
  refuses(() => disk.write('app:a', { ...args, content: 'other' }), 'invalid_args', used);
  assert.equal(disk.write('app:b', args).state, 'conflict'); // keys belong to their caller
  for (const key of ['', 'k'.repeat(201)]) {
    refuses(() => disk.write('app:a', { ...args, requestKey: key }), 'invalid_args', 'Invalid mutation key.');
  }
});

test('a full disk refuses, and leaves the key free for another try', () => {
  const { disk: full, db: rows } = createTestDisk();
  full.mkdir('app:a', { path: '/apps/old', requestKey: 'old' });
  const parent = rows.prepare('SELECT id FROM vfs_nodes WHERE name = ?').pluck().get('old');
  const node = rows.prepare("INSERT INTO vfs_nodes VALUES (?, '/apps', ?, ?, 'file', 'r', 0, 0)");
  const body = rows.prepare('INSERT INTO vfs_files VALUES (?, zeroblob(4194304))');
  // 64 files of 4,194,304 bytes fill the 256 MiB to the last byte, so even one more byte is
  // refused.
  for (let file = 0; file < 64; file++) {
    node.run(`id${file}`, parent, String(file));
    body.run(`id${file}`);
  }
  const args = { path: '/apps/new', content: 'a', expectedRevision: null, requestKey: 'new' };
  refuses(() => full.write('app:a', args), 'rate_limited', 'Virtual disk is full.');
  assert.equal(full.stat('/apps/new'), null);
  full.remove('app:a', { path: '/apps/old/1', expectedRevision: 'r', requestKey: 'free' });
  // The same arguments with the same key now succeed, since the refused try left no receipt.
  assert.equal(full.write('app:a', args).state, 'ok');
  rows.close();
});

test('on a full disk the oldest copies make room, but none that was changed or is being written', () => {
  const { db: rows } = createTestDisk();
  // The clock moves by one at each reading, so later copies are newer, and the test can let a
  // minute pass by adding to it.
  let now = 0;
  const tick = () => ++now;
  const full = new VirtualFileSystem(() => rows, '/apps/copies', tick);
  const append = (path: string, offset: number) => {
    const change = { path, content: 'a', offset, truncate: false, requestKey: requestKey() };
    assert.equal(full.write('app:a', { ...change, expectedRevision: full.stat(path)?.revision ?? null }).state, 'ok');
  };
  const MiB = 2 ** 20;
  const copy = (name: string, size: number) => {
    full.mkdir('app:a', { path: `/apps/copies/${name}`, parents: true, requestKey: name });
    // One byte at the last position makes a file of the full size, with zeros before it.
    append(`/apps/copies/${name}/file`, size - 1);
  };
  copy('written', MiB);
  // A file of 65,536 bytes is not above the limit for a single call, so its copy counts as
  // changed.
  copy('edited', 65_536);
  copy('with notes', MiB);
  // The copy's smallest file decides, so this one byte keeps it from being removed.
  append('/apps/copies/with notes/notes', 0);
  copy('extended', MiB - 1);
  copy('changed at once', MiB);
  // This change comes within the minute in which dates alone would take it for part of the
  // copying. The copy survives because keep sets its creation back.
  append('/apps/copies/changed at once/file', 0);
  now += 60_000;
  // A change after the minute, to a copy that was one byte short of a MiB until now.
  append('/apps/copies/extended/file', MiB - 1);
  copy('old', MiB);
  copy('new', MiB);
  append('/apps/rest', 0);
  // The body is set directly, as one row of 250 MiB. With about 6 MiB of copies the disk is then
  // slightly over its limit.
  rows
    .prepare("UPDATE vfs_files SET body = zeroblob(?) WHERE node_id = (SELECT id FROM vfs_nodes WHERE name = 'rest')")
    .run(250 * MiB);

  // The oldest unchanged copy is the one being written, so it is passed over and `old` goes. That
  // frees 1 MiB, which is enough, and `new` stays.
  append('/apps/copies/written/file', MiB);
  assert.deepEqual(
    full.list({ path: '/apps/copies' }).entries.map(({ path }) => path),
    ['changed at once', 'edited', 'extended', 'new', 'with notes', 'written'].map((name) => `/apps/copies/${name}`),
  );
  rows.close();
});

test('a change gives new revisions to all above it and to nothing else', () => {
  mkdir('/apps/tree/deep');
  write('/apps/tree/deep/file', '1');
  write('/apps/tree/beside', '1');
  // The first five are the file and everything above it, which the slice below picks out. The last
  // two lie beside that line and must keep their revisions.
  const paths = ['/', '/apps', '/apps/tree', '/apps/tree/deep', '/apps/tree/deep/file', '/apps/tree/beside', '/skills'];
  const changed = (change: () => VfsMutationResult) => {
    const before = paths.map(revisionOf);
    assert.equal(change().state, 'ok');
    return paths.filter((path, index) => revisionOf(path) !== before[index]);
  };
  assert.deepEqual(
    changed(() => write('/apps/tree/deep/file', '2')),
    paths.slice(0, 5),
  );
  assert.deepEqual(
    changed(() => mkdir('/apps/tree/deep')),
    [],
  );
  assert.deepEqual(
    changed(() => rename('/apps/tree', '/apps/tree')),
    [],
  );

  const file = revisionOf('/apps/tree/deep/file');
  const directory = revisionOf('/apps/tree');
  rename('/apps/tree', '/apps/other');
  // A move touches the moved directory and what is above it. What is below keeps its revision,
  // though its path is another.
  assert.equal(revisionOf('/apps/other/deep/file'), file);
  assert.notEqual(revisionOf('/apps/other'), directory);
  assert.equal(disk.stat('/apps/tree'), null);
});

test('removes a directory with all it holds, as the caller last saw it', () => {
  mkdir('/apps/gone/deep');
  // Taken before the write below, which changes the directory's revision from two levels down and
  // so makes the later removal a conflict.
  const seen = revisionOf('/apps/gone');
  write('/apps/gone/deep/file', 'secret');
  refuses(() => remove('/apps/gone'), 'invalid_args', 'Directory is not empty.');
  const late = { path: '/apps/gone', recursive: true, expectedRevision: seen, requestKey: requestKey() };
  assert.deepEqual(disk.remove('app:a', late), { state: 'conflict', entry: disk.stat('/apps/gone') });
  assert.deepEqual(remove('/apps/gone', true), { state: 'ok', entry: null });
  // The bytes themselves must be gone from the table, not only the node that led to them.
  assert.equal(db.prepare("SELECT count(*) FROM vfs_files WHERE body = CAST('secret' AS BLOB)").pluck().get(), 0);
});

test('refuses changes that the tree does not allow', () => {
  mkdir('/apps/rules/full');
  write('/apps/rules/file', '');
  // Three segments and 61 below them make 64, the most allowed. Moving `long` one level deeper
  // would make 65.
  mkdir(`/apps/rules/long/${'a/'.repeat(61)}`);
  const parent = 'Parent is not a directory.';
  const cases: [() => unknown, string, string?][] = [
    [() => write('/skills/a', ''), 'unauthorized', 'Mount is read only.'],
    [() => write('/apps', ''), 'invalid_args', 'Mount roots cannot be changed.'],
    [() => mkdir('/'), 'invalid_args', 'Mount roots cannot be changed.'],
    [() => mkdir('/nowhere/a'), 'not_found'],
    [() => write('/apps/rules/full', ''), 'invalid_args', 'Not a file.'],
    [() => write('/apps/rules/none/a', ''), 'not_found'],
    [() => disk.stat('/apps/rules/file/a'), 'invalid_args', parent],
    [() => write('/apps/rules/file/a', '', { expectedRevision: null }), 'invalid_args', parent],
    [() => mkdir('/apps/rules/file/a'), 'invalid_args', 'Not a directory.'],
    [() => disk.mkdir('app:a', { path: '/apps/rules/b/c', requestKey: requestKey() }), 'not_found'],
    [() => rename('/apps/rules', '/skills/rules'), 'unauthorized', 'Mount is read only.'],
    [() => rename('/apps/rules', '/notes/rules'), 'invalid_args', 'Rename must stay within one mount.'],
    [() => rename('/apps/rules', '/apps/rules/full/a'), 'invalid_args', 'Cannot move a directory into itself.'],
    [() => rename('/apps/rules/file', '/apps/rules/full'), 'invalid_args', 'Destination exists.'],
    [() => rename('/apps/rules/full', '/apps/rules/file/a'), 'invalid_args', parent],
    [() => rename('/apps/rules/full', '/apps/rules/none/a'), 'not_found'],
    [
      () => rename('/apps/rules/long', '/apps/rules/full/long'),
      'invalid_args',
      'Maximum path length or directory depth reached.',
    ],
  ];
  // The revision of the root is made from those of all mounts, so one comparison shows that no
  // refused change left a trace in any of them.
  const before = revisionOf('/');
  for (const [change, code, message] of cases) refuses(change, code, message);
  assert.equal(revisionOf('/'), before);
});

test('hands out an app directory up to the limits of a package', () => {
  mkdir('/apps/source/src');
  write('/apps/source/app.json', '{}');
  write('/apps/source/src/main.js', 'run()');
  // Looks the revision up at each call, because the changes between the calls give the directory a
  // new one.
  const tree = (path = '/apps/source') => disk.readTree(path, revisionOf(path));
  assert.deepEqual(
    tree()
      .files.map(({ key, body }) => [key, body.toString()])
      .sort(),
    [
      ['app.json', '{}'],
      ['src/main.js', 'run()'],
    ],
  );
  const select = 'Select an app directory within a mount.';
  for (const path of ['/apps', '/apps/source/app.json']) refuses(() => tree(path), 'invalid_args', select);
  const changed = 'Source changed. Read its current directory revision.';
  refuses(() => disk.readTree('/apps/source', 'old'), 'invalid_args', changed);

  const tooLarge = 'App source exceeds package limits.';
  // With app.json and main.js these are 257 files, which still pass. One more is refused.
  for (let file = 0; file < 255; file++) write(`/apps/source/src/${file}`, '');
  assert.equal(tree().files.length, 257);
  write('/apps/source/one-more', '');
  refuses(tree, 'rate_limited', tooLarge);
  remove('/apps/source/one-more');
  // 766 directories, `src` and 257 files make 1,024 nodes, the most that is handed out.
  // Directories count too, as the next one shows.
  for (let directory = 0; directory < 1_024 - 258; directory++) mkdir(`/apps/source/d${directory}`);
  assert.equal(tree().files.length, 257);
  mkdir('/apps/source/one-more');
  refuses(tree, 'rate_limited', tooLarge);
});

test('a reset leaves an empty disk', () => {
  const { disk: wiped } = createTestDisk();
  const args = { path: '/apps/a', content: '', expectedRevision: null, requestKey: 'a' };
  wiped.write('app:a', args);
  wiped.reset();
  assert.deepEqual(wiped.list({ path: '/' }).entries, []);
  // The reset took the mounts as well, so the write below needs this one again.
  wiped.mount('/apps');
  // The same key is used as before the reset. A receipt that had survived would answer with the
  // old revision, which the new file does not have.
  assert.equal(wiped.write('app:a', args).entry?.revision, wiped.stat('/apps/a')?.revision);
});
