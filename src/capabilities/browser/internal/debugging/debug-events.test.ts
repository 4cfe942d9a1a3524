/*
 * Checks how the event buffer numbers, pages and drops events. The first test follows one reader
 * who passes each `next` back as the following `after`; the second fills the buffer past its
 * limits and looks at `lost`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DebugEvents } from './debug-events.ts';

const sequences = ({ events }: ReturnType<DebugEvents['read']>) => events.map((event) => event.sequence);

test('a reader sees every kept event once', () => {
  const events = new DebugEvents();
  assert.deepEqual(events.read(), { events: [], next: 0, lost: false });
  events.add('Page.loadEventFired', { timestamp: 1 });
  events.add('Log.entryAdded', {}, 'frame');
  assert.deepEqual(events.read(0, 1), {
    events: [{ sequence: 1, method: 'Page.loadEventFired', params: { timestamp: 1 } }],
    next: 1,
    lost: false,
  });
  assert.deepEqual(events.read(1), {
    events: [{ sequence: 2, method: 'Log.entryAdded', params: {}, targetSessionId: 'frame' }],
    next: 2,
    lost: false,
  });
  assert.deepEqual(events.read(2), { events: [], next: 2, lost: false });
});

test('a reader learns that events were dropped, for their number or their size', () => {
  const many = new DebugEvents();
  for (let count = 0; count < 501; count++) many.add('Page.frameResized', {});
  // Of 501 events the first is dropped, so the oldest kept is number 2. A reader at 0 has missed
  // number 1, a reader at 1 has missed nothing.
  assert.deepEqual([many.read(0, 1).events[0]?.sequence, many.read().lost, many.read(1).lost], [2, true, false]);

  const large = new DebugEvents();
  const add = (size: number) => large.add('Log.entryAdded', { text: 'x'.repeat(size) });
  // The text alone fills the limit for one event, so the JSON around it goes beyond. The event is
  // not kept but uses up number 1.
  add(64_000);
  assert.deepEqual(large.read(), { events: [], next: 1, lost: true });
  for (let count = 0; count < 20; count++) add(60_000);
  // Events 2 to 21 take a little over 60,000 bytes each, so 16 of them fit: 6 to 21. A third in
  // one answer would pass 128,000.
  assert.deepEqual(sequences(large.read()), [6, 7], 'together they hold a megabyte, and one answer an eighth of it');
  assert.deepEqual([large.read(4).lost, large.read(5).lost], [true, false]);
});
