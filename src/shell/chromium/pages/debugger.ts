import { answerText } from '../../answer-text.ts';
import { Emitter } from '../../emitter.ts';
import type { PageDebugger, Undo } from '../../types.ts';
import type { PagePlace, Protocol, Target } from '../contract.ts';
import { ProtocolError } from '../engine/protocol.ts';
import type { Navigation } from './navigation.ts';
import { PRINT_QUESTION } from './printing.ts';

/** Commands that reach past the page: to other pages, the engine itself, the system. */
const FOREIGN =
  /^(Browser|Cast|Extensions|PWA|SystemInfo|Tethering|Tracing)\.|^Target\.(?!setAutoAttach$|getTargetInfo$)/;

const KEY_V = 86;
const KEY_INSERT = 45;

type Events = { message: { method: string; params: Record<string, unknown>; sessionId?: string }; detached: string };

type DebuggedPage = Target & { navigation: Pick<Navigation, 'makeWay'> };

/** One outside client of a page, with a protocol session of its own: what it switches off, the layer still has. */
export class ChromiumDebugger implements PageDebugger {
  readonly #protocol: Protocol;
  readonly #place: PagePlace;
  readonly #target: Promise<DebuggedPage>;
  readonly #events = new Emitter<Events>();
  readonly on = this.#events.on.bind(this.#events);
  /** The page's session and those of its frames, with what listens to each. */
  readonly #sessions = new Map<string, Undo>();
  #root: string | null = null;
  #isAttaching = false;
  /** Whether the client hears of the page's dialogs, and so may answer them. */
  hearsDialogs = false;

  constructor(protocol: Protocol, place: PagePlace, target: Promise<DebuggedPage>) {
    this.#protocol = protocol;
    this.#place = place;
    this.#target = target;
  }

  get isAttached(): boolean {
    return this.#root !== null;
  }

  async attach(): Promise<void> {
    if (this.#root || this.#isAttaching) throw new Error('the page has a debugger already');
    this.#isAttaching = true;
    try {
      const { targetId } = await this.#target;
      const { sessionId } = await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true });
      this.#root = sessionId;
      this.#listen(sessionId);
    } finally {
      this.#isAttaching = false;
    }
  }

  detach(): void {
    if (!this.#root) return;
    this.#place.letGo().catch(() => {}); // the page is gone
    this.#protocol.send('Target.detachFromTarget', { sessionId: this.#root }).catch(() => {});
    this.end('target closed');
  }

  async send(
    method: string,
    params: Record<string, unknown> = {},
    sessionId?: string,
    asText?: boolean,
  ): Promise<Record<string, unknown>> {
    if (!this.#root) throw new Error('the debugger is not attached');
    const session = sessionId ?? this.#root;
    if (!this.#sessions.has(session)) throw new Error('the frame is gone');
    try {
      return await this.#pass(method, params, session, asText);
    } catch (error) {
      throw error instanceof ProtocolError ? new Error(error.reason, { cause: error }) : error;
    }
  }

  async #pass(
    method: string,
    params: Record<string, unknown>,
    session: string,
    asText?: boolean,
  ): Promise<Record<string, unknown>> {
    if (FOREIGN.test(method)) throw new Error(`${method} is not for one page`);
    if (method.startsWith('Input.') && isPaste(params)) throw new Error('only the user may paste');
    if (session === this.#root && /^Page\.(en|dis)able$/.test(method)) this.hearsDialogs = method === 'Page.enable';
    if (method === 'Page.navigate') await (await this.#target).navigation.makeWay(String(params.url));
    const answer = this.#passToPlace(method, params, session);
    if (!answer) return this.#protocol.relay(method, params, session, asText);
    return asText ? answerText(await answer) : answer;
  }

  #passToPlace(
    method: string,
    params: Record<string, unknown>,
    session: string,
  ): Promise<Record<string, unknown>> | undefined {
    if (method.startsWith('Input.')) return this.#place.input(method, params, session).then(() => ({}));
    if (method === 'Page.captureScreenshot') return this.#place.capture(params, session);
    // The engine would reload the whole window.
    if (method === 'Page.reload') return this.#place.reload().then(() => ({}));
    return undefined;
  }

  /** The page is gone, or its client. */
  end(reason: string): void {
    if (!this.#root) return;
    this.#root = null;
    this.hearsDialogs = false;
    for (const undo of this.#sessions.values()) undo();
    this.#sessions.clear();
    this.#events.emit('detached', reason);
  }

  #listen(sessionId: string): void {
    const undo = this.#protocol.listen(sessionId, ({ method, params }) => {
      if (method === 'Target.attachedToTarget') this.#listen(params.sessionId);
      if (method === 'Target.detachedFromTarget') this.#forget(params.sessionId);
      if (method === 'Page.javascriptDialogOpening' && params.message === PRINT_QUESTION) return; // not the page's own
      const isRoot = sessionId === this.#root;
      const own = { method, params: params as Record<string, unknown> };
      this.#events.emit('message', isRoot ? own : { ...own, sessionId });
    });
    this.#sessions.set(sessionId, undo);
  }

  #forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.();
    this.#sessions.delete(sessionId);
  }
}

/**
 * Whether the input would bring what the user has copied or selected, in whatever program, into the page: by a key, by
 * an editing command, or on Linux by the middle button.
 */
function isPaste({
  button,
  windowsVirtualKeyCode: key,
  modifiers = 0,
  commands = [],
}: Record<string, unknown>): boolean {
  const [alt, control, meta, shift] = [1, 2, 4, 8].map((bit) => (Number(modifiers) & bit) !== 0);
  const isShortcut = !alt && ((key === KEY_V && (control || meta)) || (key === KEY_INSERT && shift));
  return isShortcut || button === 'middle' || /paste/i.test(String(commands));
}
