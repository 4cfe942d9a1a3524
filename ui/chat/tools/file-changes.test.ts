/*
 * Checks which recorded calls yield a file change, how lineDiff cuts a change into lines, and
 * which operation undoFileChange picks. The helpers build read and write rows for one path, and
 * changes flattens the resulting map into plain arrays that a table of cases can be compared with.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type FileChange, fileChangesFromTools, lineDiff, undoFileChange } from './file-changes.ts';
import { answer, toolRow } from './testing.ts';

/**
 * The size must be in bytes, as the code compares it with the encoded length: "é" is one character
 * but has size 2. A count of characters would make that text look incomplete and drop it.
 */
const entry = (revision: string, text: string) => ({
  path: '/a.txt',
  kind: 'file',
  revision,
  size: Buffer.byteLength(text),
  createdAt: 0,
  updatedAt: 0,
  readOnly: false,
});

function read(revision: string, text: string, input = {}) {
  const output = { entry: entry(revision, text), encoding: 'utf8', content: text, nextOffset: null };
  return toolRow('fs_read', { path: '/a.txt', ...input }, output);
}

/**
 * The new revision doubles as the row id, so an expected key such as "n:r2" names the message and
 * the revision. The extra input is spread last and can override any argument.
 */
function write(expectedRevision: string | null, revision: string, text: string, input = {}) {
  const args = { path: '/a.txt', content: text, expectedRevision, requestKey: 'key', ...input };
  return toolRow('fs_write', args, { state: 'ok', entry: entry(revision, text) }, { id: revision });
}

function changes(...rows: ReturnType<typeof toolRow>[]) {
  // The first row goes into message m and the rest into n, so a pair of rows also proves that a
  // text known from one message serves a write in the next.
  const found = fileChangesFromTools([answer('m', rows.slice(0, 1)), answer('n', rows.slice(1))]);
  return Array.from(found, ([key, { before, after }]) => [key, before, after]);
}

/**
 * An empty list means that one of the two texts is not fully known. With r1 read and a write that
 * replaces r3, for example, nothing tells what r3 held.
 */
const cases: { name: string; rows: ReturnType<typeof toolRow>[]; found: (string | null)[][] }[] = [
  {
    name: 'a write of a new file, and one that builds on it',
    rows: [write(null, 'r1', 'one'), write('r1', 'r2', 'two')],
    found: [
      ['m:r1', null, 'one'],
      ['n:r2', 'one', 'two'],
    ],
  },
  { name: 'a write after a whole read', rows: [read('r1', 'é'), write('r1', 'r2', 'e')], found: [['n:r2', 'é', 'e']] },
  { name: 'a write of an unread revision', rows: [read('r1', 'one'), write('r3', 'r4', 'two')], found: [] },
  {
    name: 'a write after a partial read',
    rows: [read('r1', 'one', { offset: 1 }), write('r1', 'r2', 'two')],
    found: [],
  },
  { name: 'a write with a hidden value', rows: [write(null, 'r1', 'I am __PII_NAME__')], found: [] },
  { name: 'a write of a part', rows: [write(null, 'r1', 'one', { offset: 4 })], found: [] },
  { name: 'a write that leaves the rest', rows: [write(null, 'r1', 'one', { truncate: false })], found: [] },
  { name: 'a write that did not end', rows: [{ ...write(null, 'r1', 'one'), state: 'failed' }], found: [] },
];

for (const { name, rows, found } of cases) {
  // One change reads "1 change", two read "2 changes" and none reads "no changes".
  test(`${name} gives ${found.length || 'no'} change${found.length === 1 ? '' : 's'}`, () => {
    assert.deepEqual(changes(...rows), found);
  });
}

test('a diff shows what differs and two lines around it', () => {
  const shown = (before: string | null, after: string) =>
    lineDiff({ path: '', revision: '', before, after }).map(({ kind, text }) => `${kind[0]}${text}`);
  assert.deepEqual(shown('1\n2\n3\n4\n5\n6', '1\n2\n3\nfour\n5\n6'), ['c2', 'c3', 'r4', 'afour', 'c5', 'c6']);
  assert.deepEqual(shown('1\n2', 'one\n2'), ['r1', 'aone', 'c2']);
  // Both old lines already match from the start, which leaves none to match from the end. Counting
  // them twice would lose the added line.
  assert.deepEqual(shown('a\na', 'a\na\na'), ['ca', 'ca', 'aa']);
  assert.deepEqual(shown(null, '1\n2'), ['a1', 'a2']);
});

test('an undo removes a created file and writes the text before any other change', async () => {
  const calls: unknown[] = [];
  const record = (name: string) => async (args: object) => {
    calls.push([name, args]);
    return { state: 'ok' as const, entry: null };
  };
  const operations = { write: record('write'), remove: record('remove') };
  // A null text before means that the write created the file, so the first undo must remove it;
  // the second has a text to write back.
  const change: FileChange = { path: '/a', revision: 'r', before: null, after: 'b' };
  await undoFileChange(change, operations, 'key');
  await undoFileChange({ ...change, before: 'a' }, operations, 'key');
  const common = { path: '/a', expectedRevision: 'r', requestKey: 'key' };
  assert.deepEqual(calls, [
    ['remove', common],
    ['write', { ...common, content: 'a', encoding: 'utf8', truncate: true }],
  ]);
});
