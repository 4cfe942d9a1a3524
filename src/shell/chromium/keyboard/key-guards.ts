import { readFileSync } from 'node:fs';
import type { Protocol } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import type { CaughtKey } from './key-events.ts';

const SCRIPT = readFileSync(new URL('./key-guard.page.js', import.meta.url), 'utf8');
const WORLD = 'keyboard';
const BINDING = 'tellKeyboard';

/** What the guard of a frame tells, one of these at a time. */
export interface GuardReport {
  caught?: CaughtKey;
  /** Goes with `caught`: how many it has caught so far. */
  count?: number;
  /** When the caught key or the pointer was pressed, on a clock that all pages share. */
  at?: number;
  /** The user has pressed a key, which the page got. */
  hasTyped?: true;
  isComposing?: boolean;
  /** The pointer was pressed, by the user or the program. */
  isPressed?: true;
  /** The pointer was released, or a drag has begun. */
  isReleased?: true;
  /** A drag has begun that the engine does not start. */
  isStuck?: true;
  /** An element of the frame has got the focus within the page. */
  hasFocus?: true;
}

/** Main's end of the script `key-guard.page.js` in one frame. */
export class KeyGuard {
  readonly #protocol: Protocol;
  readonly #sessionId: string;
  readonly #contextId: number;
  /** When its document was made, by which it is known from others. */
  bornAt = 0;
  #caught = 0;

  constructor(protocol: Protocol, sessionId: string, contextId: number) {
    this.#protocol = protocol;
    this.#sessionId = sessionId;
    this.#contextId = contextId;
  }

  /** Lets the user's typing through, unless it has caught a key that main has not heard of. */
  async open(): Promise<void> {
    await this.#call(`openKeyGuard(${this.#caught})`);
  }

  async close(): Promise<void> {
    await this.#call('closeKeyGuard()');
  }

  /**
   * Settles when the page does something. False when its document has been left by then. The engine asks the process of
   * the next one, which may have a context with the same number.
   */
  async answer(): Promise<boolean> {
    return (await this.#call('performance.timeOrigin')) === this.bornAt;
  }

  /** Of the press that goes on. Settles when the page does something. */
  async dropClick(): Promise<void> {
    await this.#call('dropClick()');
  }

  /** Settles when the page has done and drawn all that it was told of until now. */
  async drawn(): Promise<void> {
    await this.#call('new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))');
  }

  /** Settles when the page has had all input until now, and main has heard what was caught of it. */
  async tellAll(): Promise<void> {
    // Input has a queue of its own. The page does not hear of this one.
    const last = { type: 'mouseReleased', x: -1, y: -1, button: 'none', clickCount: 0 } as const;
    await this.#protocol.send('Input.dispatchMouseEvent', last, this.#sessionId).catch(() => {});
    await this.answer();
  }

  /** Frees a page that waits for the end of a drag. */
  async cancelDrag(): Promise<void> {
    const data = { items: [], dragOperationsMask: 1 };
    await this.#protocol.send('Input.dispatchDragEvent', { type: 'dragCancel', x: 0, y: 0, data }, this.#sessionId);
  }

  hear({ count }: GuardReport): void {
    this.#caught = count ?? this.#caught;
  }

  async #call(expression: string): Promise<unknown> {
    const params = { expression, contextId: this.#contextId, awaitPromise: true };
    const answer = await this.#protocol.send('Runtime.evaluate', params, this.#sessionId).catch(() => null);
    return answer?.result.value; // null: the page has gone elsewhere
  }
}

export interface GuardListener {
  /** A new document has taken the place of the view's page. */
  onDocument(guard: KeyGuard): void;
  onReport(guard: KeyGuard, report: GuardReport): void;
  /** Whether the user sees the view, and may press something there. */
  isSeen(): boolean;
  /** The page asks something, and stands still until it has an answer. */
  onDialog(isOpen: boolean): void;
}

/**
 * Guards one session's frames. Call it before anything of them runs, with the events of `Page` enabled. A page could
 * tell that the `Runtime` domain is enabled, so it is not, and every document needs its binding anew.
 */
export async function guardFrames(protocol: Protocol, sessionId: string, listener: GuardListener): Promise<void> {
  const send = sessionSender(protocol, sessionId);
  const guards = new Map<number, KeyGuard>();
  /** The context of each frame, once it is known. */
  const frames = new Map<string, number | null>();
  const forget = (frameId: string) => {
    guards.delete(frames.get(frameId) ?? 0);
    frames.delete(frameId);
  };
  const connect = async (frame: { id: string; parentId?: string }) => {
    if (!frames.has(frame.id)) frames.set(frame.id, null);
    const [{ executionContextId: contextId }] = await Promise.all([
      send('Page.createIsolatedWorld', { frameId: frame.id, worldName: WORLD }), // gives the one that is there
      send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
    ]);
    if (!frames.has(frame.id)) return; // it has been removed
    frames.set(frame.id, contextId);
    const guard = guards.get(contextId) ?? new KeyGuard(protocol, sessionId, contextId);
    guards.set(contextId, guard);
    const { result } = await send('Runtime.evaluate', {
      expression: `connectKeyGuard(${listener.isSeen()}), performance.timeOrigin`,
      contextId,
    });
    guard.bornAt = result.value;
    if (!frame.parentId) listener.onDocument(guard);
  };
  const [{ frameTree }] = await Promise.all([
    send('Page.getFrameTree'),
    send('Page.addScriptToEvaluateOnNewDocument', { source: SCRIPT, worldName: WORLD, runImmediately: true }),
  ]);
  protocol.listen(sessionId, ({ method, params }) => {
    if (method === 'Page.javascriptDialogOpening' && params.type !== 'beforeunload') listener.onDialog(true);
    if (method === 'Page.javascriptDialogClosed') listener.onDialog(false);
    if (method === 'Page.frameDetached') forget(params.frameId); // for the host page, every new view is one
    if (method === 'Page.frameNavigated') forget(params.frame.id);
    // In another process, the engine counts its contexts from the start.
    if (method === 'Page.frameNavigated' && params.frame.id === frameTree.frame.id) {
      guards.clear();
      frames.clear();
    }
    if (method === 'Page.frameNavigated' || method === 'Page.documentOpened') {
      connect(params.frame).catch(() => {}); // the frame has gone on
    } else if (method === 'Runtime.bindingCalled' && params.name === BINDING) {
      const guard = guards.get(params.executionContextId);
      if (!guard) return;
      const report: GuardReport = JSON.parse(params.payload);
      guard.hear(report);
      listener.onReport(guard, report);
    }
  });
  await connect(frameTree.frame);
}
