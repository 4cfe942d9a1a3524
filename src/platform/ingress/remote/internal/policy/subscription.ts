import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import type { ClockPort } from '../clock.ts';
import type { ApplicationMessage, ErrorCode } from '../protocol/messages.ts';
import type { Emitted, StreamSource } from './handlers.ts';
import { canCarry } from './outgoing.ts';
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
}

/**
 * One stream to a phone. Of the values that its source gives faster than they may go, only the newest is sent; where
 * one could not be sent at all, the phone is told to read again.
 */
export class Subscription {
  readonly #options: SubscriptionOptions;
  #seq = 0;
  #lastSentAt: number;
  #pending: { value: Emitted<unknown> } | null = null;
  #owesResync = false;
  #cancelTimer: (() => void) | null = null;
  #isStopped = false;

  /** Its source's first value has just been sent. */
  constructor(options: SubscriptionOptions) {
    this.#options = options;
    this.#lastSentAt = options.clock.steadyMs();
  }

  emit(value: Emitted<unknown>): void {
    if (this.#isStopped) return;
    this.#pending = { value };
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
    this.#options.source.close();
  }

  /** Sends what waits, as far as it may go now. */
  pump(): void {
    const { outbox, isLive, clock } = this.#options;
    if (this.#isStopped || this.#cancelTimer || !isLive()) return;
    if (this.#owesResync) {
      if (outbox.hasCredit()) this.#resync();
    } else if (this.#pending) {
      const wait = this.#lastSentAt + 1000 / this.#options.entry.limits.maxEventsPerSecond - clock.steadyMs();
      if (wait > 0) this.#pumpIn(wait);
      else if (outbox.hasCredit()) this.#send(this.#pending.value);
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
    source.resynced?.();
  }

  #send(emitted: Emitted<unknown>): void {
    const { id, entry, outbox, clock } = this.#options;
    this.#pending = null;
    const isBuilt = typeof emitted === 'function';
    const data = isBuilt ? built(emitted as () => unknown) : emitted;
    if (this.#isStopped) return; // the source can end while it makes the value
    if (data !== null && !matchesSchema(entry.result, data)) {
      this.fail('internal');
      return;
    }
    const event = { v: 1, type: 'event', subscriptionId: id, seq: this.#seq + 1, data: data as object } as const;
    if (data !== null && canCarry(event as ApplicationMessage, entry.limits.maxMessageBytes)) {
      this.#seq++;
      this.#lastSentAt = clock.steadyMs();
      outbox.send(event as ApplicationMessage);
    } else if (isBuilt) {
      this.#lastSentAt = clock.steadyMs(); // the request to read again takes the value's turn
      this.#resync();
    } else this.fail('internal');
  }
}

function built(make: () => unknown): unknown {
  try {
    return make() ?? null;
  } catch {
    return null;
  }
}
