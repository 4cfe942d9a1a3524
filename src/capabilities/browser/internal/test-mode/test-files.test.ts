/*
 * Checks through an in-memory session that file addresses are answered from the served folder and
 * refused outside it, using a temporary tree made before the tests are declared.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { MemorySession } from '../../../../shell/memory/session.ts';
import { serveFiles } from './test-files.ts';

const root = mkdtempSync(join(tmpdir(), 'zivra-files-'));
after(() => rmSync(root, { recursive: true }));
mkdirSync(join(root, 'pages'));
for (const name of ['pages/form.html', 'pages-2', 'secret']) writeFileSync(join(root, name), name);

const session = new MemorySession('test');
serveFiles(session, join(root, 'pages'));

/**
 * The query is not part of the file path. pages-2 shares its beginning with the served folder, so
 * comparing bare prefixes would let it in. In the last row %2F hides a slash from URL parsing, and
 * fileURLToPath throws on it, which ends in 404.
 */
const files: { path: string; status: number }[] = [
  { path: 'pages/form.html?page=next', status: 200 },
  { path: 'pages/missing.html', status: 404 },
  { path: 'secret', status: 404 },
  { path: 'pages-2', status: 404 },
  { path: 'pages/..%2Fsecret', status: 404 },
];
for (const { path, status } of files) {
  test(`a tab of test mode ${status === 200 ? 'shows' : 'does not get'} ${path}`, async () => {
    assert.equal((await session.fetch(`${pathToFileURL(root)}/${path}`)).status, status);
  });
}
