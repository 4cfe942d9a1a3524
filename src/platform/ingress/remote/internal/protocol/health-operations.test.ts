/*
 * Covers the rules of the health operations that tie fields to each other: types against sharing,
 * ranges against whole days, and a result against the question it answers. Each test takes
 * something valid and changes a part of it, so that a refusal points to one rule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HEALTH_SOURCE_OPERATIONS } from './health-operations.ts';

const { status, daily } = HEALTH_SOURCE_OPERATIONS;
const DAY = 86_400_000;
/**
 * A multiple of DAY, hence midnight UTC.
 */
const START = 20_000 * DAY;

test('a status shares types exactly while it shares', () => {
  const accepts = (available: boolean, sharing: boolean, types: string[]) =>
    status.acceptsResult({ available, sharing, types, revision: 0, readVisibility: 'unknown' });
  assert.ok(accepts(true, true, ['sleep']));
  assert.ok(accepts(true, false, []));
  assert.ok(!accepts(true, true, []));
  assert.ok(!accepts(false, true, ['sleep']));
  assert.ok(!accepts(true, false, ['sleep']));
  assert.ok(!accepts(true, true, ['sleep', 'sleep']));
});

const args = { revision: 3, types: ['steps', 'sleep'], fromUnixMs: START, toUnixMs: START + 2 * DAY };

test('only whole days are asked for, at most 31', () => {
  const accepts = (from: number, to: number) => daily.acceptsArgs({ ...args, fromUnixMs: from, toUnixMs: to });
  assert.ok(accepts(START, START + 31 * DAY));
  // Offsets from START. The first range is exactly one day long but starts a millisecond late; the
  // others are too long, empty, reversed and a millisecond short.
  const refused = [
    [1, DAY + 1],
    [0, 32 * DAY],
    [0, 0],
    [DAY, 0],
    [0, DAY - 1],
  ] as const;
  for (const [from, to] of refused) assert.ok(!accepts(START + from, START + to), `${from} to ${to}`);
});

test('the daily values are exactly those asked for', () => {
  // Listed in another order than `args.types`, as the order within a day is free. Both null and 0
  // are valid values.
  const values = [
    { type: 'sleep', value: null },
    { type: 'steps', value: 0 },
  ];
  const day = (index: number) => ({ fromUnixMs: START + index * DAY, toUnixMs: START + (index + 1) * DAY, values });
  const result = {
    ...{ ...args, readVisibility: 'unknown', historyVisibility: 'unknown', truncated: true },
    days: [day(0), day(1)],
  };
  assert.ok(daily.acceptsResult(result, args));
  // Starts one hour into its day but ends on time.
  const late = { ...day(1), fromUnixMs: START + DAY + 3_600_000 };
  const withValues = (...given: object[]) => ({ days: [day(0), { ...day(1), values: given }] });
  // Reversing the `types` at the top is refused, unlike within a day. Two entries for `steps` have
  // the right count but miss `sleep`.
  const changes = [
    { revision: 4 },
    { types: ['sleep', 'steps'] },
    ...[{ days: [day(0)] }, { days: [day(0), day(1), day(2)] }, { days: [day(1), day(0)] }, { days: [day(0), late] }],
    withValues({ type: 'steps', value: 1 }),
    withValues({ type: 'steps', value: 1 }, { type: 'steps', value: 1 }),
    withValues({ type: 'steps', value: 1 }, { type: 'activeEnergy', value: 1 }),
    withValues({ type: 'steps', value: -1 }, { type: 'sleep', value: 1 }),
  ];
  for (const change of changes) assert.ok(!daily.acceptsResult({ ...result, ...change }, args), JSON.stringify(change));
});
