/*
 * Runs needsEngine over paths of the repository itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { needsEngine } from './needs-engine.mjs';

test('tests that start the engine are told from those that do not', () => {
  const paths = ['test', 'test/entries.test.ts', './src/capabilities/browser', 'src/platform', 'src/shared'];
  // The first three paths need the engine, the last two do not.
  assert.deepEqual(
    paths.filter((path) => needsEngine(path)),
    paths.slice(0, 3),
  );
});
