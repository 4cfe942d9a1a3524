import { holds } from '../../../../shared/guarded.ts';
import { EntryError, type Invocation } from '../../../registry/index.ts';

const INVOCATION_POLL_MS = 25;

/** What a call may rest on. A test that throws refuses. */
export interface Authority {
  resource: Invocation['resource'];
  /** Nothing reports when a caller goes away, so this is polled and must be cheap. */
  isPresent(): boolean;
  /** Reads what the user decided, and is asked again whenever access or an entry has changed. */
  isGranted(): boolean;
}

/**
 * The authority of every call that runs at this moment. It is tested again and again while the call runs;
 * once lost it stays lost for that call, even when the grant comes back.
 */
export class CallInvocations {
  readonly #leases = new Set<InvocationLease>();
  #poll: NodeJS.Timeout | undefined;
  #closed = false;

  create(authority: Authority, parent?: AbortSignal): InvocationLease {
    const isPresent = () => !this.#closed && authority.isPresent();
    const lease = new InvocationLease({ ...authority, isPresent }, parent, () => this.#forget(lease));
    this.#leases.add(lease);
    this.#poll ??= setInterval(() => {
      for (const it of [...this.#leases]) it.checkPresence();
    }, INVOCATION_POLL_MS).unref();
    return lease;
  }

  recheck(): void {
    for (const lease of [...this.#leases]) lease.context.isLive();
  }

  /** No lease is live from now on. */
  close(): void {
    this.#closed = true;
    for (const lease of [...this.#leases]) lease.close();
  }

  #forget(lease: InvocationLease): void {
    this.#leases.delete(lease);
    if (this.#leases.size > 0) return;
    clearInterval(this.#poll);
    this.#poll = undefined;
  }
}

export class InvocationLease {
  /** What the handler receives. */
  readonly context: Invocation;
  readonly #authority: Authority;
  readonly #revocation = new AbortController();
  readonly #onClose: () => void;
  readonly #parent: AbortSignal | undefined;
  readonly #revoke = () => this.#revocation.abort();

  constructor(authority: Authority, parent: AbortSignal | undefined, onClose: () => void) {
    this.#authority = authority;
    this.#onClose = onClose;
    this.#parent = parent;
    const { resource } = authority;
    this.context = Object.freeze({
      resource: resource && Object.freeze({ ...resource }),
      signal: this.#revocation.signal,
      isLive: () => this.checkPresence() && this.#check(authority.isGranted),
    });
    if (parent?.aborted) this.#revoke();
    else parent?.addEventListener('abort', this.#revoke, { once: true });
  }

  checkPresence(): boolean {
    return this.#check(this.#authority.isPresent);
  }

  /** Gives up as soon as the authority is lost. The work itself goes on until it sees the signal. */
  async wait<Result>(run: () => Result | Promise<Result>): Promise<Result> {
    const { signal } = this.context;
    if (!this.context.isLive()) throw new EntryError('unauthorized');
    const revoked = Promise.withResolvers<never>();
    const refuse = () => revoked.reject(new EntryError('unauthorized'));
    signal.addEventListener('abort', refuse, { once: true });
    try {
      return await Promise.race([revoked.promise, Promise.try(run)]);
    } catch (error) {
      throw error instanceof Error ? error : new Error('Capability handler failed');
    } finally {
      signal.removeEventListener('abort', refuse);
    }
  }

  close(): void {
    this.#revoke();
    this.#parent?.removeEventListener('abort', this.#revoke);
    this.#onClose();
  }

  #check(test: () => boolean): boolean {
    const { signal } = this.#revocation;
    if (!signal.aborted && !holds(test)) this.#revoke();
    return !signal.aborted;
  }
}
