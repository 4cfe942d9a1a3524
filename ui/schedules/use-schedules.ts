import { useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { useWatched } from '../bridge/use-watched.ts';
import type { ScheduleCalls } from './run-outcomes.ts';
import { watchSchedules } from './watch-schedules.ts';

/**
 * The schedules of every app. Until others have come, those of the last choice stay. `changes` counts what was heard,
 * since a run can go on without a trace in its schedule.
 */
export function useSchedules(calls: ScheduleCalls, includeRemoved: boolean) {
  const { value, hasEnded, watchAgain } = useWatched<{ schedules: ScheduleView[]; changes: number }>(
    includeRemoved ? 'all' : 'kept',
    (onValue, onEnd) => {
      let changes = 0;
      return watchSchedules(
        calls,
        { includeRemoved },
        (schedules) => onValue({ schedules, changes: ++changes }),
        onEnd,
      );
    },
  );
  const [last, setLast] = useState(value);
  if (value && value !== last) setLast(value);
  return { schedules: last?.schedules, changes: last?.changes ?? 0, hasFailed: hasEnded, watchAgain };
}
