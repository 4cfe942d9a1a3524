import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { useWatched } from '../bridge/use-watched.ts';
import { watchSchedules } from '../schedules/watch-schedules.ts';

/** Schedules as the interface itself reaches them. */
export const scheduleCalls = { call: callPlatform, watch: watchPlatform };

/** The schedules of one app, or of all. The last ones stay when no more come. */
export function useAppSchedules(appId?: string) {
  return useWatched<ScheduleView[]>(appId ?? 'all apps', (onSchedules, onEnd) =>
    watchSchedules(scheduleCalls, appId === undefined ? {} : { appId }, onSchedules, onEnd),
  );
}
