/*
 * Ties one app tab to the debugging protocol, from attaching until the end. `start` attaches the
 * debugger, prepares the page and then loads it; `send` relays commands, while `#hear` stores
 * events and keeps track of frames. All waiting goes through `#step`, which sets a time limit and
 * lets `end` fail whatever is still pending. `end` is the one way out, whoever asks for it.
 */
import { randomUUID } from 'node:crypto';
import { EntryError } from '../../../../platform/registry/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { AppTab } from '../app-tab.ts';
import { acquireDebugger, type DebuggerTransport, type ProtocolEvent, type ProtocolRecord } from '../cdp/transport.ts';
import { loadPage } from '../load-page.ts';
import { isWebsiteUrl } from '../websites/website-recipe.ts';
import { DebugEvents } from './debug-events.ts';

const STEP_LIMIT_MS = 20_000;
const MAX_FAILURE_LENGTH = 500;

/** What every target of a session tells from its begin. */
const PREPARATION: readonly [method: string, params?: ProtocolRecord][] = [
  ['Page.enable'],
  ['Runtime.enable'],
  ['DOM.enable'],
  ['Network.enable', { maxTotalBufferSize: 4_000_000, maxResourceBufferSize: 1_000_000 }],
  ['Log.enable'],
  [
    'Target.setAutoAttach',
    {
      autoAttach: true,
      flatten: true,
      waitForDebuggerOnStart: false,
      filter: [{ type: 'iframe', exclude: false }, { exclude: true }],
    },
  ],
];

/** A tab that an app drives by the debugging protocol. It ends with its page, or when a step takes too long. */
export class DebugSession {
  readonly id = randomUUID();
  readonly events = new DebugEvents();
  readonly #tab: AppTab;
  readonly #onEnd: () => void;
  /** The protocol sessions of the frames that run in processes of their own. */
  readonly #frames = new Set<string>();
  /**
   * The reject functions of the steps now running, by which `end` can fail them at once.
   */
  readonly #waiting = new Set<(refusal: EntryError) => void>();
  #transport: DebuggerTransport | null = null;
  #isEnded = false;

  constructor(tab: AppTab, onEnd: () => void) {
    this.#tab = tab;
    this.#onEnd = onEnd;
    tab.page.distrustKeys();
    tab.page.on('destroyed', () => this.end());
    tab.page.on('navigationRequested', (request) => {
      // A frame's first request is let through whatever its address, but its redirects are checked
      // like those of the page. Only the exact address `about:blank` is excepted: `about:blank#x`
      // ends the session.
      const isWatched = request.isMainFrame || request.isRedirect;
      if (!isWatched || request.url === 'about:blank' || isWebsiteUrl(request.url)) return;
      request.refuse();
      this.end();
    });
  }

  async start(url: string): Promise<void> {
    // Attaching comes before loading, so that the events of the first load are kept. Each of the
    // two steps has its own time limit.
    await this.#step(this.#attach());
    await this.#step(loadPage(this.#tab.page, url));
  }

  /** Gives the answer's text. `frame`: the protocol session of a frame; without one, the command goes to the page. */
  async send(method: string, params: ProtocolRecord, frame?: string): Promise<Uint8Array[]> {
    if (frame !== undefined && !this.#frames.has(frame)) {
      throw new EntryError('unauthorized', 'The child target does not belong to this browser session.');
    }
    try {
      // The transport is set by now, since `DebugSessions` gives out the id only after `start` has
      // succeeded.
      const { text } = await this.#step(this.#transport!.relay(method, params, frame, true));
      return text;
    } catch (error) {
      if (error instanceof EntryError) throw error;
      const reason = errorMessage(error).slice(0, MAX_FAILURE_LENGTH);
      throw new EntryError('unavailable', reason || 'Protocol command failed.');
    }
  }

  end(): void {
    if (this.#isEnded) return;
    // Set before anything else, so that a call coming back from closing the tab or releasing the
    // debugger stops at the check above.
    this.#isEnded = true;
    const text = 'This browser session ended before the command completed. Open a new session and retry.';
    for (const fail of this.#waiting) fail(new EntryError('unavailable', text));
    this.#transport?.release();
    this.#tab.close();
    this.#onEnd();
  }

  async #attach(): Promise<void> {
    const transport = await acquireDebugger(this.#tab.page);
    // The session may have ended while the debugger was being acquired. `end` had no transport to
    // release then, so it is done here.
    if (this.#isEnded) return transport.release();
    this.#transport = transport;
    transport.onDetach(() => this.end());
    // Listening starts before the preparation, whose commands already bring events, among them
    // those of frames being attached.
    transport.on((event, frame) => this.#hear(event, frame));
    await this.#prepare();
  }

  async #prepare(frame?: string): Promise<void> {
    for (const [method, params] of PREPARATION) await this.#transport!.relay(method, params, frame);
  }

  #hear({ method, params }: ProtocolEvent, frame?: string): void {
    if (frame !== undefined && !this.#frames.has(frame)) return;
    if (method === 'Target.attachedToTarget') {
      const { sessionId } = params;
      // The frame must be known before it is prepared, or the check above would drop its events.
      // Preparing it also attaches the frames inside it, which are then announced under its own
      // session.
      this.#frames.add(sessionId);
      this.#step(this.#prepare(sessionId)).catch(() => {
        // A frame that left meanwhile cannot be prepared, and that is no reason to end the
        // session.
        if (this.#frames.has(sessionId)) this.end();
      });
    } else if (method === 'Target.detachedFromTarget') this.#frames.delete(params.sessionId);
    this.events.add(method, params as Record<string, unknown>, frame);
  }

  /** Fails when the session ends, and ends the session when the page does not answer. */
  async #step<Result>(work: Promise<Result>): Promise<Result> {
    const { promise: failed, reject: fail } = Promise.withResolvers<never>();
    this.#waiting.add(fail);
    const timer = setTimeout(() => {
      // Comes before `end`, which rejects all waiting steps with another message: the first
      // rejection is the one that counts.
      fail(new EntryError('unavailable', 'Browser debugging command timed out.'));
      this.end();
    }, STEP_LIMIT_MS);
    try {
      return await Promise.race([failed, work]);
    } finally {
      // A timer left running would end the session long after the step was done.
      clearTimeout(timer);
      this.#waiting.delete(fail);
    }
  }
}
