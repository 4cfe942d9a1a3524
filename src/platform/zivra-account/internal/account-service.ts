import { Listeners } from '../../../shared/listeners.ts';
import type { OnboardingStatus, ZivraSignInState } from '../../../shared/platform-contracts/zivra-account.ts';
import { isEmailAddress } from '../../../shared/zivra-account-contracts.ts';
import type { Logger } from '../../logging/index.ts';
import type { AccountSession, AccountStore } from './account-store.ts';
import { AccountError, type AccountTokens, type EmailSignInHandle } from './issuer-client.ts';

/** An access token that ends sooner might not live until the request arrives. */
const MIN_TOKEN_LIFE_MS = 60_000;

export interface IssuerPort {
  startEmail(email: string): Promise<EmailSignInHandle>;
  verifyCode(email: string, code: string): Promise<AccountTokens>;
  refresh(refreshToken: string): Promise<AccountTokens>;
  signOut(accessToken: string): Promise<void>;
}

type SignInError = NonNullable<ZivraSignInState['error']>;
type AccessToken = Pick<AccountTokens, 'accessToken' | 'expiresAt'>;

interface Attempt {
  email: string;
  handle: EmailSignInHandle;
}

/** The user's account with the makers of the program: one session, and at most one sign-in that waits. */
export class ZivraAccountService {
  readonly #issuer: IssuerPort;
  readonly #store: AccountStore;
  readonly #log: Logger;
  readonly #now: () => number;
  readonly #changes = new Listeners();
  #session: AccountSession | null;
  #access: AccessToken | null = null;
  #pending: Attempt | null = null;
  #error: SignInError | null = null;
  /** Grows whenever a sign-in starts, ends or is cancelled; a start that returns to another value came too late. */
  #generation = 0;
  #hasWarned = false;

  constructor(issuer: IssuerPort, store: AccountStore, log: Logger, now: () => number = Date.now) {
    this.#issuer = issuer;
    this.#store = store;
    this.#log = log;
    this.#now = now;
    this.#session = store.load();
  }

  status(): OnboardingStatus {
    const keyring = this.#store.problem();
    return {
      signedIn: this.#session !== null,
      email: this.#session?.email ?? null,
      done: this.#store.done(),
      ...(keyring && { keyring }),
    };
  }

  signInState(): ZivraSignInState {
    return { pending: this.#pending && 'email', email: this.#pending?.email ?? null, error: this.#error };
  }

  /** Called after every change of the status or the sign-in state. */
  listen(listener: () => void): () => void {
    return this.#changes.listen(listener);
  }

  async startEmailSignIn(email: string): Promise<ZivraSignInState> {
    const address = email.trim();
    if (!isEmailAddress(address)) return this.#fail('invalid_email');
    // Asked for again, the old code and link stay usable until the new ones are on their way.
    if (this.#pending?.email === address) this.#generation += 1;
    else this.#endAttempt();
    const generation = this.#generation;
    this.#error = null;

    let handle: EmailSignInHandle;
    try {
      handle = await this.#issuer.startEmail(address);
    } catch (error) {
      return generation === this.#generation ? this.#fail(errorCode(error, 'send_failed')) : this.signInState();
    }
    if (generation !== this.#generation) {
      handle.cancel();
      return this.signInState();
    }
    this.#pending?.handle.cancel();
    this.#pending = { email: address, handle };
    this.#error = null;
    this.#awaitLink(this.#pending);
    this.#changes.emit();
    return this.signInState();
  }

  async verifyCode(code: string): Promise<ZivraSignInState> {
    const attempt = this.#pending;
    if (!attempt) return this.#fail('timeout');
    let tokens: AccountTokens;
    try {
      tokens = await this.#issuer.verifyCode(attempt.email, code);
    } catch (error) {
      return this.#pending === attempt ? this.#fail(errorCode(error, 'exchange_failed')) : this.signInState();
    }
    if (this.#pending === attempt) this.#finish(attempt, tokens);
    return this.signInState();
  }

  cancelSignIn(): void {
    this.#endAttempt();
    this.#error = null;
    this.#changes.emit();
  }

  /** Throws while nobody is signed in. */
  complete(): OnboardingStatus {
    if (!this.#session) throw new Error('nobody is signed in');
    this.#store.setDone(true);
    this.#changes.emit();
    return this.status();
  }

  /**
   * Signed out here at once, or still signed in when it throws. The promise is that of the sign-out at the service and
   * never rejects.
   */
  signOut(): Promise<void> {
    const session = this.#session;
    const access = this.#access;
    this.reset();
    return session ? this.#signOutAtService(session, access) : Promise.resolve();
  }

  /** Forgets the account on this computer and tells the service nothing. */
  reset(): void {
    this.#store.clear(); // first: where that fails, the next start signs the user in again
    this.#endAttempt();
    this.#error = null;
    this.#session = null;
    this.#access = null;
    this.#changes.emit();
  }

  /** Takes over a session that was stored by another hand. */
  reload(): void {
    this.#session = this.#store.load();
    this.#access = null;
    this.#changes.emit();
  }

  close(): void {
    this.#endAttempt();
    this.#changes.clear();
  }

  #awaitLink(attempt: Attempt): void {
    const finish = (tokens: AccountTokens) => {
      if (this.#pending === attempt) this.#finish(attempt, tokens);
    };
    const fail = (error: unknown) => {
      if (this.#pending !== attempt || isCancelled(error)) return;
      this.#pending = null; // the generation stays, so that a resend on its way still takes over
      this.#fail(errorCode(error, 'callback_failed'));
    };
    void attempt.handle.session.then(finish, fail);
  }

  /** The code and the link of one attempt both lead here; the first wins. */
  #finish({ email }: Attempt, { accountId, refreshToken, ...tokens }: AccountTokens): void {
    this.#endAttempt();
    if (refreshToken === null) {
      this.#fail('exchange_failed');
      return;
    }
    this.#error = null;
    this.#session = { accountId, email: tokens.email ?? email, refreshToken };
    this.#access = tokens;
    this.#save(this.#session);
    this.#changes.emit();
  }

  #save(session: AccountSession): void {
    try {
      if (this.#store.save(session)) return;
    } catch {
      // Warned of below. What was thrown could quote the session.
    }
    if (this.#hasWarned) return;
    this.#hasWarned = true;
    this.#log.warn('Zivra account session kept in memory only: OS encryption is not available or failed');
  }

  async #signOutAtService({ refreshToken }: AccountSession, access: AccessToken | null): Promise<void> {
    try {
      const isFresh = access !== null && access.expiresAt - this.#now() > MIN_TOKEN_LIFE_MS;
      const { accessToken } = isFresh ? access : await this.#issuer.refresh(refreshToken);
      await this.#issuer.signOut(accessToken);
    } catch {
      // Offline, for example: the refresh token expires at the service by itself.
    }
  }

  /** Also without an attempt a start may be on its way, and that is discarded too. */
  #endAttempt(): void {
    this.#generation += 1;
    this.#pending?.handle.cancel();
    this.#pending = null;
  }

  #fail(error: SignInError): ZivraSignInState {
    this.#error = error;
    this.#changes.emit();
    return this.signInState();
  }
}

function errorCode(error: unknown, otherwise: SignInError): SignInError {
  return error instanceof AccountError && error.code !== 'cancelled' ? error.code : otherwise;
}

function isCancelled(error: unknown): boolean {
  return error instanceof AccountError && error.code === 'cancelled';
}
