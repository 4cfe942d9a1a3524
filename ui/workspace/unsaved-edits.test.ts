/*
 * Holds isChanged to a file with CRLF line ends: the same text, or the same with bare LF, is no
 * change, an added line is one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FilePreview } from './file-preview.ts';
import { isChanged } from './unsaved-edits.ts';

test('an edit that was taken back changes nothing, whatever line ends the file has', () => {
  const file = { content: 'a\r\nb\r\n' } as FilePreview;
  assert.deepEqual(
    ['a\r\nb\r\n', 'a\nb\n', 'a\nb\nc'].map((text) => isChanged({ text, file })),
    [false, false, true],
  );
});
