import type { Protocol as Devtools } from 'devtools-protocol';
import { answerText } from '../../answer-text.ts';
import { Emitter } from '../../emitter.ts';
import type { PageDebugger, Undo } from '../../types.ts';
import type { PagePlace, Protocol, Target } from '../contract.ts';
import { ProtocolError } from '../engine/protocol.ts';
import type { Frames } from './frames.ts';
import type { Navigation } from './navigation.ts';
import { PRINT_QUESTION } from './printing.ts';

/** Commands that reach past the page: to other pages, the engine itself, the system. */
const FOREIGN =
  /^(Browser|Cast|Extensions|PWA|SystemInfo|Tethering|Tracing)\.|^Target\.(?!setAutoAttach$|getTargetInfo$)/;

const KEY_V = 86;
const KEY_INSERT = 45;

type Events = { message: { method: string; params: Record<string, unknown>; sessionId?: string }; detached: string };

type DebuggedPage = Target & { navigation: Pick<Navigation, 'makeWay'>; frames: Pick<Frames, 'notePress'> };

interface Session {
  targetId: string;
  /** Of the page or frame around this one. */
  parent?: string;
  /** The client wants one for each frame of another site in it. */
  hasFrames: boolean;
  undo: Undo;
}

/** One outside client of a page, with a protocol session of its own: what it switches off, the layer still has. */
export class ChromiumDebugger implements PageDebugger {
  readonly #protocol: Protocol;
  readonly #place: PagePlace;
  readonly #target: Promise<DebuggedPage>;
  readonly #events = new Emitter<Events>();
  readonly on = this.#events.on.bind(this.#events);
  /** The page's session and those of its frames. */
  readonly #sessions = new Map<string, Session>();
  /** Frames that are about to get a session, with that of the page or frame around them. */
  readonly #coming = new Map<string, string>();
  #root: string | null = null;
  #unwatch: Undo = () => {};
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
      const ended = new Set<string>(); // maybe before the answer is read
      this.#unwatch = this.#protocol.listen(undefined, ({ method, params }) => {
        if (method === 'Target.targetInfoChanged') this.#addFrame(params.targetInfo).catch(() => {}); // it is gone
        if (method === 'Target.attachedToTarget') this.#takeFrame(params);
        if (method !== 'Target.detachedFromTarget') return;
        if (!this.#root) ended.add(params.sessionId);
        else if (params.sessionId === this.#root) this.end('target closed');
        else this.#forget(params.sessionId);
      });
      const { sessionId } = await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true });
      this.#root = sessionId;
      this.#listen(sessionId, targetId);
      if (ended.has(sessionId)) this.end('target closed');
    } catch (error) {
      this.#unwatch();
      throw error;
    } finally {
      this.#isAttaching = false;
    }
  }

  detach(): void {
    if (!this.#root) return;
    this.letGo();
    for (const sessionId of this.#sessions.keys()) this.#leave(sessionId);
    this.end('target closed');
  }

  letGo(): void {
    this.#place.letGo().catch(() => {}); // the page is gone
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
    if (method.startsWith('Input.')) return this.#input(method, params, session);
    if (method === 'Page.captureScreenshot') return this.#place.capture(params, session);
    // The engine would reload the whole window.
    if (method === 'Page.reload') return this.#place.reload().then(() => ({}));
    if (method === 'Target.setAutoAttach') return this.#attachFrames(session, params.autoAttach === true);
    return undefined;
  }

  async #input(method: string, params: Record<string, unknown>, session: string): Promise<Record<string, never>> {
    const notePress = async () => isPress(params) && (await this.#target).frames.notePress();
    void notePress(); // the engine has it before the input
    await this.#place.input(method, params, session);
    void notePress(); // a busy page has the press only now, and the release is still to come
    return {};
  }

  /** The page is gone, or its client. */
  end(reason: string): void {
    if (!this.#root) return;
    this.#root = null;
    this.hearsDialogs = false;
    this.#unwatch();
    for (const { undo } of this.#sessions.values()) undo();
    this.#sessions.clear();
    this.#events.emit('detached', reason);
  }

  /**
   * The engine could do this by itself. But asked for it while a frame is on its way to another site, it forgets that the
   * layer's own session holds the frame back until it is set up, and the page never finishes.
   */
  async #attachFrames(sessionId: string, isWanted: boolean): Promise<Record<string, never>> {
    this.#sessions.get(sessionId)!.hasFrames = isWanted;
    if (isWanted) {
      const { targetInfos } = await this.#protocol.send('Target.getTargets');
      await Promise.allSettled(targetInfos.map((it) => this.#addFrame(it)));
    } else for (const [id, { parent }] of this.#sessions) if (parent === sessionId) this.#leave(id);
    return {};
  }

  /** Once it has arrived, which gives it an address. */
  async #addFrame({ targetId, type, url, parentId }: Devtools.Target.TargetInfo): Promise<void> {
    const sessions = [...this.#sessions];
    const [parent] = sessions.find(([, it]) => it.hasFrames && it.targetId === parentId) ?? [];
    const isKnown = this.#coming.has(targetId) || sessions.some(([, it]) => it.targetId === targetId);
    if (type !== 'iframe' || !url || !parent || isKnown) return;
    this.#coming.set(targetId, parent);
    try {
      const { sessionId } = await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true });
      if (!this.#sessions.has(sessionId)) this.#leave(sessionId); // the client wants no frames any more
    } finally {
      this.#coming.delete(targetId);
    }
  }

  /** Before the engine's answer is read, the frame may be gone again. Its events come in order. */
  #takeFrame(attached: Devtools.Target.AttachedToTargetEvent): void {
    const { sessionId, targetInfo } = attached;
    const parent = this.#coming.get(targetInfo.targetId);
    if (!parent || !this.#sessions.get(parent)?.hasFrames) return;
    this.#listen(sessionId, targetInfo.targetId, parent);
    this.#tell('Target.attachedToTarget', { ...attached }, parent);
  }

  #listen(sessionId: string, targetId: string, parent?: string): void {
    const undo = this.#protocol.listen(sessionId, ({ method, params }) => {
      if (method === 'Page.javascriptDialogOpening' && params.message.startsWith(PRINT_QUESTION)) return; // not the page's own
      this.#tell(method, params as Record<string, unknown>, sessionId);
    });
    this.#sessions.set(sessionId, { targetId, parent, hasFrames: false, undo });
  }

  #tell(method: string, params: Record<string, unknown>, sessionId: string): void {
    this.#events.emit('message', sessionId === this.#root ? { method, params } : { method, params, sessionId });
  }

  #leave(sessionId: string): void {
    this.#protocol.send('Target.detachFromTarget', { sessionId }).catch(() => {}); // it is gone
    this.#forget(sessionId);
  }

  /** With those of the frames within. */
  #forget(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (!session?.parent) return; // the page's own ends with the page
    this.#sessions.delete(sessionId);
    session.undo();
    for (const [id, { parent }] of this.#sessions) if (parent === sessionId) this.#leave(id);
    this.#tell('Target.detachedFromTarget', { sessionId, targetId: session.targetId }, session.parent);
  }
}

/** Whether it may press a button of the page. */
function isPress({ type, key }: Record<string, unknown>): boolean {
  if (type === 'mousePressed' || type === 'touchStart') return true;
  return /^(rawK|k)eyDown$/.test(String(type)) && (key === 'Enter' || key === ' ');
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
