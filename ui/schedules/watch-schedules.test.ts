/*
 * Checks that watchSchedules joins the watched first page with the pages it asks for, and sorts
 * the whole only then.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { watchSchedules } from './watch-schedules.ts';

/**
 * The id repeats both names, so the expected order below can be read from the ids alone.
 */
const named = (appName: string, name: string) => ({ id: `${appName} ${name}`, appName, name }) as ScheduleView;

// Lower-case "dawn" must come before "Evening". A plain comparison of character codes would put
// the capital first.
test('the schedules of all pages come by the names of their apps and their own', async () => {
  const calls = {
    watch(_name: string, _query: object, onValue: (value: object) => void) {
      onValue({ schedules: [named('Tasks', 'Tidy'), named('News', 'Evening')], nextCursor: 'next' });
      return () => {};
    },
    // The null cursor ends the paging after this one call.
    call: async () => ({ schedules: [named('News', 'dawn'), named('Tasks', 'Backup')], nextCursor: null }),
  } as unknown as ScheduleCalls;
  // An end of the watch rejects the promise, so a failed page fails the test at once.
  const schedules = await new Promise<ScheduleView[]>((resolve, reject) => watchSchedules(calls, {}, resolve, reject));
  assert.deepEqual(
    schedules.map(({ id }) => id),
    ['News dawn', 'News Evening', 'Tasks Backup', 'Tasks Tidy'],
  );
});
