/*
 * Runs a table of texts through withLineEndsOf, one test for each row, and compares the result
 * with the exact text to be saved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withLineEndsOf } from './line-ends.ts';

/**
 * In "changed in the middle", one line matches at the start and two at the end. So "a" keeps its
 * own CRLF, "x" and "y" take the first end of the original, also CRLF, and "c" gets back the third
 * end, a line feed. The last line gets none.
 */
const cases: { name: string; original: string; edited: string; saved: string }[] = [
  { name: 'line feeds', original: 'a\nb\n', edited: 'a\nc\n', saved: 'a\nc\n' },
  { name: 'one style throughout', original: 'a\r\nb\r\n', edited: 'a\nx\ny\nb\n', saved: 'a\r\nx\r\ny\r\nb\r\n' },
  { name: 'saved as it was read', original: 'a\r\nb\r\n', edited: 'a\r\nb\r\n', saved: 'a\r\nb\r\n' },
  { name: 'mixed, saved as it was read', original: 'a\r\nb\nc', edited: 'a\r\nb\nc', saved: 'a\r\nb\nc' },
  { name: 'none yet', original: 'a', edited: 'a\nb', saved: 'a\nb' },
  { name: 'mixed, unchanged', original: 'a\r\nb\nc\rd', edited: 'a\nb\nc\nd', saved: 'a\r\nb\nc\rd' },
  {
    name: 'mixed, changed in the middle',
    original: 'a\r\nb\nc\nd',
    edited: 'a\nx\ny\nc\nd',
    saved: 'a\r\nx\r\ny\r\nc\nd',
  },
  { name: 'mixed, cut and repeated lines', original: 'a\na\r\na\n', edited: 'a\na\n', saved: 'a\na\r\n' },
  { name: 'emptied', original: 'a\r\nb\n', edited: '', saved: '' },
];

for (const { name, original, edited, saved } of cases) {
  test(`line ends of an edited text: ${name}`, () => assert.equal(withLineEndsOf(original, edited), saved));
}
