import type { AXNode } from '../../../shared/web/ax-tree.ts';

/** Runs in the page with nothing of the program beside it: it uses only its receiver, its arguments and the page. */
export type PageFunction = (...args: never[]) => unknown;

/** An element as the debugging protocol's remote object. */
export interface PageElement {
  objectId: string;
  backendNodeId: number;
}

export type CheckStatus = 'noop' | 'clicked' | 'click-set' | 'react-set' | 'failed' | 'unknown';

/** What a page shows with `alert`, `confirm` or `prompt`. */
export interface PageDialog {
  type: string;
  message: string;
}

export type FramePromotion = { kind: 'no-iframe-form' } | { kind: 'promoted' | 'promoted-empty'; url: string };

/**
 * One tab, as the form tools read and drive it. It takes one caller at a time, since keys go to whatever has the focus.
 * A `backendId` names an element for as long as the page keeps it. What an operation throws names what the page holds and
 * may go to the model.
 */
export interface BrowserBridge {
  /** May be called again at any time, also after it failed. */
  init(): Promise<void>;

  url(): Promise<string>;
  /** Also of the child frames that can be reached. */
  getAXTree(): Promise<AXNode[]>;
  /** The same as JSON texts of the engine, one for each frame, each in pieces: for a thread to read. */
  getAXTreeTexts(): Promise<Uint8Array<ArrayBuffer>[][]>;
  /** The accessibility tree as text, by default only its controls. Its refs hold until the next one. */
  snapshot(interactiveOnly?: boolean): Promise<string>;
  /** A PNG, also of a hidden tab. */
  screenshot(options: { fullPage: boolean }): Promise<Buffer>;

  /** Waits for a promise that the function returns. */
  evaluate(fn: PageFunction, arg?: unknown): Promise<unknown>;
  /** Out of reach of the page's own scripts. */
  evaluateIsolated(fn: PageFunction, arg?: unknown): Promise<unknown>;
  /** The element is the function's receiver. No value when the function throws. */
  callOnRef(backendId: number, fn: PageFunction, arg?: unknown): Promise<unknown>;
  /** With `asText` the answer is `{ text }`: the pieces of a JSON text, for a thread to take over. */
  // biome-ignore lint/suspicious/noExplicitAny: each command of the protocol has an answer of its own
  cdpSend(method: string, params?: Record<string, unknown>, asText?: boolean): Promise<Record<string, any>>;

  /** The one control with this accessible name, or in a group with it. Throws when there is none or a choice. */
  resolveByName(name: string, roles: readonly string[]): Promise<number>;
  resolveByNameAll(name: string, roles: readonly string[]): Promise<number[]>;
  /** Reads the names anew. */
  refreshAddressIndex(): Promise<void>;
  /** Takes the number of a ref of the last snapshot. */
  resolveSnapshotRef(ref: number): Promise<PageElement>;
  /** The elements of the last snapshot by the numbers of their refs. */
  snapshotRefs(): Promise<ReadonlyMap<number, number>>;
  resolveNode(backendId: number): Promise<PageElement>;
  tagName(backendId: number): Promise<string>;

  /** Throws a `ClickRefusedError` when something else would get the click. */
  click(backendId: number): Promise<void>;
  /** The visible button or link with this text, or else the only one that has it among its words. */
  clickByText(text: string): Promise<void>;
  clickByCss(css: string): Promise<void>;
  /**
   * False when no visible option of an open dropdown has exactly this text, nor anything else. Throws a `ClickRefusedError`
   * when several have it.
   */
  clickComboboxOptionByText(text: string): Promise<boolean>;
  listVisibleComboboxOptions(): Promise<string[]>;
  scrollToCenter(backendId: number): Promise<void>;
  checkByBackendId(backendId: number, checked: boolean): Promise<CheckStatus>;
  /** Takes a file input or an element near one. */
  upload(backendId: number, paths: readonly string[]): Promise<void>;
  uploadByCss(css: string, paths: readonly string[]): Promise<void>;

  /** A key by name, or a chord such as `Control+a`. */
  keyboardPress(key: string): Promise<void>;
  /** `delay`: the milliseconds after each character. */
  keyboardType(text: string, options?: { delay?: number }): Promise<void>;

  /** What the page asks or tells its user during the action, which fails as the action does. */
  dialogsDuring(action: () => Promise<unknown>): Promise<PageDialog[]>;

  /** Resolves when the page has loaded. */
  navigate(url: string): Promise<void>;
  /** Opens the frame that holds the page's form as the page itself. A page without it has no such frame. */
  promoteFormFrameToTopLevel?(): Promise<FramePromotion>;
}

/** Whether it is a `ClickRefusedError`. It goes by the name, as the class belongs to the browser. */
export function isClickRefused(error: unknown): boolean {
  return error instanceof Error && error.name === 'ClickRefusedError';
}
