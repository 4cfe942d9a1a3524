import type { Undo } from '../../types.ts';
import { BINDING, WORLD, worldScript } from '../bridge/page-bridge.ts';
import type { PagePlace, Protocol, ProtocolEvent } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import { PRINT_SCRIPT } from './printing.ts';
import type { Questions } from './questions.ts';
import type { ChromiumSession } from './session.ts';

/** As the engine calls it: `page`, `iframe`, `worker`, `service_worker` and others. */
type FrameType = string;

/** For so long after a click, the engine lets a page open a file dialog. */
const DIALOG_MS = 5_000;

export interface FramesParts {
  protocol: Protocol;
  place: PagePlace;
  session: ChromiumSession;
  questions: Questions;
  /** The page is the program's own. */
  hasBridge: boolean;
  onEvent(event: ProtocolEvent, sessionId: string, type: FrameType): void;
}

/** The page itself, its frames in other processes and its workers. Each has a protocol session of its own. */
export class Frames {
  readonly #parts: FramesParts;
  readonly #open = new Map<string, { type: FrameType; undo: Undo }>();

  /** Runs while what the program has pressed could open a file dialog. */
  #pressing: NodeJS.Timeout | null = null;

  constructor(parts: FramesParts) {
    this.#parts = parts;
  }

  /** Sets up a session before anything of its page, frame or worker runs. */
  async add(sessionId: string, type: FrameType): Promise<void> {
    const { protocol, place, session, hasBridge } = this.#parts;
    const send = sessionSender(protocol, sessionId);
    const undo = protocol.listen(sessionId, (event) => this.#handle(event, sessionId, type));
    this.#open.set(sessionId, { type, undo });
    const steps: Promise<unknown>[] = [
      this.#applyRulesTo(sessionId, type),
      send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ];
    if (hasDocument(type)) {
      steps.push(
        this.#cancelFileDialogs(sessionId),
        send('Page.enable'),
        send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
        send('Page.addScriptToEvaluateOnNewDocument', { source: PRINT_SCRIPT }),
        send('Page.addScriptToEvaluateOnNewDocument', {
          source: worldScript(hasBridge, session.isCutOff),
          worldName: WORLD,
        }),
        place.watchKeys(sessionId),
      );
    }
    if (hasDocument(type) && !hasBridge) {
      // A site's service worker would answer requests for documents before the layer hears of them.
      steps.push(
        send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
        send('Network.setBypassServiceWorker', { bypass: true }),
      );
    }
    if (type !== 'page') steps.push(send('Runtime.runIfWaitingForDebugger'));
    await Promise.all(steps);
  }

  /** The program's session asks to see other requests than before, or cuts the page off. */
  applyRules(): void {
    for (const [sessionId, { type }] of this.#open) this.#applyRulesTo(sessionId, type).catch(() => {}); // it is gone
  }

  /** The user can be asked from now on, or no longer. */
  applySeen(): void {
    this.#applyFileDialogs();
    for (const [sessionId, { type }] of this.#open) {
      if (type === 'page') this.#offerPasskeys(sessionId).catch(() => {}); // it is gone
    }
  }

  /** Before the program presses something: a field for a file must not open the system's dialog over the user's work. */
  notePress(): void {
    const isKnown = this.#pressing !== null;
    clearTimeout(this.#pressing ?? undefined);
    this.#pressing = setTimeout(() => this.endPress(), DIALOG_MS).unref();
    if (!isKnown) this.#applyFileDialogs();
  }

  /** Also once the user presses something there, who may want the dialog. */
  endPress(): void {
    if (!this.#pressing) return;
    clearTimeout(this.#pressing);
    this.#pressing = null;
    this.#applyFileDialogs();
  }

  end(): void {
    clearTimeout(this.#pressing ?? undefined);
    for (const sessionId of [...this.#open.keys()]) this.#forget(sessionId);
  }

  async #applyRulesTo(sessionId: string, type: FrameType): Promise<void> {
    const { protocol, session } = this.#parts;
    const send = sessionSender(protocol, sessionId);
    const steps = [send('Fetch.enable', { patterns: session.patterns, handleAuthRequests: true })];
    if (session.isCutOff) {
      steps.push(
        send('Network.enable'),
        send('Network.emulateNetworkConditions', {
          offline: true,
          latency: 0,
          downloadThroughput: -1,
          uploadThroughput: -1,
        }),
      );
    }
    if (type === 'page') steps.push(this.#offerPasskeys(sessionId));
    await Promise.all(steps);
  }

  #applyFileDialogs(): void {
    for (const [sessionId, { type }] of this.#open) {
      if (hasDocument(type)) this.#cancelFileDialogs(sessionId).catch(() => {}); // it is gone
    }
  }

  async #cancelFileDialogs(sessionId: string): Promise<void> {
    const { protocol, questions } = this.#parts;
    const send = sessionSender(protocol, sessionId);
    const enabled = !questions.isSeen || this.#pressing !== null;
    await send('Page.setInterceptFileChooserDialog', { enabled, cancel: true });
  }

  /** The engine asks for a passkey in a box of its own. With virtual keys only, of which there is none, it refuses. */
  async #offerPasskeys(sessionId: string): Promise<void> {
    const { protocol, session, questions } = this.#parts;
    const isOffered = session.hasPasskeys && questions.isSeen;
    await sessionSender(protocol, sessionId)(isOffered ? 'WebAuthn.disable' : 'WebAuthn.enable');
  }

  #handle(event: ProtocolEvent, sessionId: string, type: FrameType): void {
    const { protocol, onEvent } = this.#parts;
    const { method, params } = event;
    if (method === 'Target.attachedToTarget') {
      this.add(params.sessionId, params.targetInfo.type).catch(() => {}); // gone already
    } else if (method === 'Target.detachedFromTarget') this.#forget(params.sessionId);
    else if (method === 'Page.frameNavigated') {
      // A binding does not survive a change of the process.
      const send = sessionSender(protocol, sessionId);
      send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }).catch(() => {});
    }
    onEvent(event, sessionId, type);
  }

  #forget(sessionId: string): void {
    this.#open.get(sessionId)?.undo();
    this.#open.delete(sessionId);
  }
}

function hasDocument(type: FrameType): boolean {
  return type === 'page' || type === 'iframe';
}
