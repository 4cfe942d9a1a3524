/*
 * Plays streams through a whole session, on a clock that the tests move by hand, and compares what
 * the phone heard with what its source gave. The helper subscribes once and hands out the source's
 * emit and end, so a test can act as the source, the network or the phone. An event is heard as
 * its sequence number and value, a request to read again as a word, and an end as its code.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { ErrorCode } from '../protocol/messages.ts';
import type { Emit } from './handlers.ts';
import { BUDGET, PlayedSession } from './testing-session.ts';

const HUGE = 'a'.repeat(BUDGET);

/** A stream with one event a second, whose first value the phone has. */
async function open({ resynced = (_emit: Emit<unknown>) => {} } = {}) {
  const phone = new PlayedSession();
  const id = randomUUID();
  // The two empty functions hold the place until the session opens the source and passes in the
  // real ones.
  const source = { closings: 0, resyncs: 0, emit: (_value: unknown) => {}, end: (_code: ErrorCode) => {} };
  phone.open = (emit, end) => {
    Object.assign(source, { emit, end });
    return {
      initial: { value: 0 },
      close: () => void source.closings++,
      resynced() {
        source.resyncs++;
        resynced(emit);
      },
    };
  };
  await phone.subscribe(id);
  const setCredit = (hasCredit: boolean) => {
    phone.route.hasCredit = hasCredit;
    // The session is told when credit returns; that it has gone shows when a pump asks for it.
    if (hasCredit) phone.session.creditAvailable();
  };
  return { phone, id, source, setCredit, clock: phone.clock };
}

test('of many values the newest goes, in its turn by the steady clock', async () => {
  const { phone, source, clock } = await open();
  let made = 0;
  // This maker is replaced by later values before its turn, so it must not be called, and made
  // stays 0.
  source.emit(() => ({ value: made++ }));
  for (const value of [1, 2, 3]) source.emit({ value });
  // An hour back on the wall clock must not lengthen the wait, which still ends after 1_000 ms of
  // steady time.
  clock.moveWall(-3_600_000);
  clock.pass(999);
  assert.deepEqual(phone.heard(), []);
  clock.pass(1);
  assert.deepEqual([phone.heard(), made], [[[1, 3]], 0]);
  clock.pass(5_000);
  source.emit({ value: 4 });
  assert.deepEqual(phone.heard(), [[2, 4]]);
});

test('a phone that got no value in time is told to read again, and then hears the newest', async () => {
  const { phone, source, clock, setCredit } = await open({ resynced: (emit) => emit(() => ({ value: 'newest' })) });
  clock.pass(1_000);
  setCredit(false);
  // The first value finds its turn come but no credit, so it is dropped and a resync is owed. The
  // second waits behind that and is dropped when the resync goes out.
  for (const value of [1, 2]) source.emit({ value });
  clock.pass(5_000);
  assert.deepEqual(phone.heard(), []);
  setCredit(true);
  // Credit announced again brings no second resync, as the first one settled the debt.
  setCredit(true);
  assert.deepEqual(phone.heard(), ['resync', [1, 'newest']]);
});

test('a value that cannot be made is replaced by a request to read again, once', async () => {
  const failures = [
    () => null,
    () => ({ value: HUGE }),
    () => ({ value: 0.5 }),
    () => {
      throw new Error();
    },
  ];
  for (const make of failures) {
    const { phone, source, clock } = await open({ resynced: (emit) => emit(make) });
    source.emit(make);
    clock.pass(10_000);
    // The maker fails at its turn and causes the resync. The source answers with the same maker,
    // which fails a second later as a repeat, and that is passed over in silence.
    assert.deepEqual([phone.heard(), source.resyncs], [['resync'], 1]);
    source.emit({ value: 1 });
    // Still number 1, because values that could not be sent use up no sequence number.
    assert.deepEqual(phone.heard(), [[1, 1]]);
  }
});

test('news while a value is made come after it', async () => {
  const { phone, source, clock } = await open();
  // Lets the first interval pass, so the maker below runs inside emit itself.
  clock.pass(1_000);
  source.emit(() => {
    source.emit({ value: 'later' });
    return { value: 'first' };
  });
  assert.deepEqual(phone.heard(), [[1, 'first']]);
  clock.pass(1_000);
  assert.deepEqual(phone.heard(), [[2, 'later']]);
});

test('a stream ends once, however often its source says so', async () => {
  const ends: { heard: string[]; end(stream: Awaited<ReturnType<typeof open>>): unknown }[] = [
    { heard: ['unavailable'], end: ({ source }) => source.end('unavailable') },
    { heard: ['internal'], end: ({ source }) => source.emit({ value: HUGE }) },
    { heard: ['internal'], end: ({ source }) => source.emit(() => ({ other: 1 })) },
    { heard: [], end: ({ phone, id }) => phone.unsubscribe(id) },
    {
      heard: ['not_found'],
      end: ({ source }) =>
        source.emit(() => {
          source.end('not_found');
          return { value: 1 };
        }),
    },
  ];
  for (const { heard, end } of ends) {
    const stream = await open();
    const { phone, source, clock, id } = stream;
    await end(stream);
    clock.pass(1_000);
    // Both calls come after the end and must change nothing, neither what was heard nor the count
    // of closings.
    source.end('denied');
    source.emit({ value: 2 });
    clock.pass(1_000);
    assert.deepEqual([phone.heard(), source.closings], [heard, 1]);
    // The id is free again once its stream has ended.
    assert.deepEqual(await phone.subscribe(id), [{ value: 0 }]);
  }
});
