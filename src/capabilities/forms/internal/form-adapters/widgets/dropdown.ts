import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { clearFilterIfPresent } from './filter-input.ts';
import {
  clickSelectOptionNode,
  focusSelectNode,
  readSelectCommittedNode,
  readSelectOptionsNode,
} from './select.page.js';
import { poll } from './select-common.ts';

/** A list that is there comes at once. One that a server makes comes only to what is typed. */
const OPEN_LIMIT_MS = 1_000;
const SEARCH_LIMIT_MS = 4_000;
const COMMIT_LIMIT_MS = 1_000;

/** A dropdown that is no native select: it shows its options while it is open. Enter is never pressed, it could send the form. */
export class Dropdown {
  readonly #bridge: BrowserBridge;
  readonly #id: number;
  readonly #signal: AbortSignal | undefined;

  constructor(bridge: BrowserBridge, id: number, signal?: AbortSignal) {
    this.#bridge = bridge;
    this.#id = id;
    this.#signal = signal;
  }

  async focus(): Promise<void> {
    if (await this.#bridge.callOnRef(this.#id, focusSelectNode)) return;
    throw new Error('field cannot be focused — re-scan the form');
  }

  /** What it offers without a search. */
  async open(): Promise<string[]> {
    await this.clear();
    if ((await this.#options()).length === 0) await this.#bridge.keyboardPress('ArrowDown');
    return this.#stableOptions(OPEN_LIMIT_MS);
  }

  /** What it offers for a text. */
  async search(text: string): Promise<string[]> {
    await this.clear();
    await this.#bridge.keyboardType(text);
    return this.#stableOptions(SEARCH_LIMIT_MS);
  }

  /** Takes away what a search has left. */
  async clear(): Promise<void> {
    await this.focus();
    await clearFilterIfPresent(this.#bridge, this.#id, this.#signal);
  }

  /** Clicks an option that is offered now, and gives what the page shows for it then: "" if it took nothing. */
  async choose(option: string): Promise<string> {
    const before = await this.committed();
    if (!(await this.#bridge.callOnRef(this.#id, clickSelectOptionNode, option))) return '';
    return poll(
      () => this.committed(),
      (text) => text !== '' && (text !== before || fold(text) === fold(option)),
      { signal: this.#signal, limitMs: COMMIT_LIMIT_MS },
    );
  }

  async committed(): Promise<string> {
    return ((await this.#bridge.callOnRef(this.#id, readSelectCommittedNode)) as string | undefined) ?? '';
  }

  async #options(): Promise<string[]> {
    return ((await this.#bridge.callOnRef(this.#id, readSelectOptionsNode)) as string[] | undefined) ?? [];
  }

  /** A list can grow for a while, and be the one of the last search at first. */
  #stableOptions(limitMs: number): Promise<string[]> {
    const isSame = (options: string[], last: string[] | undefined) => String(options) === String(last);
    return sleep(100).then(() =>
      poll(
        () => this.#options(),
        (options, last) => options.length > 0 && isSame(options, last),
        { signal: this.#signal, limitMs },
      ),
    );
  }
}

export function fold(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase();
}
