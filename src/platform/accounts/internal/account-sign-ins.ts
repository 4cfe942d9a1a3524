import { randomUUID } from 'node:crypto';
import type { AccountSignIn } from '../../../shared/platform-contracts/accounts.ts';
import { untilAborted } from '../../network/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AccountCredentials } from './account.ts';
import type { AuthorizationBroker, ProviderAdapter, ProviderAuthorization, ProviderHttp } from './provider.ts';

const LIMIT_MS = 5 * 60_000;

export interface AccountSignInsDeps {
  broker: AuthorizationBroker;
  /** The status is another one now. */
  changed(): void;
  /** Refuses for a provider that is not there, like `http`. */
  provider(id: string): ProviderAdapter;
  http(id: string): ProviderHttp;
  connect(providerId: string, subject: string, label: string, credentials: AccountCredentials): { id: string };
  limitMs?: number;
}

interface Session {
  adapter: ProviderAdapter;
  controller: AbortController;
  /** For the owner to see: no code, no token and no text of the provider. */
  status: AccountSignIn;
}

/** The one sign-in that can wait for the browser. How it ended stays visible until the next one starts. */
export class AccountSignIns {
  readonly #deps: AccountSignInsDeps;
  #session: Session | null = null;
  #isClosed = false;

  constructor(deps: AccountSignInsDeps) {
    this.#deps = deps;
  }

  status(): { signIn: AccountSignIn | null } {
    this.#requireOpen();
    return { signIn: this.#session && { ...this.#session.status } };
  }

  start(providerId: string): { sessionId: string } {
    this.#requireOpen();
    if (this.#session?.status.state === 'waiting') throw unavailable('A sign-in is already waiting');
    const adapter = this.#deps.provider(providerId);
    if (!adapter.authorization) throw unavailable('This provider has no browser sign-in');
    const sessionId = randomUUID();
    const status: AccountSignIn = { sessionId, providerId, state: 'waiting', accountId: null, message: null };
    const session = { adapter, controller: new AbortController(), status };
    this.#session = session;
    this.#deps.changed();
    void this.#run(session, adapter.authorization);
    return { sessionId };
  }

  /** Without ids it stops whichever waits; one that does not match stops nothing. */
  cancel(sessionId?: string, providerId?: string): void {
    const session = this.#session;
    if (session?.status.state !== 'waiting') return;
    if (sessionId !== undefined && sessionId !== session.status.sessionId) return;
    if (providerId !== undefined && providerId !== session.status.providerId) return;
    session.controller.abort();
    this.#end(session, { state: 'canceled', message: 'Sign-in was stopped' });
  }

  /** Forgets how the last one ended, too. */
  reset(): void {
    this.cancel();
    this.#session = null;
    this.#deps.changed();
  }

  close(): void {
    this.cancel();
    this.#isClosed = true;
  }

  /** Never rejects: how it went is in the status. */
  async #run(session: Session, authorization: ProviderAuthorization): Promise<void> {
    const { broker, http, connect, limitMs = LIMIT_MS } = this.#deps;
    const { controller, status } = session;
    const { signal } = controller;
    const timer = setTimeout(() => controller.abort(), limitMs);
    try {
      const code = await broker.authorize(authorization, signal);
      this.#requireValid(session);
      const exchange = () => authorization.exchange(code, signal, http(status.providerId));
      const { subject, label, credentials } = await untilAborted(signal, exchange);
      this.#requireValid(session);
      const { id } = connect(status.providerId, subject, label, credentials);
      this.#end(session, { state: 'connected', accountId: id });
    } catch (error) {
      if (status.state !== 'waiting') return;
      const isDenied = error instanceof EntryError && error.code === 'denied';
      const message = isDenied ? 'Sign-in was refused' : 'Sign-in could not finish. Try again.';
      this.#end(session, { state: 'failed', message });
    } finally {
      clearTimeout(timer);
    }
  }

  /** A sign-in that no longer waits was stopped, and no later one can have started while it did. */
  #requireValid({ adapter, controller, status }: Session): void {
    const isValid =
      status.state === 'waiting' && !controller.signal.aborted && this.#deps.provider(status.providerId) === adapter;
    if (!isValid) throw unavailable('Sign-in was stopped');
  }

  #end({ status }: Session, end: Partial<AccountSignIn>): void {
    Object.assign(status, end);
    this.#deps.changed();
  }

  #requireOpen(): void {
    if (this.#isClosed) throw unavailable('Account sign-in is closed');
  }
}

function unavailable(text: string): EntryError {
  return new EntryError('unavailable', text);
}
