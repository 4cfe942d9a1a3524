import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import { Emitter } from '../../emitter.ts';
import type { AppWindow, View, WindowEvents, WindowOptions } from '../../types.ts';
import type { ProtocolEvent } from '../contract.ts';
import type { Engine } from '../engine/engine.ts';
import type { Size } from '../engine/host-page.ts';
import { followTitleBar } from './title-bar.ts';
import type { ChromiumView } from './view.ts';

/** The engine does not tell when a minimized window comes back. */
const LOOK_AGAIN_MS = 300;

/** The engine has opened the window already; this shows it what the program wants. */
export class ChromiumWindow implements AppWindow {
  readonly #engine: Engine;
  readonly #options: WindowOptions;
  readonly #events = new Emitter<WindowEvents>();
  readonly on = this.#events.on.bind(this.#events);
  #views: ChromiumView[] = [];
  #size: Size;
  #isVisible = true;
  #isFullScreen = false;
  #isMinimized = false;
  #isDestroyed = false;
  #isReloading = false;
  #hasTitleBar = false;
  #tooSmall: NodeJS.Timeout | undefined;

  constructor(engine: Engine, options: WindowOptions) {
    this.#engine = engine;
    this.#options = fitting(options, engine.host.room);
    this.#size = engine.host.contentSize;
    const { host, hostTarget, protocol } = engine;
    host.on('resize', (content: Size) => this.#resize(content));
    host.on('focus', () => !this.#isMinimized && this.#events.emit('focus', undefined));
    host.on('blur', () => this.#events.emit('blur', undefined));
    host.on('hidden', () => this.#paintUnseen().catch(() => {})); // the window has closed
    host.on('fullScreen', (on: boolean) => {
      this.#isFullScreen = on;
      this.#events.emit(on ? 'enterFullScreen' : 'leaveFullScreen', undefined);
    });
    protocol.listen(hostTarget.sessionId, (event) => this.#answer(event));
    protocol.listen(undefined, ({ method, params }) => {
      if (method === 'Target.targetDestroyed' && params.targetId === hostTarget.targetId) this.#end();
    });
    protocol.onClose(() => this.#end());
    host.call('openWindow', options.title).catch(() => {});
    const { width, height } = this.#options;
    if (width !== host.outerSize.width || height !== host.outerSize.height) this.#setBounds({ width, height });
    const isLimited = width < options.width || height < options.height;
    if (isLimited) this.#setBounds({ windowState: 'maximized' }); // or a corner would lie beyond the edge
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get isVisible(): boolean {
    return this.#isVisible && !this.#isDestroyed;
  }

  get isFullScreen(): boolean {
    return this.#isFullScreen;
  }

  contentSize(): { width: number; height: number } {
    return { ...this.#size };
  }

  get views(): readonly View[] {
    return this.#views;
  }

  /** The first one is the program's own, with the title bar. */
  addView(view: View, index = Number.POSITIVE_INFINITY): void {
    const added = view as ChromiumView;
    added.rearranged = () => this.#look();
    if (!this.#hasTitleBar) followTitleBar(this.#engine.host, this, added);
    this.#hasTitleBar = true;
    this.#arrange(this.#views.filter((it) => it !== view).toSpliced(index, 0, added));
  }

  removeView(view: View): void {
    const removed = view as ChromiumView;
    removed.rearranged = () => {};
    removed.setOrder(null);
    this.#arrange(this.#views.filter((it) => it !== view));
  }

  setFullScreen(on: boolean): void {
    if (on !== this.#isFullScreen) this.#setBounds({ windowState: on ? 'fullscreen' : 'normal' });
  }

  show(): void {
    if (!this.#isVisible) this.#setBounds({ windowState: 'normal' });
    this.#isVisible = true;
    const { protocol, hostTarget } = this.#engine;
    protocol.send('Page.bringToFront', undefined, hostTarget.sessionId).catch(() => {});
  }

  /** The engine cannot take a window off the screen without closing it, so it is minimized. */
  hide(): void {
    this.#isVisible = false;
    this.#setBounds({ windowState: 'minimized' });
  }

  close(): void {
    if (!this.#isDestroyed && !this.#events.ask('close', {})) this.destroy();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    const { host, hostTarget, protocol } = this.#engine;
    // The page would ask once more before it goes.
    host
      .call('closeWindow')
      .then(() => protocol.send('Target.closeTarget', { targetId: hostTarget.targetId }))
      .catch(() => {}); // it is gone with the engine
    this.#end();
  }

  #arrange(views: ChromiumView[]): void {
    this.#views = views;
    for (const [index, view] of views.entries()) view.setOrder(index + 1);
    this.#look();
  }

  #look(): void {
    for (const [index, view] of this.#views.entries()) {
      view.page.setCovered(this.#views.slice(index + 1).some((above) => above.covers(view)));
    }
  }

  #answer({ method, params }: ProtocolEvent): void {
    // The engine's own shortcuts may try to load the window anew. That comes as the same question as closing it.
    if (method === 'Page.frameStartedNavigating')
      this.#isReloading = params.frameId === this.#engine.hostTarget.targetId;
    if (method !== 'Page.javascriptDialogOpening') return;
    const accept = !this.#isReloading && !this.#events.ask('close', {});
    this.#isReloading = false;
    const { protocol, hostTarget } = this.#engine;
    protocol.send('Page.handleJavaScriptDialog', { accept }, hostTarget.sessionId).catch(() => {});
  }

  #resize(content: Size): void {
    this.#size = content;
    this.#events.emit('resize', undefined);
    // The engine knows no smallest size, so the window grows back once the user lets go.
    clearTimeout(this.#tooSmall);
    this.#tooSmall = setTimeout(() => this.#keepLeast().catch(() => {}), 200).unref(); // the window is gone
  }

  /** As it is by now: what the page tells with a change may still be the size before. */
  async #keepLeast(): Promise<void> {
    const { minWidth, minHeight } = this.#options;
    const { width = minWidth, height = minHeight, windowState } = (await this.#place()).bounds;
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    this.#setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
  }

  #setBounds(bounds: Devtools.Browser.Bounds): void {
    const { protocol } = this.#engine;
    this.#place()
      .then(({ windowId }) => protocol.send('Browser.setWindowBounds', { windowId, bounds }))
      .catch(() => {}); // the window is gone, or the window manager does not let it
  }

  #place(): Promise<Devtools.Browser.GetWindowForTargetResponse> {
    const { protocol, hostTarget } = this.#engine;
    return protocol.send('Browser.getWindowForTarget', { targetId: hostTarget.targetId });
  }

  /** The pages of a minimized window would stop painting, and a picture of one would never come. */
  async #paintUnseen(): Promise<void> {
    const { host, protocol, hostTarget } = this.#engine;
    const emulate = (enabled: boolean) => {
      return protocol.send('Emulation.setFocusEmulationEnabled', { enabled }, hostTarget.sessionId);
    };
    this.#isMinimized = true; // and inactive, whatever the host page believes in the meantime
    this.#events.emit('blur', undefined);
    await emulate(true);
    while ((await this.#place()).bounds.windowState === 'minimized') await sleep(LOOK_AGAIN_MS, null, { ref: false });
    await emulate(false);
    this.#isMinimized = false;
    if (await host.call<boolean>('isActive')) this.#events.emit('focus', undefined);
  }

  #end(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    clearTimeout(this.#tooSmall);
    for (const view of this.#views) view.page.close();
    this.#events.emit('closed', undefined);
  }
}

/** No window is larger than the screen, where its lower edge could not be reached. */
function fitting(options: WindowOptions, { width, height }: Size): WindowOptions {
  return {
    ...options,
    width: Math.min(options.width, width),
    height: Math.min(options.height, height),
    minWidth: Math.min(options.minWidth, width),
    minHeight: Math.min(options.minHeight, height),
  };
}
