/*
 * Checks on a temporary folder how generated files are listed by job and when one counts as the
 * only file of its kind.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { listGeneratedFiles, soleFiles } from './generated-files.ts';

test('jobs are listed with the kinds of their files, and applications get the only file of a kind', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'zivra-generated-'));
  t.after(() => rmSync(root, { recursive: true }));
  // Two jobs have a resume, so neither is handed out, while the single cover letter is. The list
  // omits `a` and `c`, since no name there has a known ending in the exact case, and the last
  // file, which lies outside a job folder.
  for (const path of [
    'b/Ada_Resume.pdf',
    'both/Ada_Resume.pdf',
    'both/Ada_Cover_Letter.pdf',
    'a/notes.txt',
    'c/Ada_Resume.PDF',
    'Ada_Resume.pdf',
  ]) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), '');
  }
  assert.deepEqual(await listGeneratedFiles(root), [
    { jobId: 'b', kinds: ['resume'] },
    { jobId: 'both', kinds: ['cover_letter', 'resume'] },
  ]);
  assert.deepEqual(soleFiles(root), { coverLetterPath: join(root, 'both/Ada_Cover_Letter.pdf') });
  // A missing folder counts as empty.
  assert.deepEqual(await listGeneratedFiles(join(root, 'none')), []);
  assert.deepEqual(soleFiles(join(root, 'none')), {});
});
