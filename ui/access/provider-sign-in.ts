/*
 * Runs one sign-in at an AI provider and keeps its phase and link in a store that a view can
 * follow. `start` first listens to the message stream and then asks the platform for a session.
 * Messages that come before the session id is known wait in a buffer and are replayed in order.
 * From then on, messages of this session change the state or report success through onSignedIn.
 */
import { createStore } from 'zustand/vanilla';
import type { LoginEvent, LoginMessage, LoginPrompt } from '../../src/shared/platform-contracts/models.ts';
import type { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';

export type SignInLink = Extract<LoginEvent, { type: 'auth_url' | 'device_code' }>;

export type SignInPhase =
  | { kind: 'starting' }
  | { kind: 'progress'; message: string }
  | { kind: 'prompt'; promptId: string; prompt: LoginPrompt }
  | { kind: 'failed'; error: string };

interface SignInState {
  phase: SignInPhase;
  /** Where the user goes on; it stays on show beside every phase but a failure. */
  link: SignInLink | null;
}

export interface SignInDeps {
  call: typeof callPlatform;
  watch: typeof watchPlatform;
  onSignedIn(connectionId: string): void;
}

const STARTING: SignInPhase = { kind: 'starting' };

/** One sign-in at an AI provider. The stream carries the messages of all of them, and may be ahead of the start's answer. */
export class ProviderSignIn {
  readonly state = createStore<SignInState>(() => ({ phase: STARTING, link: null }));
  readonly #deps: SignInDeps;
  #sessionId: string | null = null;
  #early: LoginMessage[] = [];
  /**
   * Set by the returned call only, not by a `done` message.
   */
  #isOver = false;

  constructor(deps: SignInDeps) {
    this.#deps = deps;
  }

  /** The returned call ends the sign-in, wherever it stands. */
  start(provider: string): () => void {
    // Watching begins before the request, or messages sent ahead of its answer would be lost.
    const unwatch = this.#deps.watch('models.loginMessages', {}, (message) => {
      if (message.kind === 'none') return;
      if (this.#sessionId === null) this.#early.push(message);
      else this.#take(message);
    });
    void this.#begin(provider);
    return () => {
      this.#isOver = true;
      unwatch();
      // Does nothing while the session id is unknown; #begin then cancels as soon as it has one.
      this.#cancel();
    };
  }

  answer(value: string): void {
    const { phase } = this.state.getState();
    if (this.#sessionId === null || phase.kind !== 'prompt') return;
    const { promptId } = phase;
    // Leaving the prompt phase before the call means that a second answer to the same prompt is
    // ignored.
    this.state.setState({ phase: STARTING });
    this.#deps.call('models.loginAnswer', { sessionId: this.#sessionId, promptId, value }).catch(() => {}); // the stream tells
  }

  async #begin(provider: string): Promise<void> {
    try {
      const { sessionId } = await this.#deps.call('models.loginStart', { provider });
      // Must be set before the replay below, as #take drops whatever does not match it.
      this.#sessionId = sessionId;
      if (this.#isOver) return this.#cancel();
      // `splice(0)` empties the buffer while handing over its messages in the order of arrival.
      for (const message of this.#early.splice(0)) this.#take(message);
    } catch (error) {
      this.state.setState({
        phase: { kind: 'failed', error: failureText(error, 'Sign-in could not start. Try again.') },
      });
    }
  }

  #take(message: LoginMessage): void {
    if (message.sessionId !== this.#sessionId || this.#isOver) return;
    if (message.kind === 'prompt') {
      const { promptId, prompt } = message;
      this.state.setState({ phase: { kind: 'prompt', promptId, prompt } });
    } else if (message.kind === 'done') {
      // Success leaves the state as it is; the owner learns of it through the callback and closes
      // the view.
      if (message.ok) this.#deps.onSignedIn(message.connectionId);
      else this.state.setState({ phase: { kind: 'failed', error: message.error || 'Sign-in failed' } });
    } else if (message.event.type === 'auth_url' || message.event.type === 'device_code') {
      this.state.setState({ link: message.event });
    } else {
      this.state.setState({ phase: { kind: 'progress', message: message.event.message } });
    }
  }

  #cancel(): void {
    // A failed cancel is ignored, as nobody is following the sign-in any more.
    if (this.#sessionId) this.#deps.call('models.loginCancel', { sessionId: this.#sessionId }).catch(() => {});
  }
}
