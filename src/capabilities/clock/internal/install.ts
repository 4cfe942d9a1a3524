import type { ModuleContext } from '../../../platform/context/index.ts';
import { EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, clockContracts } from '../../../shared/sdk/index.ts';
import { CLOCK_CONNECTION } from '../connector.ts';

const MINUTE_MS = 60_000;

const entry = entryFactory(clockContracts, { owner: 'clock', sandbox: ['app-view', 'app-script'] });

export function install(ctx: ModuleContext, now: () => Date = () => new Date()): { close(): void } {
  const registered = ctx.entries.cap.register([
    entry('clock.now', {
      access: { action: 'clock.read', connection: () => CLOCK_CONNECTION.id },
      read: ({ timeZone }) => timeIn(timeZone, now()),
    }),
  ]);
  return { close: () => registered.unregister() };
}

/** In the desktop's own zone without a name. */
export function timeIn(zone: string | undefined, now: Date): CapEntries['clock.now']['result'] {
  const formatter = formatterFor(zone);
  const part = Object.fromEntries(formatter.formatToParts(now).map(({ type, value }) => [type, value]));
  const localDate = `${part.year}-${part.month}-${part.day}`;
  const localTime = `${part.hour}:${part.minute}:${part.second}`;
  return {
    iso: now.toISOString(),
    epochMs: now.getTime(),
    timeZone: formatter.resolvedOptions().timeZone,
    localDate,
    localTime,
    utcOffsetMinutes: Math.round((Date.parse(`${localDate}T${localTime}Z`) - now.getTime()) / MINUTE_MS) + 0, // never minus zero
  };
}

function formatterFor(timeZone: string | undefined): Intl.DateTimeFormat {
  const two = '2-digit';
  try {
    if (timeZone && /^[+-]/.test(timeZone)) throw new RangeError('an offset is no zone');
    return new Intl.DateTimeFormat('en-CA', {
      ...(timeZone !== undefined && { timeZone }),
      ...{ year: 'numeric', month: two, day: two, hour: two, minute: two, second: two, hourCycle: 'h23' },
    });
  } catch {
    throw new EntryError('invalid_args', 'Use a valid IANA time zone.');
  }
}
