/*
 * Plays a page without an engine: a load asks `PageAnswers` how it ends and then raises the events
 * of a real one. What the program does to the page is kept in public fields for a test to read,
 * while methods such as `navigate`, `openWindow`, `press` and `frame` play the page's own side.
 * Loads, history steps and navigations of the main frame run through `#visit`, which numbers them
 * so that a newer one or `stop` aborts the one before. Values that cross between page and program
 * are copied by `carry`, so neither side sees later changes of the other's objects.
 */
import { answerText } from '../answer-text.ts';
import { Emitter } from '../emitter.ts';
import type { ShellIpc } from '../ipc.ts';
import {
  LoadError,
  type Message,
  type Page,
  type PageDebugger,
  type PageEvents,
  type Port,
  type Undo,
  type View,
  type ViewOptions,
  type WindowRequest,
} from '../types.ts';
import { carry } from './message.ts';
import type { MemorySession } from './session.ts';

/** What the outside answers when the program asks a page for something. Assign what a test needs. */
export interface PageAnswers {
  /** A text makes the load fail with it; a promise holds the load. */
  load(url: string, page: MemoryPage): undefined | string | Promise<undefined | string>;
  script(source: string, page: MemoryPage): unknown;
  command(method: string, params: Record<string, unknown>, page: MemoryPage, sessionId?: string): unknown;
  picture(page: MemoryPage): Buffer;
}

export class MemoryPage implements Page {
  // What the program did.
  readonly options: ViewOptions;
  /**
   * Only addresses given to `load`. History steps and the page's own navigations leave it alone.
   */
  readonly loads: string[] = [];
  readonly sent: { channel: string; values: Message[] }[] = [];
  readonly ports: { channel: string; port: Port; values: Message[] }[] = [];
  readonly css: string[] = [];
  readonly scripts: string[] = [];
  device: Parameters<Page['emulate']>[0] = null;
  isThrottled = true;
  /** Who wants pictures of it. */
  viewer: ((jpeg: string) => Promise<void> | void) | null = null;
  isUnsaved = false;
  hasFocus = false;
  hasDeveloperTools = false;

  readonly id: number;
  readonly session: MemorySession;
  readonly debugger: MemoryDebugger;
  /** The page's other side: `emit` and `ask` play what happens to it. */
  readonly events = new Emitter<PageEvents>();
  /**
   * Bound, because a call as `page.on(...)` would otherwise run with the page as `this`. It must
   * stay below `events`, since fields are set in order.
   */
  readonly on = this.events.on.bind(this.events);
  isDestroyed = false;
  isLoading = false;
  title = '';
  zoom = 1;

  readonly #ipc: ShellIpc;
  readonly #answers: PageAnswers;
  readonly #focus: (page: MemoryPage) => void;
  readonly #createView: (options: ViewOptions) => View & { page: MemoryPage };
  /**
   * Never empty, so `url` has a value from the start. The blank entry stays at index 0: after the
   * first load `#at` is 1 and the page can go back.
   */
  #history = ['about:blank'];
  #at = 0;
  /**
   * Number of the newest visit. `stop` raises it too, which makes a visit still waiting for its
   * answer out of date.
   */
  #latestLoad = 0;

  constructor(
    id: number,
    options: ViewOptions,
    shell: {
      session: MemorySession;
      ipc: ShellIpc;
      answers: PageAnswers;
      focus: (page: MemoryPage) => void;
      createView: (options: ViewOptions) => View & { page: MemoryPage };
    },
  ) {
    this.id = id;
    this.options = options;
    this.session = shell.session;
    this.#ipc = shell.ipc;
    this.#answers = shell.answers;
    this.#focus = shell.focus;
    this.#createView = shell.createView;
    // A test that plays `rendererGone` need not play the end of the document's calls and ports as
    // well.
    this.on('rendererGone', () => this.events.emit('disconnected', undefined));
    // The debugger knows no page, so the page is put in here as third argument, before the session
    // id. `command` is looked up at each call, so an answer assigned later counts.
    this.debugger = new MemoryDebugger((...command) => shell.answers.command(command[0], command[1], this, command[2]));
  }

  get url(): string {
    return this.#history[this.#at]!;
  }
  get canGoBack(): boolean {
    return this.#at > 0;
  }
  get canGoForward(): boolean {
    return this.#at < this.#history.length - 1;
  }

  /**
   * Noted before the outcome is known, so failed and aborted loads are listed too. The history
   * grows only on arrival.
   */
  async load(url: string): Promise<void> {
    this.loads.push(url);
    await this.#visit(url, () => this.#remember(url));
  }

  goBack(): void {
    if (this.canGoBack) this.#step(-1);
  }
  goForward(): void {
    if (this.canGoForward) this.#step(1);
  }
  /**
   * A step of 0 visits the present entry again and leaves the history as it is.
   */
  reload(): void {
    this.#step(0);
  }

  /**
   * `loadingStopped` comes at once. The promise of the pending visit rejects as aborted only when
   * its answer arrives.
   */
  stop(): void {
    this.#latestLoad++;
    this.#endLoading();
  }

  async holdsUnsaved(): Promise<boolean> {
    return this.isUnsaved;
  }

  /**
   * The order matters: the pending load is ended first, and `isDestroyed` is set before the last
   * events, so a listener that calls `close` again returns at once. `disconnected` comes before
   * `destroyed`.
   */
  close(): void {
    if (this.isDestroyed) return;
    this.stop();
    this.isDestroyed = true;
    this.hasFocus = false;
    for (const { port } of this.ports) port.close();
    this.debugger.end('target closed');
    this.events.emit('disconnected', undefined);
    this.events.emit('destroyed', undefined);
  }

  focus(): void {
    this.#focus(this);
  }

  /**
   * Call it before the former page is closed: `close` clears `hasFocus`, and then nothing would be
   * handed over.
   */
  succeed(former: Page): void {
    if ((former as MemoryPage).hasFocus) this.focus();
  }
  setZoom(factor: number): void {
    this.zoom = factor;
  }
  setThrottling(on: boolean): void {
    this.isThrottled = on;
  }
  distrustKeys(): void {}
  askNobody(): Undo {
    return () => {};
  }
  toggleDeveloperTools(): void {
    this.hasDeveloperTools = !this.hasDeveloperTools;
  }

  inspect(): void {
    this.hasDeveloperTools = true;
  }

  async insertCss(css: string): Promise<void> {
    this.css.push(css);
  }

  async runScript(source: string): Promise<unknown> {
    this.scripts.push(source);
    return carry(await this.#answers.script(source, this));
  }

  film(take: (jpeg: string) => Promise<void> | void): Undo {
    this.viewer = take;
    return () => {
      this.viewer = null;
    };
  }

  async capture(): Promise<Buffer> {
    return this.#answers.picture(this);
  }

  async emulate(device: Parameters<Page['emulate']>[0]): Promise<void> {
    this.device = device;
  }

  /**
   * Copied at the time of the call, so a test reads what was sent even if the program changes the
   * object afterwards. Once the page is destroyed, messages are dropped without an error.
   */
  send(channel: string, ...values: Message[]): void {
    if (!this.isDestroyed) this.sent.push({ channel, values: values.map(carry) });
  }

  /**
   * A destroyed page can't keep the port. Closing it tells the other end, which would otherwise
   * wait for a page that is gone.
   */
  postPort(channel: string, port: Port, ...values: Message[]): void {
    if (this.isDestroyed) port.close();
    else this.ports.push({ channel, port, values: values.map(carry) });
  }

  // ---- The page as its own visitor: what a test plays

  /** The page itself goes somewhere. False when the program refused it, or when the page is cut off and stays. */
  async navigate(url: string, { isMainFrame = true, isRedirect = false } = {}): Promise<boolean> {
    if (this.session.isCutOff) return false;
    if (this.events.ask('navigationRequested', { url, isMainFrame, isRedirect })) return false;
    if (isMainFrame) {
      // Here a failed or aborted load rejects with a `LoadError`; false is kept for a navigation
      // that never began.
      await this.#visit(url, () => this.#remember(url));
    } else {
      // A subframe is only announced: no answer is asked for, and `url`, the history and the
      // loading state stay those of the main frame.
      this.events.emit('navigationStarted', { url, isMainFrame });
      this.events.emit('navigationCommitted', { url, isMainFrame });
    }
    return true;
  }

  /** The page opens a window. Null when the program did not take it. */
  openWindow(url: string, disposition: WindowRequest['disposition'] = 'foreground'): MemoryPage | null {
    let page: MemoryPage | null = null;
    // Has to be called while `windowRequested` is emitted, since `page` is read right after that.
    // The new view gets the partition of its opener, and without a call the result is null.
    const take = () => {
      const view = this.#createView({ partition: this.options.partition });
      page = view.page;
      return view;
    };
    this.events.emit('windowRequested', { url, disposition, take });
    // The cast is needed because the compiler doesn't see the assignment inside `take` and takes
    // `page` for null here.
    (page as MemoryPage | null)?.navigate(url).catch(() => {}); // reported as `loadFailed`
    return page;
  }

  /** A router of the page changes the address without a new document. */
  navigateWithin(url: string): void {
    // The document stays, so there is no `disconnected` and no loading event, but the address
    // becomes an entry to go back from.
    this.#remember(url);
    this.events.emit('navigatedWithinDocument', { url, isMainFrame: true });
  }

  changeTitle(title: string): void {
    this.title = title;
    this.events.emit('titleChanged', title);
  }

  /** The user presses a key while the page has the focus. False when the program kept it from the page. */
  press(key: string, modifiers: Partial<{ alt: boolean; control: boolean; meta: boolean; shift: boolean }> = {}) {
    const held = { alt: false, control: false, meta: false, shift: false, ...modifiers };
    // `ask` is true when a listener refused, hence the negation. `code` repeats `key`, so
    // `press('a')` reports the code `a`, not `KeyA`.
    return !this.events.ask('keyPressed', { type: 'keyDown', key, code: key, modifiers: held });
  }

  /** The bridge script in the main frame calls main; it resolves or rejects as the page would see it. */
  invoke(channel: string, ...values: Message[]): Promise<unknown> {
    return this.frame(this.url, true).invoke(channel, ...values);
  }

  /** The bridge script in the main frame sends a one-way message. */
  say(channel: string, ...values: Message[]): Promise<void> {
    return this.frame(this.url, true).say(channel, ...values);
  }

  /** Another frame of the page, for example one of a foreign site. */
  frame(url: string, isMainFrame = false) {
    const sender = { page: this, frame: { url, origin: originOf(url), isMainFrame } };
    // Taken out of the page because `this` in the methods below is the returned object.
    const ipc = this.#ipc;
    return {
      async invoke(channel: string, ...values: Message[]): Promise<unknown> {
        // A call waits here while a blocking message box keeps the gate closed, before any handler
        // sees it.
        await ipc.gate.passable();
        try {
          return carry(await ipc.call(sender, channel, values.map(carry)));
        } catch {
          throw new Error('request failed'); // a page learns no more
        }
      },
      async say(channel: string, ...values: Message[]): Promise<void> {
        await ipc.gate.passable();
        ipc.say(sender, channel, values.map(carry));
      },
    };
  }

  /**
   * `arrive` changes the history and runs only when the answer is undefined. Example: visit 1
   * waits and visit 2 begins; when the answer to 1 comes, 1 differs from 2, so visit 1 throws as
   * aborted and touches nothing, and visit 2 ends the loading.
   */
  async #visit(url: string, arrive: () => void): Promise<void> {
    const visit = ++this.#latestLoad;
    // A visit that replaces a running one raises no second `loadingStarted`, so one start and one
    // stop span both.
    if (!this.isLoading) {
      this.isLoading = true;
      this.events.emit('loadingStarted', undefined);
    }
    this.events.emit('navigationStarted', { url, isMainFrame: true });
    const error = await this.#answers.load(url, this);
    // Has to follow the wait directly. Any later, and an outdated visit could change the history
    // or stop the loading of its successor.
    if (visit !== this.#latestLoad) throw new LoadError(url, 'aborted', true);
    if (error === undefined) {
      // Before the events, so that a listener that reads `url` finds the new address.
      arrive();
      this.events.emit('disconnected', undefined);
      this.events.emit('navigationCommitted', { url, isMainFrame: true });
      this.events.emit('documentReady', undefined);
    } else {
      this.events.emit('loadFailed', { url, error, isMainFrame: true });
    }
    this.#endLoading();
    // Thrown last, so `loadFailed` and `loadingStopped` have been raised by the time the caller
    // sees the rejection.
    if (error !== undefined) throw new LoadError(url, error, false);
  }

  /**
   * `#at` moves on arrival only. With three entries and `#at` 2, going back aims at 1, yet `url`
   * stays the third entry until the load succeeds, and for good if it fails.
   */
  #step(by: number): void {
    const to = this.#at + by;
    const arrive = () => {
      this.#at = to;
    };
    this.#visit(this.#history[to]!, arrive).catch(() => {}); // reported as `loadFailed`
  }

  #remember(url: string): void {
    // Entries ahead of the present one are lost. With three entries and `#at` 1, the first two are
    // kept, the new one follows, and `#at` becomes 2.
    this.#history = [...this.#history.slice(0, this.#at + 1), url];
    this.#at++;
  }

  #endLoading(): void {
    // Keeps `stop` and `close` silent on a page that isn't loading.
    if (!this.isLoading) return;
    this.isLoading = false;
    this.events.emit('loadingStopped', undefined);
  }
}

/**
 * Records commands and takes their results from the function it is given. It serves one client at
 * a time, and an attachment ends through `end` whoever ends it, so `detached` is raised once for
 * each.
 */
class MemoryDebugger implements PageDebugger {
  readonly commands: { method: string; params: Record<string, unknown>; sessionId?: string }[] = [];
  readonly events = new Emitter<{
    message: { method: string; params: Record<string, unknown>; sessionId?: string };
    detached: string;
  }>();
  readonly on = this.events.on.bind(this.events);
  isAttached = false;
  readonly #answer: (method: string, params: Record<string, unknown>, sessionId?: string) => unknown;

  constructor(answer: (method: string, params: Record<string, unknown>, sessionId?: string) => unknown) {
    this.#answer = answer;
  }

  async attach(): Promise<void> {
    if (this.isAttached) throw new Error('another client is attached');
    this.isAttached = true;
  }

  detach(): void {
    this.end('detached');
  }

  letGo(): void {}

  async send(method: string, params: Record<string, unknown> = {}, sessionId?: string, asText = false) {
    if (!this.isAttached) throw new Error('not attached');
    // Recorded before the answer, so a command that is refused is listed too. Without a session
    // the key `sessionId` is absent, not undefined.
    this.commands.push({ method, params, ...(sessionId !== undefined && { sessionId }) });
    // An answer of undefined or null becomes an empty object, so a test need not answer commands
    // whose result doesn't matter.
    const result = ((await this.#answer(method, params, sessionId)) ?? {}) as Record<string, unknown>;
    return asText ? answerText(result) : result;
  }

  /** The page or another client ends the attachment. */
  end(reason: string): void {
    // A closing page calls this whether or not a client is attached; without one nobody is told.
    if (!this.isAttached) return;
    this.isAttached = false;
    this.events.emit('detached', reason);
  }
}

/** Private schemes have an origin here too, unlike in `URL`. */
function originOf(url: string): string {
  // An address that can't be parsed, or one without a host such as `about:blank`, gives the text
  // `null`, not the value.
  const parsed = URL.parse(url);
  return parsed?.host ? `${parsed.protocol}//${parsed.host}` : 'null';
}
