/*
 * Runs `openExternal` on Linux against a shell script named `xdg-open`, in a temporary folder put
 * first in PATH. The steps build on each other: the script is written, replaced by a failing one,
 * then removed.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openExternal } from './external.ts';

const folder = mkdtempSync(join(tmpdir(), 'external-'));
after(() => rmSync(folder, { recursive: true }));

test('an address reaches the browser as one argument, and a refusal is told', {
  skip: process.platform !== 'linux',
}, async () => {
  process.env.PATH = `${folder}:${process.env.PATH}`;
  const opener = join(folder, 'xdg-open');
  // Each argument gets a line of its own, so an address that was split would show as several
  // lines.
  writeFileSync(opener, `#!/bin/sh\nprintf '%s\\n' "$@" > "${folder}/opened"\n`);
  chmodSync(opener, 0o755);
  await openExternal('HTTPS://a.example/?q=$(touch x) "; echo');
  assert.equal(readFileSync(join(folder, 'opened'), 'utf8'), 'https://a.example/?q=$(touch%20x)%20%22;%20echo\n');

  await assert.rejects(openExternal('file:///etc/passwd'));
  await assert.rejects(openExternal('--help'));
  writeFileSync(opener, '#!/bin/sh\nexit 3\n');
  await assert.rejects(openExternal('https://a.example/'));
  rmSync(opener);
  // No other folder is searched now, so the spawn itself fails.
  process.env.PATH = folder;
  await assert.rejects(openExternal('https://a.example/'));
});
