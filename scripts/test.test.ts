/*
 * Runs scripts/test.ts on paths without tests and expects it to refuse them by name.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { test } from 'node:test';

// One is a folder without test files, the other a file that is no test.
for (const path of ['docs', 'src/shared/late.ts']) {
  test(`a run of the tests in ${path}, where there are none, is no success`, () => {
    const { NODE_TEST_CONTEXT, ...env } = process.env; // with it, Node runs no tests within tests
    const run = spawnSync(process.execPath, ['scripts/test.ts', path], { env, encoding: 'utf8' });
    assert.equal(run.stderr, `There are no tests in ${path}.\n`);
    assert.equal(run.status, 1);
  });
}
