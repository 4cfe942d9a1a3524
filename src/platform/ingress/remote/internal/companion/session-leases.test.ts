/*
 * Plays a phone and a holder against SessionLeases, so that the leases and the requests behind
 * them are tested together. A test opens a session, asks through the listed lease and then changes
 * shared flags, fires listeners or moves the played clock. The answers are gathered in an array
 * rather than awaited, which shows both that a question still waits and that it ends no more than
 * once. Messages to the phone are recorded, and reading them empties the record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import Type from 'typebox';
import { closed, integer } from '../../../../../shared/sdk/schemas.ts';
import { PlayedClock } from '../connector/testing-clock.ts';
import type { CompanionOperation } from '../protocol/health-operations.ts';
import type { ApplicationMessage } from '../protocol/messages.ts';
import type { CompanionAnswer } from './companion-lease.ts';
import { SessionLeases } from './session-leases.ts';

/**
 * The default phone speaks minor 10 and passes `since` 6. A count of 30 fits the result schema but
 * not acceptsResult, which makes the two checks tell apart.
 */
const OPERATION: CompanionOperation = {
  ...{ action: 'test.ask', since: 6 },
  args: closed({ text: Type.String() }),
  result: closed({ count: integer(0), text: Type.Optional(Type.String()) }),
  acceptsResult: (result) => (result as { count: number }).count < 10,
};
const PHONE = {
  ...{ environment: 'development', accountId: 'a', desktopId: 'd', phoneInstallationId: 'p', fingerprint: 'f' },
  ...{ routeId: 'r', generation: 1 },
};

/** A phone that comes with a session, and what a holder asks of it. */
class Asked {
  readonly clock = new PlayedClock();
  readonly leases = new SessionLeases();
  /**
   * The callbacks read these flags at each call, so a test can change them in the middle of a
   * session without any event. With `takes` false, sending reports that nobody took the message.
   */
  readonly session = { isLive: true, isAuthorized: true, listeners: new Set<() => void>(), takes: true };
  readonly authority = { signal: new AbortController(), isLive: true };
  #sent: ApplicationMessage[] = [];
  #requestId = '';

  constructor({ minor = 10 } = {}) {
    this.come({ minor });
  }

  /**
   * Called again, it brings the same phoneInstallationId, so the new session takes the place of
   * the one before.
   */
  come({ sessionId = 's', minor = 10 } = {}): void {
    const { session, clock } = this;
    const scope = {
      id: sessionId,
      live: () => session.isLive,
      onClose(listener: () => void) {
        session.listeners.add(listener);
        return () => void session.listeners.delete(listener);
      },
    };
    this.leases.open({ ...PHONE, sessionId, minor }, scope, () => session.isAuthorized, {
      clock,
      send: (message) => session.takes && this.#sent.push(message) > 0,
    });
  }

  async ask(args: object = { text: '' }, operation = OPERATION): Promise<CompanionAnswer[]> {
    const { authority, leases } = this;
    const answers: CompanionAnswer[] = [];
    const [lease] = leases.list();
    const right = { signal: authority.signal.signal, isLive: () => authority.isLive };
    // The promise is not awaited, since a waiting question would hold up the test. The returned
    // array is filled later, when the question ends.
    void lease!.request(operation, args, right).then((it) => answers.push(it));
    // Lets pending promise callbacks run, so a refusal is already in the array on return.
    await setImmediate();
    return answers;
  }

  reply(data: Record<string, unknown>, sessionId = 's'): void {
    // The remembered id lets a test answer the same question again after the record has been
    // emptied.
    const requestId = this.#requestId || this.sent().requestId;
    this.leases.receive('r', sessionId, { v: 1, type: 'source.result', sessionId, requestId, outcome: 'ok', data });
  }

  sent(): { types: string[]; requestId: string } {
    const sent = this.#sent;
    this.#sent = [];
    // The id outlives the record: a later batch that holds only a cancel message leaves it as it
    // was.
    for (const it of sent) if (it.type === 'source.request') this.#requestId = it.requestId;
    return { types: sent.map(({ type }) => type), requestId: this.#requestId };
  }
}

/**
 * Each row changes one thing about a question that would otherwise be sent. What a row leaves out
 * falls back to the defaults of Asked and OPERATION.
 */
const refusals: {
  name: string;
  code: string;
  minor?: number;
  args?: object;
  operation?: Partial<CompanionOperation>;
}[] = [
  { name: 'a phone that is too old for any question', code: 'upgrade_required', minor: 4, operation: { since: 1 } },
  { name: 'a phone that is too old for this question', code: 'upgrade_required', minor: 5 },
  { name: 'other arguments', code: 'invalid_args', args: {} },
  { name: 'more than fits', code: 'invalid_args', args: { text: 'a'.repeat(8_192) } },
  { name: 'half a character', code: 'invalid_args', args: { text: '\ud83d' } },
  { name: 'an open schema', code: 'invalid_args', operation: { args: Type.Object({ text: Type.String() }) } },
  { name: 'a wrong name', code: 'invalid_args', operation: { action: 'Ask' } },
  { name: 'refused arguments', code: 'invalid_args', operation: { acceptsArgs: () => false } },
];

for (const { name, code, minor, args, operation } of refusals) {
  test(`nothing is asked with ${name}`, async () => {
    const phone = new Asked({ minor });
    assert.deepEqual(await phone.ask(args, { ...OPERATION, ...operation }), [{ ok: false, code }]);
    assert.deepEqual(phone.sent().types, []);
  });
}

/**
 * `cancels` marks the ends after which the phone is told to stop. That needs a live session, so
 * the ends with code 'unavailable' send nothing.
 */
const ends: { name: string; end(phone: Asked): void; code?: string; cancels?: boolean }[] = [
  { name: 'an answer', end: (phone) => phone.reply({ count: 3 }) },
  { name: 'an answer that does not fit', end: (phone) => phone.reply({ count: 30 }), code: 'internal' },
  {
    name: 'an answer that is too long',
    end: (phone) => phone.reply({ count: 3, text: 'a'.repeat(32_768) }),
    code: 'internal',
  },
  { name: 'time', end: ({ clock }) => clock.pass(15_000), code: 'deadline_expired', cancels: true },
  { name: 'the holder', end: ({ authority }) => authority.signal.abort(), code: 'denied', cancels: true },
  {
    name: 'a right that vanishes without a word',
    end({ authority, clock }) {
      // No abort event goes with this, so only the repeating 25 ms check can notice it.
      authority.isLive = false;
      clock.pass(25);
    },
    ...{ code: 'denied', cancels: true },
  },
  {
    name: 'a phone that is removed without a word',
    end({ session, clock }) {
      session.isAuthorized = false;
      clock.pass(25);
    },
    code: 'unavailable',
  },
  {
    name: 'the end of the session',
    end({ session }) {
      for (const listener of session.listeners) listener();
    },
    code: 'unavailable',
  },
  { name: 'a newer session', end: (phone) => phone.come({ sessionId: 'newer' }), code: 'unavailable' },
  { name: 'the end of the program', end: ({ leases }) => leases.close(), code: 'unavailable' },
];

for (const { name, end, code, cancels } of ends) {
  test(`a question is ended once by ${name}`, async () => {
    const phone = new Asked();
    const answers = await phone.ask();
    // An hour on the wall's clock must not use up the deadline, which is measured on the steady
    // one.
    phone.clock.moveWall(3_600_000);
    // Stops at 14,974 ms. The rows that pass 25 ms more reach 14,999, one short of the deadline of
    // 15,000, so their code cannot come from the deadline.
    phone.clock.pass(14_999 - 25);
    assert.deepEqual([answers, phone.sent().types], [[], ['source.request']]);
    end(phone);
    // For the first row this is a second answer, for the others a late one. Neither it nor the
    // time that follows may change the result.
    phone.reply({ count: 4 });
    phone.clock.pass(20_000);
    await setImmediate();
    assert.deepEqual(answers, [code ? { ok: false, code } : { ok: true, data: { count: 3 } }]);
    assert.deepEqual(phone.sent().types, cancels ? ['source.cancel'] : []);
  });
}

test('four questions wait at a time, and one that nobody takes does not', async () => {
  const phone = new Asked();
  phone.session.takes = false;
  // A question that could not be sent must give its place back, or only three of the four below
  // would be able to wait.
  assert.deepEqual(await phone.ask(), [{ ok: false, code: 'unavailable' }]);
  phone.session.takes = true;
  for (let count = 0; count < 4; count++) assert.deepEqual(await phone.ask(), []);
  assert.deepEqual(await phone.ask(), [{ ok: false, code: 'rate_limited' }]);
});

test('a phone counts once, with its newest session, until the program quits', () => {
  const phone = new Asked();
  const { leases } = phone;
  const [first] = leases.list();
  phone.come({ sessionId: 'newer' });
  const [second, ...more] = leases.list();
  assert.deepEqual([first!.signal.aborted, second!.signal.aborted, more], [true, false, []]);
  leases.close();
  assert.ok(second!.signal.aborted);
  // Opening after the close is ignored, so the list stays empty.
  phone.come();
  assert.deepEqual(leases.list(), []);
});
