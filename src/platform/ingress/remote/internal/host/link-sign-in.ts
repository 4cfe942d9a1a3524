import type { RemoteStatusError } from '../../../../../shared/platform-contracts/remote-access.ts';
import { AccountError, type AccountTokens, type EmailSignInHandle } from '../../../../zivra-account/index.ts';

interface SignInDeps {
  /** Settles once the link is on its way. */
  signIn(email: string): Promise<EmailSignInHandle>;
  signOut(accessToken: string): Promise<void>;
  onChange(): void;
}

/** Signs in to the account by a link. The user can give it up at any moment. */
export class LinkSignIn {
  readonly #deps: SignInDeps;
  #phase: 'sending' | 'check_email' | null = null;
  #handle: EmailSignInHandle | null = null;
  /** A sign-in whose number has passed was cancelled. */
  #number = 0;

  constructor(deps: SignInDeps) {
    this.#deps = deps;
  }

  get phase(): 'sending' | 'check_email' | null {
    return this.#phase;
  }

  /** Gives what tells whether this attempt still counts. An earlier one does no longer. */
  begin(): () => boolean {
    const number = ++this.#number;
    return () => number === this.#number;
  }

  cancel(): void {
    this.#number++;
    this.#handle?.cancel();
    this.#handle = null;
    this.#phase = null;
    this.#deps.onChange();
  }

  /** Gives the session, why there is none, or null after a cancel. */
  async session(email: string, isCurrent: () => boolean): Promise<AccountTokens | RemoteStatusError | null> {
    const { signIn, signOut, onChange } = this.#deps;
    this.#phase = 'sending';
    onChange();
    try {
      const handle = await signIn(email);
      if (isCurrent()) {
        this.#handle = handle;
        this.#phase = 'check_email';
        onChange();
      } else handle.cancel();
      const session = await handle.session;
      if (isCurrent()) return session;
      void signOut(session.accessToken).catch(() => {});
      return null;
    } catch (error) {
      return isCurrent() ? statusErrorOf(error) : null;
    } finally {
      if (isCurrent()) {
        this.#handle = null;
        this.#phase = null;
      }
    }
  }
}

function statusErrorOf(error: unknown): RemoteStatusError | null {
  const code = error instanceof AccountError ? error.code : 'send_failed';
  if (code === 'cancelled') return null;
  if (code === 'invalid_email') return code;
  return code === 'timeout' ? 'sign_in_timeout' : 'sign_in_failed';
}
