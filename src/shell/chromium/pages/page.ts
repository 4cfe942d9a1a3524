import type { Protocol as Devtools } from 'devtools-protocol';
import { endsWithin } from '../../../shared/ends-within.ts';
import { Emitter } from '../../emitter.ts';
import type { KeyPress, Message, Page, PageEvents, Port, Session, Undo, View, ViewOptions } from '../../types.ts';
import { ChromiumIpc } from '../bridge/ipc.ts';
import { messageText } from '../bridge/link.ts';
import { BINDING, bridgeSource, PageBridge, WORLD, worldScript } from '../bridge/page-bridge.ts';
import type { PagePlace, Point, Protocol, ProtocolEvent, Target } from '../contract.ts';
import { openExternal } from '../desktop/external.ts';
import { sessionSender } from '../engine/protocol.ts';
import { ChromiumDebugger } from './debugger.ts';
import { Dialogs } from './dialogs.ts';
import { Downloads } from './downloads.ts';
import { FrameQueue } from './frame-queue.ts';
import { FullScreen } from './full-screen.ts';
import { Logins } from './logins.ts';
import { Navigation } from './navigation.ts';
import { PRINT_SCRIPT } from './printing.ts';
import { Questions } from './questions.ts';
import { fromEngine, privateOrigin, privateScheme } from './schemes.ts';
import type { ChromiumSession, HeldRequest } from './session.ts';
import { TOUCH_MS, Windows } from './windows.ts';

export interface PageParts {
  protocol: Protocol;
  place: PagePlace;
  session: ChromiumSession;
  ipc: ChromiumIpc;
  options?: ViewOptions;
  /** Makes a view of a window that the page has opened. Without it, all are refused. */
  openView?: (place: PagePlace) => View;
}

/** Nothing is ever loaded from there. About to leave for it, a page says whether it holds something unsaved. */
const AWAY_URL = 'https://away.invalid/';
/** A page that hangs holds its closing up no longer than this. One that is busy must get to its answer. */
const UNSAVED_LIMIT_MS = 3_000;

let lastId = 0;

/** Made at once; its target opens behind it, and every operation waits for that in order. */
export class ChromiumPage implements Page {
  readonly id = ++lastId;
  readonly session: Session;
  readonly debugger: ChromiumDebugger;
  readonly #session: ChromiumSession;
  readonly #protocol: Protocol;
  readonly #place: PagePlace;
  readonly #events = new Emitter<PageEvents>();
  readonly on = this.#events.on.bind(this.#events);
  readonly #target: Promise<Target>;
  /** The protocol sessions of the page, its frames in other processes and its workers. */
  readonly #sessions = new Map<string, { type: string; undo: Undo }>();
  readonly #undo: Undo[] = [];
  readonly #hasBridge: boolean;
  readonly #questions: Questions;
  readonly #logins: Logins;
  readonly #downloads: Downloads;
  readonly #windows: Windows;
  #dialogs: Dialogs | null = null;
  #navigation: Navigation | null = null;
  #bridge: PageBridge | null = null;
  /** The origin of the main document, where it is a private one. */
  #ownOrigin = '';
  #zoom = 1;
  #isSeen = false;
  #isCovered = false;
  #isThrottled = true;
  #isDestroyed = false;
  /** Where the page would have needed the user, who did not see it. */
  #missedUrl: string | null = null;
  #toolsId: string | null = null;
  #lastMail = Number.NEGATIVE_INFINITY;
  /** The user has opened it from a page that they see, and waits for what it loads first. */
  #isAwaited = false;
  #frames = this.#queueFrames();

  constructor({ protocol, place, session, ipc, options = {}, openView }: PageParts) {
    this.session = session;
    this.#session = session;
    this.#protocol = protocol;
    this.#place = place;
    this.#questions = new Questions(place);
    this.#logins = new Logins(this.#questions);
    this.#downloads = new Downloads({
      protocol,
      place,
      questions: this.#questions,
      isTouched: () => this.#isTouched(),
      isEmpty: () => this.url === 'about:blank',
      closePage: () => this.close(),
    });
    const bridge = options.bridgeScript && bridgeSource(options.bridgeScript, options.bridgeArguments ?? []);
    this.#hasBridge = Boolean(bridge);
    this.#windows = new Windows({
      events: this.#events,
      questions: this.#questions,
      openView: bridge || !openView ? null : (opened) => this.#openWindow(openView(opened)),
      reaches: (url) => this.#reaches(url),
      writeMail: (url) => this.#writeMail(url),
    });
    this.#target = this.#open(ipc, bridge || null);
    this.#target.catch(() => this.#end());
    this.debugger = new ChromiumDebugger(protocol, place, this.#target);
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get url(): string {
    return this.#navigation?.url ?? 'about:blank';
  }

  get title(): string {
    return this.#navigation?.title ?? '';
  }

  get isLoading(): boolean {
    return this.#navigation?.isLoading ?? false;
  }

  get canGoBack(): boolean {
    return this.#navigation?.canGoBack ?? false;
  }

  get canGoForward(): boolean {
    return this.#navigation?.canGoForward ?? false;
  }

  get zoom(): number {
    return this.#zoom;
  }

  async load(url: string): Promise<void> {
    await this.#target;
    await this.#navigation!.load(url);
    await this.#bridge!.connected; // until then the title may be that of the page before
  }

  goBack(): void {
    this.#do(() => this.#navigation!.go(-1));
  }

  goForward(): void {
    this.#do(() => this.#navigation!.go(1));
  }

  reload(): void {
    this.#do(() => this.#navigation!.reload());
  }

  stop(): void {
    this.#do(() => this.#navigation!.stop());
  }

  async holdsUnsaved(): Promise<boolean> {
    this.#dialogs?.takeUnsaved(); // what it said before counts no more
    const tried = this.#target.then(({ sessionId }) =>
      this.#protocol.send('Page.navigate', { url: AWAY_URL }, sessionId),
    );
    await endsWithin(
      UNSAVED_LIMIT_MS,
      tried.catch(() => {}),
    ); // the page is gone
    return this.#dialogs?.takeUnsaved() ?? false;
  }

  close(): void {
    if (this.#isDestroyed) return;
    const isQuiet = this.#dialogs?.endAll();
    Promise.all([this.#target, isQuiet])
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
    await this.#target;
    await this.#place.insertCss(css);
  }

  runScript(source: string, { isOnlyLook = false } = {}): Promise<unknown> {
    return this.#evaluate(source, { userGesture: !isOnlyLook });
  }

  /** Whether the user has clicked or typed there just now. */
  #isTouched(): Promise<unknown> {
    return this.#evaluate('navigator.userActivation.isActive', { userGesture: false });
  }

  async #evaluate(source: string, options: { userGesture: boolean }): Promise<unknown> {
    const { targetId, sessionId } = await this.#target;
    const world = { frameId: targetId, worldName: 'program' };
    const { executionContextId: contextId } = await this.#protocol.send('Page.createIsolatedWorld', world, sessionId);
    const command = { expression: source, contextId, returnByValue: true, awaitPromise: true, ...options };
    const answer = await this.#protocol.send('Runtime.evaluate', command, sessionId).catch((error: Error) => {
      if (/Cannot find context/.test(error.message)) return null;
      throw error;
    });
    if (!answer) return this.#evaluate(source, options); // another document came in between, and nothing has run
    const { result, exceptionDetails } = answer;
    if (!exceptionDetails) return result.value;
    throw new Error(`script failed: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
  }

  async capture(): Promise<Buffer> {
    const { data } = await this.#place.capture({ format: 'png' }, (await this.#target).sessionId);
    return Buffer.from(data, 'base64');
  }

  async emulate(device: { width: number; height: number; scale: number; mobile: boolean } | null): Promise<void> {
    const send = sessionSender(this.#protocol, (await this.#target).sessionId);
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

  toggleDeveloperTools(): void {
    this.#do(async () => {
      const { targetId } = await this.#target;
      const openId = this.#toolsId;
      this.#toolsId = null;
      const { targetInfos } = await this.#protocol.send('Target.getTargets');
      if (openId && targetInfos.some((it) => it.targetId === openId)) {
        await this.#protocol.send('Target.closeTarget', { targetId: openId });
      } else {
        this.#toolsId = (await this.#protocol.send('Target.openDevTools', { targetId })).targetId;
      }
    });
  }

  send(channel: string, ...values: Message[]): void {
    const text = messageText(channel, values);
    this.#do(() => this.#bridge?.send(text));
  }

  postPort(channel: string, port: Port, ...values: Message[]): void {
    const copy = structuredClone(values);
    this.#target.then(() => this.#bridge!.postPort(channel, port, copy)).catch(() => port.close());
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
    this.#questions.setSeen(this.#isSeen && !this.#isCovered);
    for (const [sessionId, { type }] of this.#sessions) {
      if (hasDocument(type)) this.#cancelFileDialogs(sessionId).catch(() => {}); // it is gone
      if (type === 'page') this.#offerPasskeys(sessionId).catch(() => {});
    }
    this.#do(() => this.#loadMissed()); // not at once: a view on its way below others is on top for a moment
  }

  #loadMissed(): void {
    if (!this.#questions.isSeen || !this.#missedUrl) return;
    this.load(this.#missedUrl).catch(() => {}); // the events tell
    this.#missedUrl = null;
  }

  #rest(): void {
    this.#place.setResting(this.#isThrottled && !this.#isSeen);
  }

  // ---- Opening

  async #open(ipc: ChromiumIpc, bridge: string | null): Promise<Target> {
    const target = await this.#place.open();
    if (this.#isDestroyed) {
      await this.#place.close();
      throw new Error('the page is closed');
    }
    this.#rest();
    this.#navigation = new Navigation(this.#protocol, this.#events, target, this.#place);
    this.#dialogs = new Dialogs({
      protocol: this.#protocol,
      place: this.#place,
      sessionId: target.sessionId,
      questions: this.#questions,
      mayPrint: !bridge, // the program's own pages are no documents
      client: this.debugger,
    });
    // Without a bridge it reaches no channel, even if it has taken over its own process.
    const reachable = bridge ? ipc : new ChromiumIpc(ipc.gate);
    this.#bridge = new PageBridge(this.#protocol, reachable, target, {
      sender: (frame) => ({ page: this, frame }),
      retitle: (title) => this.#navigation?.retitle(title),
      disconnected: () => this.#events.emit('disconnected', undefined),
    });
    const member = { page: this, applyRules: () => this.#applyRules(), end: () => this.#end() };
    this.#undo.push(
      this.#session.add(member, target.sessionId),
      this.#protocol.listen(undefined, (event) => this.#handleBrowser(target, event)),
      this.#place.onKey((key) => this.#offerKey(key)),
      ...(bridge ? [] : this.#watchFullScreen()),
      this.#place.onLeave(() => this.#events.emit('left', undefined)),
      this.#place.onPermissionRequest((permission, url) => this.#grants(permission, url)),
      this.#place.onWindow((window) => void this.#windows.offer(window).catch(() => {})), // it is closed
      this.#place.onClose(() => this.#hasBridge || this.close()),
      // The engine forgets the zoom of a single view on its way to another site.
      this.on('navigationCommitted', ({ isMainFrame }) => isMainFrame && this.#zoom !== 1 && this.setZoom(this.#zoom)),
      this.on('navigationStarted', ({ isMainFrame }) => {
        if (isMainFrame) this.#missedUrl = null;
      }),
    );
    await Promise.all([
      this.#prepare(target.sessionId, 'page'),
      bridge && this.#protocol.send('Page.addScriptToEvaluateOnNewDocument', { source: bridge }, target.sessionId),
    ]);
    const { firstUrl } = this.#place;
    if (firstUrl) this.#navigation.begin(firstUrl).catch(() => {}); // the page is closed
    return target;
  }

  #watchFullScreen(): Undo[] {
    const fullScreen = new FullScreen(this.#place, () => this.url);
    return [
      this.#place.onFullScreen((isOn) => fullScreen.set(isOn)),
      this.#place.onTyping(() => fullScreen.typed()),
      () => fullScreen.set(false),
    ];
  }

  /** Sets up a session before anything of its page, frame or worker runs. */
  async #prepare(sessionId: string, type: string): Promise<void> {
    const send = sessionSender(this.#protocol, sessionId);
    const undo = this.#protocol.listen(sessionId, (event) => this.#handle(sessionId, event));
    this.#sessions.set(sessionId, { type, undo });
    const steps: Promise<unknown>[] = [
      this.#applyRulesTo(sessionId),
      send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ];
    if (hasDocument(type)) {
      steps.push(
        this.#cancelFileDialogs(sessionId),
        send('Page.enable'),
        send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
        send('Page.addScriptToEvaluateOnNewDocument', { source: PRINT_SCRIPT }),
        send('Page.addScriptToEvaluateOnNewDocument', { source: worldScript(this.#hasBridge), worldName: WORLD }),
        this.#place.watchKeys(sessionId),
      );
    }
    if (hasDocument(type) && !this.#hasBridge) {
      // A site's service worker would answer requests for documents before the layer hears of them.
      steps.push(
        send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
        send('Network.setBypassServiceWorker', { bypass: true }),
      );
    }
    if (type !== 'page') steps.push(send('Runtime.runIfWaitingForDebugger'));
    await Promise.all(steps);
  }

  async #cancelFileDialogs(sessionId: string): Promise<void> {
    const command = { enabled: !this.#questions.isSeen, cancel: true };
    await this.#protocol.send('Page.setInterceptFileChooserDialog', command, sessionId);
  }

  #applyRules(): void {
    for (const sessionId of this.#sessions.keys()) this.#applyRulesTo(sessionId).catch(() => {});
  }

  async #applyRulesTo(sessionId: string): Promise<void> {
    const send = sessionSender(this.#protocol, sessionId);
    const type = this.#sessions.get(sessionId)?.type;
    const steps = [send('Fetch.enable', { patterns: this.#session.patterns, handleAuthRequests: true })];
    if (this.#session.isCutOff) {
      const offline = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
      steps.push(send('Network.enable'), send('Network.emulateNetworkConditions', offline));
    }
    if (type === 'page') steps.push(this.#offerPasskeys(sessionId));
    await Promise.all(steps);
  }

  /** The engine asks for a passkey in a box of its own. With virtual keys only, of which there is none, it refuses. */
  async #offerPasskeys(sessionId: string): Promise<void> {
    const isOffered = this.#session.hasPasskeys && this.#questions.isSeen;
    await this.#protocol.send(isOffered ? 'WebAuthn.disable' : 'WebAuthn.enable', {}, sessionId);
  }

  // ---- What the engine tells

  #handle(sessionId: string, event: ProtocolEvent): void {
    const { method, params } = event;
    if (method === 'Fetch.requestPaused')
      void this.#decide(sessionId, params).catch(() => {}); // given up by the page
    else if (method === 'Fetch.authRequired')
      void this.#logIn(sessionId, params).catch(() => {}); // as above
    else if (method === 'Target.attachedToTarget') {
      this.#prepare(params.sessionId, params.targetInfo.type).catch(() => {}); // gone already
    } else if (method === 'Target.detachedFromTarget') this.#forget(params.sessionId);
    else if (method === 'Page.frameNavigated') {
      // A binding does not survive a change of the process.
      const binding = { name: BINDING, executionContextName: WORLD };
      this.#protocol.send('Runtime.addBinding', binding, sessionId).catch(() => {});
    }
    this.#questions.handle(event);
    this.#downloads.handle(event);
    this.#windows.handle(event);
    this.#navigation?.handle(event);
    if (this.#sessions.get(sessionId)?.type === 'page') {
      this.#bridge?.handle(event);
      this.#dialogs?.handle(event);
      if (method === 'Page.domContentEventFired') this.#navigation?.documentReady();
    }
    if (method === 'Runtime.bindingCalled' && params.name === BINDING) this.#hear(params.payload);
  }

  /** What the layer's own script tells of any frame. The rest is for the bridge. */
  #hear(text: string): void {
    if (!text.startsWith('{')) return;
    try {
      const { menu, leaveFor, outside, isClickedBeside } = JSON.parse(text);
      if (isClickedBeside) this.#windows.noteClick();
      if (menu) this.#reportMenu(menu).catch(() => {}); // the page is closed
      if (leaveFor && this.#hasBridge) this.#navigation?.leaveFor(leaveFor);
      if (outside) this.#writeMail(outside).catch(() => {}); // there is no program for it
    } catch {
      // Not from our script.
    }
  }

  /** Of all that other programs could do for a site, this alone is harmless. One touch of the user begins one mail. */
  async #writeMail(url: string): Promise<void> {
    if (!url.startsWith('mailto:') || this.#session.isCutOff || !this.#questions.isSeen) return;
    if (performance.now() - this.#lastMail < TOUCH_MS) return;
    this.#lastMail = performance.now();
    await openExternal(url);
  }

  #openWindow(view: View): View {
    (view.page as ChromiumPage).#isAwaited = this.#questions.isSeen;
    return view;
  }

  async #reportMenu({ screen, ...menu }: PageEvents['contextMenu'] & { screen?: Point }): Promise<void> {
    if (screen) {
      const { x, y } = await this.#place.locate(screen);
      Object.assign(menu, { x: x / this.#zoom, y: y / this.#zoom });
    }
    this.#events.emit('contextMenu', { ...menu, linkUrl: fromEngine(String(menu.linkUrl)) });
  }

  #handleBrowser(target: Target, { method, params }: ProtocolEvent): void {
    if (method === 'Target.targetCrashed' && params.targetId === target.targetId) {
      this.#navigation?.fail('the page has crashed');
      this.#bridge?.end();
      this.#events.emit('rendererGone', { reason: params.status, exitCode: params.errorCode });
    } else if (method === 'Target.targetDestroyed' && params.targetId === target.targetId) this.#end();
  }

  #forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.undo();
    this.#sessions.delete(sessionId);
  }

  async #logIn(sessionId: string, asked: Devtools.Fetch.AuthRequiredEvent): Promise<void> {
    const { authChallengeResponse, isMissed } = await this.#logins.answer(asked);
    const isMainFrame = asked.frameId === (await this.#target).targetId;
    if (isMissed && isMainFrame && asked.request.method === 'GET') this.#missedUrl = asked.request.url;
    const answer = { requestId: asked.requestId, authChallengeResponse };
    await this.#protocol.send('Fetch.continueWithAuth', answer, sessionId);
  }

  /** The engine holds a request until this has answered. */
  async #decide(sessionId: string, held: Devtools.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = held;
    const send = sessionSender(this.#protocol, sessionId);
    const refuse = (errorReason: Devtools.Network.ErrorReason) => send('Fetch.failRequest', { requestId, errorReason });
    // One that outlives its page would go on unwatched, so there is none where the program watches more than documents.
    if (this.#sessions.get(sessionId)?.type === 'service_worker') {
      return refuse('AccessDenied');
    }
    const url = fromEngine(request.url);
    const isPrivate = privateScheme(url) !== null;
    const isMainDocument = resourceType === 'Document' && frameId === (await this.#target).targetId;
    const isOwnGoal = isMainDocument && !held.redirectedRequestId && this.#navigation!.isOwnGoal(request.url);
    if (!isOwnGoal && !this.#reaches(url)) return refuse('AddressUnreachable');
    if (isMainDocument && request.url === AWAY_URL) {
      await this.#navigation!.stay(frameId, held.networkId);
      return refuse('Aborted');
    }
    if (isMainDocument && this.#navigation!.isOwnGoal(request.url)) this.#downloads.allowOne();
    if (resourceType === 'Document') {
      const isRepeated = isMainDocument && request.method === 'POST' && this.#navigation!.isReload(request.url);
      const mayLeave = await this.#dialogs!.mayLeave(frameId, isMainDocument);
      if (!mayLeave || (isRepeated && !(await this.#dialogs!.maySendAgain(frameId)))) {
        await this.#navigation!.stay(frameId, held.networkId);
        return refuse('Aborted');
      }
      const mayGo = await this.#navigation!.mayGo(frameId, request.url, Boolean(held.redirectedRequestId));
      if (!mayGo) return refuse('Aborted');
    }
    if (isMainDocument) {
      this.#frames = this.#queueFrames(); // nothing waits for those of the page before
      this.#ownOrigin = isPrivate ? privateOrigin(url) : '';
      if (this.#hasBridge && !this.#session.isCutOff) await this.#allowCopying(new URL(request.url).origin);
    }
    const asked: HeldRequest = { ...request, url, resourceType, pageOrigin: this.#ownOrigin };
    if (!this.#session.allows(asked)) return refuse('BlockedByClient');
    if (resourceType === 'Document' && !isMainDocument) {
      await this.#frames.turn();
      if (this.#isDestroyed) return; // a page on its way out opens no more
    }
    if (!isPrivate) return send('Fetch.continueRequest', { requestId });
    const response = await this.#session.serve(asked).catch(() => null);
    if (response) return send('Fetch.fulfillRequest', { requestId, ...response });
    return refuse('AddressUnreachable');
  }

  #queueFrames(): FrameQueue {
    return new FrameQueue(() => this.#protocol.send('Browser.getVersion'));
  }

  /** What is under a private scheme is for the program, which opens it, and for the pages that come from there. */
  #reaches(url: string): boolean {
    return privateScheme(url) === null || this.#ownOrigin !== '';
  }

  /** The program's own pages may write to the clipboard, as every page of a browser may after a click. */
  async #allowCopying(origin: string): Promise<void> {
    const copying = { permission: { name: 'clipboard-write' }, setting: 'granted', origin } as const;
    await this.#protocol.send('Browser.setPermission', copying).catch(() => {}); // not worth a page
  }

  #grants(permission: string, url: string): boolean | Promise<boolean> {
    if (this.#session.isCutOff) return false;
    if (permission === 'download') {
      const isNew = this.url === 'about:blank';
      // A new tab for a file is often seen only after its address has been tried.
      if (!this.#questions.isSeen && isNew && !this.#isAwaited) this.#missedUrl = url;
      return this.#downloads.allows(url, isNew && this.#isAwaited);
    }
    if (permission === 'fullscreen' && this.#questions.isSeen) return true; // the engine says how to leave it
    return this.#session.grants({ page: this, permission });
  }

  #offerKey(key: KeyPress): void {
    const { type, key: name, code, modifiers } = key;
    if (this.#events.ask('keyPressed', { type, key: name, code, modifiers })) key.refuse();
  }

  // ---- Doing

  /** An operation without an answer. Whoever calls it on a closed page has lost nothing. */
  #do(operation: () => unknown): void {
    this.#target.then(operation).catch(() => {});
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    for (const undo of this.#undo.splice(0)) undo();
    for (const sessionId of [...this.#sessions.keys()]) this.#forget(sessionId);
    this.#navigation?.fail('the page is closed', true);
    this.#bridge?.end();
    this.#questions.setSeen(false);
    this.debugger.end('target closed');
    this.#events.emit('destroyed', undefined);
    this.#events.clear(); // nothing comes after it
  }
}

function hasDocument(type: string): boolean {
  return type === 'page' || type === 'iframe';
}
