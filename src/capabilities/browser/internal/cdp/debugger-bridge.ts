import { join } from 'node:path';
import { createLogger } from '../../../../platform/logging/index.ts';
import { WorkThread } from '../../../../platform/thread/index.ts';
import { endsWithin } from '../../../../shared/ends-within.ts';
import type { AXNode } from '../../../../shared/web/ax-tree.ts';
import { ActivePage } from './active-page.ts';
import { DebuggerBridgeActions } from './bridge-actions.ts';
import type { FramePromotion, PageDialog, ResolvedNode } from './bridge-types.ts';
import { evaluateInAllFrames, evaluateIsolated, type PageFunction, toExpression } from './evaluate.ts';
import { countFields, findFormFrame, findFormToPromote, MIN_FORM_FIELDS, waitForFormFields } from './form-frames.ts';
import { navigate } from './navigate.ts';
import { screenshot } from './screenshot.ts';
import type { DebuggerTransport, ProtocolRecord } from './transport.ts';
import { type AddressEntry, resolveAddress, resolveAddressAll } from './tree/address-index.ts';
import { fetchAXTrees, readAXTrees } from './tree/read-ax-tree.ts';
import type { FormattedSnapshot, SnapshotText } from './tree/snapshot-text.ts';
import type { SnapshotFormat, treeJobs } from './tree/tree-thread.ts';

const INIT_LIMIT_MS = 5_000;
const FORM_WAIT_MS = 10_000;
const RESET_MS = 1_500;

export interface DebuggerBridgeOptions {
  /** How long a promoted form may take to appear. */
  formWaitMs?: number;
  /** The last step of closing. */
  onClose?: () => void;
  /** Whether no other bridge is live on the tab. */
  isLastBridge?: () => boolean;
}

const log = createLogger('browser');
const thread = new WorkThread<typeof treeJobs>('page reader', join(import.meta.dirname, 'tree/tree-thread.ts'));

/** One run's hands and eyes on a tab. It reads and acts on one frame session at a time, at first the page's own. */
export class DebuggerBridge extends DebuggerBridgeActions {
  readonly #page: ActivePage;
  readonly #currentUrl: () => string;
  readonly #options: DebuggerBridgeOptions;
  /** Both are void once the active session has another document than they were read from. */
  #lastAddressIndex = { document: 0, entries: [] as AddressEntry[] };
  #lastSnapshotRefMap = { document: 0, refMap: new Map<number, number>() };
  #initPromise: Promise<void> | null = null;
  /** Also after it failed: it may have switched domains on before. */
  #initAttempt: Promise<void> | null = null;
  readonly #closed = new AbortController();

  constructor(transport: DebuggerTransport, currentUrl: () => string, options: DebuggerBridgeOptions = {}) {
    const page = new ActivePage(transport);
    super(page);
    this.#page = page;
    this.#currentUrl = currentUrl;
    this.#options = options;
  }

  /**
   * All callers share one attempt; after one that failed, or that the page did not answer, the next call tries again. A
   * page that has crashed or hangs fails no attempt: it cannot be read, but left.
   */
  async init(): Promise<void> {
    if (this.#closed.signal.aborted) throw new Error('browser bridge is closed');
    if (!this.#initPromise) {
      log.debug('init: attaching debugger, enabling CDP domains (Accessibility, DOM, Page, Runtime)');
      this.#initAttempt = this.#page.sessions.init();
      this.#initPromise = this.#answered(this.#initAttempt);
    }
    await this.#initPromise;
  }

  async close(): Promise<void> {
    if (this.#closed.signal.aborted) return;
    this.#closed.abort();
    log.debug('closing bridge');
    const { sessions, transport } = this.#page;
    sessions.dispose();
    if (this.#initAttempt && this.#options.isLastBridge?.()) await sessions.resetAfter(this.#initAttempt, RESET_MS);
    transport.release();
    this.#options.onClose?.();
  }

  // ---- The page

  async url(): Promise<string> {
    return this.#currentUrl();
  }

  async navigate(url: string): Promise<void> {
    await navigate(this.#page.transport, url, {
      onStarted: () => this.#page.sessions.setActive(),
      init: this.#initPromise ? null : () => this.init(),
      closed: this.#closed.signal,
    });
  }

  /** Also of a tab that is hidden. */
  screenshot({ fullPage = true }: { fullPage?: boolean } = {}): Promise<Buffer> {
    return screenshot(this.#page.transport, fullPage);
  }

  // ---- Forms in frames

  /** Sends the tab to the frame that holds the page's form, unless the main frame has as much of one. */
  async promoteFormFrameToTopLevel(): Promise<FramePromotion> {
    const url = await findFormToPromote(this.#page);
    if (url === null) return { kind: 'no-iframe-form' };
    await this.navigate(url);
    if (await this.waitForFormFields(MIN_FORM_FIELDS, this.#options.formWaitMs ?? FORM_WAIT_MS)) {
      log.info('promote: standalone form rendered after navigation');
      return { kind: 'promoted', url };
    }
    log.warn('promote: navigated but no fillable form rendered standalone');
    return { kind: 'promoted-empty', url };
  }

  /** Observes the first frame of another site that holds a form, and tells whether there is one. */
  async focusFormFrame(): Promise<boolean> {
    const frame = await findFormFrame(this.#page);
    if (!frame) return false;
    this.#page.sessions.setActive(frame.sessionId);
    log.info('switched active session to OOPIF form frame');
    return true;
  }

  waitForFormFields(min: number, timeoutMs: number): Promise<boolean> {
    return waitForFormFields(this.#page, min, timeoutMs);
  }

  countFields(frameId: string, sessionId?: string): Promise<number> {
    return countFields(this.#page, frameId, sessionId);
  }

  // ---- What the page shows

  async getAXTree(): Promise<AXNode[]> {
    return readAXTrees(await fetchAXTrees(this.#page));
  }

  async getAXTreeTexts(): Promise<Uint8Array<ArrayBuffer>[][]> {
    return (await fetchAXTrees(this.#page)).texts;
  }

  async snapshot(interactiveOnly = true): Promise<SnapshotText> {
    const { document, text, refMap } = await this.#readAndIndex(interactiveOnly ? 'interactive' : 'full');
    this.#lastSnapshotRefMap = { document, refMap };
    return text;
  }

  /** Without refs, for readers that address controls by name. */
  async interactiveSnapshot(): Promise<SnapshotText> {
    return (await this.#readAndIndex('names')).text;
  }

  async refreshAddressIndex(): Promise<void> {
    await this.#readAndIndex();
  }

  /** Fails with what the caller can ask for instead. */
  async resolveByName(name: string, roles: readonly string[]): Promise<number> {
    const found = resolveAddress(await this.#addressesOf(name, roles), name, roles);
    if ('error' in found) throw new Error(found.error);
    return found.backendId;
  }

  async resolveByNameAll(name: string, roles: readonly string[]): Promise<number[]> {
    return resolveAddressAll(await this.#addressesOf(name, roles), name, roles);
  }

  async resolveSnapshotRef(ref: number): Promise<ResolvedNode> {
    const { document, refMap } = this.#lastSnapshotRefMap;
    const backendId = document === this.#page.sessions.document ? refMap.get(ref) : undefined;
    if (backendId === undefined) {
      throw new Error(`unknown snapshot ref e${ref} (no snapshot taken, or ref from a stale one)`);
    }
    return this.resolveNode(backendId);
  }

  async snapshotRefs(): Promise<ReadonlyMap<number, number>> {
    return this.#lastSnapshotRefMap.refMap;
  }

  resolveNode(backendId: number): Promise<ResolvedNode> {
    return this.#page.resolveNode(backendId);
  }

  // ---- Code in the page

  /** The element is the function's receiver. What the function throws is not reported. */
  async callOnRef(backendId: number, fn: PageFunction, arg?: unknown): Promise<unknown> {
    const { objectId } = await this.resolveNode(backendId);
    return this.#page.callOn(objectId, String(fn), arg === undefined ? [] : [arg]);
  }

  /** A text is evaluated as it stands. */
  evaluate(fn: PageFunction, ...args: unknown[]): Promise<unknown> {
    return this.#page.evalActive(toExpression(fn, args));
  }

  /** Out of reach of the page's own scripts, in a world that these calls share. */
  evaluateIsolated(fn: PageFunction, arg?: unknown): Promise<unknown> {
    return evaluateIsolated(this.#page, fn, arg);
  }

  /** The values of those frames in which it ran without an exception. */
  evaluateInAllFrames(fn: PageFunction, ...args: unknown[]): Promise<unknown[]> {
    return evaluateInAllFrames(this.#page, toExpression(fn, args));
  }

  cdpSend(method: string, params?: ProtocolRecord, asText?: boolean): Promise<ProtocolRecord> {
    const { transport, sessions } = this.#page;
    return transport.relay(method, params, sessions.active, asText);
  }

  activeContextId(): number | undefined {
    return this.#page.activeContextId();
  }

  // ---- Keys and mouse

  keyboardPress(key: string): Promise<void> {
    return this.#page.input.press(key);
  }

  keyboardType(text: string, options?: { delay?: number }): Promise<void> {
    return this.#page.input.type(text, options);
  }

  keyboardDown(key: string): Promise<void> {
    return this.#page.input.down(key);
  }

  keyboardUp(key: string): Promise<void> {
    return this.#page.input.up(key);
  }

  mouseClick(x: number, y: number): Promise<void> {
    return this.#page.input.mouseClick(x, y);
  }

  /** Gives those that opened. Input does not wait until the user has answered. */
  async dialogsDuring(action: () => Promise<unknown>): Promise<PageDialog[]> {
    const dialogs: PageDialog[] = [];
    const stop = this.#page.transport.on(({ method, params }) => {
      if (method !== 'Page.javascriptDialogOpening' || params.type === 'beforeunload') return;
      dialogs.push({ type: params.type, message: params.message });
    });
    await action().finally(stop);
    return dialogs;
  }

  async #answered(attempt: Promise<void>): Promise<void> {
    let isReady = false;
    try {
      isReady = await endsWithin(INIT_LIMIT_MS, attempt);
    } catch (error) {
      if (!this.#page.transport.isCrashed) throw error;
    } finally {
      if (!isReady) this.#initPromise = null;
    }
  }

  /** A name outlasts its element: where the page has replaced that, it is read anew. */
  async #addressesOf(name: string, roles: readonly string[]): Promise<AddressEntry[]> {
    const entries = await this.#addresses();
    const [first] = resolveAddressAll(entries, name, roles);
    if (first === undefined || (await this.#page.isConnected(first))) return entries;
    await this.#readAndIndex();
    return this.#lastAddressIndex.entries;
  }

  async #addresses(): Promise<AddressEntry[]> {
    const { document, entries } = this.#lastAddressIndex;
    if (entries.length === 0 || document !== this.#page.sessions.document) await this.#readAndIndex();
    return this.#lastAddressIndex.entries;
  }

  async #readAndIndex(format: SnapshotFormat = 'none'): Promise<FormattedSnapshot & { document: number }> {
    const { document } = this.#page.sessions; // it may change during the reading
    thread.prepare(); // while the engine answers
    const trees = await fetchAXTrees(this.#page);
    const taken = trees.texts.flat().map(({ buffer }) => buffer);
    const { entries, ...snapshot } = await thread.run('read', { trees, format }, undefined, taken);
    this.#lastAddressIndex = { document, entries };
    return { document, ...snapshot };
  }
}
