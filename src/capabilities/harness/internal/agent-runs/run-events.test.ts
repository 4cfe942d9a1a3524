/*
 * Drives runEvents with a listener that throws on the first event and rejects on the second, and
 * with a fixed clock, so that the envelopes can be compared whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type RunEvent, type RunEventEnvelope, runEvents } from './run-events.ts';

const event: RunEvent = { type: 'run_start', runId: 'operation', startedAt: 1, lane: 'main' };

test('events are numbered from 1, also past a listener that fails, until the delivery is closed', async () => {
  const received: RunEventEnvelope[] = [];
  const events = runEvents(
    { agentSessionId: 'session-1', agentRunId: 'run-1' },
    (envelope) => {
      received.push(envelope);
      if (envelope.seq === 1) throw new TypeError('at once');
      if (envelope.seq === 2) return Promise.reject(new Error('later'));
    },
    () => new Date(0),
  );
  for (let count = 0; count < 3; count += 1) events.emit(event);
  events.close();
  events.emit(event);
  // The rejection for event 2 is handled in a microtask; one turn of the event loop lets that
  // happen inside the test.
  await new Promise(setImmediate);
  const envelope = { agentSessionId: 'session-1', agentRunId: 'run-1', at: '1970-01-01T00:00:00.000Z', event };
  assert.deepEqual(
    received,
    [1, 2, 3].map((seq) => ({ ...envelope, seq })),
  );
});
