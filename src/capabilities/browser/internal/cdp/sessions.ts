import type { Protocol as Devtools } from 'devtools-protocol';
import { createLogger } from '../../../../platform/logging/index.ts';
import { endsWithin } from '../../../../shared/ends-within.ts';
import type { Undo } from '../../../../shell/types.ts';
import type { DebuggerTransport, ProtocolEvent } from './transport.ts';

export const BRIDGE_DOMAINS = ['Accessibility', 'DOM', 'Page', 'Runtime'] as const;

/** A frame of another site, which lives in a process of its own and has a session of its own. */
export interface OopifFrame {
  frameId: string;
  sessionId: string;
  /** The first one it had. */
  url: string;
  /** Of the frame around it; undefined when that belongs to the page's main session. */
  parentSessionId?: string;
}

export interface FrameRef {
  frameId: string;
  url: string;
  /** Undefined for a frame of the main session. */
  sessionId?: string;
  /** Undefined for the main frame and for every frame with a session of its own. */
  parentFrameId?: string;
}

const log = createLogger('browser');
/** Those that listen, by the attachment whose events they hear. An empty set: they have left everything switched on. */
const registries = new WeakMap<object, Set<SessionRegistry>>();

/** Knows the frames of a page, their sessions and their execution contexts from what the engine reports. */
export class SessionRegistry {
  /** The session that the bridge works on; undefined is the page's main session. */
  active: string | undefined;
  /**
   * Changes with the document of the active session. Node ids hold for one document: the process of the next may give
   * the same ones to other elements.
   */
  document = 0;
  readonly #transport: DebuggerTransport;
  readonly #oopifs = new Map<string, OopifFrame>();
  /** The default execution context of each frame. Other processes count theirs from the start too. */
  readonly #contexts = new Map<string, number>();
  #stopListening: Undo = () => {};

  constructor(transport: DebuggerTransport) {
    this.#transport = transport;
  }

  async init(): Promise<void> {
    const isAfterOthers = this.#joinOthers();
    this.#stopListening = this.#transport.on(this.onEvent);
    await this.#transport.send('Inspector.enable'); // tells at once when the page has crashed, which answers nothing
    if (isAfterOthers) await this.reset().catch(() => {}); // not everything was on
    await this.enableDomains();
    await this.armAutoAttach();
  }

  async enableDomains(sessionId?: string): Promise<void> {
    await Promise.all(BRIDGE_DOMAINS.map((domain) => this.#transport.send(`${domain}.enable`, {}, sessionId)));
  }

  /** Every session needs it, or nobody would hear of the frames of other sites within a frame of another site. */
  async armAutoAttach(sessionId?: string): Promise<void> {
    await this.#setAutoAttach(true, sessionId);
  }

  /**
   * The engine reports each frame and context once. Whoever comes next on the same attachment hears of them only when
   * everything was switched off before.
   */
  async reset(): Promise<void> {
    await this.#setAutoAttach(false);
    for (const domain of BRIDGE_DOMAINS.toReversed()) await this.#transport.send(`${domain}.disable`);
  }

  /** Resets once `init` has settled, so that none of its commands comes after. Never fails nor takes longer than `ms`. */
  async resetAfter(init: Promise<unknown>, ms: number): Promise<void> {
    const work = init
      .catch(() => {}) // it may have switched something on before it failed
      .then(() => this.reset())
      .then(() => registries.delete(this.#transport.attachment))
      .catch(() => log.debug('reset failed (detached tab)'));
    if (!(await endsWithin(ms, work))) log.debug(`reset: no answer in ${ms}ms, releasing without it`);
  }

  dispose(): void {
    registries.get(this.#transport.attachment)?.delete(this);
    this.#stopListening();
    this.active = undefined;
    this.#oopifs.clear();
    this.#contexts.clear();
  }

  setActive(sessionId?: string): void {
    this.active = sessionId;
    this.document++;
  }

  /** In the order in which they were attached. */
  oopifFrames(): OopifFrame[] {
    return [...this.#oopifs.values()];
  }

  ownerOf(sessionId: string): OopifFrame | undefined {
    return this.#oopifs.get(sessionId);
  }

  /** The id of the frame's default execution context, as far as it is known. */
  contextFor(frameId: string, sessionId?: string): number | undefined {
    return this.#contexts.get(ctxKey(frameId, sessionId));
  }

  async mainFrameId(): Promise<string> {
    const { frameTree } = await this.#transport.send('Page.getFrameTree');
    return frameTree.frame.id;
  }

  /** The main frame and its descendants of the same session, then the frames with sessions of their own. */
  async frames(): Promise<FrameRef[]> {
    const own = await this.#transport.send('Page.getFrameTree').then(
      ({ frameTree }) => framesOf(frameTree),
      () => {
        log.debug('frames: Page.getFrameTree unavailable');
        return [];
      },
    );
    return [...own, ...this.oopifFrames().map(({ frameId, url, sessionId }) => ({ frameId, url, sessionId }))];
  }

  readonly onEvent = ({ method, params }: ProtocolEvent, sessionId?: string): void => {
    switch (method) {
      case 'Target.attachedToTarget':
        if (params.targetInfo.type === 'iframe') this.#addOopif(params, sessionId);
        break;
      case 'Target.detachedFromTarget':
        this.#removeOopif(params.sessionId);
        break;
      case 'Runtime.executionContextCreated': {
        const { id, auxData } = params.context;
        if (auxData?.isDefault && auxData.frameId) this.#contexts.set(ctxKey(auxData.frameId, sessionId), id);
        break;
      }
      case 'Runtime.executionContextDestroyed':
        // A new context of the frame may have been reported before; that one stays.
        this.#dropContexts(sessionId, (id) => id === params.executionContextId);
        break;
      case 'Runtime.executionContextsCleared':
        if (sessionId === this.active) this.document++;
        this.#dropContexts(sessionId);
        break;
    }
  };

  /** What the engine has reported to an earlier one, it does not report again. Tells whether all who knew it are gone. */
  #joinOthers(): boolean {
    const { attachment } = this.#transport;
    const known = registries.get(attachment);
    const others = known ?? new Set();
    registries.set(attachment, others);
    const [earlier] = others;
    if (earlier) {
      for (const [sessionId, frame] of earlier.#oopifs) this.#oopifs.set(sessionId, { ...frame });
      for (const [key, contextId] of earlier.#contexts) this.#contexts.set(key, contextId);
    }
    others.add(this);
    return known !== undefined && !earlier;
  }

  #addOopif({ sessionId, targetInfo }: Devtools.Target.AttachedToTargetEvent, parentSessionId?: string): void {
    const { targetId: frameId, url } = targetInfo;
    this.#oopifs.set(sessionId, { frameId, sessionId, url, parentSessionId });
    log.debug(`oopif attached (frameId=${frameId}, nested=${parentSessionId !== undefined})`);
    this.enableDomains(sessionId).catch(({ message }) => log.debug('oopif domain enable failed:', message));
    this.armAutoAttach(sessionId).catch(({ message }) => log.debug('oopif auto-attach failed:', message));
  }

  #removeOopif(sessionId: string): void {
    // The engine does not always tell of the frames within.
    for (const { parentSessionId, sessionId: inner } of this.oopifFrames()) {
      if (parentSessionId === sessionId) this.#removeOopif(inner);
    }
    if (this.#oopifs.delete(sessionId)) log.debug('oopif detached');
    if (this.active === sessionId) this.setActive();
    this.#dropContexts(sessionId);
  }

  #dropContexts(sessionId?: string, matches: (contextId: number) => boolean = () => true): void {
    for (const [key, contextId] of this.#contexts) {
      if (key.startsWith(ctxKey('', sessionId)) && matches(contextId)) this.#contexts.delete(key);
    }
  }

  async #setAutoAttach(autoAttach: boolean, sessionId?: string): Promise<void> {
    const command = { autoAttach, flatten: true, waitForDebuggerOnStart: false };
    await this.#transport.send('Target.setAutoAttach', command, sessionId);
  }
}

function ctxKey(frameId: string, sessionId = ''): string {
  return `${sessionId}|${frameId}`;
}

/** Each frame before its children. */
export function framesOf({ frame, childFrames = [] }: Devtools.Page.FrameTree, parentFrameId?: string): FrameRef[] {
  const children = childFrames.flatMap((child) => framesOf(child, frame.id));
  return [{ frameId: frame.id, url: frame.url, parentFrameId }, ...children];
}
