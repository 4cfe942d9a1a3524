/*
 * Drives a whole session through `PlayedSession`, which plays the phone, the desktop's policy and
 * the clock, and compares what the phone hears. Two tables cover single calls: what a phone may
 * ask, and what a handler may answer. The later tests cover the log, the rate, time limits, the
 * end of a session and the life of streams. Handlers are swapped by setting `answer` and `open`
 * before a call, and time moves only when a test moves it.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { EntryError } from '../../../../registry/index.ts';
import type { StreamSource } from './handlers.ts';
import { BUDGET, PlayedSession, RATE } from './testing-session.ts';

const HOUR = 3_600_000;
const OK = [{ value: 1 }];

/**
 * `more` is a function because some values, such as a time limit, depend on the clock of the
 * session that is made for the row.
 */
const calls: { name: string; action?: string; more?: (session: PlayedSession) => object; heard: unknown[] }[] = [
  { name: 'a read', heard: OK },
  { name: 'another session', more: () => ({ sessionId: 'B'.repeat(43) }), heard: ['unauthorized'] },
  { name: 'an unknown entry', action: 'test.none', heard: ['unauthorized'] },
  { name: 'an entry that the phone is too old for', action: 'test.new', heard: ['unauthorized'] },
  { name: 'a stream that is read', action: 'test.watch', heard: ['unauthorized'] },
  { name: 'other arguments', more: () => ({ args: { a: 1 } }), heard: ['invalid_args'] },
  { name: 'a read with a key', more: () => ({ requestKey: randomUUID() }), heard: ['invalid_args'] },
  { name: 'a read with a limit', more: (it) => ({ acceptBy: it.in(0) }), heard: ['invalid_args'] },
  { name: 'a change without a limit', action: 'test.change', heard: ['invalid_args'] },
  ...[
    { ms: 65_000, heard: OK },
    { ms: 65_001, heard: ['invalid_args'] },
    { ms: -5_000, heard: OK },
    { ms: -5_001, heard: ['deadline_expired'] },
  ].map(({ ms, heard }) => ({
    ...{ name: `a change until ${ms} ms from now`, action: 'test.change', heard },
    // The edges of the time limit: up to 65,000 ms ahead is taken, one more is an invalid
    // argument; up to 5,000 ms past is still taken, one more has expired.
    more: (it: PlayedSession) => ({ acceptBy: it.in(ms) }),
  })),
  {
    ...{ name: 'a day that does not exist', action: 'test.change', heard: ['invalid_args'] },
    more: () => ({ acceptBy: '2030-02-30T00:00:00.000Z' }),
  },
];

for (const { name, action = 'test.read', more, heard } of calls) {
  test(`${name} is answered ${JSON.stringify(heard[0])}`, async () => {
    // Minor 6 makes `test.new` an entry that exists but is out of this phone's reach, and it hears
    // the same as for an unknown one.
    const phone = new PlayedSession({ minor: 6 });
    assert.deepEqual(await phone.request(action, more?.(phone)), heard);
  });
}

/**
 * Makes that many objects, one in another: `nested(3)` is `{ a: { a: {} } }`. The message and its
 * `data` add two levels, so 14 here are 16 on the link, the most that passes.
 */
function nested(levels: number): object {
  return levels === 1 ? {} : { a: nested(levels - 1) };
}
/**
 * The length of an answer whose value is empty. A UUID always has 36 characters and all of it is
 * ASCII, so `BUDGET - envelope` letters fill the message to its last byte.
 */
const envelope = JSON.stringify({
  ...{ v: 1, type: 'result', requestId: randomUUID(), outcome: 'ok', data: { value: '' } },
}).length;
const fail = (error: unknown) => () => {
  throw error;
};

/**
 * `same` stands for the handler's own value. In the long refusal the emoji takes places 300 and
 * 301 of the string, so a plain cut at 300 would leave half of it; the phone hears the 299 letters
 * before it.
 */
const answers: { name: string; answer: () => unknown; heard: unknown }[] = [
  { name: 'a full message', answer: () => ({ value: 'a'.repeat(BUDGET - envelope) }), heard: 'same' },
  { name: 'a byte too much', answer: () => ({ value: 'a'.repeat(BUDGET - envelope + 1) }), heard: 'internal' },
  { name: 'a fraction', answer: () => ({ value: 0.5 }), heard: 'internal' },
  { name: 'half a character', answer: () => ({ value: '\ud83d' }), heard: 'internal' },
  { name: 'as many levels as the link takes', answer: () => ({ value: nested(14) }), heard: 'same' },
  { name: 'a level too many', answer: () => ({ value: nested(15) }), heard: 'internal' },
  { name: 'what is no JSON', answer: () => ({ value: 1n }), heard: 'internal' },
  { name: 'a function within', answer: () => ({ value: 1, more: { run() {} } }), heard: { value: 1, more: {} } },
  { name: 'another value than agreed', answer: () => ({ other: 1 }), heard: 'internal' },
  { name: 'nothing', answer: () => undefined, heard: 'internal' },
  { name: 'a failure', answer: fail(new Error('secret')), heard: 'internal' },
  { name: 'a refusal', answer: fail(new EntryError('denied')), heard: 'denied' },
  {
    name: 'a long refusal, never cut within a character',
    answer: fail(new EntryError('denied', `${'a'.repeat(299)}😀`)),
    heard: 'a'.repeat(299),
  },
];

for (const { name, answer, heard } of answers) {
  test(`a handler may give ${name}`, async () => {
    const phone = new PlayedSession();
    phone.answer = answer;
    // Calls `answer` a second time for the expected value, which works because those functions
    // give an equal value each time.
    assert.deepEqual(await phone.request('test.read'), [heard === 'same' ? answer() : heard]);
  });
}

test('the log tells which entry failed, and nothing of what it was about', async () => {
  const phone = new PlayedSession();
  phone.answer = fail(new TypeError('secret'));
  await phone.request('test.read');
  phone.answer = fail(new EntryError('denied'));
  await phone.request('test.read');
  phone.answer = () => ({ value: 0.5 });
  await phone.request('test.read');
  // Three calls but two warnings: a refusal by `EntryError` is an ordinary answer and is not
  // logged. Of the `TypeError` only the class is named, not its text.
  assert.deepEqual(phone.warnings, [
    'test.read failed for a phone (TypeError)',
    'test.read: a phone cannot be sent its result',
  ]);
});

test('calls are counted by the steady clock, and only those that were admitted', async () => {
  const phone = new PlayedSession();
  // Refused for its arguments, so it must not count: the `RATE` calls after it all pass.
  await phone.request('test.read', { args: { a: 1 } });
  for (let call = 0; call < RATE; call++) assert.deepEqual(await phone.request('test.read'), OK);
  // An hour on the wall clock frees no calls. Only the 60,000 ms that pass on the steady clock
  // below do, even with the wall clock set back.
  phone.clock.moveWall(HOUR);
  assert.deepEqual(await phone.request('test.read'), ['rate_limited']);
  phone.clock.moveWall(-2 * HOUR);
  phone.clock.pass(60_000);
  assert.deepEqual(await phone.request('test.read'), OK);
});

test('a phone may go by the time that it was told, also after the clock was set', async () => {
  for (const ms of [HOUR, -HOUR]) {
    const phone = new PlayedSession();
    const acceptBy = phone.in(30_000);
    phone.clock.moveWall(ms);
    assert.deepEqual(await phone.request('test.change', { acceptBy }), OK);
    // With the 30,000 ms that were given and 5,000 ms of grace, this is the first moment too late,
    // however the wall clock was set in between.
    phone.clock.pass(35_001);
    assert.notDeepEqual(await phone.request('test.change', { acceptBy }), OK);
  }
});

/**
 * The first three only change what the policy or the connector would say and tell the session
 * nothing; it has to find out by asking. The last one ends it directly.
 */
const cuts: { name: string; cut(phone: PlayedSession): void }[] = [
  { name: 'the phone is removed', cut: ({ desktop }) => Object.assign(desktop, { isPaired: false }) },
  { name: 'remote access is off', cut: ({ desktop }) => Object.assign(desktop, { isReady: false }) },
  { name: 'another process holds the routes', cut: ({ desktop }) => void desktop.generation++ },
  { name: 'all sessions are ended', cut: ({ dispatcher }) => dispatcher.endAll() },
];

for (const { name, cut } of cuts) {
  test(`nothing passes once ${name}`, async () => {
    const phone = new PlayedSession();
    // Both stay unsettled until after the cut, so that one call and one stream are under way when
    // it comes.
    const [answer, opened] = [Promise.withResolvers(), Promise.withResolvers<StreamSource<unknown>>()];
    const ends: string[] = [];
    const source = (id: string) => ({
      initial: { value: 0 },
      close() {
        ends.push(id);
        // Thrown after the close was noted: one source that fails must not keep the others from
        // being closed.
        throw new Error('a source that fails');
      },
    });
    let emit = (_value: unknown) => {};
    phone.open = (give) => {
      emit = give;
      return source('open');
    };
    await phone.subscribe();
    phone.open = () => opened.promise;
    await phone.subscribe();
    phone.answer = ({ session }) => {
      session.onClose(() => ends.push('call'));
      return answer.promise;
    };
    await phone.request('test.read');
    emit({ value: 1 }); // waits for its turn
    cut(phone);
    // The late answer and the late source arrive at a session that is over. The answer must be
    // dropped, and the source must be closed although its stream never began.
    answer.resolve({ value: 1 });
    opened.resolve(source('opening'));
    phone.clock.pass(5_000);
    emit({ value: 2 });
    assert.deepEqual(await phone.request('test.read'), []);
    // Each of the three is closed once, and so is the route. The list is sorted because the order
    // of closing is not part of the promise.
    assert.deepEqual([ends.sort(), phone.route.closings], [['call', 'open', 'opening'], 1]);
    phone.session.scope.onClose(() => ends.push('late'));
    // Lets one microtask pass, as a listener added after the end need not be called at once.
    await null;
    assert.equal(ends.at(-1), 'late');
  });
}

test('a removal ends the sessions of that phone alone', () => {
  const phone = new PlayedSession();
  phone.desktop.isPaired = false;
  // The phone is no longer paired, but a change that names another fingerprint must not touch its
  // session.
  phone.dispatcher.policyChanged('another');
  assert.equal(phone.route.closings, 0);
  phone.dispatcher.policyChanged('f');
  assert.equal(phone.route.closings, 1);
});

test('an id may be used again while its older stream still opens', async () => {
  const phone = new PlayedSession();
  const closed: number[] = [];
  const openings = [0, 1, 2].map(() => Promise.withResolvers<StreamSource<unknown>>());
  const waiting = [...openings];
  // Holds three openings for five subscriptions: the two that conflict must not reach `open`, or
  // the list would run out.
  phone.open = () => waiting.shift()!.promise;
  const id = randomUUID();
  await phone.subscribe(id);
  assert.deepEqual(await phone.subscribe(id), ['request_conflict']);
  await phone.unsubscribe(id);
  await phone.subscribe(id);
  await phone.unsubscribe(id);
  await phone.subscribe(id);
  const settle = async (value: number) => {
    openings[value]!.resolve({ initial: { value }, close: () => void closed.push(value) });
    return phone.settled();
  };
  // Opening 0 was given up, so its failure must not be heard, nor end the stream that has the id
  // now.
  openings[0]!.reject(new Error());
  assert.deepEqual(await settle(2), [{ value: 2 }]);
  // Opening 1 was given up too. Its source comes late and is closed at once, without harm to
  // stream 2, which still holds the id.
  assert.deepEqual(await settle(1), []);
  assert.deepEqual(await phone.subscribe(id), ['request_conflict']);
  await phone.unsubscribe(id);
  await phone.unsubscribe(id);
  assert.deepEqual(closed, [1, 2]);
});

test('a phone holds sixteen streams, those that still open included', async () => {
  const phone = new PlayedSession();
  for (let count = 0; count < 15; count++) await phone.subscribe();
  // From here a stream never finishes opening. The sixteenth takes a place all the same, and
  // giving it up frees that place, though its promise stays unsettled.
  phone.open = () => new Promise(() => {});
  const id = randomUUID();
  assert.deepEqual(await phone.subscribe(id), []);
  assert.deepEqual(await phone.subscribe(), ['rate_limited']);
  await phone.unsubscribe(id);
  assert.deepEqual(await phone.subscribe(), []);
});

test('a stream that cannot begin gets one answer', async () => {
  const phone = new PlayedSession();
  let closings = 0;
  const close = () => void closings++;
  assert.deepEqual(await phone.subscribe(undefined, 'test.read'), ['unauthorized']);
  phone.open = fail(new EntryError('not_found'));
  assert.deepEqual(await phone.subscribe(), ['not_found']);
  // Ends the stream before `open` has returned. The phone hears the end alone, neither the emitted
  // nor the initial value, and the source that is returned afterwards is still closed.
  phone.open = (emit, end) => {
    emit({ value: 1 });
    end('unavailable');
    return { initial: { value: 0 }, close };
  };
  assert.deepEqual(await phone.subscribe(), ['unavailable']);
  // The link carries no fractions, so this initial value cannot be sent and the stream fails as it
  // begins.
  phone.open = () => ({ initial: { value: 0.5 }, close });
  assert.deepEqual(await phone.subscribe(), ['internal']);
  phone.clock.pass(5_000);
  // Time has passed and nothing more was heard. Two closings, since only the last two attempts
  // returned a source.
  assert.deepEqual([phone.heard(), closings], [[], 2]);
});
