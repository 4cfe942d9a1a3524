import { type BrowserBridge, isClickRefused } from '../../browser-bridge.port.ts';
import {
  escapeListNode,
  isRefusedNode,
  leaveDropdownNode,
  listedOptionsNode,
  pressControlNode,
  pressDropdownNode,
  readDropdownNode,
  selectFilterNode,
} from './dropdown.page.js';
import { readFilterValueNode } from './filter-input.ts';
import { focusSelectNode, isNativeNode, readNativeNode } from './select.page.js';
import { hasWords, poll, SELECT_ALL } from './select-common.ts';

/** A list that is there comes at once. */
const OPEN_LIMIT_MS = 600;
/** One that a server makes comes only to what is typed, and one that is there can lack it. */
const SEARCH_LIMIT_MS = { server: 5_000, page: 1_500 };
/** So long a list stays as it is before it counts as the answer to a search, and one without the option as all of it. */
const SETTLED_MS = 100;
const REST_MS = 700;
/** Some pages draw a list that was closed once more. */
const CLOSE_LIMIT_MS = 100;
const COMMIT_LIMIT_MS = 1_000;
const LOOK_MS = 40;
/** A busy page draws late. Some lists never fill their box, which shows at the first wait. */
const DRAWN_LIMIT_MS = { first: 2_000, odd: 300 };
const SCROLL_LIMIT_MS = 15_000;

interface Answers {
  answers: string[];
  /** They stand in the input itself, where a text that was merely typed looks the same. */
  isTyped: boolean;
  /** Null where the page does not say. */
  isOpen: boolean | null;
}

interface Listed {
  texts: string[];
  isChosen: boolean;
  /** Not all of it is in sight. */
  isLong: boolean;
  isMulti: boolean;
  isDrawn: boolean;
  /** How far, in pixels. */
  scrolled: number;
}

const NO_LIST: Listed = { texts: [], isChosen: false, isLong: false, isMulti: false, isDrawn: true, scrolled: 0 };

/** A dropdown that is no native select: it shows its options while it is open. Enter is never pressed, it could send the form. */
export class Dropdown {
  readonly #bridge: BrowserBridge;
  #id: number;
  readonly #signal: AbortSignal | undefined;
  readonly #findAgain: (() => Promise<number | undefined>) | undefined;
  /** How long a search may take. */
  #searchMs = SEARCH_LIMIT_MS.server;
  #drawnMs = DRAWN_LIMIT_MS.first;
  #isMulti = false;
  #typed = '';

  /** `findAgain`: many pages make their controls anew with each answer. */
  constructor(
    bridge: BrowserBridge,
    id: number,
    { signal, findAgain }: { signal?: AbortSignal | undefined; findAgain?: () => Promise<number | undefined> } = {},
  ) {
    this.#bridge = bridge;
    this.#id = id;
    this.#signal = signal;
    this.#findAgain = findAgain;
  }

  async focus(): Promise<void> {
    if (await this.#bridge.callOnRef(this.#id, focusSelectNode)) return;
    throw new Error('field cannot be focused — re-scan the form');
  }

  /** Whether it takes several answers, as far as it has shown that. */
  get isMulti(): boolean {
    return this.#isMulti;
  }

  /** All that is chosen. */
  async answer(): Promise<string> {
    return (await this.#read()).answers.join(', ');
  }

  /** The same if this is in it, else "". A text in the input may be one that somebody has typed and not chosen. */
  async held(text: string): Promise<string> {
    const { answers, isTyped } = await this.#read();
    return !isTyped && answers.some((it) => fold(it) === fold(text)) ? answers.join(', ') : '';
  }

  /** What it offers without a search: of a long list perhaps only the first options. */
  async open(): Promise<string[]> {
    if (!(await this.#read()).isOpen) await this.focus();
    await this.#bridge.callOnRef(this.#id, pressControlNode);
    let texts = await this.#options(OPEN_LIMIT_MS);
    if (texts.length === 0 && !(await this.#read()).isOpen) {
      await this.#bridge.keyboardPress('ArrowDown');
      texts = await this.#options(OPEN_LIMIT_MS);
    }
    if (texts.length > 0) this.#searchMs = SEARCH_LIMIT_MS.page;
    return texts;
  }

  /**
   * Types into the open list, and waits for an option that says all, or perhaps only a part of the value. Null where one
   * cannot type.
   */
  async search(text: string, found: (options: string[]) => 'all' | 'part' | null): Promise<string[] | null> {
    if (!(await this.#bridge.callOnRef(this.#id, selectFilterNode, this.#typed))) return null;
    this.#typed = text;
    const before = String((await this.#list()).texts);
    await this.#bridge.keyboardType(text); // over what is selected: to delete it could delete the answer
    const start = Date.now();
    const texts = await this.#options(this.#searchMs, (all, forMs) => {
      const match = found(all);
      if (match === 'part' && String(all) === before) return false; // a server may still look for the whole
      return forMs >= (match === 'all' ? SETTLED_MS : REST_MS);
    });
    this.#searchMs = texts.length > 0 ? SEARCH_LIMIT_MS.page + Date.now() - start : SEARCH_LIMIT_MS.page;
    return texts;
  }

  /** All that the open list offers, also what comes into it only when one scrolls. Stops at `last`, if it is given one. */
  async all(last?: string): Promise<string[]> {
    const { texts, isLong } = await this.#list();
    if (!isLong) return texts;
    const start = await this.#scrolled('start');
    const end = await this.#scrolled('end');
    if (start.texts.every((it) => end.texts.includes(it))) return end.texts;
    const found = new Set<string>();
    let seen = await this.#scrolled('start');
    for (const deadline = Date.now() + SCROLL_LIMIT_MS; Date.now() < deadline; ) {
      this.#signal?.throwIfAborted();
      for (const text of seen.texts) found.add(text);
      if (last !== undefined && seen.texts.includes(last)) break;
      const next = await this.#scrolled('next');
      if (next.scrolled === seen.scrolled) break;
      seen = next;
    }
    return [...found];
  }

  /** Chooses an option of the open list, and gives what the page shows then: "" if that is not the option. */
  async choose(option: string): Promise<string> {
    let { texts, isChosen } = await this.#list({ choose: option });
    if (!isChosen) {
      texts = await this.all(option);
      ({ isChosen } = await this.#list({ choose: option }));
    }
    if (!isChosen) return '';
    const shown = await this.#shown(option, texts);
    if (shown !== '' || !(await this.#readAfter(option)).isOpen) return shown;
    // Some lists take no click but the user's.
    const isClicked = await this.#bridge.clickComboboxOptionByText(option).catch((error: unknown) => {
      if (isClickRefused(error)) return false;
      throw error;
    });
    return isClicked ? this.#shown(option, texts) : '';
  }

  /**
   * Enters an answer that need not be listed, such as the mail address of a recipient. Gives all that is there then: "" if
   * the field does not take it.
   */
  async enter(text: string): Promise<string> {
    const before = await this.answer();
    if ((await this.held(text)) !== '') return before;
    const limits = { signal: this.#signal, limitMs: COMMIT_LIMIT_MS, intervalMs: LOOK_MS };
    const isTaken = ({ answers, isTyped }: Answers) => !isTyped && answers.join(', ') !== before;
    const taken = async () => {
      const read = await poll(() => this.#read(), isTaken, limits);
      return isTaken(read) ? read.answers.join(', ') : '';
    };
    await this.focus();
    if (!(await this.#bridge.callOnRef(this.#id, selectFilterNode, ''))) return '';
    await this.#bridge.keyboardType(text);
    await this.#bridge.callOnRef(this.#id, leaveDropdownNode);
    const answer = await taken();
    if (answer !== '' || (await this.#bridge.callOnRef(this.#id, readFilterValueNode)) !== text) return answer;
    await this.focus();
    if (!(await this.#read()).isOpen) await this.#bridge.keyboardPress('Tab'); // in an open list it could choose another
    return (await taken()) || ((await this.answer()) === text ? text : '');
  }

  /** Types an answer that is not listed, and gives it if the page keeps it and does not mark it as wrong, or else "". */
  async write(text: string): Promise<string> {
    await this.focus();
    if (!(await this.#bridge.callOnRef(this.#id, selectFilterNode, this.#typed))) return '';
    this.#typed = text;
    await this.#bridge.keyboardType(text);
    await this.leave();
    const isRefused = async () =>
      (await this.answer()) !== text || (await this.#bridge.callOnRef(this.#id, isRefusedNode)) !== false;
    if (!(await poll(isRefused, Boolean, { signal: this.#signal, limitMs: REST_MS }))) return text;
    await this.forget();
    return '';
  }

  /** Closes the list and takes away what a search has left, but never the answer. */
  async leave(): Promise<void> {
    const isOpen = async () => (await this.#read()).isOpen;
    const limits = { signal: this.#signal, limitMs: CLOSE_LIMIT_MS, intervalMs: 10 };
    for (const close of [leaveDropdownNode, escapeListNode, pressDropdownNode]) {
      await this.#bridge.callOnRef(this.#id, close);
      if (!(await poll(isOpen, (it) => !it, limits))) return;
    }
  }

  /** Takes away a text that was typed and not chosen, where the page would take it for an answer. */
  async forget(): Promise<void> {
    await this.leave();
    if (this.#typed === '' || (await this.#bridge.callOnRef(this.#id, readFilterValueNode)) !== this.#typed) return;
    await this.focus();
    await this.#bridge.keyboardPress(SELECT_ALL);
    await this.#bridge.keyboardPress('Backspace');
    await this.leave();
  }

  async #shown(option: string, others: readonly string[]): Promise<string> {
    const find = ({ answers, isTyped, isOpen }: Answers) =>
      isTyped && isOpen
        ? undefined
        : answers.find((it) => isShownFor(it, option, others) || (this.#isMulti && isListedIn(it, option)));
    const read = await poll(
      () => this.#readAfter(option),
      (it) => find(it) !== undefined,
      { signal: this.#signal, limitMs: COMMIT_LIMIT_MS, intervalMs: LOOK_MS },
    );
    return find(read) === undefined ? '' : read.answers.join(', ');
  }

  /** A list that still offers what was clicked has not taken it. */
  async #readAfter(option: string): Promise<Answers> {
    const read = await this.#read();
    return { ...read, isOpen: read.isOpen ?? (await this.#list()).texts.includes(option) };
  }

  async #read(): Promise<Answers> {
    const read = () => this.#bridge.callOnRef(this.#id, readDropdownNode) as Promise<Answers | null | undefined>;
    let answers = await read();
    const id = answers ? undefined : await this.#findAgain?.();
    if (id !== undefined) {
      this.#id = id;
      answers = await read();
    }
    return answers ?? { answers: [], isTyped: false, isOpen: false };
  }

  async #list(task: { choose?: string; scroll?: 'start' | 'next' | 'end' } = {}): Promise<Listed> {
    const listed = (await this.#bridge.callOnRef(this.#id, listedOptionsNode, task)) as Listed | undefined;
    this.#isMulti ||= listed?.isMulti === true;
    return listed ?? NO_LIST;
  }

  async #scrolled(scroll: 'start' | 'next' | 'end'): Promise<Listed> {
    await this.#list({ scroll });
    const limits = { signal: this.#signal, limitMs: this.#drawnMs, intervalMs: 10 };
    const isDrawn = (it: Listed) => it.isDrawn;
    const listed = await poll(() => this.#list(), isDrawn, limits);
    if (!listed.isDrawn) this.#drawnMs = DRAWN_LIMIT_MS.odd;
    return listed;
  }

  /** A list can grow for a while, and be the one for a part of the text at first. */
  async #options(limitMs: number, isEnough = (_texts: string[], _forMs: number) => true): Promise<string[]> {
    let since = Date.now();
    return poll(
      async () => (await this.#list()).texts,
      (texts, last) => {
        if (String(texts) !== String(last)) since = Date.now();
        else return texts.length > 0 && isEnough(texts, Date.now() - since);
        return false;
      },
      { signal: this.#signal, limitMs, intervalMs: LOOK_MS },
    );
  }
}

/** What is chosen in a dropdown of any kind. */
export function readAnswer(bridge: BrowserBridge, id: number): Promise<string> {
  return new Dropdown(bridge, id).answer();
}

/** All that a dropdown of any kind offers without a search. */
export async function readOptions(bridge: BrowserBridge, id: number): Promise<string[]> {
  if (await bridge.callOnRef(id, isNativeNode)) {
    return ((await bridge.callOnRef(id, readNativeNode)) as { texts: string[] }).texts;
  }
  const dropdown = new Dropdown(bridge, id);
  await dropdown.open();
  const options = await dropdown.all();
  await dropdown.leave();
  return options;
}

export function fold(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase();
}

/** Pages shorten an answer, such as "Peru +51" to "+51". It may not be another option, which stood there before. */
function isShownFor(shown: string, option: string, others: readonly string[]): boolean {
  if (fold(shown) === fold(option)) return true;
  const isOther = others.some((it) => fold(it) === fold(shown));
  const words = fold(shown).match(/[\p{L}\p{N}+]+/gu) ?? [];
  return !isOther && (words.length > 0 ? words : [fold(shown)]).every((it) => hasWords(fold(option), it)); // "€" has no word
}

/** Some pages show several answers as one text. */
function isListedIn(shown: string, option: string): boolean {
  return `, ${fold(shown)}, `.includes(`, ${fold(option)}, `);
}
