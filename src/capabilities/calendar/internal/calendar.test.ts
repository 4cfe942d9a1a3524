import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Entry } from '../../../platform/registry/index.ts';
import { type AppleCalendarBridge, calendarSource, readAppleCalendar, usableBridge } from './apple-calendar.ts';
import { calendarEntries } from './calendar-entries.ts';

const bridge = (reply: string): AppleCalendarBridge & { requests: string[]; cancelled: unknown[] } => {
  const requests: string[] = [];
  const cancelled: unknown[] = [];
  return {
    requests,
    cancelled,
    version: 2,
    calendarStatus: () => 'granted',
    requestCalendarAccess: async () => {},
    readCalendar(request) {
      requests.push(request);
      return { id: 7, completion: Promise.resolve(reply) };
    },
    cancelCalendarRead: (id) => void cancelled.push(id),
  };
};
const open = new AbortController().signal;

test('only a whole library of the right version is used', () => {
  const whole = bridge('');
  assert.equal(usableBridge(whole), whole);
  for (const other of [null, 2, { ...whole, version: 1 }, { ...whole, readCalendar: undefined }]) {
    assert.equal(usableBridge(other), null);
  }
  assert.equal(calendarSource(null).status(), 'unavailable');
});

test('the library gets one JSON text, and is told when nobody waits any more', async () => {
  const library = bridge('{"calendars":[]}');
  assert.deepEqual(await readAppleCalendar(library, 'calendars', { limit: 5 }, open), { calendars: [] });
  assert.deepEqual(library.requests, ['{"limit":5,"operation":"calendars"}']);
  const left = new AbortController();
  const read = readAppleCalendar(library, 'calendars', {}, left.signal);
  left.abort();
  await assert.rejects(read, { code: 'unavailable' });
  assert.deepEqual(library.cancelled, [7]);
});

for (const [reply, code] of [
  ['{"error":"denied"}', 'denied'],
  ['{"error":"at /Users/ada"}', 'unavailable'],
  [`"${'x'.repeat(2 ** 20)}"`, 'unavailable'],
] as const) {
  test(`a reply of ${reply.slice(0, 20)} is refused as ${code}`, () =>
    assert.rejects(readAppleCalendar(bridge(reply), 'events', {}, open), { code }));
}

const DAY = 86_400_000;
const event = (startEpochMs: number, endEpochMs: number, calendarId = 'home') => ({
  id: 'e',
  calendarId,
  title: '',
  location: '',
  startEpochMs,
  endEpochMs,
  allDay: false,
  timeZone: null,
  status: 'none',
});

function listEvents(events: object[], days = 1, limit = 10) {
  const entries = calendarEntries({ read: async () => ({ events, complete: true }) });
  const list = entries[1] as Extract<Entry, { kind: 'read' }>;
  const args = { calendarIds: ['home'], startEpochMs: DAY, endEpochMs: DAY + days * DAY, limit };
  return (async () => list.read(args, { kind: 'ui', appId: 'notes' }))();
}

test('events of the wanted calendars and time are given', async () => {
  const events = [event(DAY, DAY), event(0, DAY + 1), event(2 * DAY - 1, 9 * DAY)];
  assert.deepEqual(await listEvents(events), { events, complete: true });
  await listEvents([], 31);
});

for (const { what, events } of [
  { what: 'of another calendar', events: [event(DAY, DAY + 1, 'work')] },
  { what: 'that ended before', events: [event(0, DAY)] },
  { what: 'that starts later', events: [event(2 * DAY, 2 * DAY)] },
  { what: 'that ends before it starts', events: [event(DAY + 2, DAY + 1)] },
  { what: 'beyond the limit', events: Array(11).fill(event(DAY, DAY)) },
  { what: 'with an unknown field', events: [{ ...event(DAY, DAY), notes: 'secret' }] },
]) {
  test(`an event ${what} refuses them all`, () =>
    assert.rejects(listEvents(events), { userMessage: 'Native event data is invalid.' }));
}

test('a range is positive and at most 31 days', async () => {
  assert.deepEqual((await listEvents([], 31 + 1 / 24)).events, []);
  for (const days of [0, -1, 31 + 1 / 24 + 1 / DAY]) {
    await assert.rejects(listEvents([], days), { userMessage: 'Use a positive time range of at most 31 days.' });
  }
});
