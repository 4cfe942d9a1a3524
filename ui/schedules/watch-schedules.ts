import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScheduleCalls } from './run-outcomes.ts';

const PAGE = 100;

/** Follows the schedules of one app or of all. Every value is the whole list, by the names of the apps and their own. */
export function watchSchedules(
  calls: ScheduleCalls,
  query: { appId?: string; includeRemoved?: boolean },
  onSchedules: (schedules: ScheduleView[]) => void,
  onEnd: (reason: string) => void,
): () => void {
  let latest = 0;
  const stop = calls.watch(
    'scheduleAdmin.watch',
    { ...query, limit: PAGE },
    async ({ schedules, nextCursor: cursor }) => {
      const value = ++latest;
      const byId = new Map(schedules.map((it) => [it.id, it]));
      try {
        while (cursor !== null && value === latest) {
          const page = await calls.call('scheduleAdmin.list', { ...query, cursor, limit: PAGE });
          for (const schedule of page.schedules) byId.set(schedule.id, schedule);
          cursor = page.nextCursor;
        }
        if (value === latest) onSchedules([...byId.values()].sort(byName));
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

/** Main lists them by their ids, which say nothing to the user. */
function byName(a: ScheduleView, b: ScheduleView): number {
  return a.appName.localeCompare(b.appName) || a.name.localeCompare(b.name);
}
