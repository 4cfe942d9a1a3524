/*
 * Turns the calls of one phone into lookups, checks and answers on the session's outbox. A request
 * is matched to an entry that the phone's minor version may see, checked for its deadline,
 * arguments and rate, run, and answered with one result message. A subscribe call goes on as a
 * Subscription, which shares the session's clock, outbox and check for being live. Two maps hold
 * what is open, one for sources still being opened and one for running streams, and ending the
 * session empties both. Whether the session is live is asked again after awaited work, because it
 * may have ended meanwhile.
 */
import { randomUUID } from 'node:crypto';
import { cut } from '../../../../../shared/cut.ts';
import { errorKind } from '../../../../../shared/error-message.ts';
import { quietly } from '../../../../../shared/guarded.ts';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import { EntryError } from '../../../../registry/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import { type ApplicationMessage, ERROR_CODES, type ErrorCode } from '../protocol/messages.ts';
import type { Emitted, PhonePeer, SessionScope } from './handlers.ts';
import { asCarried } from './outgoing.ts';
import type { PhoneEntry, PhoneRegistry } from './phone-registry.ts';
import { type SessionOutbox, Subscription } from './subscription.ts';

/**
 * Running streams and those still being opened count together, so a burst of calls cannot pass the
 * limit while sources are slow to open.
 */
const MAX_SUBSCRIPTIONS = 16;
const RATE_WINDOW_MS = 60_000;
/** How far ahead a phone may date a change, and how much its clock may differ. */
const ACCEPT_MS = 60_000;
/**
 * Applied at both ends of a deadline: with the clock at 100_000, one from 95_000 up to 165_000 is
 * taken.
 */
const SKEW_MS = 5_000;
const MAX_TEXT = 300;
const RETRYABLE: readonly ErrorCode[] = ['rate_limited', 'unavailable'];

type Request = Extract<ApplicationMessage, { type: 'request' }>;
type Subscribe = Extract<ApplicationMessage, { type: 'subscribe' }>;
export type PhoneCall = Request | Subscribe | Extract<ApplicationMessage, { type: 'unsubscribe' }>;

type Outcome = { ok: true; data: unknown } | { ok: false; code: ErrorCode; text?: string | undefined };

/** The phone as the secure session names it. */
export interface VerifiedPeer {
  fingerprint: string;
  phoneInstallationId: string;
  routeId: string;
  sessionId: string;
  /** Of the process that holds the session. */
  generation: number;
}

interface PhoneSessionOptions {
  peer: VerifiedPeer;
  minor: number;
  registry: PhoneRegistry;
  clock: ClockPort;
  outbox: SessionOutbox;
  /** Whether the phone may still be served. Asked before and after everything. */
  isAllowed(): boolean;
  ended(): void;
  warn(text: string): void;
}

/** Serves the calls of one phone. Each gets one answer, or none once the session has ended. */
export class PhoneSession {
  readonly scope: SessionScope;
  readonly #options: PhoneSessionOptions;
  readonly #peer: PhonePeer;
  readonly #rates = new Map<string, { start: number; count: number }>();
  readonly #streams = new Map<string, Subscription>();
  /** Streams whose source is still being opened. */
  readonly #opening = new Map<string, object>();
  readonly #closeListeners = new Set<() => void>();
  /** What the wall clock would have shown when the steady one began, as of the session's start. */
  readonly #startedAtMs: number;
  #isOver = false;

  constructor(options: PhoneSessionOptions) {
    this.#options = options;
    // With a wall clock of 1_000_000 and a steady one of 400 this is 999_600. When the steady
    // clock shows 5_400, the sum is 1_005_000, whatever the wall clock has been set to since.
    this.#startedAtMs = options.clock.wallMs() - options.clock.steadyMs();
    this.scope = Object.freeze({
      id: randomUUID(),
      live: () => this.live(),
      onClose: (listener: () => void) => this.#onClose(listener),
    });
    const { fingerprint, phoneInstallationId } = options.peer;
    this.#peer = Object.freeze({ fingerprint, phoneInstallationId, session: this.scope, minor: options.minor });
  }

  get fingerprint(): string {
    return this.#peer.fingerprint;
  }

  get minor(): number {
    return this.#options.minor;
  }

  /** What the phone may call. */
  get entries(): { name: string; kind: PhoneEntry['kind']; since: number }[] {
    const visible = [...this.#options.registry.values()].filter((it) => it.since <= this.minor);
    return visible.map(({ name, kind, since }) => ({ name, kind, since }));
  }

  /** Nothing of the answer is remembered. A session that may not go on ends here. */
  live(): boolean {
    // Asking can end the session, so callers must expect streams and listeners to be gone
    // afterwards. end() sets its flag first, hence a listener that asks again gets false and does
    // not start a second ending.
    if (!this.#isOver && !this.#options.isAllowed()) this.end();
    return !this.#isOver;
  }

  async handle(message: PhoneCall): Promise<void> {
    if (!this.live()) return;
    if (message.type === 'request') await this.#request(message);
    else if (message.type === 'subscribe') await this.#subscribe(message);
    else this.#unsubscribe(message.subscriptionId);
  }

  creditAvailable(): void {
    // Goes through a copy, because a pump can fail a stream and so delete it from the map. One
    // that was stopped earlier in the loop returns from pump without sending.
    if (this.live()) for (const stream of [...this.#streams.values()]) stream.pump();
  }

  end(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    // An #open that still awaits its source finds its mark gone, sends no answer and closes the
    // source itself.
    this.#opening.clear();
    for (const stream of this.#streams.values()) stream.stop();
    this.#streams.clear();
    // Copied and cleared before they run: a listener added by another one meets #isOver and takes
    // the late path of #onClose instead of joining this loop.
    const listeners = [...this.#closeListeners];
    this.#closeListeners.clear();
    for (const listener of listeners) quietly(listener);
    this.#options.ended();
    this.#options.outbox.close();
  }

  #onClose(listener: () => void): () => void {
    if (this.#isOver) {
      // A listener that comes too late still runs, but in a microtask, so that its caller has the
      // returned function in hand first. That function can no longer cancel it.
      queueMicrotask(() => quietly(listener));
      return () => {};
    }
    this.#closeListeners.add(listener);
    return () => void this.#closeListeners.delete(listener);
  }

  #find(name: string): PhoneEntry | undefined {
    const entry = this.#options.registry.get(name);
    return entry && entry.since <= this.minor ? entry : undefined;
  }

  async #request(message: Request): Promise<void> {
    const { requestId, action, args, requestKey } = message;
    const entry = this.#find(action);
    // An unknown name, an entry too new for the phone, a stream asked for as a request and a
    // foreign session id all get the same code, so the phone cannot tell them apart.
    if (!entry || entry.kind === 'subscribe' || message.sessionId !== this.#options.peer.sessionId) {
      this.#refuse(requestId, 'unauthorized');
      return;
    }
    // Comes before #admits, so a malformed or expired call uses up none of the entry's calls per
    // minute.
    const refusal = refusalOf(entry, message, this.#desktopTimes());
    if (refusal) this.#refuse(requestId, refusal);
    else if (!this.#admits(entry)) this.#refuse(requestId, 'rate_limited');
    else {
      // The async wrapper turns a synchronous throw of the entry into a rejection, and #settled
      // makes an outcome of it.
      const outcome = await this.#settled(entry, async () =>
        entry.kind === 'read' ? entry.read(args, this.#peer) : entry.run(args, this.#peer, requestKey),
      );
      if (this.live()) this.#answer(requestId, entry, outcome);
    }
  }

  async #subscribe({ requestId: id, action, args }: Subscribe): Promise<void> {
    const entry = this.#find(action);
    if (entry?.kind !== 'subscribe') this.#refuse(id, 'unauthorized');
    else if (!matchesSchema(entry.args, args)) this.#refuse(id, 'invalid_args');
    else if (this.#streams.has(id) || this.#opening.has(id)) this.#refuse(id, 'request_conflict');
    else if (this.#streams.size + this.#opening.size >= MAX_SUBSCRIPTIONS || !this.#admits(entry)) {
      this.#refuse(id, 'rate_limited');
    } else await this.#open(id, entry, args);
  }

  async #open(id: string, entry: Extract<PhoneEntry, { kind: 'subscribe' }>, args: unknown): Promise<void> {
    // An object of its own marks this attempt. If the phone unsubscribes and subscribes again with
    // the same id while the source opens, the map holds another object, and the first attempt
    // leaves the second one alone.
    const opening = {};
    this.#opening.set(id, opening);
    let stream: Subscription | null = null;
    // The source may emit or end before its stream exists. Of early values the newest is kept; an
    // early end turns the first answer into a refusal.
    let early: { value: Emitted<unknown> } | null = null;
    let endCode: ErrorCode | null = null;
    const emit = (value: Emitted<unknown>) => {
      if (stream) stream.emit(value);
      else early = { value };
    };
    const end = (code: ErrorCode) => {
      if (stream) stream.fail(code);
      else endCode = code;
    };
    const outcome = await this.#settled(entry, async () => entry.open(args, this.#peer, emit, end));
    const isWanted = this.#opening.get(id) === opening;
    if (isWanted) this.#opening.delete(id);
    if (!outcome.ok) {
      if (isWanted && this.live()) this.#answer(id, entry, outcome);
      return;
    }
    const source = outcome.data as ConstructorParameters<typeof Subscription>[0]['source'];
    const isOpen =
      isWanted &&
      this.live() &&
      this.#answer(id, entry, endCode ? { ok: false, code: endCode } : { ok: true, data: source.initial });
    if (!isOpen) {
      // No Subscription will own this source, so it must be closed here or it would stay open.
      quietly(() => source.close());
      return;
    }
    const { clock, outbox, warn } = this.#options;
    stream = new Subscription({
      ...{ id, entry, source, clock, outbox, warn, isLive: () => this.live() },
      // The id is freed before the phone hears of the end. The news goes out as an error result
      // under the id of the subscribe call, which also names the stream.
      ended: (code) => {
        this.#streams.delete(id);
        if (this.live()) this.#refuse(id, code);
      },
    });
    this.#streams.set(id, stream);
    // Has to follow the entry in the map: if the value fails the stream at once, ended() deletes
    // it there. The other way round, a stopped stream would be stored and keep its id taken.
    if (early) stream.emit((early as { value: Emitted<unknown> }).value);
  }

  #unsubscribe(id: string): void {
    this.#opening.delete(id);
    this.#streams.get(id)?.stop();
    this.#streams.delete(id);
  }

  /** The clock can be set while the phone still goes by the time that it was told when it came. */
  #desktopTimes(): number[] {
    const { clock } = this.#options;
    return [clock.wallMs(), this.#startedAtMs + clock.steadyMs()];
  }

  /**
   * Counts by entry name from the first call of a window. With a limit of 2, calls at 0 s and 10 s
   * pass, one at 20 s is refused, and one at 60 s opens a new window. Refused calls are not
   * counted.
   */
  #admits({ name, limits }: PhoneEntry): boolean {
    const now = this.#options.clock.steadyMs();
    const window = this.#rates.get(name);
    if (!window || now - window.start >= RATE_WINDOW_MS) this.#rates.set(name, { start: now, count: 1 });
    else if (window.count >= limits.maxPerMinute) return false;
    else window.count++;
    return true;
  }

  /** Of a failure, only a refusal may carry a text. */
  async #settled({ name }: PhoneEntry, work: () => Promise<unknown>): Promise<Outcome> {
    try {
      // The await must stay inside the try, or a rejection would pass the catch by.
      return { ok: true, data: await work() };
    } catch (error) {
      if (error instanceof EntryError && ERROR_CODES.includes(error.code)) {
        return { ok: false, code: error.code, text: error.userMessage && cut(error.userMessage, MAX_TEXT) };
      }
      this.#options.warn(`${name} failed for a phone (${errorKind(error)})`);
      return { ok: false, code: 'internal' };
    }
  }

  /** Whether it was the answer that the phone hoped for. */
  #answer(requestId: string, entry: PhoneEntry, outcome: Outcome): boolean {
    if (!outcome.ok) {
      this.#refuse(requestId, outcome.code, outcome.text);
      return false;
    }
    const { data } = outcome;
    const message = { v: 1, type: 'result', requestId, outcome: 'ok', data };
    const answer = matchesSchema(entry.result, data) && asCarried(message, entry.limits.maxMessageBytes);
    if (answer) {
      this.#options.outbox.send(answer);
      return true;
    }
    this.#options.warn(`${entry.name}: a phone cannot be sent its result`);
    this.#refuse(requestId, 'internal');
    return false;
  }

  #refuse(requestId: string, code: ErrorCode, text?: string): void {
    const error = { code, retryable: RETRYABLE.includes(code), ...(text && { message: text }) };
    this.#options.outbox.send({ v: 1, type: 'result', requestId, outcome: 'error', error });
  }
}

function refusalOf(entry: PhoneEntry, message: Request, desktopTimes: number[]): ErrorCode | null {
  const { acceptBy, requestKey, args } = message;
  if (entry.kind === 'mutate') {
    // A missing deadline becomes NaN and so fails as invalid_args, like one that cannot be parsed.
    const latest = acceptBy === undefined ? Number.NaN : Date.parse(acceptBy);
    const isTime = !Number.isNaN(latest) && new Date(latest).toISOString() === acceptBy; // February has no 30th
    const isSoon = (now: number) => latest <= now + ACCEPT_MS + SKEW_MS;
    if (!isTime || !desktopTimes.some(isSoon)) return 'invalid_args';
    // One and the same reading must find the deadline both near and not yet past. With readings of
    // 1_000_000 and 4_600_000, a deadline of 2_000_000 is too far ahead for the first and past for
    // the second, so it has expired.
    if (!desktopTimes.some((now) => isSoon(now) && latest >= now - SKEW_MS)) return 'deadline_expired';
  } else if (acceptBy !== undefined || requestKey !== undefined) return 'invalid_args';
  return matchesSchema(entry.args, args) ? null : 'invalid_args';
}
