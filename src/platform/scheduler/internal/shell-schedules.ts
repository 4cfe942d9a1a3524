import type { ScheduleView } from '../../../shared/sdk/index.ts';

/** A schedule as a paired phone shows it. */
export interface ShellSchedule {
  id: string;
  appId: string;
  appName: string;
  name: string;
  rule: string;
  enabled: boolean;
  available: boolean;
  nextRunAt: number | null;
  lastOutcome: string | null;
}

type Page = { schedules: ScheduleView[]; nextCursor: string | null };

/** All pages in one list, in the order in which a person looks for a schedule. */
export function shellSchedules(readPage: (cursor: string | undefined) => Page): ShellSchedule[] {
  const all: ScheduleView[] = [];
  let cursor: string | undefined;
  do {
    const page = readPage(cursor);
    all.push(...page.schedules);
    cursor = page.nextCursor ?? undefined;
  } while (cursor !== undefined);
  return all.sort(byNames).map((schedule) => ({
    id: schedule.id,
    appId: schedule.appId,
    appName: schedule.appName,
    name: schedule.name,
    rule: `${schedule.cron} · ${schedule.timeZone}`,
    enabled: schedule.enabled,
    available: schedule.available,
    nextRunAt: schedule.nextAt,
    lastOutcome: schedule.lastState,
  }));
}

function byNames(a: ScheduleView, b: ScheduleView): number {
  return a.appName.localeCompare(b.appName) || a.name.localeCompare(b.name) || (a.id < b.id ? -1 : 1);
}
