/*
 * Tests ScheduleHistory against a scheduler played in memory, which answers page and run calls and
 * notes each one it accepts. The tests follow a list of schedules, wait until loading ends, and
 * then check the merged lines, the error and the calls that were needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { OccurrenceView, ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { RunOutcomes, type ScheduleCalls } from './run-outcomes.ts';
import { ScheduleHistory } from './schedule-history.ts';

/** Schedules that fired in turn, one each minute, the first one last. */
function playScheduler(schedules: number, firingsOfEach: number) {
  const pasts = new Map<string, OccurrenceView[]>();
  const asked: string[] = [];
  const fire = (id: string, at: number) =>
    pasts.get(id)!.unshift({ id: `${id}@${at}`, at, state: 'started', runId: `run ${id}@${at}` } as OccurrenceView);
  // With 4 schedules, s0 fires at 4, 8, 12 and s3 at 1, 5, 9, so each time from 1 to 1200 occurs
  // once in 300 turns.
  for (let index = 0; index < schedules; index++) {
    pasts.set(`s${index}`, []);
    for (let turn = 0; turn < firingsOfEach; turn++) fire(`s${index}`, (turn + 1) * schedules - index);
  }
  const refused = new Set<string>();
  type Args = { id: string; runId?: string; before?: number; limit?: number };
  const call = async (name: string, args: Args) => {
    const { id, runId, before = Number.POSITIVE_INFINITY, limit = 0 } = args;
    // Deleting the id makes the refusal count once; the next call for it goes through.
    if (refused.delete(id)) throw new RegistryError('unavailable');
    // The history marks an unread schedule with infinity, and this fails if that mark is sent as a
    // cursor.
    if (before === Number.POSITIVE_INFINITY && 'before' in args) throw new RegistryError('invalid_args');
    if (id !== 's0') await setImmediate(); // answers come in any order
    asked.push(runId ?? id);
    if (name === 'scheduleAdmin.getRun') {
      if (runId === 'run s0@4') throw new RegistryError('not_found');
      return { state: 'completed', error: null };
    }
    const left = pasts.get(id)!.filter(({ at }) => at < before);
    // The cursor is the time of the last firing given, and the next page holds what is strictly
    // earlier.
    return { occurrences: left.slice(0, limit), nextCursor: left.length > limit ? left[limit - 1]!.at : null };
  };
  // Built anew for each call, so a new firing shows as a changed lastRunId.
  const list = () =>
    [...pasts].map(([id, [last]]) => ({ id, lastState: 'completed', lastRunId: last!.runId }) as ScheduleView);
  const calls = { call } as unknown as ScheduleCalls;
  return { history: new ScheduleHistory(calls, new RunOutcomes(calls)), list, fire, asked, refused };
}

async function settled({ store }: ScheduleHistory) {
  // Each turn of the event loop lets the pending answers arrive.
  while (store.getState().isLoading) await setImmediate();
  return store.getState();
}

test('the firings of all schedules are read from the newest on, as far as they are wanted', async () => {
  const { history, list, asked } = playScheduler(4, 300);
  history.follow(list());
  const { lines, isComplete } = await settled(history);
  assert.deepEqual(
    lines.map(({ occurrence }) => occurrence.at),
    Array.from({ length: 50 }, (_, index) => 1200 - index),
  );
  assert.equal(isComplete, false);
  // Four first pages, one larger page for each schedule and one call for each of the 50 runs make
  // 58.
  assert(asked.length < 60, `${asked.length} calls`);
});

test('a new firing is read without reading again what has ended', async () => {
  const { history, list, fire, asked } = playScheduler(2, 10);
  history.follow(list());
  await settled(history);
  asked.length = 0;
  fire('s1', 100);
  history.follow(list());
  const { lines } = await settled(history);
  assert.deepEqual([lines.length, lines[0]?.occurrence.id], [21, 's1@100']);
  // The list entry of s0 is unchanged, so s0 is not asked again.
  assert.deepEqual(asked, ['s1', 'run s1@100']);
});

test('a run that is no longer stored leaves its own line without an outcome', async () => {
  const { history, list } = playScheduler(2, 3);
  history.follow(list());
  const { lines, error } = await settled(history);
  const outcomes = lines.map(({ occurrence, run }) => [occurrence.at, run?.state]);
  assert.deepEqual(
    outcomes,
    [6, 5, 4, 3, 2, 1].map((at) => [at, at === 4 ? undefined : 'completed']),
  );
  assert.equal(error, null);
});

test('a change that is heard while a call is refused has everything read again', async () => {
  const { history, list, refused } = playScheduler(2, 3);
  refused.add('s0');
  history.follow(list());
  // Comes while the first reading is under way, so it asks for a second pass, which succeeds and
  // clears the error.
  history.follow(list());
  const { lines, error } = await settled(history);
  assert.deepEqual([lines.length, error], [6, null]);
});
