import { createHash } from 'node:crypto';
import { Cron } from 'croner';
import { canonicalJson, type ScheduleTarget } from '../../../shared/sdk/index.ts';
import { EntryError } from '../../registry/index.ts';

/** What of a schedule can be edited. */
export interface ScheduleDraft {
  appId: string;
  definitionRevision: string;
  name: string;
  cron: string;
  timeZone: string;
  target: ScheduleTarget;
}

const FIELD = /^(\*|\d+(-\d+)?)(\/\d+)?(,(\*|\d+(-\d+)?)(\/\d+)?)*$/;
const DAY_ABOVE_SATURDAY = /(^|[,-])0*([7-9]|[1-9]\d)/; // the library would take 7 for Sunday

/** Every rule that can match at all does so in this time: 29 February stays away for up to eight years. */
const YEARS_AHEAD = 9;

const MAX_FORMATTERS = 256;
const formatters = new Map<string, Intl.DateTimeFormat>();

/** The name under which a zone is stored. `local` is the computer's zone at this moment. */
export function resolveZone(zone: string, localZone?: string): string {
  const wanted = zone === 'local' ? (localZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone) : zone;
  return formatterOf(wanted).resolvedOptions().timeZone;
}

/**
 * The next time after `after`, in epoch milliseconds. A time that the clock leaves out when it is put forward is skipped.
 * One that comes twice may be returned twice: `localMinute` is the same for both.
 */
export function nextTime(rule: string, zone: string, after: number): number {
  const fields = rule.trim().split(/\s+/);
  const isReadable = fields.length === 5 && fields.every((field) => FIELD.test(field));
  if (!isReadable || DAY_ABOVE_SATURDAY.test(fields[4]!)) throw refusal();
  // Without a last year, a rule that never matches would be tried for thousands of years.
  const year = new Date(after).getUTCFullYear();
  const pattern = ['0', ...fields, `${year - 1}-${year + YEARS_AHEAD}`].join(' ');
  try {
    const cron = new Cron(pattern, { timezone: zone, mode: '7-part', sloppyRanges: true, paused: true });
    let next = cron.nextRun(new Date(after));
    while (next && !cron.match(next)) next = cron.nextRun(next); // moved out of an hour that is left out
    if (next) return next.getTime();
  } catch {
    // refused below
  }
  throw refusal();
}

/** The minute that the clocks of a zone show, such as 2026-03-29T09:00. */
export function localMinute(at: number, zone: string): string {
  const parts = Object.fromEntries(
    formatterOf(zone)
      .formatToParts(at)
      .map(({ type, value }) => [type, value]),
  );
  return `${parts.year}-${parts.month}-${parts.day}T${parts.hour}:${parts.minute}`;
}

/** The draft as it is stored. */
export function normalizeDraft(draft: ScheduleDraft, now: number, localZone?: string): ScheduleDraft {
  const name = draft.name.trim();
  if (!name) throw new EntryError('invalid_args', 'Enter a schedule name.');
  const timeZone = resolveZone(draft.timeZone, localZone);
  nextTime(draft.cron, timeZone, now);
  return { ...draft, name, timeZone };
}

/** Stored with the receipts of requests, so its form can never change. */
export function createFingerprint(value: unknown): string {
  return createHash('sha256').update(canonicalJson(value)).digest('hex');
}

function formatterOf(zone: string): Intl.DateTimeFormat {
  const known = formatters.get(zone);
  if (known) return known;
  if (formatters.size === MAX_FORMATTERS) formatters.clear();
  const formatter = newFormatter(zone);
  formatters.set(zone, formatter);
  return formatter;
}

function newFormatter(timeZone: string): Intl.DateTimeFormat {
  const digits = '2-digit';
  try {
    return new Intl.DateTimeFormat('en-US', {
      timeZone,
      year: 'numeric',
      month: digits,
      day: digits,
      hour: digits,
      minute: digits,
      hourCycle: 'h23',
    });
  } catch {
    throw refusal();
  }
}

function refusal(): EntryError {
  return new EntryError('invalid_args', 'Invalid schedule time rule.');
}
