import { setImmediate } from 'node:timers/promises';
import { INSTALL_CANCELED } from '../../../shared/platform-contracts/apps.ts';
import { EntryError } from '../../registry/index.ts';

const LIFETIME_MS = 300_000;
const MAX_OPERATIONS = 1_024;
const OPERATION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export class InstallCanceled extends EntryError {
  constructor() {
    super('unavailable', INSTALL_CANCELED);
  }
}

/** An install that the user can withdraw until it commits. */
export interface InstallOperation {
  /** Lets a cancellation that is on its way arrive. */
  checkpoint(): Promise<void>;
  /** From here on the install can no longer be canceled. */
  commit(): void;
  finish(): void;
}

interface Attempt {
  phase: 'awaited' | 'started' | 'committed' | 'finished';
  isCanceled: boolean;
  expiresAt: number;
}

/** The installs that the interface has named, so that it can cancel them, also before they begin. */
export class InstallOperations {
  readonly #now: () => number;
  readonly #attempts = new Map<string, Attempt>();

  constructor(now: () => number) {
    this.#now = now;
  }

  cancel(operationId: string): { state: 'cancel_requested' | 'already_finished' } {
    const attempt = this.#attempt(operationId);
    if (attempt.phase === 'committed' || attempt.phase === 'finished') return { state: 'already_finished' };
    attempt.isCanceled = true;
    return { state: 'cancel_requested' };
  }

  begin(operationId: string): InstallOperation {
    const attempt = this.#attempt(operationId);
    if (attempt.phase !== 'awaited') throw new EntryError('invalid_args', 'Review the app again.');
    attempt.phase = 'started';
    const refuseCanceled = () => {
      if (attempt.isCanceled) throw new InstallCanceled();
    };
    return {
      async checkpoint() {
        await setImmediate();
        refuseCanceled();
      },
      commit() {
        refuseCanceled();
        attempt.phase = 'committed';
      },
      finish: () => {
        attempt.phase = 'finished';
        attempt.expiresAt = this.#now() + LIFETIME_MS; // for a cancellation that comes late
      },
    };
  }

  #attempt(operationId: string): Attempt {
    if (!OPERATION_ID.test(operationId)) throw new EntryError('invalid_args');
    this.#forgetExpired();
    const known = this.#attempts.get(operationId);
    if (known) return known;
    if (this.#attempts.size >= MAX_OPERATIONS) throw new EntryError('rate_limited');
    const attempt: Attempt = { phase: 'awaited', isCanceled: false, expiresAt: this.#now() + LIFETIME_MS };
    this.#attempts.set(operationId, attempt);
    return attempt;
  }

  #forgetExpired(): void {
    for (const [id, { phase, expiresAt }] of this.#attempts) {
      if (expiresAt <= this.#now() && (phase === 'awaited' || phase === 'finished')) this.#attempts.delete(id);
    }
  }
}
