import { useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { useWatched } from '../bridge/use-watched.ts';
import type { ScheduleCalls } from './run-outcomes.ts';

const PAGE = 100;

/**
 * The schedules of every app. Until others have come, those of the last choice stay. `changes` counts what was heard,
 * since a run can go on without a trace in its schedule.
 */
export function useSchedules(calls: ScheduleCalls, includeRemoved: boolean) {
  const { value, hasEnded, watchAgain } = useWatched<{ schedules: ScheduleView[]; changes: number }>(
    includeRemoved ? 'all' : 'kept',
    (onValue, onEnd) => {
      let changes = 0;
      return watchSchedules(calls, includeRemoved, (schedules) => onValue({ schedules, changes: ++changes }), onEnd);
    },
  );
  const [last, setLast] = useState(value);
  if (value && value !== last) setLast(value);
  return { schedules: last?.schedules, changes: last?.changes ?? 0, hasFailed: hasEnded, watchAgain };
}

/** Every value is the whole list, put together from its pages. */
export function watchSchedules(
  calls: ScheduleCalls,
  includeRemoved: boolean,
  onSchedules: (schedules: ScheduleView[]) => void,
  onEnd: (reason: string) => void,
): () => void {
  let latest = 0;
  const stop = calls.watch(
    'scheduleAdmin.watch',
    { includeRemoved, limit: PAGE },
    async ({ schedules, nextCursor: cursor }) => {
      const value = ++latest;
      const byId = new Map(schedules.map((it) => [it.id, it]));
      try {
        while (cursor !== null && value === latest) {
          const page = await calls.call('scheduleAdmin.list', { cursor, includeRemoved, limit: PAGE });
          for (const schedule of page.schedules) byId.set(schedule.id, schedule);
          cursor = page.nextCursor;
        }
        if (value === latest) onSchedules([...byId.values()]);
      } catch {
        if (value === latest) onEnd('failed');
      }
    },
    onEnd,
  );
  return () => {
    latest++;
    stop();
  };
}
