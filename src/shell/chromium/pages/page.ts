import { endsWithin } from '../../../shared/ends-within.ts';
import { Emitter } from '../../emitter.ts';
import { ShellIpc } from '../../ipc.ts';
import type { KeyPress, Message, Page, PageEvents, Port, Session, Undo, View, ViewOptions } from '../../types.ts';
import { messageText } from '../bridge/link.ts';
import { BINDING, bridgeSource, PageBridge } from '../bridge/page-bridge.ts';
import type { PagePlace, Point, Protocol, ProtocolEvent, Send, Target } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import { ChromiumDebugger } from './debugger.ts';
import { Dialogs } from './dialogs.ts';
import { Downloads } from './downloads.ts';
import { type FilmOptions, film } from './filming.ts';
import { Frames } from './frames.ts';
import { watchFullScreen } from './full-screen.ts';
import { MemoryLimit } from './memory-limit.ts';
import { Navigation } from './navigation.ts';
import { Questions } from './questions.ts';
import { Requests } from './requests.ts';
import { AWAY_URL, fromEngine } from './schemes.ts';
import { runScript } from './script.ts';
import type { ChromiumSession } from './session.ts';
import { Windows } from './windows.ts';

export interface PageParts {
  protocol: Protocol;
  place: PagePlace;
  session: ChromiumSession;
  ipc: ShellIpc;
  options?: ViewOptions;
  /** Makes a view of a window that the page has opened. Without it, all are refused. */
  openView?: (place: PagePlace) => View;
}

/** What a page has once its target is there. */
interface OpenPage extends Target {
  /** To the page's own session. */
  send: Send;
  frames: Frames;
  requests: Requests;
  navigation: Navigation;
  dialogs: Dialogs;
  downloads: Downloads;
  windows: Windows;
  bridge: PageBridge;
}

/** A page that hangs holds its closing up no longer than this. One that is busy must get to its answer. */
const UNSAVED_LIMIT_MS = 3_000;

let lastId = 0;

/** Made at once; its target opens behind it, and every operation waits for that in order. */
export class ChromiumPage implements Page {
  readonly id = ++lastId;
  readonly session: Session;
  readonly debugger: ChromiumDebugger;
  readonly #parts: PageParts;
  readonly #place: PagePlace;
  readonly #events = new Emitter<PageEvents>();
  readonly on = this.#events.on.bind(this.#events);
  readonly #questions: Questions;
  /** The program's own script in the page, which is then one of the program's own. */
  readonly #bridgeSource: string | null;
  /** Settles when nothing of the page can run unseen. */
  readonly #opening: Promise<OpenPage>;
  #open: OpenPage | null = null;
  readonly #undo: Undo[] = [];
  readonly #memoryLimit: MemoryLimit;
  #zoom = 1;
  #isSeen = false;
  #isCovered = false;
  readonly #awayUsers = new Set<object>();
  #isThrottled = true;
  #isDestroyed = false;
  #toolsId: string | null = null;
  /** The user has opened it from a page that they see, and waits for what it loads first. */
  #isAwaited = false;

  constructor(parts: PageParts) {
    const { protocol, place, session, options = {} } = parts;
    this.session = session;
    this.#parts = parts;
    this.#place = place;
    this.#memoryLimit = new MemoryLimit(protocol);
    this.#questions = new Questions(place);
    const { bridgeScript, bridgeArguments = [] } = options;
    this.#bridgeSource = bridgeScript ? bridgeSource(bridgeScript, bridgeArguments) : null;
    this.#opening = this.#start();
    this.#opening.catch(() => this.#end());
    this.debugger = new ChromiumDebugger(protocol, place, this.#opening);
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get url(): string {
    return this.#open?.navigation.url ?? 'about:blank';
  }

  get title(): string {
    return this.#open?.navigation.title ?? '';
  }

  get isLoading(): boolean {
    return this.#open?.navigation.isLoading ?? false;
  }

  get canGoBack(): boolean {
    return this.#open?.navigation.canGoBack ?? false;
  }

  get canGoForward(): boolean {
    return this.#open?.navigation.canGoForward ?? false;
  }

  get zoom(): number {
    return this.#zoom;
  }

  async load(url: string): Promise<void> {
    const { navigation, bridge } = await this.#opening;
    await navigation.load(url);
    await bridge.connected; // until then the title may be that of the page before
  }

  goBack(): void {
    this.#do(({ navigation }) => navigation.go(-1));
  }

  goForward(): void {
    this.#do(({ navigation }) => navigation.go(1));
  }

  reload(): void {
    this.#do(({ navigation }) => navigation.reload());
  }

  stop(): void {
    this.#do(({ navigation }) => navigation.stop());
  }

  async holdsUnsaved(): Promise<boolean> {
    this.#open?.dialogs.takeUnsaved(); // what it said before counts no more
    const tried = this.#opening.then(({ send }) => send('Page.navigate', { url: AWAY_URL })).catch(() => {}); // the page is gone
    await endsWithin(UNSAVED_LIMIT_MS, tried);
    return this.#open?.dialogs.takeUnsaved() ?? false;
  }

  close(): void {
    if (this.#isDestroyed) return;
    const isQuiet = this.#open?.dialogs.endAll();
    Promise.all([this.#opening, isQuiet])
      .then(() => this.#place.close())
      .catch(() => {}); // it may be gone already
    this.#end();
  }

  focus(): void {
    this.#do(() => this.#place.focus());
  }

  succeed(former: Page): void {
    this.#do(() => this.#place.succeed((former as ChromiumPage).#place));
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    this.#do(() => this.#place.setZoom(factor));
  }

  async insertCss(css: string): Promise<void> {
    await this.#opening;
    await this.#place.insertCss(css);
  }

  async runScript(source: string, { isOnlyLook = false } = {}): Promise<unknown> {
    const { send, targetId } = await this.#opening;
    return runScript(send, targetId, source, { userGesture: !isOnlyLook });
  }

  async capture(): Promise<Buffer> {
    const { data } = await this.#place.capture({ format: 'png' }, (await this.#opening).sessionId);
    return Buffer.from(data, 'base64');
  }

  film(take: (jpeg: string) => Promise<void> | void, options: FilmOptions): Undo {
    let undo: Undo | null = null;
    let isOver = false;
    this.#do(({ targetId }) => {
      if (!isOver) undo = film(this.#parts.protocol, targetId, take, options);
    });
    return () => {
      isOver = true;
      undo?.();
    };
  }

  async emulate(device: { width: number; height: number; scale: number; mobile: boolean } | null): Promise<void> {
    const { send } = await this.#opening;
    if (!device) await send('Emulation.clearDeviceMetricsOverride');
    else {
      const { width, height, scale: deviceScaleFactor, mobile } = device;
      await send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor, mobile });
    }
  }

  setThrottling(on: boolean): void {
    this.#isThrottled = on;
    this.#rest();
  }

  distrustKeys(): void {
    this.#place.distrustKeys();
  }

  askNobody(): Undo {
    const user = {};
    this.#awayUsers.add(user);
    this.#mayAsk();
    return () => {
      this.#awayUsers.delete(user);
      if (!this.isDestroyed) this.#mayAsk();
    };
  }

  toggleDeveloperTools(): void {
    const { protocol } = this.#parts;
    this.#do(async ({ targetId }) => {
      const openId = this.#toolsId;
      this.#toolsId = null;
      const { targetInfos } = await protocol.send('Target.getTargets');
      if (openId && targetInfos.some((it) => it.targetId === openId)) {
        await protocol.send('Target.closeTarget', { targetId: openId });
      } else {
        this.#toolsId = (await protocol.send('Target.openDevTools', { targetId })).targetId;
      }
    });
  }

  inspect(): void {
    this.#do(async ({ targetId }) => {
      const tools = { targetId, panelId: 'elements' };
      this.#toolsId = (await this.#parts.protocol.send('Target.openDevTools', tools)).targetId;
    });
  }

  send(channel: string, ...values: Message[]): void {
    const text = messageText(channel, values);
    this.#do(({ bridge }) => bridge.send(text));
  }

  postPort(channel: string, port: Port, ...values: Message[]): void {
    const copy = structuredClone(values);
    this.#opening.then(({ bridge }) => bridge.postPort(channel, port, copy)).catch(() => port.close());
  }

  /** For its view. Nobody has asked for a dialog of a page that is not seen, and it would lie over the whole program. */
  setSeen(isSeen: boolean): void {
    if (isSeen === this.#isSeen) return;
    this.#isSeen = isSeen;
    this.#rest();
    this.#mayAsk();
  }

  /** For its view. A page below others goes on, but the user does not know who asks. */
  setCovered(isCovered: boolean): void {
    if (isCovered === this.#isCovered) return;
    this.#isCovered = isCovered;
    this.#mayAsk();
  }

  #mayAsk(): void {
    this.#questions.setSeen(this.#isSeen && !this.#isCovered && this.#awayUsers.size === 0);
    this.#open?.frames.applySeen();
    this.#do(() => this.#loadMissed()); // not at once: a view on its way below others is on top for a moment
  }

  #loadMissed(): void {
    const { isSeen, missedUrl } = this.#questions;
    if (!isSeen || !missedUrl) return;
    this.load(missedUrl).catch(() => {}); // the events tell
    this.#questions.missedUrl = null;
  }

  #rest(): void {
    this.#place.setResting(this.#isThrottled && !this.#isSeen);
  }

  // ---- Opening

  async #start(): Promise<OpenPage> {
    const target = await this.#place.open();
    if (this.#isDestroyed) {
      await this.#place.close();
      throw new Error('the page is closed');
    }
    this.#rest();
    const open = this.#equip(target);
    this.#open = open;
    const { frames, navigation, send } = open;
    const member = { page: this, applyRules: () => frames.applyRules(), end: () => this.#end() };
    this.#undo.push(this.#parts.session.add(member, target), ...this.#watch(open));
    const source = this.#bridgeSource;
    await Promise.all([
      frames.add(target.sessionId, 'page'),
      source && send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ]);
    const { firstUrl } = this.#place;
    if (firstUrl) navigation.begin(firstUrl).catch(() => {}); // the page is closed
    return open;
  }

  #equip(target: Target): OpenPage {
    const { protocol, place, session, ipc, options = {}, openView } = this.#parts;
    const questions = this.#questions;
    const events = this.#events;
    const hasBridge = this.#bridgeSource !== null;
    const send = sessionSender(protocol, target.sessionId);
    const navigation = new Navigation(protocol, events, target, place);
    const dialogs = new Dialogs({
      protocol,
      place,
      sessionId: target.sessionId,
      questions,
      mayPrint: !hasBridge, // the program's own pages are no documents
      client: this.debugger,
    });
    const downloads = new Downloads({
      protocol,
      place,
      questions,
      isTouched: () => this.runScript('navigator.userActivation.isActive', { isOnlyLook: true }),
      isEmpty: () => this.url === 'about:blank',
      isAwaited: () => this.#isAwaited,
      closePage: () => this.close(),
      tell: (download) => events.emit('download', download),
    });
    const parts = { protocol, place, session, questions, navigation, dialogs, downloads, hasBridge };
    const requests = new Requests({ ...parts, target: this.#opening });
    const windows = new Windows({
      events,
      questions,
      session,
      requests,
      openView: hasBridge || !openView ? null : (opened) => this.#openWindow(openView(opened)),
    });
    const frames = new Frames({ ...parts, onEvent: (event, sessionId, type) => this.#handle(event, sessionId, type) });
    // One that may reach no channel finds none, even if it has taken over its own process.
    const hasChannels = hasBridge && !options.hasOnlyPorts;
    const bridge = new PageBridge(protocol, hasChannels ? ipc : new ShellIpc(ipc.gate), target, {
      sender: (frame) => ({ page: this, frame }),
      retitle: (title) => navigation.retitle(title),
      disconnected: () => events.emit('disconnected', undefined),
    });
    return { ...target, send, frames, requests, navigation, dialogs, downloads, windows, bridge };
  }

  #watch({ targetId, windows, frames }: OpenPage): Undo[] {
    const place = this.#place;
    const hasBridge = this.#bridgeSource !== null;
    return [
      this.#parts.protocol.listen(undefined, (event) => this.#handleBrowser(event, targetId)),
      place.onKey((key) => this.#offerKey(key)),
      hasBridge ? () => {} : watchFullScreen(place, () => this.url),
      place.onPress(() => frames.endPress()),
      place.onLeave(() => this.#events.emit('left', undefined)),
      place.onPermissionRequest((permission, url) => this.#grants(permission, url)),
      place.onWindow((window) => void windows.offer(window).catch(() => {})), // it is closed
      place.onClose(() => hasBridge || this.close()),
      // The engine forgets the zoom of a single view on its way to another site.
      this.on('navigationCommitted', ({ isMainFrame }) => isMainFrame && this.#zoom !== 1 && this.setZoom(this.#zoom)),
      this.on('navigationStarted', ({ isMainFrame }) => {
        if (isMainFrame) this.#questions.missedUrl = null;
      }),
    ];
  }

  #openWindow(view: View): View {
    (view.page as ChromiumPage).#isAwaited = this.#questions.isSeen;
    return view;
  }

  // ---- What the engine and the place tell

  /** An event of the page's session or of that of one of its frames or workers. */
  #handle(event: ProtocolEvent, sessionId: string, type: string): void {
    const { requests, downloads, windows, navigation, bridge, dialogs } = this.#open!;
    requests.handle(event, sessionId, type);
    this.#questions.handle(event);
    downloads.handle(event);
    windows.handle(event);
    navigation.handle(event);
    const { method, params } = event;
    if (method === 'Fetch.requestPaused' && this.#parts.session.isCutOff)
      this.#memoryLimit.noteRequest(params.networkId);
    if (type === 'page') {
      bridge.handle(event);
      dialogs.handle(event);
      if (method === 'Page.domContentEventFired') navigation.documentReady();
    }
    if (method === 'Runtime.bindingCalled' && params.name === BINDING) this.#hear(params.payload);
  }

  /** What the layer's own script tells of any frame. The rest is for the bridge. */
  #hear(text: string): void {
    if (!text.startsWith('{')) return;
    const { windows, navigation } = this.#open!;
    try {
      const { menu, leaveFor, outside, isClickedBeside } = JSON.parse(text);
      if (isClickedBeside) windows.noteClick();
      if (menu) this.#reportMenu(menu).catch(() => {}); // the page is closed
      if (leaveFor && this.#bridgeSource) navigation.leaveFor(leaveFor);
      if (outside) windows.writeMail(outside).catch(() => {}); // there is no program for it
    } catch {
      // Not from our script.
    }
  }

  async #reportMenu({ screen, ...menu }: PageEvents['contextMenu'] & { screen?: Point }): Promise<void> {
    if (screen) {
      const { x, y } = await this.#place.locate(screen);
      Object.assign(menu, { x: x / this.#zoom, y: y / this.#zoom });
    }
    this.#events.emit('contextMenu', { ...menu, linkUrl: fromEngine(String(menu.linkUrl)) });
  }

  #handleBrowser({ method, params }: ProtocolEvent, targetId: string): void {
    if (method === 'Target.targetCrashed' && params.targetId === targetId) {
      this.#memoryLimit.end();
      this.#open?.navigation.fail('the page has crashed');
      this.#open?.bridge.end();
      this.#events.emit('rendererGone', { reason: params.status, exitCode: params.errorCode });
    } else if (method === 'Target.targetDestroyed' && params.targetId === targetId) this.#end();
  }

  #grants(permission: string, url: string): boolean | Promise<boolean> {
    const { session } = this.#parts;
    if (session.isCutOff) return false;
    if (permission === 'download') return this.#open!.downloads.allows(url);
    if (permission === 'fullscreen' && this.#questions.isSeen) return true; // the engine says how to leave it
    return session.grants({ page: this, permission });
  }

  #offerKey(key: KeyPress): void {
    const { type, key: name, code, modifiers } = key;
    if (this.#events.ask('keyPressed', { type, key: name, code, modifiers })) key.refuse();
  }

  /** An operation without an answer. Whoever calls it on a closed page has lost nothing. */
  #do(operation: (page: OpenPage) => unknown): void {
    this.#opening.then(operation).catch(() => {});
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#memoryLimit.end();
    for (const undo of this.#undo.splice(0)) undo();
    this.#open?.frames.end();
    this.#open?.requests.end();
    this.#open?.navigation.fail('the page is closed', true);
    this.#open?.bridge.end();
    this.#questions.setSeen(false);
    this.debugger.end('target closed');
    this.#events.emit('destroyed', undefined);
    this.#events.clear(); // nothing comes after it
  }
}
