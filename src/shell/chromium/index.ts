import { globSync } from 'node:fs';
import { join } from 'node:path';
import { StartError } from '../../shared/start-error.ts';
import { Gate } from '../gate.ts';
import { ShellIpc } from '../ipc.ts';
import { createChannel } from '../message-ports.ts';
import type {
  AppWindow,
  MenuItem,
  Notification,
  Page,
  Port,
  Shell,
  UtilityProcess,
  ViewOptions,
  WindowOptions,
} from '../types.ts';
import type { PagePlace } from './contract.ts';
import { HostClipboard } from './desktop/clipboard.ts';
import { NotificationService } from './desktop/notification-service.ts';
import { SystemNotifications } from './desktop/notifications.ts';
import { SystemPower } from './desktop/power.ts';
import { KeyringSecrets } from './desktop/secrets.ts';
import { openDoor } from './engine/door.ts';
import { type Engine, startEngine } from './engine/engine.ts';
import { findChromium } from './engine/find-chromium.mjs';
import { makeFolder } from './engine/folder.ts';
import { watchHelpers } from './engine/helpers.ts';
import { CUT_OFF_START_HOST, START_HOST } from './engine/host-server.ts';
import { ChromiumPage } from './pages/page.ts';
import { ChromiumSession } from './pages/session.ts';
import { type AppOptions, ChromiumApp } from './program/app.ts';
import { claimFolder, type Instance } from './program/single-instance.ts';
import { startUtility } from './program/utility.ts';
import { HostBoxes } from './window/boxes.ts';
import { closeBrowserWindows } from './window/browser-windows.ts';
import { HostMenus } from './window/menus.ts';
import { WindowPlace } from './window/places.ts';
import { ReadyPlaces } from './window/ready-places.ts';
import { ChromiumView } from './window/view.ts';
import { ChromiumWindow } from './window/window.ts';

export interface ChromiumShellOptions extends AppOptions {
  /** Without it, the display decides. */
  headless?: boolean;
  /** A socket through which a test driver may speak with the engine. */
  driver?: string;
  /** Patterns of the files in the user's data that hold something sealed. While one exists, no new key is made. */
  sealedFiles?: string[];
}

export function createChromiumShell(options: ChromiumShellOptions): Shell {
  return new ChromiumShell(options);
}

/** The engine puts it before each window title that does not begin with it. */
const PRODUCT = 'ZIVRA';

/** The session of views that name no partition. */
const DEFAULT_PARTITION = 'persist:default';

class ChromiumShell implements Shell {
  readonly app: ChromiumApp;
  readonly secrets = new KeyringSecrets();
  readonly boxes: HostBoxes;
  readonly clipboard: HostClipboard;
  readonly ipc: ShellIpc;
  readonly power: SystemPower;
  readonly #menus: HostMenus;
  readonly #notifications: SystemNotifications;
  readonly #options: ChromiumShellOptions;
  readonly #starting = Promise.withResolvers<Engine>();
  readonly #sessions = new Map<string, ChromiumSession>();
  readonly #readyPlaces = new ReadyPlaces((partition) => this.#newPlace(partition));
  #engine: Engine | null = null;
  #engineStart: Promise<Engine> | null = null;
  readonly #ending = new AbortController();
  #instance: Instance | null = null;
  #window: ChromiumWindow | null = null;
  #isClosing = false;
  /** The page that holds the window has crashed, and the engine is being ended for it. */
  #hasLostWindow = false;
  /** Where the last context menu was asked for, in the window. */
  #pointer = { x: 0, y: 0 };

  constructor(options: ChromiumShellOptions) {
    this.#options = options;
    this.app = new ChromiumApp(options, { start: () => this.#start(), close: () => this.#close() });
    const engine = this.#starting.promise;
    engine.catch(() => this.#instance?.stopAnswering()); // `whenReady` reports it
    this.app.on('quit', () => this.#instance?.stopAnswering()); // it ends, however long that takes
    const gate = new Gate();
    this.ipc = new ShellIpc(gate);
    this.boxes = new HostBoxes(engine, gate);
    this.clipboard = new HostClipboard(engine);
    this.power = new SystemPower(engine);
    // Of a program without a window, nothing appears on the user's screen.
    const hasService = process.platform === 'linux' && !this.#isHeadless();
    const service = hasService ? new NotificationService(() => this.app.name) : null;
    this.#notifications = new SystemNotifications(engine, service);
    this.#menus = new HostMenus(engine, { quit: () => this.#quit(), close: () => this.#window?.close() });
  }

  session(partition = ''): ChromiumSession {
    const name = partition || DEFAULT_PARTITION;
    const known = this.#sessions.get(name);
    if (known) return known;
    const { protocol } = this.#running();
    const session = new ChromiumSession({ partition, protocol, openPlace: () => this.#place(name) });
    this.#sessions.set(name, session);
    return session;
  }

  createWindow(options: WindowOptions): ChromiumWindow {
    if (this.#window) throw new Error('the program has one window');
    const window = new ChromiumWindow(this.#running(), options);
    this.#window = window;
    window.on('closed', () => {
      // An engine that has failed takes the window along; that is reported as what it is.
      const hasFailed = this.#hasLostWindow || this.#running().protocol.isClosed;
      if (!this.#isClosing && !hasFailed) this.app.events.emit('allWindowsClosed', undefined);
    });
    return window;
  }

  createView(options: ViewOptions = {}): ChromiumView {
    return this.#view(this.#place(options.partition || DEFAULT_PARTITION, options.transparent), options);
  }

  #view(place: WindowPlace, options: ViewOptions): ChromiumView {
    const view = new ChromiumView(this.#running().host, place.id, this.#page(place, options), options.transparent);
    place.onKey((key) => this.#menus.takeKey(key) && key.refuse());
    view.page.on('contextMenu', ({ x, y }) => {
      this.#pointer = { x: view.bounds.x + x * view.page.zoom, y: view.bounds.y + y * view.page.zoom };
    });
    view.page.on('loadingStopped', () => this.#readyPlaces.refill()); // earlier, it would hold up the load
    return view;
  }

  /** A view that no window has been given. It paints, stores and is captured as the others are. */
  createHiddenPage(options?: ViewOptions): Page {
    return this.createView(options).page;
  }

  keepViewReady(partition: string): void {
    this.#readyPlaces.keep(partition);
  }

  createChannel(): [Port, Port] {
    return createChannel();
  }

  startUtility(script: string, options?: { env?: Record<string, string>; args?: string[] }): UtilityProcess {
    return startUtility(script, options);
  }

  setApplicationMenu(menu: MenuItem[]): void {
    this.#menus.setApplicationMenu(menu);
  }

  popupMenu(_window: AppWindow, menu: MenuItem[], at = this.#pointer): Promise<string | null> {
    return this.#menus.popup(menu, at);
  }

  notify(text: { title: string; body: string; silent?: boolean }): Notification {
    const notification = this.#notifications.notify(text);
    notification.on('click', () => this.#window?.show());
    return notification;
  }

  #page(place: WindowPlace, options: ViewOptions): ChromiumPage {
    const { protocol } = this.#running();
    const { partition } = options;
    const openView = (opened: PagePlace) => this.#view(opened as WindowPlace, { partition });
    return new ChromiumPage({ protocol, place, session: this.session(partition), ipc: this.ipc, options, openView });
  }

  #place(partition: string, transparent?: boolean): WindowPlace {
    const ready = transparent ? undefined : this.#readyPlaces.take(partition);
    return ready ?? this.#newPlace(partition, transparent);
  }

  #newPlace(partition: string, transparent?: boolean): WindowPlace {
    const isCutOff = () => this.session(partition).isCutOff;
    const startHost = partition === DEFAULT_PARTITION ? START_HOST : isCutOff() && CUT_OFF_START_HOST;
    return new WindowPlace(this.#running(), {
      partition,
      transparent,
      ...(startHost && { startPage: `http://${startHost}/` }),
    });
  }

  #running(): Engine {
    if (!this.#engine) throw new Error('the program is not ready yet');
    return this.#engine;
  }

  async #start(): Promise<void> {
    try {
      this.#engine = await this.#startEngine();
    } catch (error) {
      if (this.#isClosing) return new Promise(() => {}); // the program ends as it was told to, not by a failure
      this.#starting.reject(error);
      throw error;
    }
    this.#starting.resolve(this.#engine);
    this.#readyPlaces.open(DEFAULT_PARTITION); // for the user interface, while the program still builds itself
    this.#watch(this.#engine);
    closeBrowserWindows(this.#engine);
    if (this.#engine.hasLostData) this.#tellLoss();
    if (this.#options.driver) openDoor(this.#engine, this.#options.driver);
  }

  #tellLoss(): void {
    const { name } = this.app;
    const box = {
      kind: 'warning' as const,
      title: 'You are signed out of all websites',
      message: `Chromium had lost its part of ${name}, so it was installed again. What websites had stored is gone.`,
      detail: `What ${name} itself keeps, such as your chats and settings, is still there.`,
      buttons: ['OK'],
      defaultId: 0,
      cancelId: 0,
    };
    this.boxes.ask(null, box).catch(() => {}); // the window has closed
  }

  #isHeadless(): boolean {
    return this.#options.headless ?? !hasDisplay();
  }

  async #startEngine(): Promise<Engine> {
    const { name, folders, switches } = this.app;
    makeFolder(folders.userData);
    this.#instance = await claimFolder(folders.userData, () => this.#activate());
    if (!this.#instance) {
      process.stderr.write(
        `${name} is running already; its window is in front now, unless it was started without a display.\n`,
      );
      process.exit(0);
    }
    const headless = this.#isHeadless();
    if (headless) process.stderr.write(`There is no display, so ${name} runs without a window.\n`);
    const profile = join(folders.userData, 'engine');
    const hasSealedFile = globSync(this.#options.sealedFiles ?? [], { cwd: folders.userData }).length > 0;
    const { signal } = this.#ending;
    this.#engineStart = startEngine({
      executable: mustFindChromium(),
      profile,
      name: PRODUCT,
      headless,
      switches,
      signal,
      onClosed: () => !this.#window && this.app.quit(),
    });
    const [engine] = await Promise.all([this.#engineStart, this.secrets.open(name, !hasSealedFile)]);
    const { userAgent } = await engine.protocol.send('Browser.getVersion');
    const wanted = this.app.userAgent(userAgent.replace('Headless', ''));
    if (wanted !== userAgent) await engine.host.call('setUserAgent', wanted);
    return engine;
  }

  /** Where the program ends with its window, that may ask first. */
  #quit(): void {
    if (this.#window && this.app.platform !== 'darwin') this.#window.close();
    else this.app.quit();
  }

  #activate(): void {
    this.#window?.show();
    this.app.events.emit('activate', undefined);
  }

  #watch({ protocol, hostTarget, exited, close, process: child }: Engine): void {
    protocol.listen(undefined, ({ method, params }) => {
      if (method !== 'Target.targetCrashed') return;
      const { targetId, status, errorCode } = params;
      this.#readyPlaces.drop(targetId).catch(() => {}); // the engine is gone
      this.app.events.emit('processGone', { kind: 'renderer', reason: status, exitCode: errorCode });
      if (targetId !== hostTarget.targetId) return;
      this.#hasLostWindow = true;
      void close();
    });
    watchHelpers(protocol, ({ kind, reason }) => {
      if (!this.#isClosing) this.app.events.emit('processGone', { kind, reason, exitCode: null });
    }).catch(() => {}); // the engine is gone
    void exited.then(() => {
      if (this.#isClosing) return;
      const { pid, exitCode, signalCode } = child;
      this.app.events.emit('processGone', { kind: 'engine', reason: signalCode ?? 'exited', exitCode });
      process.stderr.write(
        `Chromium (process ${pid}) has ended unexpectedly, so ${this.app.name} ends too. Start it again.\n`,
      );
      this.app.fail(1);
    });
  }

  async #close(): Promise<void> {
    this.#isClosing = true;
    this.#instance?.stopAnswering();
    this.#ending.abort();
    const engine = await this.#engineStart?.catch(() => null); // also one that has only just begun
    await engine?.close();
    this.#instance?.release();
  }
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function mustFindChromium(): string {
  const executable = findChromium();
  if (executable) return executable;
  const { ZIVRA_CHROMIUM: setting } = process.env;
  throw new StartError(
    setting
      ? `ZIVRA_CHROMIUM names ${setting}, which is no program. Correct it, or leave it out to use the installed Chromium.`
      : 'No Chromium or Chrome was found. Install one, or name it in ZIVRA_CHROMIUM, then start again.',
  );
}
