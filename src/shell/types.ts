/**
 * The desktop program as the main process sees it: windows, views, pages, sessions, ports, boxes.
 * Nothing in here names the web engine behind it. `src/shell/chromium` is the real one,
 * `src/shell/memory` the one that unit tests script and read.
 */

/** Removes what the call that returned it has added. Calling it twice does nothing more. */
export type Undo = () => void;

export interface Events<Map> {
  on<Name extends keyof Map>(event: Name, listener: (value: Map[Name]) => void): Undo;
}

/** Something that a listener may refuse, synchronously, before it happens. */
export interface Refusable {
  readonly refused: boolean;
  refuse(): void;
}

/** What crosses the border to a page: JSON values and byte arrays. */
export type Message = unknown;

export interface Shell {
  readonly app: ShellApp;
  readonly secrets: SecretStore;
  readonly boxes: Boxes;
  readonly clipboard: Clipboard;
  readonly ipc: Ipc;
  readonly power: Power;
  /** The session of a partition; `persist:NAME` is kept on disk, any other name lives in memory. No name: the default session, which is kept. */
  session(partition?: string): Session;
  createWindow(options: WindowOptions): AppWindow;
  createView(options?: ViewOptions): View;
  /** A page that no window shows. */
  createHiddenPage(options?: ViewOptions): Page;
  /** Keeps an empty view of this partition open ahead, so that the next new one comes at once. */
  keepViewReady(partition: string): void;
  createChannel(): [Port, Port];
  /** Runs a script of the program in a process of its own, without standard streams. Its default export gets a `UtilityParent`. */
  startUtility(script: string, options?: { env?: Record<string, string>; args?: string[] }): UtilityProcess;
  setApplicationMenu(menu: MenuItem[]): void;
  /**
   * A context menu at this point of the window, or where the last context menu of a view was asked for. Settles with
   * the chosen item's id once the menu has closed, or null.
   */
  popupMenu(window: AppWindow, menu: MenuItem[], at?: { x: number; y: number }): Promise<string | null>;
  notify(notification: { title: string; body: string; silent?: boolean }): Notification;
}

// ---- Application

export interface SchemePrivileges {
  scheme: string;
  standard: boolean;
  secure: boolean;
  supportFetch: boolean;
  corsEnabled: boolean;
}

export interface ShellApp
  extends Events<{
    /** The last window has closed. */
    allWindowsClosed: undefined;
    /** Somebody asked the program to quit. A refused request can be raised again with `quit()`. */
    quit: Refusable;
    /** The user called the running program again (a second start, a click on the Dock icon). */
    activate: undefined;
    /** A renderer or helper process of the engine went away unasked. Names no page content. */
    processGone: { kind: 'renderer' | 'gpu' | 'utility' | 'engine'; reason: string; exitCode: number | null };
  }> {
  readonly name: string;
  readonly version: string;
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly root: string;
  readonly folders: { userData: string; temp: string; crashes: string };
  // Before the program is ready; later calls throw.
  setName(name: string): void;
  registerSchemes(schemes: SchemePrivileges[]): void;
  appendSwitch(name: string, value?: string): void;
  /** Rewrites the user agent that every page sends unless it has one of its own. */
  rewriteUserAgent(rewrite: (userAgent: string) => string): void;
  whenReady(): Promise<void>;
  quit(): void;
  exit(code: number): void;
  /** Rejects when no browser took it. */
  openExternal(url: string): Promise<void>;
  showInFolder(path: string): void;
  openFolder(path: string): void;
  /** Local only: nothing is ever uploaded. */
  keepCrashRecords(): void;
}

export interface SecretStore {
  isAvailable(): boolean;
  /** The system has a store, but nobody has unlocked it. */
  isLocked(): boolean;
  /** For example `secret-service`, `keychain`, `dpapi`, or `none`. */
  backend(): string;
  encrypt(text: string): Buffer;
  decrypt(sealed: Buffer): string;
}

export interface Clipboard {
  /** At most so many characters: what is copied can be of any size, and pages would wait while it comes over. */
  readText(maxLength: number): Promise<string>;
  writeText(text: string): Promise<void>;
}

export interface Power extends Events<{ suspend: undefined; resume: undefined }> {
  /** Keeps the computer awake until undone. */
  keepAwake(): Undo;
}

export interface Notification extends Events<{ show: undefined; click: undefined; failed: string }> {
  close(): void;
}

// ---- Boxes and menus

export interface MessageBox {
  kind: 'info' | 'question' | 'warning' | 'error';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that Return presses. */
  defaultId: number;
  /** The button that Escape and closing the box give. */
  cancelId: number;
  /** While the box is open, no message of any page is served. */
  blocking?: boolean;
  signal?: AbortSignal;
}

export interface Boxes {
  /** The index of the pressed button. An aborted box gives `cancelId`. Without a window the box belongs to the application. */
  ask(window: AppWindow | null, box: MessageBox): Promise<number>;
  /** Works also before a window exists and after the engine is gone. */
  error(title: string, text: string): Promise<void>;
  /** Paths of existing files, empty when cancelled. */
  openFile(
    window: AppWindow,
    options: { title: string; multiple?: boolean; filters?: { name: string; extensions: string[] }[] },
  ): Promise<string[]>;
}

export type EditRole = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

/** What the platform itself knows how to do. */
export type MenuRole = EditRole | 'about' | 'hide' | 'hideOthers' | 'showAll' | 'quit' | 'close' | 'help';

export interface MenuItem {
  id?: string;
  label?: string;
  role?: MenuRole;
  separator?: true;
  /** For example `CmdOrCtrl+Shift+E`. Works whichever view has the focus, also for a hidden item. */
  accelerator?: string;
  hidden?: boolean;
  disabled?: boolean;
  click?: () => void;
  submenu?: MenuItem[];
}

// ---- Windows and views

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  title: string;
  icon?: string;
  titleBar?: 'default' | 'hidden' | { overlay: { height: number; color: string; symbolColor: string } };
  /**
   * Without one, the page of the window's first view is the title bar: the user moves the window by its areas with
   * `app-region: drag`, and `--window-buttons-width` tells its styles how much of the upper right corner the window's
   * buttons cover. Where the system cannot do without a frame, it stays, and they cover nothing.
   */
  frame?: boolean;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowEvents {
  resize: undefined;
  focus: undefined;
  blur: undefined;
  /** The user or `close()` asks. `destroy()` does not. */
  close: Refusable;
  closed: undefined;
  enterFullScreen: undefined;
  leaveFullScreen: undefined;
}

export interface AppWindow extends Events<WindowEvents> {
  readonly isDestroyed: boolean;
  readonly isVisible: boolean;
  readonly isFullScreen: boolean;
  /** Without the frame, in CSS pixels. */
  contentSize(): { width: number; height: number };
  /** From the lowest to the topmost. */
  readonly views: readonly View[];
  /** On top, or at this place in `views`. Adding a present view moves it; its page goes on. */
  addView(view: View, index?: number): void;
  removeView(view: View): void;
  setFullScreen(on: boolean): void;
  show(): void;
  hide(): void;
  close(): void;
  destroy(): void;
}

export interface ViewOptions {
  partition?: string;
  /** A self-contained script (no imports) that runs in every document of the page's main frame before any script of the page. It sees `shell: BridgeShell`. */
  bridgeScript?: string;
  /** Texts that the bridge script can read. */
  bridgeArguments?: string[];
  /** The bridge reaches main by the ports that are posted to it and by no channel: main refuses `invoke` and drops `send`. */
  hasOnlyPorts?: boolean;
  transparent?: boolean;
}

export interface View extends Events<{ boundsChanged: undefined }> {
  readonly page: Page;
  readonly bounds: Rectangle;
  readonly isVisible: boolean;
  /** In CSS pixels of the window's content. */
  setBounds(bounds: Rectangle): void;
  /** The page of a hidden view rests unless its throttling is off. */
  setVisible(visible: boolean): void;
  setCornerRadius(pixels: number): void;
}

// ---- Pages

export interface NavigationRequest extends Refusable {
  readonly url: string;
  readonly isMainFrame: boolean;
  readonly isRedirect: boolean;
}

export interface Navigation {
  readonly url: string;
  readonly isMainFrame: boolean;
}

export interface KeyPress extends Refusable {
  readonly type: 'keyDown' | 'keyUp';
  readonly key: string;
  readonly code: string;
  readonly modifiers: { alt: boolean; control: boolean; meta: boolean; shift: boolean };
}

/** A window that a page wants to open. Nothing of it was requested yet. */
export interface WindowRequest {
  readonly url: string;
  /** A new tab in front of the page, one behind it, or a window of its own. */
  readonly disposition: 'foreground' | 'background' | 'window';
  /**
   * Makes it a view that nobody sees yet, of the session of the page. It goes on by itself, as the page has asked for it,
   * and both pages know each other as a site expects. Only while the event is told: nobody else gets it, and it is closed.
   */
  take(): View;
}

/** A file that a page saves in the user's folder. */
export interface Download {
  readonly url: string;
  /** Empty before it has begun. */
  readonly name: string;
  /** `waiting`: for the user, who has to look at the page. */
  readonly state: 'waiting' | 'saving' | 'saved' | 'failed';
}

export interface PageEvents {
  /**
   * The page itself wants to go somewhere; `load` and the other calls of the program are not asked. Where a server
   * sends a page on to is always asked.
   */
  navigationRequested: NavigationRequest;
  /** A site's page is sent elsewhere, by a touch of the user or by another page that knows its window. */
  sentOn: undefined;
  /** Comes only for a navigation that was not refused, also for those the program started. */
  navigationStarted: Navigation;
  navigationCommitted: Navigation;
  navigatedWithinDocument: Navigation;
  loadingStarted: undefined;
  loadingStopped: undefined;
  loadFailed: { url: string; error: string; isMainFrame: boolean };
  documentReady: undefined;
  titleChanged: string;
  /** Comes again with each new state. */
  download: Download;
  contextMenu: {
    x: number;
    y: number;
    linkUrl: string;
    selectionText: string;
    /** Which of these would do something there: `paste` in every field that can be edited. */
    edits: Record<EditRole, boolean>;
  };
  keyPressed: KeyPress;
  /** The user has turned to another view of the window. The page itself does not hear of it. */
  left: undefined;
  /** A window never opens by itself; whoever listens decides what becomes of it. */
  windowRequested: WindowRequest;
  rendererGone: { reason: string; exitCode: number | null };
  /**
   * All that the document had open with main is over: its calls, its ports, what main streams to it. Another document
   * has taken its place, or it is gone, or it took nothing in for too long. Comes before anything new is heard.
   */
  disconnected: undefined;
  destroyed: undefined;
}

export interface Page extends Events<PageEvents> {
  /** Positive, never given out twice, readable after the page is gone. */
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly session: Session;
  /** Settles when the load ends. Rejects with a `LoadError`. */
  load(url: string): Promise<void>;
  goBack(): void;
  goForward(): void;
  reload(): void;
  stop(): void;
  /**
   * Whether the page would ask the user before it is left, such as for a text that is not saved. It stays where it is. One
   * that does not answer for some seconds holds nothing.
   */
  holdsUnsaved(): Promise<boolean>;
  /** At once, whatever the page holds. */
  close(): void;
  /** It has the keyboard as soon as it is seen, until the user chooses another. */
  focus(): void;
  /** It takes the other page's place: it has the keyboard as soon as it is seen, but only if that one has it. */
  succeed(former: Page): void;
  /** The way back from `readonly zoom`: 1 is 100 %. */
  setZoom(factor: number): void;
  readonly zoom: number;
  /** For the document that is shown. Whatever the page's own sheets say wins over rules in a CSS layer. */
  insertCss(css: string): Promise<void>;
  /**
   * Runs in a world of its own: it shares the document with the page but no variable. Unless it is only a look, the page
   * may do for a moment what it may after a click of the user.
   */
  runScript(source: string, options?: { isOnlyLook?: boolean }): Promise<unknown>;
  /** PNG of the visible area, also while the view is hidden. */
  capture(): Promise<Buffer>;
  /**
   * Pictures of the page as it changes, seen or not, until undone: each a JPEG as base64. While `take` works on one,
   * at most one more comes. A page at rest gives one.
   */
  film(
    take: (jpeg: string) => Promise<void> | void,
    options: { width: number; height: number; maxFrameRate: number },
  ): Undo;
  emulate(device: { width: number; height: number; scale: number; mobile: boolean } | null): Promise<void>;
  /**
   * On from the start: while nobody sees the page, it rests as a browser's tab in the background does. It draws nothing,
   * its timers slow down, and what it asks the user for waits. It wakes for a picture or an input.
   */
  setThrottling(on: boolean): void;
  /**
   * For a page in which somebody else than the program runs code by its debugger, who could pretend that the user has
   * pressed keys there. What the user does press there by mistake is then lost instead of handed on to the right page.
   */
  distrustKeys(): void;
  /** Until undone, its user is not at this computer: what the page asks is answered as if nobody saw it. */
  askNobody(): Undo;
  toggleDeveloperTools(): void;
  /** Shows its elements in the developer tools, also where they are open already. */
  inspect(): void;
  readonly debugger: PageDebugger;
  /** Throws when the values cannot be carried. */
  send(channel: string, ...values: Message[]): void;
  /** Hands one end of a channel to the page's bridge script. */
  postPort(channel: string, port: Port, ...values: Message[]): void;
}

export class LoadError extends Error {
  override name = 'LoadError';
  readonly url: string;
  /** Another navigation or a stop came in between; nothing is wrong with the address. */
  readonly aborted: boolean;
  constructor(url: string, reason: string, aborted: boolean) {
    super(`page did not load: ${reason}`);
    this.url = url;
    this.aborted = aborted;
  }
}

/** The engine's debugging protocol for one page, one client at a time. */
export interface PageDebugger
  extends Events<{
    message: { method: string; params: Record<string, unknown>; sessionId?: string };
    detached: string;
  }> {
  readonly isAttached: boolean;
  attach(): Promise<void>;
  detach(): void;
  /** Ends a click that was given up in the middle, or that has still to come. It has no effect on the page any more. */
  letGo(): void;
  /**
   * With a `sessionId` of an attached frame target the command goes there. A refusal is in the engine's own words. With
   * `asText` the answer is `{ text }`: the bytes, in pieces, of a JSON text whose `result` it is. A thread can take over
   * the pieces, since a long answer would hold up the program.
   */
  send(
    method: string,
    params?: Record<string, unknown>,
    sessionId?: string,
    asText?: boolean,
  ): Promise<Record<string, unknown>>;
}

// ---- Sessions

export interface SchemeRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Record<string, string>;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | AsyncIterable<Uint8Array>;
}

export interface PermissionRequest {
  page: Page | null;
  permission: string;
  mediaTypes?: string[];
}

export interface PasskeyRequest {
  relyingPartyId: string;
  accounts: { credentialId: string; name?: string; displayName?: string }[];
}

export interface Session {
  readonly partition: string;
  /** For what the program opens, and for the pages that come from there. No site reaches it. */
  handleScheme(scheme: string, handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): Undo;
  /** Without a handler every permission is refused. */
  onPermissionRequest(handler: (request: PermissionRequest) => boolean): void;
  onPermissionCheck(handler: (request: PermissionRequest) => boolean): void;
  /** Answers with the chosen credential id, or null to cancel the site's request. */
  onPasskeyRequest(handler: (request: PasskeyRequest) => Promise<string | null>): void;
  /** Every request of the session's pages passes here first; false refuses it. */
  filterRequests(filter: ((request: { url: string; resourceType: string }) => boolean) | null): void;
  /**
   * For good. Its pages reach what the program serves under their own origin and nothing else, and get no permission. They
   * stay where the program has sent them: what a page or a frame asks for itself, a reload too, does nothing.
   */
  cutOff(): void;
  clearStorage(): Promise<void>;
  /**
   * Makes the partition as new for the next one who uses it: its pages are closed, and nothing is left of what they had
   * stored, were granted or had at work. What the program has set stays, such as `cutOff` and its handlers. Settles when
   * that is done. Where it rejects, something may be left, so give that partition to nobody.
   */
  renew(): Promise<void>;
}

// ---- Messages

export interface Sender {
  readonly page: Page;
  readonly frame: { readonly url: string; readonly origin: string; readonly isMainFrame: boolean };
}

export interface Ipc {
  /** One handler a channel. What it throws rejects the call in the page, with no text. */
  handle(channel: string, handler: (sender: Sender, ...values: Message[]) => unknown): Undo;
  on(channel: string, listener: (sender: Sender, ...values: Message[]) => void): Undo;
}

/** What a bridge script is given. It stays out of the page's reach unless the script hands it on. */
export interface BridgeShell {
  readonly arguments: readonly string[];
  /** Always settles. It rejects when the handler failed, and when the call or its answer is too large or was lost. */
  invoke(channel: string, ...values: Message[]): Promise<unknown>;
  send(channel: string, ...values: Message[]): void;
  listen(channel: string, listener: (...values: Message[]) => void): Undo;
  /** Ends of channels that main posts to this page. */
  listenForPort(channel: string, listener: (port: BridgePort, ...values: Message[]) => void): Undo;
  /**
   * The page took nothing in for so long that messages were lost. Its calls have been refused and its ports closed.
   * What main streamed to it has ended too.
   */
  listenForDisconnect(listener: () => void): Undo;
  /** Puts a deeply frozen object into the page under this global name. */
  expose(name: string, api: object): void;
  /**
   * A method or getter of a built-in as it is now, called with its object first: `method(Array.prototype, 'slice')(list, 1)`.
   * The script runs in the page's own world, and what it looks up later may be the page's work.
   */
  method(owner: object, name: string): (self: unknown, ...values: unknown[]) => unknown;
}

/** The page gets hold of it only where the script hands it on. */
export interface BridgePort {
  /** Throws when the message cannot be carried. */
  post(message: Message): void;
  /** What comes before the first listener is lost, so listen at once. */
  listen(listener: (message: Message) => void): Undo;
  listenForClose(listener: () => void): Undo;
  close(): void;
}

export interface Port extends Events<{ message: Message; close: undefined }> {
  /** Messages wait in order until the other end has started. */
  post(message: Message): void;
  start(): void;
  close(): void;
}

export interface UtilityProcess extends Events<{ spawn: undefined; message: Message; exit: number | null }> {
  readonly pid: number | undefined;
  post(message: Message, ports?: Port[]): void;
  kill(): void;
}

/** The main process as the script of a utility process sees it. Messages wait until the script's default export has returned. */
export interface UtilityParent extends Events<{ message: { message: Message; ports: Port[] } }> {
  post(message: Message): void;
  /**
   * While main is slower than the script, what is posted, also to a port, waits in the script's process. Then this is a
   * promise that settles when all of it has left, else null.
   */
  backlog(): Promise<void> | null;
}
