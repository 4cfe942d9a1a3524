/*
 * Turns schedule data into what the schedule views show: rules and times into text, run states
 * into the statuses of the kit, and refusals into advice. Apart from a cache of date formats, the
 * functions keep no state. Input that they do not recognize gets a fallback instead of an
 * exception: a rule comes back as written, and a state becomes null or 'unknown'.
 */
import { actionsToSchedule } from '../../src/shared/schedule-access.ts';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import type { Status } from '../kit/status-dot.tsx';

export const SCRIPT_RUN_LABELS: Record<string, string> = {
  queued: 'Queued',
  running: 'Running',
  finishing: 'Finishing',
  cancelling: 'Cancelling',
  completed: 'Done',
  cancelled: 'Cancelled',
  failed: 'Failed',
  interrupted: 'Interrupted',
};

/**
 * Sunday stands at both ends because cron accepts 0 and 7 for it.
 */
const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];

/**
 * Formats in UTC because `cronToWords` builds its date with `Date.UTC`. With the viewer's zone on
 * either side only, "30 7" would no longer read 7:30.
 */
const clockTime = new Intl.DateTimeFormat(undefined, { timeZone: 'UTC', hour: 'numeric', minute: '2-digit' });

/** A simple daily or weekly rule in words; any other as it is written. */
export function cronToWords(cron: string): string {
  // Only plain numbers for minute and hour match, with `*` for day and month. Without a match the
  // empty array leaves `weekday` undefined, and the rule is returned untouched.
  const [, minute, hour, weekday] = /^(\d{1,2})\s+(\d{1,2})\s+\*\s+\*\s+(\S+)$/.exec(cron.trim()) ?? [];
  const days = weekday && nameDays(weekday);
  // The pattern lets any two digits through, so 60 minutes or 24 hours are turned away here;
  // `Date.UTC` would roll them over into the next hour or day.
  if (!days || Number(minute) > 59 || Number(hour) > 23) return cron;
  return `${days} at ${clockTime.format(Date.UTC(2000, 0, 1, Number(hour), Number(minute)))}`;
}

function nameDays(weekday: string): string | undefined {
  if (weekday === '*') return 'Daily';
  if (weekday === '1-5') return 'Mon–Fri';
  // '8' is past the end of the list and 'x' becomes NaN, so both give undefined. The length check
  // keeps out lists such as '1,3'.
  return weekday.length === 1 ? WEEKDAYS[Number(weekday)] : undefined;
}

export function formatScheduleTime(time: number | null, zone: string, short = false): string {
  if (time === null) return '—';
  const text = timeFormat(zone, short).format(time);
  return short ? text : `${text} · ${zone}`;
}

/** Making one takes as long as a hundred uses. */
const timeFormats = new Map<string, Intl.DateTimeFormat>();

function timeFormat(timeZone: string, short: boolean): Intl.DateTimeFormat {
  // Both parts are needed, since one zone has a short and a long format.
  const key = `${timeZone} ${short}`;
  const known = timeFormats.get(key);
  if (known) return known;
  const format = new Intl.DateTimeFormat(undefined, {
    timeZone,
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    ...(!short && { year: 'numeric', timeZoneName: 'longOffset' }),
  });
  timeFormats.set(key, format);
  return format;
}

type Target = { kind: 'script'; script: string } | { kind: 'harness'; profile: string; model: string };

export function scheduleTargetLabel(target: Target): string {
  return target.kind === 'script' ? `Script: ${target.script}` : `Harness: ${target.profile} · ${target.model}`;
}

export function scheduleErrorText(error: unknown): string {
  // A message equal to the code carries no text for the user, so the general advice is shown
  // instead.
  const hasText = error instanceof RegistryError && error.message !== error.code;
  return hasText ? error.message : 'The schedule could not change. Check the app, input, and Access settings.';
}

/**
 * Null means that the state says nothing about a run, as with 'denied' or no state at all. Callers
 * choose their own fallback: `occurrenceStatus` takes 'unknown'.
 */
export function runStatus(state: string | null | undefined): Status | null {
  switch (state) {
    case 'completed':
      return 'done';
    case 'failed':
    case 'interrupted':
    case 'cancelled':
    case 'unavailable':
      return 'failed';
    case 'queued':
    case 'running':
    case 'finishing':
    case 'cancelling':
      return 'running';
    default:
      return null;
  }
}

/** Of one time that a schedule was due. */
export function occurrenceStatus(occurrenceState: string, runState: string | null | undefined): Status {
  // The run state counts only for a time that is neither pending nor skipped.
  if (occurrenceState === 'pending') return 'queued';
  if (occurrenceState === 'skipped') return 'waiting';
  return runStatus(runState) ?? 'unknown';
}

/** Why access control refused to start what was due. */
export function deniedText({
  appId,
  creatorAppId,
  appName,
  target,
}: Pick<ScheduleView, 'appId' | 'creatorAppId' | 'appName' | 'target'>): string {
  // Two labels join as “Manage schedules” and for “Run scripts”. They are used only if an app made
  // the schedule.
  const labels = actionsToSchedule(appId, creatorAppId).map(({ label }) => `“${label}”`);
  const access =
    creatorAppId === null
      ? `${appName} may not use what this schedule starts. Check its Access settings.`
      : `The app that made this schedule may not start it. It needs Allow for ${labels.join(' and for ')} of ${appName}.`;
  if (target.kind === 'script') return access;
  return `${access} If its AI account is no longer connected, choose another model under “Edit schedule”.`;
}
