import type { Protocol as Devtools } from 'devtools-protocol';
import { Emitter } from '../../emitter.ts';
import type { KeyPress, Undo } from '../../types.ts';
import type {
  DialogAnswer,
  NewWindow,
  PageAnswer,
  PageBox,
  PageNotice,
  PagePlace,
  Point,
  Target,
} from '../contract.ts';
import type { Engine } from '../engine/engine.ts';
import { whilePainting } from '../engine/painting.ts';
import type { KeyEvent } from '../keyboard/key-events.ts';
import type { InputKind } from '../keyboard/loans.ts';
import type { KeyboardView } from '../keyboard/owners.ts';
import { OpenedWindow } from './new-windows.ts';

/** How many closed views the engine may remember. It holds some 20 kB of each and goes through them for every new one. */
const REMEMBERED_VIEWS = 100;
/** A picture of a window on the screen takes less. */
const PUSH_MS = 400;

let lastId = 0;
let lastBoxId = 0;
let closedViews = 0;

interface Press {
  event: object;
  isSent: boolean;
  isGivenUp: boolean;
}

export interface WindowPlaceOptions {
  partition: string;
  transparent?: boolean;
  /** An empty page of the program. The first one that follows needs no new process if it is of the same site. */
  startPage?: string;
  /** That the page of `opener` has opened, and whose page lives here. */
  window?: OpenedWindow;
  opener?: WindowPlace;
}

/** A place in the window: an element of the host page that holds a page of its own. */
export class WindowPlace implements PagePlace, KeyboardView {
  readonly id: string;
  sessionId = '';
  guard: KeyboardView['guard'] = null;
  isTrusted = true;
  readonly #engine: Engine;
  readonly #options: WindowPlaceOptions;
  readonly #events = new Emitter<{ key: KeyPress; typing: undefined; press: undefined; leave: undefined }>();
  #opened: Promise<Target> | null = null;
  #targetId = '';
  /** The protocol sessions of the page and its frames. */
  readonly #sessions = new Set<string>();
  #mayRest = false;
  #wakers = 0;
  #isResting = false;
  /** That of a mouse button which the program has not let go again. */
  #press: Press | null = null;

  constructor(engine: Engine, options: WindowPlaceOptions) {
    this.#engine = engine;
    this.#options = options;
    this.id = options.window?.viewId ?? nextId();
  }

  get firstUrl(): string | null {
    return this.#options.window?.firstUrl ?? null;
  }

  get opener(): WindowPlace | null {
    return this.#options.opener ?? null;
  }

  /** It may be called ahead of the page, since a new process takes its time. */
  open(): Promise<Target> {
    this.#opened ??= this.#open();
    return this.#opened;
  }

  async #open(): Promise<Target> {
    const target = await (this.#options.window ? this.#openWindow(this.#options.window) : this.#add());
    this.#targetId = target.targetId;
    this.sessionId = target.sessionId;
    this.#engine.keyboard.add(this);
    await this.#keepFocus(target.sessionId);
    return target;
  }

  async #openWindow(window: OpenedWindow): Promise<Target> {
    try {
      return await window.open();
    } catch (error) {
      await this.close();
      throw error;
    }
  }

  async #add(): Promise<Target> {
    const { protocol, host } = this.#engine;
    const { partition, transparent = false, startPage } = this.#options;
    const url = `${startPage ?? 'about:blank'}#${this.id}`;
    const { promise: found, resolve } = Promise.withResolvers<string>();
    const stopWaiting = protocol.onClose(() => resolve('')); // what follows reports it
    const stop = protocol.listen(undefined, ({ method, params }) => {
      if (method !== 'Target.targetInfoChanged') return;
      const { targetId, type, url: current } = params.targetInfo;
      if (current === url && type !== 'tab') resolve(targetId);
    });
    await host.call('addView', this.id, url, { partition, transparent, isForSites: !startPage });
    const targetId = await found;
    stop();
    stopWaiting();
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    return { targetId, sessionId };
  }

  async close(): Promise<void> {
    this.#engine.keyboard.remove(this);
    await this.#options.window?.refuse();
    await this.#engine.host.call('removeView', this.id);
    if (++closedViews % REMEMBERED_VIEWS === 0) await this.#forgetClosed();
  }

  /** The entry of the host page in its history lists every view since it was made. A new one begins with those that are. */
  async #forgetClosed(): Promise<void> {
    const { protocol, hostTarget } = this.#engine;
    await protocol.send('Runtime.evaluate', { expression: `history.pushState(null, '')` }, hostTarget.sessionId);
    await protocol.send('Page.resetNavigationHistory', undefined, hostTarget.sessionId);
  }

  onWindow(listener: (window: NewWindow) => void): Undo {
    const { partition } = this.#options;
    return this.#engine.windows.listen(this.id, (offer) => {
      const window = new OpenedWindow(this.#engine, offer, { id: nextId(), partition, openerId: this.#targetId });
      const place = new WindowPlace(this.#engine, { partition, window, opener: this });
      listener({ url: window.url, disposition: window.disposition, place, address: (it) => window.address(it) });
    });
  }

  onClose(listener: () => void): Undo {
    void this.#options.window?.closed.then(listener); // that may have been before
    return this.#engine.host.on('closing', (viewId: string) => viewId === this.id && listener());
  }

  focus(): Promise<void> {
    return this.#engine.keyboard.focus(this);
  }

  succeed(former: PagePlace): void {
    this.#engine.keyboard.succeed(this, former as WindowPlace);
  }

  setResting(isResting: boolean): void {
    this.#mayRest = isResting;
    this.#rest();
  }

  /** A picture and some inputs wait for the page's next frame. */
  async #whileAwake<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#wakers++;
    this.#rest();
    try {
      return await work();
    } finally {
      this.#wakers--;
      this.#rest();
    }
  }

  #rest(): void {
    const isResting = this.#mayRest && this.#wakers === 0;
    if (isResting === this.#isResting) return;
    this.#isResting = isResting;
    this.#engine.host.call('restView', this.id, isResting).catch(() => {}); // the window is gone
    for (const sessionId of this.#sessions) this.#keepFocus(sessionId).catch(() => this.#sessions.delete(sessionId));
  }

  async reload(): Promise<void> {
    const isFirst = this.#options.window?.release();
    await this.#engine.host.call(isFirst ? 'releaseWindow' : 'reloadView', this.id);
  }

  async stop(): Promise<void> {
    await this.#engine.host.call('stopView', this.id);
  }

  locate(pointOfScreen: Point): Promise<Point> {
    return this.#engine.host.call('pointInView', this.id, pointOfScreen);
  }

  async setZoom(factor: number): Promise<void> {
    await this.#engine.host.call('zoomView', this.id, factor);
  }

  async clearCache(): Promise<void> {
    await this.#engine.host.call('clearCache', this.id);
  }

  async insertCss(css: string): Promise<void> {
    await this.#engine.host.call('insertCss', this.id, css);
  }

  async input(method: string, params: { type?: string; [name: string]: unknown }, sessionId: string): Promise<void> {
    const { keyboard, protocol } = this.#engine;
    const isPress = params.type === 'mousePressed';
    if (isPress) this.#press = { event: params, isSent: false, isGivenUp: false };
    const press = this.#press;
    const forget = () => {
      if (press === this.#press) this.#press = null; // the next one may be there already
    };
    const send = async () => {
      if (method === 'Input.dispatchKeyEvent') return keyboard.sendKey(this, params as KeyEvent, sessionId);
      if (isPress && press?.isGivenUp) throw new Error('the click was given up');
      if (isPress && press) press.isSent = true;
      return protocol.relay(method, params, sessionId);
    };
    try {
      await this.#whileAwake(() => keyboard.input(this, kindOf(method, params), send));
      // Only now, so that a release or another key cannot overtake it.
      if (isPress || params.key === 'Enter') await this.#requireNoPrintWindow();
      if (params.type === 'mouseReleased') forget();
    } catch (error) {
      if (isPress) forget(); // the page never had it
      throw error;
    }
  }

  /** The engine drops all input while one is open, and calls it done. */
  async #requireNoPrintWindow(): Promise<void> {
    const { targetInfos } = await this.#engine.protocol.send('Target.getTargets');
    if (targetInfos.some(({ url }) => url === 'chrome://print/')) {
      throw new Error('a print window lies over the whole program until the user closes it');
    }
  }

  async letGo(): Promise<void> {
    const press = this.#press;
    this.#press = null;
    if (!press) return;
    press.isGivenUp = true;
    if (!press.isSent) return;
    // The engine would look for its place in a page that hangs, and for five seconds keep back what the user presses.
    await this.guard?.answer();
    if (this.#press) return; // the next client is at work
    // A frame that is still to hear of the press would take the release for a click. Outside of the page it is none.
    const isHeard = !this.#engine.keyboard.awaitsPress(this);
    if (isHeard) await this.guard?.dropClick();
    const release = { ...press.event, type: 'mouseReleased', ...(!isHeard && { x: -1, y: -1 }) };
    // What was sent to the client's own session may have ended with it.
    await this.input('Input.dispatchMouseEvent', release, this.sessionId);
  }

  capture(params: Devtools.Page.CaptureScreenshotRequest, sessionId: string): Promise<{ data: string }> {
    const { protocol, host, hostTarget } = this.#engine;
    // Otherwise the engine would take a picture of the window, with whatever lies above the page.
    const ofPage = { ...params, fromSurface: true };
    const take = () => protocol.send('Page.captureScreenshot', ofPage, sessionId);
    const pushMinimized = async () => {
      const { bounds } = await protocol.send('Browser.getWindowForTarget', { targetId: hostTarget.targetId });
      if (bounds.windowState !== 'minimized') return;
      const clip = { x: 0, y: 0, width: 1, height: 1, scale: 1 };
      await protocol.send('Page.captureScreenshot', { clip, fromSurface: true }, sessionId);
    };
    return this.#whileAwake(async () => {
      // A minimized window draws nothing more for a picture until the next one is asked for.
      const pushing = setInterval(() => pushMinimized().catch(() => {}), PUSH_MS); // the page is gone
      return whilePainting(host, take).finally(() => clearInterval(pushing));
    });
  }

  async ask(box: PageBox, signal: AbortSignal): Promise<PageAnswer> {
    const { host, keyboard } = this.#engine;
    const id = `page-box-${++lastBoxId}`;
    const { promise, resolve } = Promise.withResolvers<PageAnswer>();
    const cancel = () => resolve({ button: box.cancelId, values: {} });
    const open = async () => {
      await host.call('openPageBox', this.id, id, box);
      await keyboard.turned();
      await host.call('showPageBox', id);
    };
    using undo = new DisposableStack();
    undo.defer(host.on('pageBoxAnswered', (it: string, answer: PageAnswer) => it === id && resolve(answer)));
    undo.defer(() => signal.removeEventListener('abort', cancel));
    signal.addEventListener('abort', cancel);
    if (signal.aborted) cancel();
    else open().catch(cancel); // the view is gone
    const answer = await promise;
    host.call('closePageBox', id).catch(() => {}); // it went with the window
    return answer;
  }

  async answerDialog(answer: DialogAnswer): Promise<void> {
    await this.#engine.host.call('answerDialog', this.id, answer);
  }

  openNotice(): PageNotice {
    const { host } = this.#engine;
    const id = `notice-${++lastBoxId}`;
    let press = () => {};
    const undo = host.on('noticePressed', (it: string) => it === id && press());
    return {
      say: (text, button, onPress = () => {}) => {
        press = onPress;
        host.call('showNotice', this.id, id, text, button).catch(() => {}); // the view is gone
      },
      close() {
        undo();
        host.call('closeNotice', id).catch(() => {});
      },
    };
  }

  onPermissionRequest(isGranted: (permission: string, url: string) => boolean | Promise<boolean>): Undo {
    const { host } = this.#engine;
    const answer = async (request: number, permission: string, url: string) =>
      host.call('answerPermission', request, await isGranted(permission, url));
    return host.on('permissionRequested', (request: number, viewId: string, permission: string, url: string) => {
      if (viewId === this.id) answer(request, permission, url).catch(() => {}); // the view is gone, maybe while it was asked
    });
  }

  async watchKeys(sessionId: string): Promise<void> {
    await Promise.all([this.#keepFocus(sessionId), this.#engine.keyboard.watch(this, sessionId)]);
  }

  distrustKeys(): void {
    this.isTrusted = false;
  }

  /** Unless it rests, no page hears that the program borrows the keyboard or that the user looks elsewhere. */
  async #keepFocus(sessionId: string): Promise<void> {
    this.#sessions.add(sessionId);
    const command = { enabled: !this.#isResting };
    await this.#engine.protocol.send('Emulation.setFocusEmulationEnabled', command, sessionId);
  }

  onKey(listener: (key: KeyPress) => void): Undo {
    return this.#events.on('key', listener);
  }

  onTyping(listener: () => void): Undo {
    return this.#events.on('typing', listener);
  }

  typed(): void {
    this.#events.emit('typing', undefined);
  }

  onPress(listener: () => void): Undo {
    return this.#events.on('press', listener);
  }

  pressed(): void {
    this.#events.emit('press', undefined);
  }

  onFullScreen(listener: (isOn: boolean) => void): Undo {
    return this.#engine.host.on('viewFullScreen', (id: string, isOn: boolean) => id === this.id && listener(isOn));
  }

  onLeave(listener: () => void): Undo {
    return this.#events.on('leave', listener);
  }

  leave(): void {
    this.#events.emit('leave', undefined);
  }

  offerKey(key: Omit<KeyPress, 'refused' | 'refuse'>): boolean {
    return this.#events.ask('key', key);
  }
}

function nextId(): string {
  return `view-${++lastId}`;
}

function kindOf(method: string, { type }: { type?: string }): InputKind {
  if (type === 'keyUp') return 'release';
  if (/^Input\.(dispatchKeyEvent|insertText|imeSetComposition)$/.test(method)) return 'typing';
  if (type === 'touchStart' || method === 'Input.synthesizeTapGesture') return 'touch';
  return type === 'mousePressed' ? 'press' : 'other';
}
