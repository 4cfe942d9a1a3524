import type { Protocol } from '../contract.ts';
import { type CaughtKey, type KeyEvent, sendKey } from './key-events.ts';
import type { KeyboardView, Owners } from './owners.ts';
import { ANSWER_LIMIT_MS, type PageWaits } from './page-waits.ts';
import type { Turning } from './turning.ts';
import type { UserActivity } from './user-activity.ts';
import { DISORDER_MS, type UserKeys } from './user-keys.ts';

/** A page that is busy with what it got keeps the user's typing back no longer than this. */
const TELL_LIMIT_MS = 250;
/** By then the program hears what has become of its input, before it gives up by itself. */
const INPUT_LIMIT_MS = 25_000;
/** By then a page has told of the program's click, if it ever does. */
const PRESS_LIMIT_MS = 1_000;
/** How far the clocks of a page and of main may be apart. */
const CLOCK_ERROR_MS = 30;

/**
 * What an input does with the keyboard: it types, it lets go of a key, it presses the pointer, which turns the keyboard,
 * it touches, which turns it only once the page has drawn itself, or nothing of this.
 */
export type InputKind = 'typing' | 'release' | 'press' | 'touch' | 'other';

interface Loan {
  view: KeyboardView;
  kind: InputKind;
  since: number;
  /** Settles once the engine has got the input; after a touch, once the page has had it. */
  use: () => Promise<void>;
  /** The page will not get it. */
  drop: (reason: string) => void;
}

export interface LoansParts {
  protocol: Protocol;
  hostView: KeyboardView;
  owners: Owners;
  turning: Turning;
  keys: UserKeys;
  waits: PageWaits;
  activity: UserActivity;
  /** There is something to lend, or to lend again. */
  onWanted(): void;
}

/** The program's inputs, for each of which it borrows the keyboard from its owner. */
export class Loans {
  readonly #parts: LoansParts;
  #waiting: Loan[] = [];
  readonly #hanging = new Set<KeyboardView>();
  /** Presses of the program that their pages have not told of yet. */
  readonly #presses = new Set<{ view: KeyboardView }>();
  /** Keys that the program has sent lately. */
  readonly #sent = new Set<{ view: KeyboardView; event: KeyEvent; at: number }>();

  constructor(parts: LoansParts) {
    this.#parts = parts;
  }

  /** Sends one input of the program to this view. A view's inputs keep their order. One that fails never comes later. */
  async input(view: KeyboardView, kind: InputKind, send: () => Promise<unknown>): Promise<unknown> {
    if (kind === 'other' && !this.#waiting.some((loan) => loan.view === view)) return send();
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const use = async () => {
      const sent = send();
      sent.then(resolve, reject);
      if (kind === 'press' || kind === 'touch') this.#expectPress(view, sent);
      if (kind === 'touch') await this.#parts.waits.settled(view, sent);
    };
    // A key that the next page never heard of needs no release there.
    const drop = (reason: string) => (kind === 'release' ? resolve({}) : reject(new Error(reason)));
    const loan = { view, kind, since: Date.now(), use, drop };
    const endWaiting = () => {
      if (!this.#waiting.includes(loan)) return resolve({}); // the page has it, and is busy with it
      if (kind !== 'release') this.#waiting.splice(this.#waiting.indexOf(loan), 1);
      drop('the page does not answer');
    };
    // A key that makes the page wait for the next one has done its work, and its release waits alone.
    const limit = setTimeout(endWaiting, kind === 'release' ? ANSWER_LIMIT_MS : INPUT_LIMIT_MS);
    this.#waiting.push(loan);
    this.#parts.onWanted();
    try {
      return await promise;
    } finally {
      clearTimeout(limit);
    }
  }

  /** Sends one key of the program, for use in `input`. */
  async sendKey(view: KeyboardView, event: KeyEvent, sessionId: string): Promise<unknown> {
    const sent = { view, event, at: Date.now() };
    this.#sent.add(sent);
    try {
      return await sendKey(this.#parts.protocol, event, sessionId);
    } finally {
      setTimeout(() => this.#sent.delete(sent), DISORDER_MS).unref();
    }
  }

  next(): Loan | undefined {
    return this.#waiting.find(({ view }) => !this.#hanging.has(view));
  }

  pauseBefore({ kind, since }: Loan): number {
    if (kind === 'other' || this.#parts.protocol.isClosed) return 0;
    return this.#parts.activity.pauseFor(since);
  }

  async lend(loan: Loan): Promise<void> {
    const { owners, turning, keys, activity } = this.#parts;
    const { view, kind } = loan;
    if (kind === 'other') return this.#use(loan);
    if (!(await this.#isAnswered(view, view.guard?.answer()))) return;
    if (view === owners.current) return this.#use(loan);
    activity.endComposing(); // whoever was not done by now has lost it
    await keys.closeGuard(); // before the user's next key arrives there
    let next: Loan | undefined = loan;
    while (next) {
      const isAnswered = await this.#lendOnce(next);
      // Whoever types on need not wait until the owner's guard is open in between, unless the user did something.
      const following = this.next();
      const goesOn = isAnswered && turning.isSettled && following?.view === view && isOfKeys(following);
      next = goesOn && this.pauseBefore(following) <= 0 ? following : undefined;
    }
    turning.isSettled = false;
  }

  /** True when the page has had the input by the end. */
  async #lendOnce(loan: Loan): Promise<boolean> {
    const { hostView, turning, waits } = this.#parts;
    const { view, kind } = loan;
    if (isOfKeys(loan)) await waits.settled(hostView, turning.reach(view));
    // Both in one go: the engine turns the keyboard as it passes the input on, and a page may take its time with that.
    await this.#use(loan);
    // After a press, one more event of the pointer would end the drag that may have begun.
    const told = kind === 'press' ? view.guard?.answer() : view.guard?.tellAll();
    const [, isTold] = await Promise.all([turning.turnBack(), waits.settled(view, told, TELL_LIMIT_MS)]);
    return isTold;
  }

  /** A key has its release with it, and whatever else waits to be typed there. */
  async #use(loan: Loan): Promise<void> {
    if (!this.#waiting.includes(loan)) return; // it has waited for too long
    const own = this.#waiting.filter(({ view }) => view === loan.view);
    const end = own.findIndex((it) => !isOfKeys(it));
    const used = isOfKeys(loan) ? own.slice(0, end < 0 ? undefined : end) : [loan];
    this.#waiting = this.#waiting.filter((it) => !used.includes(it));
    for (const { use } of used) await use();
  }

  /** False for a page that hangs. It gets no keyboard until it answers, and its inputs wait. */
  async #isAnswered(view: KeyboardView, answer: Promise<unknown> | undefined): Promise<boolean> {
    if (await this.#parts.waits.settled(view, answer)) return true;
    const goOn = (isStillThere?: unknown) => {
      this.#hanging.delete(view);
      if (isStillThere === false) this.#drop(view);
      this.#parts.onWanted();
    };
    this.#hanging.add(view);
    answer?.then(goOn, () => goOn());
    return false;
  }

  /** What was meant for a page that hung until it was left must not happen in the next one. */
  #drop(view: KeyboardView): void {
    const dropped = this.#waiting.filter((loan) => loan.view === view);
    this.#waiting = this.#waiting.filter((loan) => loan.view !== view);
    for (const loan of dropped) loan.drop('the page has gone elsewhere');
  }

  /** The page tells of the press as of one of the user's, perhaps a little later. */
  #expectPress(view: KeyboardView, sent: Promise<unknown>): void {
    const press = { view };
    this.#presses.add(press);
    const forget = () => this.#presses.delete(press);
    sent.then(() => setTimeout(forget, PRESS_LIMIT_MS).unref(), forget); // one that failed never came to the page
  }

  awaitsPress(view: KeyboardView): boolean {
    return [...this.#presses].some((it) => it.view === view);
  }

  /** Whether a press that a page tells of is the program's. It counts once. */
  takePress(view: KeyboardView): boolean {
    const press = [...this.#presses].find((it) => it.view === view);
    return press !== undefined && this.#presses.delete(press);
  }

  /** A page that moves its focus at the wrong moment has the program's key caught as if it were the user's. */
  hasSent(view: KeyboardView, { type, key, isForOtherFrame }: CaughtKey, at: number): boolean {
    if (!isForOtherFrame) return false;
    return [...this.#sent].some(({ view: target, event, at: sentAt }) => {
      const isSame = event.key === key && (event.type === 'keyUp') === (type === 'keyup');
      return target === view && isSame && Math.abs(at - sentAt) < CLOCK_ERROR_MS;
    });
  }
}

function isOfKeys({ kind }: Loan): boolean {
  return kind === 'typing' || kind === 'release';
}
