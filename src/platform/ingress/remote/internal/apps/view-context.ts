import { randomUUID } from 'node:crypto';
import { EntryError } from '../../../../registry/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import { MOBILE_LIMITS } from '../phone-entries/fields.ts';
import type { PhonePeer } from '../policy/handlers.ts';

const { callBurst, callsPerMinute } = MOBILE_LIMITS;

/** An app's files, as its revision was installed. */
export interface PhonePackage {
  revision: string;
  definition: { views: readonly { name: string; entry: string }[] };
  files(): { key: string; mime: string; size: number; sha256: string }[];
  asset(key: string): { mime: string; body: Uint8Array } | undefined;
}

interface ViewOptions {
  peer: PhonePeer;
  appId: string;
  view: string;
  revision: string;
  loader: 'native' | 'web';
  /** The entries of the user interface that it may call. */
  platformScope: readonly string[];
  /** Of its streams on the desktop. */
  owner: number;
  /** Of a view that the phone loads. */
  files: PhonePackage | null;
  clock: ClockPort;
  ended(): void;
}

/** One view of an app that a phone has open. It is good for this phone's session and this revision of the app alone. */
export class ViewContext {
  readonly id = randomUUID();
  readonly options: ViewOptions;
  readonly #ending = new AbortController();
  readonly #stopListening: () => void;
  #tokens: number = callBurst;
  #refilledAt: number;

  constructor(options: ViewOptions) {
    this.options = options;
    this.#refilledAt = options.clock.steadyMs();
    this.#stopListening = options.peer.session.onClose(() => this.end());
  }

  /** Aborts with the view. */
  get signal(): AbortSignal {
    return this.#ending.signal;
  }

  isOf(peer: PhonePeer): boolean {
    const { fingerprint, session } = this.options.peer;
    return fingerprint === peer.fingerprint && session.id === peer.session.id && !this.signal.aborted;
  }

  /** Each call takes a token, and they come back at their own pace. */
  admitCall(): void {
    const now = this.options.clock.steadyMs();
    this.#tokens = Math.min(callBurst, this.#tokens + ((now - this.#refilledAt) / 60_000) * callsPerMinute);
    this.#refilledAt = now;
    if (this.#tokens < 1) throw new EntryError('rate_limited');
    this.#tokens--;
  }

  end(): void {
    if (this.signal.aborted) return;
    this.#ending.abort();
    this.#stopListening();
    this.options.ended();
  }
}
