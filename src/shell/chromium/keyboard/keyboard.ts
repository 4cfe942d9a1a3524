import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { endsWithin } from '../../../shared/ends-within.ts';
import type { KeyPress } from '../../types.ts';
import type { HostPage, Protocol } from '../contract.ts';
import { type CaughtKey, eventOf, type KeyEvent, sendKey } from './key-events.ts';
import { type GuardReport, guardFrames, type KeyGuard } from './key-guards.ts';

/** How long the user's last key must be past before the program borrows the keyboard. */
const PAUSE_MS = 60;
/** Whoever types without a pause does not stop the program's work; caught keys are handed on. */
const PATIENCE_MS = 250;
/** A loan would end a composition with half a word, so the program waits longer for it. */
const COMPOSING_PATIENCE_MS = 5_000;
/**
 * A drag of the user that begins between a press of the program in the same view and its release, as they turn the
 * keyboard, is the program's to the engine, which never starts it: the drag is lost, and the page waits for its end until
 * it is freed. So the program waits while the user holds a button, but not for one who holds it for long.
 */
const HOLDING_PATIENCE_MS = 5_000;
/** A page tells of its drag before the engine has started it. */
const DRAG_START_MS = 250;
/**
 * A page that hangs keeps the keyboard no longer than this. What the user pressed meanwhile may then come out of order,
 * so it is longer than pages usually take after a click, also on a busy machine.
 */
const ANSWER_LIMIT_MS = 1_000;
/** A page that is busy with what it got keeps the user's typing back no longer than this. */
const TELL_LIMIT_MS = 250;
/** So long after it has heard of a shortcut such as the one for the address, the interface has the field for what follows. */
const FIELD_MS = 100;
/** By then the program hears what has become of its input, before it gives up by itself. */
const INPUT_LIMIT_MS = 25_000;
/** Pages at work may tell of what the user did in another order. What is told later comes from a page that hung. */
const DISORDER_MS = 1_000;
/** A page that seems to have hung for longer has a wrong clock. */
const HANG_LIMIT_MS = 60_000;
/** By then a page has told of the program's click, if it ever does. */
const PRESS_LIMIT_MS = 1_000;
/** How far the clocks of a page and of main may be apart. */
const CLOCK_ERROR_MS = 30;

/** One view's share in the keyboard. */
export interface KeyboardView {
  readonly id: string;
  /** Of its page. */
  readonly sessionId: string;
  /** The guard of the frame that has the focus within the view. */
  guard: KeyGuard | null;
  /** Whether its guards tell the truth. */
  readonly isTrusted: boolean;
  /** True when somebody took the key, so that the page does not get it. */
  offerKey(key: Pick<KeyPress, 'type' | 'key' | 'code' | 'modifiers'>): boolean;
  /** The user has pressed a key that the page got. */
  typed(): void;
  /** The user has turned from it to another view. */
  leave(): void;
}

/** A key of the user that its view has still to get. */
interface WaitingKey {
  /** The owner of the keyboard when it was pressed. */
  view: KeyboardView;
  event: KeyEvent;
  pressedAt: number;
  shortcut: Pick<KeyPress, 'type' | 'key' | 'code' | 'modifiers'> | null;
  /** What its view showed then. */
  document?: KeyGuard | undefined;
}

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

/**
 * The window has one keyboard, which the engine turns to one view at a time: to the one that was pressed last, be it by
 * the user or by the program.
 *
 * It belongs to the view that the user chose last, among those that are seen; while a box or a menu floats above them,
 * to the host page. The program borrows it for one input at a time. What the user presses meanwhile, or for whatever
 * reason in another view than the owner, is caught there and given to the owner in the order in which it was pressed.
 */
export class Keyboard {
  readonly #protocol: Protocol;
  readonly #host: HostPage;
  readonly #hostView: KeyboardView;
  /** The user's last choice comes first, then the oldest. */
  #views: KeyboardView[] = [];
  #preferredAt = 0;
  /** Who has had the keyboard lately, the last one first. */
  #owners: { view: KeyboardView; since: number }[] = [];
  readonly #seen = new Set<string>();
  /** Views with a box above them, which has their share of the keyboard. */
  readonly #boxed = new Set<string>();
  #isHostInFront = false;
  /** False when the engine may have turned the keyboard to another view than its owner. */
  #isTurned = false;
  /** The one guard that lets the user's typing through, and its view. */
  #open: { view: KeyboardView; guard: KeyGuard } | null = null;
  #waiting: WaitingKey[] = [];
  /** False when there is something to do for the owner. */
  #isSettled = false;
  #loans: Loan[] = [];
  readonly #hanging = new Set<KeyboardView>();
  /** What each view shows, by the guard of its main frame. */
  readonly #documents = new WeakMap<KeyboardView, KeyGuard>();
  /** Views whose page stands still until somebody has answered its dialog. */
  readonly #still = new Set<KeyboardView>();
  readonly #waits = new Set<{ view: KeyboardView; end: () => void }>();
  /** Presses of the program that their pages have not told of yet. */
  readonly #presses = new Set<{ view: KeyboardView }>();
  /** Keys that the program has sent lately. */
  readonly #sent = new Set<{ view: KeyboardView; event: KeyEvent; at: number }>();
  /** Whoever waits for the keyboard to be settled. */
  #awaiting: (() => void)[] = [];
  #isWorking = false;
  #typedAt = 0;
  /** The view in which the user is about to compose a letter or a word. */
  #composing: KeyboardView | null = null;
  /** The view in which the user has pressed a button, and until when the program waits for its release. */
  #held: { view: KeyboardView; until: number } | null = null;
  #wake: () => void = () => {};

  constructor(protocol: Protocol, host: HostPage, hostSession: string) {
    this.#protocol = protocol;
    this.#host = host;
    this.#hostView = {
      id: '',
      sessionId: hostSession,
      guard: null,
      isTrusted: true,
      offerKey: () => false,
      typed() {},
      leave() {},
    };
    host.on('seen', (id: string, isSeen: boolean) => {
      if (isSeen) this.#seen.add(id);
      else this.#seen.delete(id);
      this.#turn();
    });
    host.on('floats', (isInFront: boolean) => {
      this.#isHostInFront = isInFront;
      this.#turn();
    });
    host.on('boxed', (id: string, isBoxed: boolean) => {
      if (isBoxed) this.#boxed.add(id);
      else this.#boxed.delete(id);
      this.#turn();
    });
    // The Tab key has left the view before it, or the user has pressed its box.
    host.on('reached', (id: string) => {
      this.#prefer(id);
      this.#turn();
    });
    this.watch(this.#hostView, hostSession).catch(() => {}); // the engine is gone
  }

  add(view: KeyboardView): void {
    this.#views.push(view);
  }

  remove(view: KeyboardView): void {
    this.#views = this.#views.filter((it) => it !== view);
    this.#still.delete(view);
    if (view === this.#composing) this.#composing = null;
    this.#turn();
  }

  /** Makes the view the user's choice. It has the keyboard as soon as it is seen and nothing floats above it. */
  focus(view: KeyboardView): Promise<void> {
    this.#prefer(view.id);
    this.#turn();
    return this.turned();
  }

  /** Puts the view before the other one, wherever that comes among the user's choices. */
  succeed(view: KeyboardView, former: KeyboardView): void {
    const place = this.#views.indexOf(former);
    if (this.#views.indexOf(view) < place) return;
    this.#views = this.#views.filter((it) => it !== view).toSpliced(place, 0, view);
    this.#turn();
  }

  /** Settles once the keyboard is where it belongs, or where it belongs to a page that hangs. */
  turned(): Promise<void> {
    return new Promise((resolve) => {
      this.#awaiting.push(resolve);
      this.#wake();
      void this.#work();
    });
  }

  /** Guards the frames of one session of the view. Call it before anything of them runs. */
  watch(view: KeyboardView, sessionId: string): Promise<void> {
    return guardFrames(this.#protocol, sessionId, {
      onDocument: (guard) => {
        view.guard = guard;
        this.#documents.set(view, guard);
        if (view === this.#composing) this.#composing = null;
        if (view === this.#owner) this.#settle();
      },
      onReport: (guard, report) => this.#hear(view, guard, report),
      isSeen: () => this.#seen.has(view.id),
      onDialog: (isOpen) => this.#stand(view, isOpen),
    });
  }

  /** Sends one input of the program to this view. A view's inputs keep their order. One that fails never comes later. */
  async input(view: KeyboardView, kind: InputKind, send: () => Promise<unknown>): Promise<unknown> {
    if (kind === 'other' && !this.#loans.some((loan) => loan.view === view)) return send();
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const use = async () => {
      const sent = send();
      sent.then(resolve, reject);
      if (kind === 'press' || kind === 'touch') this.#expectPress(view, sent);
      if (kind === 'touch') await this.#settled(view, sent);
    };
    // A key that the next page never heard of needs no release there.
    const drop = (reason: string) => (kind === 'release' ? resolve({}) : reject(new Error(reason)));
    const loan = { view, kind, since: Date.now(), use, drop };
    const endWaiting = () => {
      if (!this.#loans.includes(loan)) return resolve({}); // the page has it, and is busy with it
      if (kind !== 'release') this.#loans.splice(this.#loans.indexOf(loan), 1);
      drop('the page does not answer');
    };
    // A key that makes the page wait for the next one has done its work, and its release waits alone.
    const limit = setTimeout(endWaiting, kind === 'release' ? ANSWER_LIMIT_MS : INPUT_LIMIT_MS);
    this.#lendSoon(loan);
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
      return await sendKey(this.#protocol, event, sessionId);
    } finally {
      setTimeout(() => this.#sent.delete(sent), DISORDER_MS).unref();
    }
  }

  /** Presses a key for the user, such as the one of a menu's "Paste", in the view that has the keyboard. */
  pressForUser(event: KeyEvent): void {
    this.#waiting.push({ view: this.#owner, event, pressedAt: Date.now(), shortcut: null });
    this.#settle();
  }

  // ---- The owner

  get #owner(): KeyboardView {
    const view = this.#isHostInFront ? undefined : this.#choice;
    return view && !this.#boxed.has(view.id) ? view : this.#hostView;
  }

  get #choice(): KeyboardView | undefined {
    return this.#views.find(({ id }) => this.#seen.has(id));
  }

  #prefer(id: string, at = Date.now()): void {
    if (at < this.#preferredAt && at > this.#preferredAt - HANG_LIMIT_MS) return;
    this.#preferredAt = at;
    const chosen = this.#views.find((view) => view.id === id);
    if (!chosen) return;
    const former = this.#choice;
    this.#views = [chosen, ...this.#views.filter((view) => view !== chosen)];
    if (former && former !== this.#choice) former.leave();
  }

  #turn(): void {
    this.#isTurned = false;
    this.#settle();
  }

  #settle(at = Date.now()): void {
    if (this.#owner !== this.#owners[0]?.view) this.#note(this.#owner, at);
    this.#isSettled = false;
    this.#wake();
    void this.#work();
  }

  #hear(view: KeyboardView, guard: KeyGuard, report: GuardReport): void {
    if (report.isStuck) return void guard.cancelDrag().catch(() => {}); // the page is gone
    const { caught, hasTyped, isComposing, isPressed, isReleased, at = Date.now() } = report;
    if (hasTyped) view.typed();
    if (!view.isTrusted) {
      if (caught) this.#turn(); // in case the keyboard is there indeed
      return;
    }
    if (caught || hasTyped) this.#typedAt = Date.now();
    if (isComposing !== undefined) {
      this.#composing = isComposing ? view : null;
      this.#wake(); // the program may be waiting for the word
    }
    if (isReleased && view === this.#held?.view) {
      this.#held.until = Date.now() + DRAG_START_MS;
      this.#wake();
    }
    if (hasTyped || isReleased || isComposing !== undefined) return;

    view.guard = guard;
    if (caught && !this.#isOwnKey(view, caught, at)) this.#keep(guard, caught, at);
    // The engine has turned the keyboard to what the user pressed.
    if (isPressed && !this.#isOwnPress(view)) {
      this.#held = { view, until: Date.now() + HOLDING_PATIENCE_MS };
      this.#note(view, at);
      this.#prefer(view.id, at);
    }
    if (view === this.#owner) this.#settle(at);
    else if (caught) this.#turn();
  }

  #note(view: KeyboardView, since: number): void {
    this.#owners = [{ view, since }, ...this.#owners].sort((a, b) => b.since - a.since).slice(0, 50);
  }

  /** A page that hung tells of a key when the user may be elsewhere. It was meant for whoever had the keyboard then. */
  #keep(catcher: KeyGuard, caught: CaughtKey, at: number): void {
    const delay = Date.now() - at;
    const isLate = delay > DISORDER_MS && delay < HANG_LIMIT_MS;
    const view = (isLate && this.#owners.find(({ since }) => since <= at)?.view) || this.#owner;
    if (caught.isShortcut && view !== this.#owner) return; // it would act on what the user has in front now
    const isNew = catcher.bornAt === 0; // its document has still to be told of
    const document = isNew ? undefined : this.#documents.get(view);
    this.#waiting.push({ view, pressedAt: at, ...keyOf(caught), document });
  }

  /** Gives the keyboard to its owner and each view the keys that were meant for it. */
  async #give(): Promise<void> {
    this.#isSettled = true;
    const owner = this.#owner;
    const keys = this.#waiting.splice(0).sort((a, b) => a.pressedAt - b.pressedAt);
    const earlier = new Set(keys.map(({ view }) => view).filter((view) => view !== owner));
    let hasKeyboard = this.#isTurned;
    if (!this.#isTurned || this.#open?.guard !== owner.guard || earlier.size > 0) {
      // At the same time: a page that hangs closes its guard late, and gets whatever is typed until the keyboard leaves.
      [hasKeyboard] = await Promise.all([this.#isTurned || this.#turnToOwner(), this.#closeGuard()]);
    }
    for (const view of earlier) {
      const answer = view.guard?.answer();
      if (!(await this.#settled(view, answer))) this.#putOff(view, keys, answer);
      else if (await this.#settled(view, this.#turnTo(view))) await this.#press(view, keys);
    }
    if (earlier.size > 0) hasKeyboard = await this.#turnBack();
    if (!hasKeyboard || owner !== this.#owner) {
      this.#waiting.unshift(...keys.filter(({ view }) => view === owner));
      return;
    }
    await this.#press(owner, keys);
    if (this.#waiting.length > 0) return; // nothing may overtake these
    this.#open = owner.guard && { view: owner, guard: owner.guard };
    await this.#settled(owner, owner.guard?.open());
  }

  async #closeGuard(): Promise<void> {
    if (this.#open) await this.#settled(this.#open.view, this.#open.guard.close());
  }

  /** What the user pressed for a page that hangs, before going elsewhere, waits for the page, and nothing waits for it. */
  #putOff(view: KeyboardView, keys: WaitingKey[], answer: Promise<unknown> | undefined): void {
    const own = keys.filter((key) => key.view === view && !key.shortcut);
    const goOn = (isStillThere?: unknown) => {
      if (isStillThere === false) return;
      this.#waiting.push(...own);
      this.#settle();
    };
    answer?.then(goOn, () => {});
  }

  /** Until the owner answers, the keyboard stays where it is: what is pressed there is caught and known at once. */
  async #turnToOwner(): Promise<boolean> {
    const owner = this.#owner;
    const { guard } = owner;
    const answer = guard?.answer().then((isStillThere) => {
      if (!isStillThere && guard === this.#documents.get(owner)) this.#documents.delete(owner); // the next is not told of yet
    });
    if (await this.#settled(owner, answer)) return this.#turnBack();
    answer?.then(() => this.#turn());
    return false;
  }

  /** False for an owner that hangs. It has the keyboard when it answers. */
  async #turnBack(): Promise<boolean> {
    this.#isTurned = true; // unless there is another owner by the end
    const owner = this.#owner;
    const turned = this.#turnTo(owner);
    if (await this.#settled(owner, turned)) return true;
    this.#isTurned = false;
    const tryAgain = () => this.#turn();
    turned.then(tryAgain, tryAgain);
    return false;
  }

  async #press(view: KeyboardView, keys: WaitingKey[]): Promise<void> {
    const owner = this.#owner;
    const sent: Promise<unknown>[] = [];
    // The next page would get half a word: what came before these keys went to nobody.
    const isLeft = ({ document, shortcut }: WaitingKey) =>
      !shortcut && document && document !== this.#documents.get(view);
    const own = keys.filter((key) => key.view === view && !isLeft(key));
    for (const [index, { event, shortcut, pressedAt }] of own.entries()) {
      if (!shortcut || !view.offerKey(shortcut)) {
        sent.push(sendKey(this.#protocol, event, view.sessionId));
        continue;
      }
      await nextTurn(); // until then, the program has said who is to have what follows
      await this.#settled(this.#owner, this.#owner.guard?.answer()); // and this page has heard of the shortcut
      await sleep(FIELD_MS);
      if (this.#owner === owner) continue;
      this.#owners[0]!.since = pressedAt;
      this.#waiting.unshift(...own.slice(index + 1));
      for (const key of this.#waiting) if (key.view === view && key.pressedAt >= pressedAt) key.view = this.#owner;
      break;
    }
    await this.#settled(view, Promise.all(sent));
  }

  // ---- Waiting for pages

  /** Waits for the end, whatever it is, but not for a page that hangs or stands still. True when it came in time. */
  async #settled(view: KeyboardView, work: Promise<unknown> | undefined, limitMs = ANSWER_LIMIT_MS): Promise<boolean> {
    let isDone = false;
    const { promise, resolve: end } = Promise.withResolvers<void>();
    const finish = () => {
      isDone = true;
      end();
    };
    Promise.resolve(work).then(finish, finish);
    const wait = { view, end };
    this.#waits.add(wait);
    if (this.#still.has(view)) end();
    await endsWithin(limitMs, promise);
    this.#waits.delete(wait);
    return isDone;
  }

  #stand(view: KeyboardView, isStill: boolean): void {
    if (isStill) this.#still.add(view);
    else this.#still.delete(view);
    for (const wait of this.#waits) if (isStill && wait.view === view) wait.end();
    if (!isStill) this.#turn();
  }

  // ---- Loans

  #lendSoon(loan: Loan): void {
    this.#loans.push(loan);
    void this.#work();
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    try {
      while (true) {
        const loan = this.#nextLoan();
        const pause = loan ? this.#pauseBefore(loan) : 0;
        if (this.#isSettled) for (const tell of this.#awaiting.splice(0)) tell();
        if (!this.#isSettled) await this.#give();
        else if (!loan) break;
        else if (pause > 0) await this.#rest(pause);
        else await this.#lend(loan);
      }
    } finally {
      this.#isWorking = false;
    }
  }

  #nextLoan(): Loan | undefined {
    return this.#loans.find(({ view }) => !this.#hanging.has(view));
  }

  #pauseBefore({ kind, since }: Loan): number {
    if (kind === 'other' || this.#protocol.isClosed) return 0;
    const until = this.#composing
      ? since + COMPOSING_PATIENCE_MS
      : Math.min(this.#typedAt + PAUSE_MS, since + PATIENCE_MS);
    return Math.max(until, this.#held?.until ?? 0) - Date.now();
  }

  /** What the user does ends it early. */
  async #rest(ms: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#wake = resolve;
    const timer = setTimeout(resolve, ms);
    await promise;
    clearTimeout(timer);
  }

  async #lend(loan: Loan): Promise<void> {
    const { view, kind } = loan;
    if (kind === 'other') return this.#use(loan);
    if (!(await this.#isAnswered(view, view.guard?.answer()))) return;
    if (view === this.#owner) return this.#use(loan);
    this.#composing = null; // whoever was not done by now has lost it
    await this.#closeGuard(); // before the user's next key arrives there
    let next: Loan | undefined = loan;
    while (next) {
      const isAnswered = await this.#lendOnce(next);
      // Whoever types on need not wait until the owner's guard is open in between, unless the user did something.
      const following = this.#nextLoan();
      const goesOn = isAnswered && this.#isSettled && following?.view === view && isOfKeys(following);
      next = goesOn && this.#pauseBefore(following) <= 0 ? following : undefined;
    }
    this.#isSettled = false;
  }

  /** True when the page has had the input by the end. */
  async #lendOnce(loan: Loan): Promise<boolean> {
    const { view, kind } = loan;
    if (isOfKeys(loan)) await this.#settled(this.#hostView, this.#reach(view));
    // Both in one go: the engine turns the keyboard as it passes the input on, and a page may take its time with that.
    await this.#use(loan);
    // After a press, one more event of the pointer would end the drag that may have begun.
    const told = kind === 'press' ? view.guard?.answer() : view.guard?.tellAll();
    const [, isTold] = await Promise.all([this.#turnBack(), this.#settled(view, told, TELL_LIMIT_MS)]);
    return isTold;
  }

  /** A key has its release with it, and whatever else waits to be typed there. */
  async #use(loan: Loan): Promise<void> {
    if (!this.#loans.includes(loan)) return; // it has waited for too long
    const own = this.#loans.filter(({ view }) => view === loan.view);
    const end = own.findIndex((it) => !isOfKeys(it));
    const used = isOfKeys(loan) ? own.slice(0, end < 0 ? undefined : end) : [loan];
    this.#loans = this.#loans.filter((it) => !used.includes(it));
    for (const { use } of used) await use();
  }

  /** False for a page that hangs. It gets no keyboard until it answers, and its inputs wait. */
  async #isAnswered(view: KeyboardView, answer: Promise<unknown> | undefined): Promise<boolean> {
    if (await this.#settled(view, answer)) return true;
    const goOn = (isStillThere?: unknown) => {
      this.#hanging.delete(view);
      if (isStillThere === false) this.#dropLoans(view);
      void this.#work();
    };
    this.#hanging.add(view);
    answer?.then(goOn, () => goOn());
    return false;
  }

  /** What was meant for a page that hung until it was left must not happen in the next one. */
  #dropLoans(view: KeyboardView): void {
    const dropped = this.#loans.filter((loan) => loan.view === view);
    this.#loans = this.#loans.filter((loan) => loan.view !== view);
    for (const loan of dropped) loan.drop('the page has gone elsewhere');
  }

  /** The page tells of the press as of one of the user's, perhaps a little later. */
  #expectPress(view: KeyboardView, sent: Promise<unknown>): void {
    const press = { view };
    this.#presses.add(press);
    const forget = () => setTimeout(() => this.#presses.delete(press), PRESS_LIMIT_MS).unref();
    sent.then(forget, forget);
  }

  #isOwnPress(view: KeyboardView): boolean {
    const press = [...this.#presses].find((it) => it.view === view);
    return press !== undefined && this.#presses.delete(press);
  }

  /** A page that moves its focus at the wrong moment has the program's key caught as if it were the user's. */
  #isOwnKey(view: KeyboardView, { type, key, isForOtherFrame }: CaughtKey, at: number): boolean {
    if (!isForOtherFrame) return false;
    return [...this.#sent].some(({ view: target, event, at: sentAt }) => {
      const isSame = event.key === key && (event.type === 'keyUp') === (type === 'keyup');
      return target === view && isSame && Math.abs(at - sentAt) < CLOCK_ERROR_MS;
    });
  }

  /** Settles once the engine has turned the keyboard to the view, however busy its page is. */
  async #reach(view: KeyboardView): Promise<void> {
    this.#turnTo(view).catch(() => {}); // the input itself reports it
    // The engine looks for the places of presses one after the other, and the host page answers at once.
    const next = { type: 'mouseReleased', x: -1, y: -1, button: 'none', clickCount: 0 } as const;
    await this.#protocol.send('Input.dispatchMouseEvent', next, this.#hostView.sessionId);
  }

  async #turnTo(view: KeyboardView): Promise<void> {
    // The engine turns the keyboard to the page that is pressed. Without a button, the page does not hear of it. Outside
    // of the page no frame has to be asked whether it lies there.
    const pointer = { x: -1, y: -1, button: 'none', clickCount: 0 } as const;
    const point = (type: 'mousePressed' | 'mouseReleased') =>
      this.#protocol.send('Input.dispatchMouseEvent', { ...pointer, type }, view.sessionId);
    const turned = point('mousePressed');
    point('mouseReleased').catch(() => {}); // without it the engine believes in a press that goes on, and the next drag never ends
    const taken =
      view === this.#hostView && this.#host.call('takeKeyboard', this.#isHostInFront ? undefined : this.#choice?.id);
    await Promise.all([turned, taken]);
  }
}

function isOfKeys({ kind }: Loan): boolean {
  return kind === 'typing' || kind === 'release';
}

function keyOf(caught: CaughtKey): Pick<WaitingKey, 'event' | 'shortcut'> {
  const { type, key, code, modifiers, isShortcut } = caught;
  const shortcut = { type: type === 'keydown' ? 'keyDown' : 'keyUp', key, code, modifiers } as const;
  return { event: eventOf(caught), shortcut: isShortcut ? shortcut : null };
}
