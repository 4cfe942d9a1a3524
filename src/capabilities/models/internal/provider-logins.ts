import { randomUUID } from 'node:crypto';
import type { AuthEvent, AuthPrompt } from '@earendil-works/pi-ai';
import { errorMessage } from '../../../shared/error-message.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { LoginMessage, LoginPrompt } from '../../../shared/platform-contracts/models.ts';
import { parseUrl } from '../../../shared/web/parse-url.ts';
import { CANCELLED, type LoginInteraction } from './model-access.ts';

/**
 * Everybody hears the messages of every sign-in: the first ones come before the caller has heard the id of the session
 * that it started.
 */
export class LoginHub extends Listeners<LoginMessage> {}

export interface ProviderLoginsDeps {
  /** Returns the id of the new connection. */
  login(providerId: string, interaction: LoginInteraction): Promise<string>;
  send(message: LoginMessage): void;
  openExternal(url: string): void;
}

/** Brings the sign-ins of the provider library to the user, one at a time: two would fight over one local port. */
export class ProviderLogins {
  readonly #deps: ProviderLoginsDeps;
  #current: LoginSession | null = null;

  constructor(deps: ProviderLoginsDeps) {
    this.#deps = deps;
  }

  /** Returns the id of the new session. A session that still goes on is cancelled. */
  start(providerId: string): string {
    this.#current?.cancel();
    const session = new LoginSession(this.#deps);
    this.#current = session;
    void this.#finish(session, providerId);
    return session.id;
  }

  answer(sessionId: string, promptId: string, value: string): void {
    if (this.#current?.id === sessionId) this.#current.answer(promptId, value);
  }

  cancel(sessionId: string): void {
    if (this.#current?.id === sessionId) this.#current.cancel();
  }

  async #finish(session: LoginSession, providerId: string): Promise<void> {
    const outcome = await session.run(providerId);
    if (this.#current === session) this.#current = null;
    this.#deps.send({ kind: 'done', sessionId: session.id, ...outcome });
  }
}

class LoginSession {
  readonly id = randomUUID();
  readonly #deps: ProviderLoginsDeps;
  readonly #cancelled = new AbortController();
  readonly #prompts = new Map<string, (answer: string) => void>();

  constructor(deps: ProviderLoginsDeps) {
    this.#deps = deps;
  }

  async run(providerId: string): Promise<{ ok: true; connectionId: string } | { ok: false; error: string }> {
    const { signal } = this.#cancelled;
    const failed = (error: string) => ({ ok: false, error: signal.aborted ? CANCELLED : error }) as const;
    // A plain object, since the provider library copies it.
    const interaction: LoginInteraction = {
      signal,
      notify: (event) => this.#notify(event),
      prompt: (prompt) => this.#prompt(prompt),
    };
    try {
      const connectionId = await this.#deps.login(providerId, interaction);
      return signal.aborted ? failed(CANCELLED) : { ok: true, connectionId };
    } catch (error) {
      return failed(errorMessage(error));
    }
  }

  answer(promptId: string, value: string): void {
    this.#prompts.get(promptId)?.(value);
  }

  cancel(): void {
    this.#cancelled.abort();
  }

  #notify(event: AuthEvent): void {
    if (this.#cancelled.signal.aborted) return; // the library may go on for a while, up to the page of the sign-in
    if (event.type === 'auth_url') {
      if (parseUrl(event.url)?.protocol !== 'https:') return;
      this.#deps.openExternal(event.url);
    }
    this.#deps.send({ kind: 'event', sessionId: this.id, event });
  }

  async #prompt(prompt: AuthPrompt): Promise<string> {
    const signal = AbortSignal.any([this.#cancelled.signal, ...(prompt.signal ? [prompt.signal] : [])]);
    if (signal.aborted) throw new Error(CANCELLED);
    const promptId = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    this.#prompts.set(promptId, resolve);
    signal.addEventListener('abort', () => reject(new Error(CANCELLED)));
    this.#deps.send({ kind: 'prompt', sessionId: this.id, promptId, prompt: shownPrompt(prompt) });
    try {
      return await promise;
    } finally {
      this.#prompts.delete(promptId);
    }
  }
}

/** Only what can be sent and shown. */
function shownPrompt(prompt: AuthPrompt): LoginPrompt {
  if (prompt.type === 'select') {
    const options = prompt.options.map(({ id, label, description }) => ({
      id,
      label,
      ...(description && { description }),
    }));
    return { type: prompt.type, message: prompt.message, options };
  }
  const { type, message, placeholder } = prompt;
  return { type, message, ...(placeholder && { placeholder }) };
}
