import { errorKind } from '../../../../../shared/error-message.ts';
import { quietly } from '../../../../../shared/guarded.ts';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import type { ApplicationMessage, ErrorCode } from '../protocol/messages.ts';
import type { Emitted, StreamSource } from './handlers.ts';
import { asCarried } from './outgoing.ts';
import type { PhoneEntry } from './phone-registry.ts';

/** The way of a session's answers to its phone. */
export interface SessionOutbox {
  /** Neither throws nor drops anything while the session lasts. */
  send(message: ApplicationMessage): void;
  hasCredit(): boolean;
  /** Ends the route. */
  close(): void;
}

interface SubscriptionOptions {
  id: string;
  entry: Extract<PhoneEntry, { kind: 'subscribe' }>;
  source: StreamSource<unknown>;
  clock: ClockPort;
  outbox: SessionOutbox;
  isLive(): boolean;
  /** The stream has ended by itself. */
  ended(code: ErrorCode): void;
  warn(text: string): void;
}

/**
 * One stream to a phone. Of the values that its source gives faster than they may go, only the newest is sent; where
 * one could not be sent at all, the phone is told to read again.
 */
export class Subscription {
  readonly #options: SubscriptionOptions;
  #seq = 0;
  #lastSentAt: number;
  /** `isRepeat`: the source answered a request to read again with it. */
  #pending: { value: Emitted<unknown>; isRepeat: boolean } | null = null;
  #owesResync = false;
  #isTellingSource = false;
  #isBuilding = false;
  #cancelTimer: (() => void) | null = null;
  #isStopped = false;

  /** Its source's first value has just been sent. */
  constructor(options: SubscriptionOptions) {
    this.#options = options;
    this.#lastSentAt = options.clock.steadyMs();
  }

  emit(value: Emitted<unknown>): void {
    if (this.#isStopped) return;
    this.#pending = { value, isRepeat: this.#isTellingSource };
    this.pump();
  }

  fail(code: ErrorCode): void {
    if (this.#isStopped) return;
    this.stop();
    this.#options.ended(code);
  }

  stop(): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#cancelTimer?.();
    this.#pending = null;
    quietly(() => this.#options.source.close());
  }

  /** Sends what waits, as far as it may go now. */
  pump(): void {
    const { outbox, isLive, clock } = this.#options;
    if (this.#isStopped || this.#isBuilding || this.#cancelTimer || !isLive()) return;
    if (this.#owesResync) {
      if (outbox.hasCredit()) this.#resync();
    } else if (this.#pending) {
      const wait = this.#lastSentAt + 1000 / this.#options.entry.limits.maxEventsPerSecond - clock.steadyMs();
      if (wait > 0) this.#pumpIn(wait);
      else if (outbox.hasCredit()) this.#send(this.#pending);
      else {
        this.#pending = null;
        this.#owesResync = true;
      }
    }
  }

  #pumpIn(ms: number): void {
    this.#cancelTimer = this.#options.clock.setTimer(Math.ceil(ms), () => {
      this.#cancelTimer = null;
      this.pump();
    });
  }

  #resync(): void {
    const { id, outbox, source } = this.#options;
    this.#owesResync = false;
    this.#pending = null;
    outbox.send({ v: 1, type: 'resync', subscriptionId: id });
    this.#isTellingSource = true;
    quietly(() => source.resynced?.());
    this.#isTellingSource = false;
  }

  #send({ value, isRepeat }: { value: Emitted<unknown>; isRepeat: boolean }): void {
    const { id, entry, outbox, clock, warn } = this.#options;
    this.#pending = null;
    const isBuilt = typeof value === 'function';
    const data = isBuilt ? this.#build(value as () => unknown) : value;
    if (this.#isStopped) return; // the source can end while it makes the value
    this.#lastSentAt = clock.steadyMs(); // also a value that is no news, or a request to read again, takes its turn
    if (data === undefined) {
      this.pump(); // the source can have news while it looks for some
      return;
    }
    const isSound = data === null || matchesSchema(entry.result, data);
    const message = { v: 1, type: 'event', subscriptionId: id, seq: this.#seq + 1, data };
    const event = isSound && asCarried(message, entry.limits.maxMessageBytes);
    if (!event && data !== null) warn(`${entry.name}: a phone cannot be sent its value`);
    if (event) {
      this.#seq++;
      outbox.send(event);
    } else if (!isBuilt || !isSound) this.fail('internal');
    // The phone has been told already when the same state fails once more; else that would go on for ever.
    else if (!isRepeat) this.#resync();
    if (this.#pending) this.pump(); // the source had news while it made the value
  }

  /** The value can change, or the stream end, while its source makes it. */
  #build(make: () => unknown): unknown {
    this.#isBuilding = true;
    try {
      return make();
    } catch (error) {
      this.#options.warn(`${this.#options.entry.name} failed for a phone (${errorKind(error)})`);
      return null;
    } finally {
      this.#isBuilding = false;
    }
  }
}
