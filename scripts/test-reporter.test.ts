/*
 * Starts Node's test runner as a separate process, with the reporter from this folder, on a small
 * test file written for the purpose, then checks the report and the exit code.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { test } from 'node:test';

test('a file whose process ends early fails the run, and what it printed is shown', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'reporter-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'early.test.mjs');
  // The second test exits with 0, so the third never runs and only the reporter can make the run
  // fail.
  writeFileSync(
    file,
    `import { test } from 'node:test';
    test('first', () => {});
    test('second', () => { console.error('Enough.'); process.exit(0); });
    test('third', () => { throw new Error('lost'); });`,
  );
  const reporter = `--test-reporter=${join(import.meta.dirname, 'test-reporter.ts')}`;
  const { NODE_TEST_CONTEXT, ...env } = process.env; // with it, Node runs no tests within tests
  const run = spawnSync(process.execPath, ['--test', reporter, relative('', file)], { env, encoding: 'utf8' });
  // The s flag lets .* cross lines, since printed output comes before the failures.
  assert.match(run.stdout, /Enough\..*✖ .*early\.test\.mjs ended before its tests did/s);
  assert.equal(run.status, 1);
});
