/*
 * Wires a real Dispatcher to played parts, so that a test can drive one phone session without a
 * socket or a running clock. Messages go in through the session's `handle`, and what comes back
 * lands in a private list through the `send` callback. `heard` drains that list in a short form,
 * and `request` and `subscribe` do so after one turn of the event loop. A test steers the outcome
 * by changing `answer`, `open`, `desktop`, `route` or the clock between calls, as the callbacks
 * read these afresh each time.
 */
import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import Type from 'typebox';
import { closed, JsonObject } from '../../../../../shared/sdk/schemas.ts';
import { PlayedClock } from '../connector/testing-clock.ts';
import type { ApplicationMessage, ErrorCode } from '../protocol/messages.ts';
import { Dispatcher } from './dispatcher.ts';
import type { Emit, PhonePeer, StreamSource } from './handlers.ts';
import type { PhoneEntry, PhoneRegistry } from './phone-registry.ts';
import type { PhoneSession } from './phone-session.ts';

export const SESSION_ID = 'A'.repeat(43);
export const BUDGET = 1_000;
export const RATE = 10;

type Open = (
  emit: Emit<unknown>,
  end: (code: ErrorCode) => void,
) => StreamSource<unknown> | Promise<StreamSource<unknown>>;

/** A phone in a session whose time, way and permission are played. It may call three entries. */
export class PlayedSession {
  readonly clock = new PlayedClock();
  readonly desktop = { isReady: true, isPaired: true, generation: 1 };
  readonly warnings: string[] = [];
  /**
   * `hasCredit` is what the dispatcher is told when it asks; `closings` counts how often it closed
   * the route.
   */
  readonly route = { hasCredit: true, closings: 0 };
  readonly session: PhoneSession;
  readonly dispatcher: Dispatcher;
  /**
   * Serves the two reads and the change alike. May be replaced at any time, since the entries look
   * it up on `this` when they run.
   */
  answer: (peer: PhonePeer) => unknown = () => ({ value: 1 });
  open: Open = () => ({ initial: { value: 0 }, close() {} });
  #sent: ApplicationMessage[] = [];

  constructor({ minor = 10 } = {}) {
    this.dispatcher = new Dispatcher({
      ...{ registry: this.#registry(), clock: this.clock },
      policy: { ready: () => this.desktop.isReady, peerActive: () => this.desktop.isPaired },
      connectorGeneration: () => this.desktop.generation,
      warn: (text) => void this.warnings.push(text),
    });
    const ids = { phoneInstallationId: randomUUID(), routeId: randomUUID(), sessionId: SESSION_ID };
    // The generation given here equals the one `desktop` starts with; a test that raises
    // `desktop.generation` makes the two differ.
    const opening = this.dispatcher.openSession({ fingerprint: 'f', ...ids, generation: 1 }, minor, {
      send: (message) => void this.#sent.push(message),
      hasCredit: () => this.route.hasCredit,
      close: () => void this.route.closings++,
    });
    // A refused opening fails the constructor, so `session` is set on every instance a test gets
    // hold of.
    if (!opening.ok) throw new Error(opening.reason);
    this.session = opening.session;
  }

  /** What went to the phone since the last call, in short. */
  heard(): unknown[] {
    const sent = this.#sent;
    // A fresh list takes over, so that each message is reported by one call only.
    this.#sent = [];
    // An event with seq 3 and value 5 becomes `[3, 5]`, a good result its data, an error its
    // message or else its code, and anything else its type.
    return sent.map((it) => {
      if (it.type === 'event') return [it.seq, it.data.value];
      if (it.type !== 'result') return it.type;
      return it.outcome === 'ok' ? it.data : (it.error.message ?? it.error.code);
    });
  }

  /** The same, once everything that can go on has done so. */
  async settled(): Promise<unknown[]> {
    // Pending promise callbacks run before this resolves. Work that waits for a real timer is not
    // waited for.
    await setImmediate();
    return this.heard();
  }

  async request(action: string, more: object = {}): Promise<unknown[]> {
    const call = { sessionId: SESSION_ID, requestId: randomUUID(), action, args: {} };
    // Not awaited, so that a test can go on while an answer is held back. `more` comes last and
    // may replace any field, such as `args` or `sessionId`.
    void this.session.handle({ v: 1, type: 'request', ...call, ...more });
    return this.settled();
  }

  async subscribe(requestId: string = randomUUID(), action = 'test.watch'): Promise<unknown[]> {
    void this.session.handle({ v: 1, type: 'subscribe', requestId, action, args: {} });
    return this.settled();
  }

  async unsubscribe(subscriptionId: string): Promise<void> {
    await this.session.handle({ v: 1, type: 'unsubscribe', subscriptionId });
  }

  /** The time in so many milliseconds, as the desktop sees it now. */
  in(ms: number): string {
    // Gives the three digits of milliseconds that the Timestamp pattern demands; a negative number
    // gives a time gone by.
    return new Date(this.clock.wallMs() + ms).toISOString();
  }

  #registry(): PhoneRegistry {
    const limits = { maxPerMinute: RATE, maxMessageBytes: BUDGET, maxEventsPerSecond: 1 };
    const base = {
      since: 0,
      args: closed({}),
      result: closed({ value: Type.Unknown(), more: Type.Optional(JsonObject) }),
    };
    const run = (_args: unknown, peer: PhonePeer) => this.answer(peer);
    // `test.new` alone has a `since` above 0. The default minor of 10 is past its 7; `minor: 6`
    // plays a phone that is older.
    const entries: PhoneEntry[] = [
      { ...base, name: 'test.read', kind: 'read', limits, read: run },
      { ...base, name: 'test.change', kind: 'mutate', limits, run },
      { ...base, name: 'test.new', since: 7, kind: 'read', limits, read: run },
      {
        ...{ ...base, name: 'test.watch', kind: 'subscribe', limits: { ...limits, maxPerMinute: 100 } },
        open: (_args, _peer, emit, end) => this.open(emit, end),
      },
    ];
    return new Map(entries.map((entry) => [entry.name, entry]));
  }
}
