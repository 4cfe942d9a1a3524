import type { ModuleContext } from '../../../platform/context/index.ts';
import type { NativeSources } from '../../../platform/native-sources/index.ts';
import { type Entry, EntryError, entryFactory, type Invocation } from '../../../platform/registry/index.ts';
import { type CapEntries, calendarContracts, matchesSchema } from '../../../shared/sdk/index.ts';

type Event = CapEntries['calendar.listEvents']['result']['events'][number];

/** October has an hour more where summer time ends in it. */
const MAX_RANGE_MS = (31 * 24 + 1) * 60 * 60 * 1000;
const DEFAULT_LIMIT = 100;

export function install(ctx: ModuleContext, native: Pick<NativeSources, 'read'>): { close(): void } {
  const registered = ctx.entries.cap.register(calendarEntries(native));
  return { close: () => registered.unregister() };
}

const entry = entryFactory(calendarContracts, {
  owner: 'calendar',
  sandbox: ['app-view', 'app-script'],
  access: { action: 'apple-calendar.read' },
});

/** What the system's library answers comes from outside the program, so it is checked before anybody gets it. */
export function calendarEntries(native: Pick<NativeSources, 'read'>): Entry[] {
  const read = (operation: string, input: object, invocation: Invocation | undefined) =>
    native.read({ sourceId: 'apple-calendar', operation, input, invocation });
  return [
    entry('calendar.listCalendars', {
      async read({ limit = DEFAULT_LIMIT }, _caller, invocation) {
        const { result: schema } = calendarContracts['calendar.listCalendars'];
        const result = await read('calendars', { limit }, invocation);
        if (!matchesSchema(schema, result) || result.calendars.length > limit) {
          throw new EntryError('unavailable', 'Native calendar data is invalid.');
        }
        return result;
      },
    }),
    entry('calendar.listEvents', {
      async read({ calendarIds, startEpochMs, endEpochMs, limit = DEFAULT_LIMIT }, _caller, invocation) {
        const range = endEpochMs - startEpochMs;
        if (range <= 0 || range > MAX_RANGE_MS) {
          throw new EntryError('invalid_args', 'Use a positive time range of at most 31 days.');
        }
        const { result: schema } = calendarContracts['calendar.listEvents'];
        const result = await read('events', { calendarIds, startEpochMs, endEpochMs, limit }, invocation);
        const isWanted = (event: Event) =>
          calendarIds.includes(event.calendarId) && isWithin(event, startEpochMs, endEpochMs);
        if (!matchesSchema(schema, result) || result.events.length > limit || !result.events.every(isWanted)) {
          throw new EntryError('unavailable', 'Native event data is invalid.');
        }
        return result;
      },
    }),
  ];
}

/** The start belongs to the window, its end does not. An event without a length lies where it starts. */
function isWithin({ startEpochMs, endEpochMs }: Event, start: number, end: number): boolean {
  if (endEpochMs < startEpochMs || startEpochMs >= end) return false;
  return endEpochMs > startEpochMs ? endEpochMs > start : startEpochMs >= start;
}
