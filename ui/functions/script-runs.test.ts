/*
 * Checks how a function's run history is merged. The table gives known and newest pages to
 * `withNewestPage` and compares the whole result, cursor included; the last test folds a list into
 * an empty map with `withRuns`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ScriptRunSummary } from '../../src/shared/sdk/index.ts';
import { withNewestPage, withRuns } from './script-runs.ts';

const run = (createdAt: number, state = 'completed') =>
  ({ runId: `r${createdAt}`, appId: 'a', script: 'main', createdAt, state }) as ScriptRunSummary;
const page = (times: number[], nextCursor: string | null) => ({ runs: times.map((it) => run(it)), nextCursor });

/**
 * A shared id proves that the pages meet: [4, 3, 2] and [5, 4] share r4, so 3 and 2 stay, with
 * their cursor r2. [2, 1] and [9, 8] share none, so the newest page replaces all.
 */
const cases = [
  { name: 'the first page', known: undefined, newest: page([5, 4], 'r4'), all: page([5, 4], 'r4') },
  {
    name: 'new runs before older ones',
    known: page([4, 3, 2], 'r2'),
    newest: page([5, 4], 'r4'),
    all: page([5, 4, 3, 2], 'r2'),
  },
  {
    name: 'nothing new at the end of one page',
    known: page([5, 4], 'r4'),
    newest: page([5, 4], 'r4'),
    all: page([5, 4], 'r4'),
  },
  {
    name: 'so many new ones that some are missing between',
    known: page([2, 1], null),
    newest: page([9, 8], 'r8'),
    all: page([9, 8], 'r8'),
  },
  {
    name: 'all that is left of a history',
    known: page([4, 3, 2], 'r2'),
    newest: page([4, 3], null),
    all: page([4, 3], null),
  },
];
for (const { name, known, newest, all } of cases) {
  test(`the history of a function takes in ${name}`, () => assert.deepEqual(withNewestPage(known, newest), all));
}

test('the last run of a function is the newest, as it was last told', () => {
  // Run 1 is older and loses; at equal times the later entry replaces the earlier.
  const last = withRuns(new Map(), [run(2, 'running'), run(1), run(2, 'completed')]);
  assert.deepEqual([...last], [['a:main', run(2, 'completed')]]);
});
