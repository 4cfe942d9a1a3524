import type { Protocol as Devtools } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import type { KeyPress, MessageBox, Undo } from '../types.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The engine's debugging protocol over its private pipe. Every reference to Chromium stays in this folder. */
export interface Protocol {
  /** Without a session the command is for the browser itself. */
  send<Name extends keyof Commands>(
    method: Name,
    ...[params, sessionId]: Commands[Name]['paramsType'] extends [object]
      ? [params: Commands[Name]['paramsType'][0], sessionId?: string]
      : [params?: Commands[Name]['paramsType'][0], sessionId?: string]
  ): Promise<Commands[Name]['returnType']>;
  /** A command in the words of an outside client. With `asText` the answer is `{ text }`, as in `PageDebugger`. */
  relay(method: string, params?: object, sessionId?: string, asText?: boolean): Promise<Record<string, unknown>>;
  /** Events of one session; without an id those of the browser itself. */
  listen(sessionId: string | undefined, listener: (event: ProtocolEvent) => void): Undo;
  readonly isClosed: boolean;
  /** Calls the listener when the engine is gone, also if it is already. Every pending `send` has rejected by then. */
  onClose(listener: () => void): Undo;
}

export type ProtocolEvent = { [Name in keyof Events]: { method: Name; params: Events[Name][0] } }[keyof Events];

/** `send` for one session. */
export type Send = <Name extends keyof Commands>(
  method: Name,
  ...params: Commands[Name]['paramsType']
) => Promise<Commands[Name]['returnType']>;

/** The small page of ours that arranges the views and draws boxes and menus above them. */
export interface HostPage {
  /** Calls `host[name](...values)` in the page. */
  call<Result = void>(name: string, ...values: unknown[]): Promise<Result>;
  /** What the page reports with `host.report(event, ...values)`. */
  on(event: string, listener: (...values: never[]) => void): Undo;
}

export interface Target {
  targetId: string;
  sessionId: string;
}

export interface Point {
  x: number;
  y: number;
}

/** A question above one page only. */
export interface PageBox
  extends Pick<MessageBox, 'kind' | 'title' | 'message' | 'detail' | 'buttons' | 'defaultId' | 'cancelId'> {
  fields?: { name: string; type: 'text' | 'password' | 'checkbox'; label: string; value?: string }[];
}

/** To an `alert`, `confirm` or `prompt` of a page. */
export interface DialogAnswer {
  accept: boolean;
  promptText?: string;
}

export interface PageAnswer {
  button: number;
  /** What the fields hold, by their names; nothing when nobody has answered. */
  values: Record<string, string | boolean>;
}

/** A line at the lower edge of a page. It takes no keyboard. */
export interface PageNotice {
  /** In place of what it said before. */
  say(text: string, button?: string, onPress?: () => void): void;
  close(): void;
}

/** A window that a page wants to open. Nothing of it was requested yet. */
export interface NewWindow {
  /** `about:blank` for an empty one, which its opener may send somewhere later. */
  readonly url: string;
  readonly disposition: 'foreground' | 'background' | 'window';
  /** Where its page would live. Close it, and the page that wants the window finds it closed. */
  readonly place: PagePlace;
  /**
   * Settles once it is sent somewhere; null when that does not happen. Until then its opener can print what it writes there,
   * and the engine's print window lies over the whole program.
   */
  address(mayPrint: boolean): Promise<string | null>;
}

/** Where a page lives: an element of the host page. */
export interface PagePlace {
  /** Makes the target at `about:blank` and attaches to it; nothing of a page has run yet. */
  open(): Promise<Target>;
  /** In the place of a new window: where a site has sent it. It waits in an empty document, and `reload` lets it go on. */
  readonly firstUrl: string | null;
  /** In the place of a new window: that of the page which has opened it. */
  readonly opener: PagePlace | null;
  close(): Promise<void>;
  /** Makes it the user's choice: the view has the keyboard as soon as it is seen. */
  focus(): Promise<void>;
  /** Makes it the user's choice instead of the other one, if that is it. */
  succeed(former: PagePlace): void;
  /**
   * Lets the page rest as a browser's tab in the background does: it draws nothing, and its timers slow down. It wakes
   * for a picture or an input.
   */
  setResting(isResting: boolean): void;
  /** Loads the document again. The engine's own command would do it to the whole window. Settles once it has begun. */
  reload(): Promise<void>;
  /** Also a navigation that has not arrived, which the engine's own command may miss. Settles once it is stopped. */
  stop(): Promise<void>;
  /** Where a point of the screen lies in it, in pixels that the zoom does not change. */
  locate(pointOfScreen: Point): Promise<Point>;
  /** 1 is 100 %. */
  setZoom(factor: number): Promise<void>;
  /** Of its partition: what sites have let the engine keep. */
  clearCache(): Promise<void>;
  /** Before the sheets of the page, so that every layer of theirs comes later. */
  insertCss(css: string): Promise<void>;
  /**
   * Sends a command of the protocol's `Input` domain as the program's own. It borrows the keyboard where the input needs
   * it, and waits while the user is typing. An outside client's input comes through here too.
   */
  input(method: string, params: object, sessionId: string): Promise<void>;
  /** Ends a click that its sender has given up. Otherwise the page would drag on with the user's pointer. */
  letGo(): Promise<void>;
  capture(params: Devtools.Page.CaptureScreenshotRequest, sessionId: string): Promise<{ data: string }>;
  /** Asks the user in a box above the page, while the rest of the window goes on. An aborted box gives `cancelId`. */
  ask(box: PageBox, signal: AbortSignal): Promise<PageAnswer>;
  /** Also while the next page is about to take this one's place, when the engine refuses its own command. */
  answerDialog(answer: DialogAnswer): Promise<void>;
  openNotice(): PageNotice;
  /** What the page asks the user for. The engine refuses some wishes itself, such as notifications, and tells nobody. */
  onPermissionRequest(isGranted: (permission: string, url: string) => boolean | Promise<boolean>): Undo;
  /** The page opens a window. Those that nobody listens for are refused. */
  onWindow(listener: (window: NewWindow) => void): Undo;
  /** The page closes itself, or the one that has opened it does. */
  onClose(listener: () => void): Undo;
  /**
   * Call it with the page's session and that of each frame in another process, before anything of them runs.
   * Without it the frame's keys reach neither `onKey` nor the application menu.
   */
  watchKeys(sessionId: string): Promise<void>;
  /** From now on, nobody gets the keys that the page's frames say they have caught. */
  distrustKeys(): void;
  /**
   * What the user presses, before the page gets it. Only shortcuts can be refused: function keys, Escape, and keys with
   * Ctrl, Alt or Meta. Other keys are not reported, since what the user types is nobody's business.
   */
  onKey(listener: (key: KeyPress) => void): Undo;
  /** The user has pressed a key that the page got. Which one is nobody's business. */
  onTyping(listener: () => void): Undo;
  /** The user, and not the program, has pressed the pointer in it. */
  onPress(listener: () => void): Undo;
  /** The page has got the whole screen, or has left it. */
  onFullScreen(listener: (isOn: boolean) => void): Undo;
  /** The user has turned from it to another view. */
  onLeave(listener: () => void): Undo;
}
