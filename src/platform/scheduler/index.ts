export { scheduleEntries } from './internal/entries.ts';
export { SchedulerService } from './internal/scheduler-service.ts';
export type { SchedulerTargets } from './internal/scheduler-targets.ts';
export type { ShellSchedule } from './internal/shell-schedules.ts';
