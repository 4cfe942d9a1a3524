import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { showErrorBox } from './error-box.ts';

const folder = mkdtempSync(join(tmpdir(), 'error-box-'));
after(() => rmSync(folder, { recursive: true }));

test('the error box takes the first tool that is there', { skip: process.platform !== 'linux' }, async () => {
  const tool = join(folder, 'kdialog');
  writeFileSync(tool, `#!/bin/sh\nprintf '%s\\n' "$@" > "${folder}/shown"\n`);
  chmodSync(tool, 0o755);
  Object.assign(process.env, { PATH: folder, DISPLAY: ':9' });
  await showErrorBox('Cannot start', '$(touch x); "--help"');
  assert.equal(readFileSync(join(folder, 'shown'), 'utf8'), '--title=Cannot start\n--error=$(touch x); "--help"\n');

  rmSync(tool);
  await showErrorBox('Cannot start', 'No tool shows this, but the standard error output has it.');
});
