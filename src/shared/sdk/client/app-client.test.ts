/*
 * Tests the app client against a port made of plain arrays and callbacks. Each test builds its own
 * port with connect, acts through the client, then plays the other side by answering calls,
 * sending stream events or turning the connection. What counts is both what the caller hears and
 * what reached the port: which calls were sent, which streams were opened and which of them were
 * stopped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Listeners } from '../../listeners.ts';
import { RegistryError } from '../registry-error.ts';
import { createAppClient } from './app-client.ts';
import type { LiveSnapshot } from './live-query.ts';
import type { Arguments, CallOptions, Envelope, RawClient } from './port.ts';

/**
 * Has to match the result schema of clock.now, since the client checks every answer that has a
 * contract.
 */
const NOW = {
  iso: '2027-01-01T08:00:00Z',
  epochMs: 1_798_790_400_000,
  timeZone: 'UTC',
  localDate: '2027-01-01',
  localTime: '08:00:00',
  utcOffsetMinutes: 0,
};
const KEYS = ['00000000-0000-4000-8000-000000000001', '00000000-0000-4000-8000-000000000002'] as const;
const PUT = { connection: 'database:a:b', id: 'c', expectedRevision: 0, body: {} };

interface Stream {
  name: string;
  onEvent(value: unknown): void;
  onEnd(code: string): void;
  /**
   * Set only when the client stops the stream, not when the port ends it.
   */
  isStopped: boolean;
}

/** A client over a port that a test plays. */
function connect(answer: () => Envelope | Promise<Envelope> = () => ({ ok: true, result: NOW })) {
  // The values of each call as the port got them, so a test can also see what was left out.
  const sent: unknown[][] = [];
  const streams: Stream[] = [];
  const states = new Listeners<string>();
  let state = 'connected';
  const raw: RawClient = {
    async call(...values) {
      sent.push(values);
      return answer();
    },
    watch(name, _args, onEvent, onEnd) {
      const stream = { name, onEvent, onEnd, isStopped: false };
      streams.push(stream);
      // Streams stay in the list after they are stopped, so their callbacks can still be fired
      // late.
      return () => {
        stream.isStopped = true;
      };
    },
  };
  const client = createAppClient({
    cap: raw,
    connection: { state: () => state, onChange: (listener) => states.listen(listener) },
  });
  // The state changes before the listeners run, so a listener that reads it back sees the new one.
  const turn = (next: string) => {
    state = next;
    states.emit(next);
  };
  // Counts the streams that the client has not stopped. One that the port ended still counts as
  // open here.
  return { client, sent, streams, turn, open: () => streams.filter(({ isStopped }) => !isStopped).length };
}

type Connected = ReturnType<typeof connect>;

/**
 * Each row changes one thing about a plain clock.now call. `before` runs ahead of the call,
 * `during` right after it was made but before its answer is awaited. Where the expected message is
 * left out, it equals the code.
 */
const failures: {
  name: string;
  bridge?: 'platform';
  entry?: string;
  args?: Arguments;
  options?: () => CallOptions;
  answer?: () => Envelope | Promise<Envelope>;
  before?(port: Connected): void;
  during?(port: Connected): void;
  error: [code: string, delivery: string, message?: string];
}[] = [
  {
    name: 'a closed client',
    before: ({ client }) => client.dispose(),
    error: ['disposed', 'not_sent'],
  },
  { name: 'a bridge that the port does not have', bridge: 'platform', error: ['not_found', 'not_sent'] },
  { name: 'a stream', entry: 'harness.watch', error: ['invalid_args', 'not_sent', 'Use watch or live.'] },
  {
    name: 'two keys',
    entry: 'database.put',
    args: { ...PUT, requestKey: KEYS[0] },
    // The other key stands in the arguments, and the client refuses to choose between them.
    options: () => ({ requestKey: KEYS[1] }),
    error: ['invalid_args', 'not_sent', 'The request keys do not match.'],
  },
  { name: 'unknown arguments', args: { zone: 'UTC' }, error: ['invalid_args', 'not_sent'] },
  { name: 'no connection', before: ({ turn }) => turn('offline'), error: ['offline', 'not_sent'] },
  {
    name: 'a signal that came first',
    options: () => ({ signal: AbortSignal.abort() }),
    error: ['disposed', 'not_sent'],
  },
  { name: 'a refusal', answer: () => ({ ok: false, code: 'denied' }), error: ['denied', 'confirmed'] },
  {
    name: 'a refusal in words whose effect is unknown',
    // A refusal counts as confirmed unless the envelope itself says otherwise, as this one does.
    answer: () => ({ ok: false, code: 'unavailable', message: 'Not now.', delivery: 'unknown' }),
    error: ['unavailable', 'unknown', 'Not now.'],
  },
  { name: 'a wrong result', answer: () => ({ ok: true, result: {} }), error: ['invalid_result', 'confirmed'] },
  {
    name: 'a road that breaks',
    // The text of the error must not reach the caller, who sees only the code.
    answer: () => Promise.reject(new Error('private')),
    error: ['outcome_unknown', 'unknown'],
  },
  {
    name: 'a client that closes meanwhile',
    // The call runs up to its first await at once, so it is already sent when the client closes.
    // Hence its delivery is unknown and not not_sent.
    during: ({ client }) => client.dispose(),
    error: ['disposed', 'unknown'],
  },
];

for (const { name, bridge = 'cap', entry = 'clock.now', args, options, answer, before, during, error } of failures) {
  test(`${name} fails a call`, async () => {
    const port = connect(answer);
    before?.(port);
    // The cast drops the types, so that rows can pass wrong names and arguments.
    const call = port.client[bridge].call as (...values: unknown[]) => Promise<unknown>;
    const answered = call(entry, args, options?.());
    during?.(port);
    const [code, delivery, message = code] = error;
    await assert.rejects(answered, (failure) => {
      assert.ok(failure instanceof RegistryError);
      assert.deepEqual([failure.code, failure.delivery, failure.message], [code, delivery, message]);
      return true;
    });
    // Ties the reported delivery to the facts: not_sent means that the port saw nothing, and any
    // other delivery means exactly one call, without a second try.
    assert.equal(port.sent.length, delivery === 'not_sent' ? 0 : 1);
  });
}

test('a signal ends the waiting and nothing else', async () => {
  // The answer is held back, so that only the signal can end the call.
  const { promise, resolve } = Promise.withResolvers<Envelope>();
  const { client, sent } = connect(() => promise);
  const aborting = new AbortController();
  const call = client.cap.call('clock.now', {}, { signal: aborting.signal, requestKey: KEYS[0] });
  aborting.abort();
  const error = { code: 'outcome_unknown', delivery: 'unknown', message: 'Stopped waiting.', requestKey: KEYS[0] };
  await assert.rejects(call, error);
  // The request key goes to the port, the signal does not: the other side never learns that the
  // caller gave up.
  assert.deepEqual(sent, [['clock.now', {}, { requestKey: KEYS[0] }]]);
  // The late answer has nobody left to tell and must do no harm.
  resolve({ ok: true, result: NOW });
});

test('a stream tells its values until it ends or is closed', () => {
  const { client, streams } = connect();
  const heard: unknown[] = [];
  const watch = () =>
    client.cap.watch(
      'scripts.watch',
      { appId: 'a', runId: 'b' },
      () => {},
      (code) => heard.push(code),
    );
  const stop = watch();
  // Closed by its owner, the first stream stays silent even when the port ends it afterwards.
  stop();
  streams[0]!.onEnd('access');
  watch();
  streams[1]!.onEnd('access');
  watch();
  // A value that breaks the contract ends the stream. The client has to stop it too, since the
  // port believes it is still running.
  streams[2]!.onEvent({ nonsense: true });
  assert.deepEqual(heard, ['access', 'invalid_result']);
  // The second is false because the port had ended that stream itself, which leaves nothing to
  // stop.
  assert.deepEqual(
    streams.map(({ isStopped }) => isStopped),
    [true, false, true],
  );
});

test('a refused stream ends after the call that opened it, unless it is closed before', async () => {
  const { client, streams } = connect();
  const heard: string[] = [];
  const watch = () =>
    client.cap.watch(
      'clock.now',
      {},
      () => {},
      (code) => heard.push(code),
    );
  watch();
  // Closes the second watch at once, before its refusal is told.
  watch()();
  assert.deepEqual(heard, []);
  // The refusal was queued as a microtask before this one, so it has run when the test goes on.
  await Promise.resolve();
  assert.deepEqual(heard, ['invalid_args']);
  assert.equal(streams.length, 0);
});

test('equal live queries share a stream until the last handle is released', () => {
  const { client, open } = connect();
  const first = client.cap.live('scripts.watch', { appId: 'a', runId: 'b' });
  // The same arguments in another order, which canonical JSON turns into the same key.
  const second = client.cap.live('scripts.watch', { runId: 'b', appId: 'a' });
  assert.equal(open(), 1);
  first.release();
  // A second release of one handle must not count against the other handle.
  first.release();
  assert.equal(open(), 1);
  second.release();
  assert.equal(open(), 0);
});

test('a live query follows its stream and the connection', () => {
  const { client, streams, turn } = connect();
  const interactions = { interactions: [] };
  const query = client.cap.live('harness.interactions', { runId: 'a' });
  const seen: unknown[] = [];
  // Subscribing tells the current snapshot at once, which gives the first loading row below.
  query.subscribe(({ state, value, error }: LiveSnapshot) => seen.push([state, value, error?.code, error?.message]));
  streams[0]!.onEvent(interactions);
  turn('offline');
  // Coming back opens a new stream, so the next value arrives on the second one.
  turn('connected');
  streams[1]!.onEvent(interactions);
  // A resync opens the third stream without showing anything: the last value stays ready, and no
  // row stands for it below.
  streams[1]!.onEnd('resync');
  // The reason is no code of its own for the caller: it becomes unavailable, with access as the
  // message. The last value stays beside the error, until closing drops it.
  streams[2]!.onEnd('access');
  turn('closed');
  assert.deepEqual(seen, [
    ['loading', undefined, undefined, undefined],
    ['ready', interactions, undefined, undefined],
    ['stale', interactions, undefined, undefined],
    ['loading', undefined, undefined, undefined],
    ['ready', interactions, undefined, undefined],
    ['error', interactions, 'unavailable', 'access'],
    ['error', undefined, 'unavailable', 'unavailable'],
  ]);
  assert.equal(streams.length, 3);
});

test('a client that closes ends all that it has open without a word', () => {
  const { client, open } = connect();
  client.cap.watch(
    'harness.interactions',
    { runId: 'a' },
    () => {},
    () => assert.fail(),
  );
  client.cap.live('harness.interactions', { runId: 'a' });
  assert.equal(open(), 2);
  client.dispose();
  // Closing twice is allowed and changes nothing.
  client.dispose();
  assert.equal(open(), 0);
});

test('a client says which entries it has', () => {
  const { availability } = connect().client;
  const names = [
    ['cap', 'clock.now'],
    ['cap', 'clock.then'],
    ['platform', 'app.list'],
  ] as const;
  assert.deepEqual(
    names.map(([bridge, name]) => availability.supports(bridge, name)),
    [true, false, false],
  );
  // For the platform bridge its presence on the port decides, without a look at the name, so an
  // empty object is enough.
  assert.equal(createAppClient({ platform: {} as RawClient }).availability.supports('platform', 'app.list'), true);
});
