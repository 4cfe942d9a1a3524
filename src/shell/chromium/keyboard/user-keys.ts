import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { KeyPress } from '../../types.ts';
import type { Protocol } from '../contract.ts';
import { type CaughtKey, eventOf, type KeyEvent, sendKey } from './key-events.ts';
import type { KeyGuard } from './key-guards.ts';
import { HANG_LIMIT_MS, type KeyboardView, type Owners } from './owners.ts';
import type { PageWaits } from './page-waits.ts';
import type { Turning } from './turning.ts';

/** What a shortcut brings about, such as a field with the focus, can come some steps after the page has heard of it. */
const FIELD_MS = 100;
/** Pages at work may tell of what the user did in another order. What is told later comes from a page that hung. */
export const DISORDER_MS = 1_000;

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

export interface UserKeysParts {
  protocol: Protocol;
  hostView: KeyboardView;
  owners: Owners;
  turning: Turning;
  waits: PageWaits;
}

/**
 * Sees to it that each key of the user gets where it was meant for, in the order in which they were pressed. One guard is
 * open and lets the user's typing through. What the others catch is kept here and handed on.
 */
export class UserKeys {
  readonly #parts: UserKeysParts;
  /** The one guard that lets the user's typing through, and its view. */
  #open: { view: KeyboardView; guard: KeyGuard } | null = null;
  #waiting: WaitingKey[] = [];
  /** Of a page that was waited for and has still to answer. */
  #silent: KeyGuard | null = null;
  /** What each view shows, by the guard of its main frame. */
  readonly #documents = new WeakMap<KeyboardView, KeyGuard>();

  constructor(parts: UserKeysParts) {
    this.#parts = parts;
  }

  noteDocument(view: KeyboardView, guard: KeyGuard): void {
    this.#documents.set(view, guard);
  }

  /** A page that hung tells of a key when the user may be elsewhere. It was meant for whoever had the keyboard then. */
  keep(catcher: KeyGuard, caught: CaughtKey, at: number): void {
    const { owners } = this.#parts;
    const delay = Date.now() - at;
    const isLate = delay > DISORDER_MS && delay < HANG_LIMIT_MS;
    const view = (isLate && owners.at(at)) || owners.current;
    if (caught.isShortcut && view !== owners.current) return; // it would act on what the user has in front now
    const isNew = catcher.bornAt === 0; // its document has still to be told of
    const document = isNew ? undefined : this.#documents.get(view);
    this.#waiting.push({ view, pressedAt: at, ...keyOf(caught), document });
  }

  /** Presses a key for the user in the view that has the keyboard. */
  press(event: KeyEvent): void {
    const { owners, turning } = this.#parts;
    this.#waiting.push({ view: owners.current, event, pressedAt: Date.now(), shortcut: null });
    turning.settle();
  }

  /** Gives the keyboard to its owner and each view the keys that were meant for it. */
  async give(): Promise<void> {
    const { owners, turning, waits } = this.#parts;
    turning.isSettled = true;
    const owner = owners.current;
    const keys = this.#waiting.splice(0).sort((a, b) => a.pressedAt - b.pressedAt);
    const earlier = new Set(keys.map(({ view }) => view).filter((view) => view !== owner));
    let hasKeyboard = turning.isTurned;
    if (!turning.isTurned || this.#open?.guard !== owner.guard || earlier.size > 0) {
      // At the same time: a page that hangs closes its guard late, and gets whatever is typed until the keyboard leaves.
      [hasKeyboard] = await Promise.all([turning.isTurned || this.#turnToOwner(), this.closeGuard()]);
    }
    for (const view of earlier) {
      const answer = view.guard?.answer();
      if (this.#isSilent(view) || !(await waits.settled(view, answer))) this.#putOff(view, keys, answer);
      else if (await waits.settled(view, turning.turnTo(view))) await this.#send(view, keys);
    }
    if (earlier.size > 0) hasKeyboard = await turning.turnBack();
    if (!hasKeyboard || owner !== owners.current) {
      this.#waiting.unshift(...keys.filter(({ view }) => view === owner));
      if (owner === owners.current) await this.#offerShortcut(owner);
      return;
    }
    await this.#send(owner, keys);
    if (this.#waiting.length > 0) return; // nothing may overtake these
    this.#open = owner.guard && { view: owner, guard: owner.guard };
    await waits.settled(owner, owner.guard?.open());
  }

  /** What the program does itself needs no answer of a page that hangs or is still to load. */
  async #offerShortcut(owner: KeyboardView): Promise<void> {
    const key = this.#waiting.find(({ view, shortcut }) => view === owner && shortcut);
    if (!key?.shortcut) return;
    const isTaken = owner.offerKey(key.shortcut);
    key.shortcut = null; // otherwise it is for the page
    if (isTaken) {
      this.#waiting = this.#waiting.filter((it) => it !== key);
      await this.#follow(owner, key.pressedAt);
    }
    this.#parts.turning.settle();
  }

  /** From now on, all that the user presses is caught. */
  async closeGuard(): Promise<void> {
    if (this.#open) await this.#parts.waits.settled(this.#open.view, this.#open.guard.close());
  }

  #isSilent({ guard }: KeyboardView): boolean {
    return guard !== null && guard === this.#silent;
  }

  /** What the user pressed for a page that hangs, before going elsewhere, waits for the page, and nothing waits for it. */
  #putOff(view: KeyboardView, keys: WaitingKey[], answer: Promise<unknown> | undefined): void {
    const own = keys.filter((key) => key.view === view && !key.shortcut);
    const goOn = (isStillThere?: unknown) => {
      if (isStillThere === false) return;
      this.#waiting.push(...own);
      this.#parts.turning.settle();
    };
    answer?.then(goOn, () => {});
  }

  /** Until the owner answers, the keyboard stays where it is: what is pressed there is caught and known at once. */
  async #turnToOwner(): Promise<boolean> {
    const { owners, turning, waits } = this.#parts;
    const owner = owners.current;
    const { guard } = owner;
    if (this.#isSilent(owner)) return false;
    const answer = guard?.answer().then((isStillThere) => {
      if (!isStillThere && guard === this.#documents.get(owner)) this.#documents.delete(owner); // the next is not told of yet
    });
    if (await waits.settled(owner, answer)) return turning.turnBack();
    this.#silent = guard;
    answer?.then(() => {
      if (this.#silent === guard) this.#silent = null;
      turning.turn();
    });
    return false;
  }

  async #send(view: KeyboardView, keys: WaitingKey[]): Promise<void> {
    const { protocol, owners, waits } = this.#parts;
    const owner = owners.current;
    const sent: Promise<unknown>[] = [];
    // The next page would get half a word: what came before these keys went to nobody.
    const isLeft = ({ document, shortcut }: WaitingKey) =>
      !shortcut && document && document !== this.#documents.get(view);
    const own = keys.filter((key) => key.view === view);
    for (const [index, key] of own.entries()) {
      const { event, shortcut, pressedAt } = key;
      if (isLeft(key)) continue;
      if (shortcut) await waits.settled(view, Promise.all(sent)); // or they would undo what it does
      if (!shortcut || !view.offerKey(shortcut)) {
        sent.push(sendKey(protocol, event, view.sessionId));
        continue;
      }
      if (await this.#follow(owner, pressedAt, own.slice(index + 1))) break;
    }
    await waits.settled(view, Promise.all(sent));
  }

  /** The program has taken a shortcut. True when that gave the keyboard to another view, which then gets what came later. */
  async #follow(owner: KeyboardView, pressedAt: number, unsent: WaitingKey[] = []): Promise<boolean> {
    const { hostView, owners, waits } = this.#parts;
    await nextTurn(); // until then, the program has said who is to have what follows
    const drawn = waits.settled(owners.current, owners.current.guard?.drawn());
    await Promise.all([drawn, sleep(FIELD_MS)]); // and this page has the field for it
    if (owners.current === owner) return false;
    // The page may have had the former owner hidden, and the engine then takes the keyboard from whoever has it.
    await nextTurn();
    await waits.settled(hostView, hostView.guard?.drawn());
    owners.backdate(pressedAt);
    this.#waiting.unshift(...unsent);
    for (const later of this.#waiting) {
      if (later.pressedAt < pressedAt) continue; // the later ones may wait for a third view, and would overtake
      later.view = owners.current;
      later.document = this.#documents.get(owners.current);
    }
    return true;
  }
}

function keyOf(caught: CaughtKey): Pick<WaitingKey, 'event' | 'shortcut'> {
  const { type, key, code, modifiers, isShortcut } = caught;
  const shortcut = { type: type === 'keydown' ? 'keyDown' : 'keyUp', key, code, modifiers } as const;
  return { event: eventOf(caught), shortcut: isShortcut ? shortcut : null };
}
