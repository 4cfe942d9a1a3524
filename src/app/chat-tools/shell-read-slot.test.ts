/*
 * Gives the slot two fake sources and checks how their lists are merged, sorted and cut to the
 * limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AppRuns, ShellReadSlot } from './shell-read-slot.ts';

test('recent runs are the newest of scripts and agents together, and none before there are any sources', () => {
  const runs: AppRuns = { script: {}, harness: {} };
  const slot = new ShellReadSlot({ appName: (appId) => appId.toUpperCase() }, runs);
  assert.deepEqual(slot.recentRuns(20), []);

  const run = (updatedAt: number) => ({ appId: 'notes', state: 'completed' as const, updatedAt });
  const newest = <Run>(all: Run[]) => ({
    live: () => false,
    deadline: () => 0,
    childrenChanged() {},
    recent: ({ limit }: { limit: number }) => all.slice(0, limit),
  });
  const times = Array.from({ length: 15 }, (_, index) => 100 - index);
  // The slot exists already. It looks at `current` in each call, so a source that is set later in
  // the same object counts.
  runs.script.current = newest(times.map((time) => ({ ...run(time), script: 'sync' })));
  runs.harness.current = newest(
    times.map((time) => ({ ...run(time), profile: 'main', runId: 'r', sessionId: 's', createdAt: time })),
  );
  const recent = slot.recentRuns(20);
  assert.equal(recent.length, 20);
  // Rows of equal time keep their order, because `sort` is stable and the scripts are put first.
  assert.deepEqual(recent.slice(0, 3), [
    { ...run(100), kind: 'script', appName: 'NOTES', title: 'sync' },
    { ...run(100), kind: 'harness', appName: 'NOTES', title: 'main' },
    { ...run(99), kind: 'script', appName: 'NOTES', title: 'sync' },
  ]);
  // The 30 rows come in pairs from 100 down. Ten pairs fill the limit, so the last time is 100 - 9
  // = 91.
  assert.equal(recent.at(-1)?.updatedAt, 91);
});
