/**
 * The desktop shell without an engine, for unit tests. Hand `shell` to the code under test, then read and play it:
 *
 *   const shell = createMemoryShell({ platform: 'darwin' });
 *   shell.windows[0].views.map((it) => [it.bounds, it.isVisible])    order, places, visibility; also `.resize(900, 600)`
 *   const page = shell.page(view.page);                              or shell.pages.at(-1): the page's other side
 *   page.loads, page.sent, page.scripts, page.ports                  what the program did with it
 *   await page.navigate('https://a.example/')                        false when refused; also press, openWindow, changeTitle, …
 *   await page.invoke('channel', 1)                                  settles as in the page; page.frame(url).invoke(…)
 *   page.events.emit('rendererGone', { reason: 'crashed', exitCode: 1 }), window.events.ask('close', {})
 *   shell.boxes.answer = (box) => box.buttons.indexOf('Allow');      or shell.boxes.asked[0].answer(1)
 *   shell.secrets.state = 'unavailable'; shell.answers.load = () => 'net::ERR_FAILED'; shell.menus.choose('CmdOrCtrl+T')
 */
import { Gate } from '../gate.ts';
import { ShellIpc } from '../ipc.ts';
import { createChannel } from '../message-ports.ts';
import type { AppWindow, MenuItem, Page, Port, Shell, ViewOptions, WindowOptions } from '../types.ts';
import { MemoryApp, type MemoryAppOptions } from './app.ts';
import { MemoryPage, type PageAnswers } from './page.ts';
import {
  MemoryBoxes,
  MemoryClipboard,
  MemoryMenus,
  MemoryNotification,
  MemoryPower,
  MemorySecrets,
} from './services.ts';
import { MemorySession } from './session.ts';
import { MemoryUtility } from './utility.ts';
import { MemoryView, MemoryWindow } from './window.ts';

export type { MemoryPage, MemorySession, MemoryUtility, MemoryView, MemoryWindow };

export function createMemoryShell(options: MemoryAppOptions = {}): MemoryShell {
  return new MemoryShell(options);
}

export class MemoryShell implements Shell {
  readonly app: MemoryApp;
  readonly secrets = new MemorySecrets();
  readonly clipboard = new MemoryClipboard();
  readonly power = new MemoryPower();
  readonly menus = new MemoryMenus();
  readonly boxes: MemoryBoxes;
  readonly ipc: ShellIpc;

  readonly windows: MemoryWindow[] = [];
  readonly pages: MemoryPage[] = [];
  readonly utilities: MemoryUtility[] = [];
  readonly notifications: MemoryNotification[] = [];
  readonly answers: PageAnswers = {
    load: () => undefined,
    script: () => undefined,
    command: () => ({}),
    picture: () => Buffer.from('picture'),
  };
  readonly #sessions = new Map<string, MemorySession>();
  readonly #gate = new Gate();

  constructor(options: MemoryAppOptions) {
    this.app = new MemoryApp(options);
    this.boxes = new MemoryBoxes(this.#gate);
    this.ipc = new ShellIpc(this.#gate);
  }

  /** The other side of a page that the code under test holds as a plain `Page`. */
  page(page: Page): MemoryPage {
    if (page instanceof MemoryPage) return page;
    throw new Error('not a page of this shell');
  }

  session(partition = ''): MemorySession {
    const session = this.#sessions.get(partition) ?? new MemorySession(partition);
    this.#sessions.set(partition, session);
    return session;
  }

  createWindow(options: WindowOptions): MemoryWindow {
    const window = new MemoryWindow(options);
    this.windows.push(window);
    window.on('closed', () => {
      if (this.windows.every((it) => it.isDestroyed)) this.app.events.emit('allWindowsClosed', undefined);
    });
    return window;
  }

  createView(options: ViewOptions = {}): MemoryView {
    return new MemoryView(this.createHiddenPage(options));
  }

  createHiddenPage(options: ViewOptions = {}): MemoryPage {
    const session = this.session(options.partition);
    const page = new MemoryPage(this.pages.length + 1, options, {
      session,
      ipc: options.hasOnlyPorts ? new ShellIpc(this.#gate) : this.ipc,
      answers: this.answers,
      focus: (focused) => {
        for (const it of this.pages) it.hasFocus = it === focused;
      },
      createView: (it) => this.createView(it),
    });
    this.pages.push(page);
    session.pages.push(page);
    return page;
  }

  keepViewReady(): void {}

  createChannel(): [Port, Port] {
    return createChannel();
  }

  startUtility(script: string, { env = {}, args = [] }: { env?: Record<string, string>; args?: string[] } = {}) {
    const utility = new MemoryUtility(1000 + this.utilities.length, script, env, args);
    this.utilities.push(utility);
    return utility;
  }

  setApplicationMenu(menu: MenuItem[]): void {
    this.menus.application = menu;
  }
  popupMenu(_window: AppWindow, menu: MenuItem[], at: { x: number; y: number } | null = null): Promise<string | null> {
    return this.menus.popup(menu, at);
  }

  notify(notification: { title: string; body: string; silent?: boolean }): MemoryNotification {
    const shown = new MemoryNotification(notification);
    this.notifications.push(shown);
    return shown;
  }
}
