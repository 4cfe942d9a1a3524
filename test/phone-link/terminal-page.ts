/*
 * Lets a person at a terminal take over the page of one chat and type into it. A line goes to
 * `takes` first, which uses it or answers false, so that the caller can treat it as something
 * else. The methods share `#taken`, which is null unless a page is held or being asked for. While
 * it is set, a watch keeps its last snapshot fresh, and input takes its epoch from there.
 */
import { randomUUID } from 'node:crypto';
import type { PhoneEntryTypes } from '../../src/platform/ingress/remote/index.ts';
import type { Phone } from './phone.ts';
import { watch } from './watch.ts';

type WatchSnapshot = PhoneEntryTypes['browser.watch']['result'];

const HELP = `The page is yours: what you write goes into it.
An empty line presses Tab, /enter presses Enter, /give gives the page back.`;

/** The page of a chat, used from a terminal, which shows no video. */
export class TerminalPage {
  readonly #phone: Phone;
  readonly #conversationId: string;
  readonly #say: (text: string) => void;
  #taken: { subscription: string; watchId: string; last: WatchSnapshot; lastSeq: number } | null = null;

  constructor(phone: Phone, conversationId: string, say: (text: string) => void) {
    this.#phone = phone;
    this.#conversationId = conversationId;
    this.#say = say;
  }

  /** Whether the line was for the page. */
  async takes(line: string): Promise<boolean> {
    if (line === '/take') await this.#take();
    else if (!this.#taken) return false;
    else if (line === '/give') await this.#give();
    else {
      const key = { '': 'Tab', '/enter': 'Enter' }[line];
      const event = key ? { type: 'key', key } : { type: 'text', text: line };
      const { last, lastSeq } = this.#taken;
      // Counted before the wait, so a number is used up even if the page refuses the input. The
      // first input after a take has 1.
      this.#taken.lastSeq++;
      const result = await this.#call('browser.input', { epoch: last.tab?.epoch, seq: lastSeq + 1, event });
      if (result && result.outcome !== 'ok') this.#say(`The page did not take it: ${result.outcome}`);
    }
    return true;
  }

  async #take(): Promise<void> {
    if (this.#taken) return;
    const watchId = randomUUID();
    // Settles with the first snapshot that is past 'starting'; later ones change only `#taken`.
    const first = Promise.withResolvers<WatchSnapshot>();
    const args = { conversationId: this.#conversationId, watchId };
    const subscription = await watch(this.#phone, 'browser.watch', args, (value) => {
      if (value.phase !== 'starting') first.resolve(value);
      if (!this.#taken) return;
      // Only the step from ours to not ours gives the page up. Snapshots that come before the take
      // has worked do not say 'you' either, and must not end it.
      const wasOurs = this.#taken.last.control === 'you';
      this.#taken.last = value;
      if (wasOurs && value.control !== 'you') void this.#give(); // the desktop or a run has it
    });
    const last = await first.promise;
    // Set before control is asked for, because `#call` reads the watchId from here. If that fails,
    // the lines at the end undo both this and the subscription.
    if (last.phase === 'live') this.#taken = { subscription, watchId, last, lastSeq: 0 };
    if (!this.#taken) this.#say('This chat has no page open.');
    else if (await this.#call('browser.control', { action: 'take' })) return this.#say(HELP);
    this.#taken = null;
    await this.#phone.unsubscribe(subscription);
  }

  async #give(): Promise<void> {
    if (!this.#taken) return;
    const { subscription, watchId, last } = this.#taken;
    // Cleared before the first wait, so that a snapshot or a second call meanwhile finds nothing
    // to give. The release therefore has to name its watchId itself.
    this.#taken = null;
    if (last.control === 'you') await this.#call('browser.control', { watchId, action: 'release' });
    this.#say('The page is not yours any more.');
    await this.#phone.unsubscribe(subscription);
  }

  async #call(name: string, args: Record<string, unknown>): Promise<Record<string, unknown> | null> {
    const answer = await this.#phone.request(name, { watchId: this.#taken?.watchId, ...args });
    if (answer.outcome === 'ok') return answer.data;
    this.#say(answer.error.message ?? answer.error.code);
    return null;
  }
}
