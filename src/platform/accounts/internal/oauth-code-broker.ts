/*
 * Runs one sign-in per `authorize` call: it makes fresh secrets, opens a loopback listener, hands
 * the consent URL to the browser opener and waits for the listener's code. An abort, the time
 * limit and a failing opener all go through `listener.fail`, so a single wait on `listener.code`
 * covers them.
 */
import { randomBytes } from 'node:crypto';
import { EntryError } from '../../registry/index.ts';
import { authorizationUrl } from './authorization-url.ts';
import { CallbackListener, LONGEST_REDIRECT_URI } from './callback-listener.ts';
import type { AuthorizationBroker, AuthorizationCode, AuthorizationConfig } from './provider.ts';

const LIMIT_MS = 5 * 60_000;

/** Sends the user to a provider's consent page and receives the code with which the browser comes back. */
export class OAuthCodeBroker implements AuthorizationBroker {
  readonly #openExternal: (url: string) => Promise<void>;
  readonly #limitMs: number;

  constructor(openExternal: (url: string) => Promise<void>, limitMs = LIMIT_MS) {
    this.#openExternal = openExternal;
    this.#limitMs = limitMs;
  }

  async authorize(config: AuthorizationConfig, signal: AbortSignal): Promise<AuthorizationCode> {
    if (signal.aborted) throw unavailable('Sign-in was stopped');
    const state = randomText();
    const codeVerifier = randomText();
    authorizationUrl(config, LONGEST_REDIRECT_URI, state, codeVerifier); // a bad configuration opens no listener

    using listener = new CallbackListener(state);
    const stop = () => listener.fail(unavailable('Sign-in was stopped'));
    signal.addEventListener('abort', stop, { once: true });
    const timer = setTimeout(() => listener.fail(unavailable('Sign-in timed out')), this.#limitMs);
    try {
      const redirectUri = await listener.open();
      // The abort can come while the listener is opening. Without this check the browser would
      // still open for a sign-in that has ended.
      if (signal.aborted) throw unavailable('Sign-in was stopped');
      const url = authorizationUrl(config, redirectUri, state, codeVerifier);
      // `Promise.try` also catches an opener that throws at once. It is not awaited, because the
      // code may arrive before the opener's promise settles.
      Promise.try(this.#openExternal, url).catch(() => {
        listener.fail(unavailable('The sign-in browser could not open'));
      });
      // The await keeps the listener open and the `catch` and `finally` in force until the code is
      // there.
      return { code: await listener.code, codeVerifier, redirectUri };
    } catch (error) {
      throw error instanceof EntryError ? error : unavailable('Sign-in could not finish');
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', stop);
    }
  }
}

function randomText(): string {
  return randomBytes(32).toString('base64url');
}

function unavailable(text: string): EntryError {
  return new EntryError('unavailable', text);
}
