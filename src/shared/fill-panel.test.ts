/*
 * Feeds operations to `applyOps` and compares the panels that come out: how the log is cut, when a
 * detail goes, and how updates merge into rows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyOps, emptyPanel } from './fill-panel.ts';

test('the panel keeps the newest log entries', () => {
  const ops = Array.from({ length: 25 }, (_, i) => ({ op: 'log' as const, text: `${i + 1}` }));
  const { log } = applyOps(emptyPanel(), ops);
  // 25 entries against a limit of 20: 1 to 5 fall off the front.
  assert.deepEqual([log.length, log.at(0), log.at(-1)], [20, '6', '25']);
});

test('a new headline takes the old detail away', () => {
  const before = applyOps(emptyPanel(), [{ op: 'status', headline: 'Reading', detail: 'Page 1' }]);
  const after = applyOps(before, [
    { op: 'status', headline: 'Filling' },
    { op: 'progress', current: 1, total: 9 },
  ]);
  assert.deepEqual(after, { rows: [], log: [], headline: 'Filling', progress: { current: 1, total: 9 } });
  // The earlier panel still has its detail, so the operations worked on a copy.
  assert.equal(before.detail, 'Page 1');
});

test('a row keeps what an update leaves out, until it becomes active again', () => {
  const first = applyOps(emptyPanel(), [
    { op: 'fields', fields: [{ id: 'a' }, { id: 'b', label: 'Name', state: 'filled', value: 'x', note: 'n' }] },
  ]);
  // `value: null` counts as left out, so the row keeps `x`.
  const noted = applyOps(first, [{ op: 'fields', fields: [{ id: 'b', note: 'new', value: null }] }]);
  // Becoming active drops the value `x`. A note remains only because this update brings one.
  const active = applyOps(noted, [{ op: 'fields', fields: [{ id: 'b', state: 'active', note: 'again' }] }]);

  const a = { id: 'a', label: 'a', state: 'pending' };
  assert.deepEqual(first.rows, [a, { id: 'b', label: 'Name', state: 'filled', value: 'x', note: 'n' }]);
  assert.deepEqual(noted.rows, [a, { id: 'b', label: 'Name', state: 'filled', value: 'x', note: 'new' }]);
  assert.deepEqual(active.rows, [a, { id: 'b', label: 'Name', state: 'active', note: 'again' }]);
});
