/*
 * Fails when the README or the architecture document names a path that does not exist.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { test } from 'node:test';

const PATHS = /\b(?:docs|guides|scripts|services|src|test|ui)\/[\w./-]*\w/g;

for (const file of ['README.md', 'docs/architecture.md']) {
  test(`${file} names only files and folders that there are`, () => {
    const named = readFileSync(file, 'utf8').match(PATHS) ?? [];
    // Without this, a pattern that matches nothing would pass.
    assert.ok(named.length > 0);
    assert.deepEqual(
      named.filter((path) => !existsSync(path)),
      [],
    );
  });
}
