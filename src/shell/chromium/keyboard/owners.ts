import type { KeyPress } from '../../types.ts';
import type { HostPage } from '../contract.ts';
import type { KeyGuard } from './key-guards.ts';

/** A page that seems to have hung for longer has a wrong clock. */
export const HANG_LIMIT_MS = 60_000;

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
  /** The user has pressed the pointer there. */
  pressed(): void;
  /** The user has turned from it to another view. */
  leave(): void;
}

/**
 * Decides who owns the keyboard: the view that the user chose last, among those that are seen; while a box or a menu
 * floats above them, the host page.
 */
export class Owners {
  readonly #hostView: KeyboardView;
  /** The user's last choice comes first, then the oldest. */
  #views: KeyboardView[] = [];
  #preferredAt = 0;
  /** Who has had the keyboard lately, the last one first. */
  #former: { view: KeyboardView; since: number }[] = [];
  readonly #seen = new Set<string>();
  /** Views with a box above them, which has their share of the keyboard. */
  readonly #boxed = new Set<string>();
  #isHostInFront = false;

  constructor(host: HostPage, hostView: KeyboardView, onChange: () => void) {
    this.#hostView = hostView;
    host.on('seen', (id: string, isSeen: boolean) => {
      if (isSeen) this.#seen.add(id);
      else this.#seen.delete(id);
      onChange();
    });
    host.on('floats', (isInFront: boolean) => {
      this.#isHostInFront = isInFront;
      onChange();
    });
    host.on('boxed', (id: string, isBoxed: boolean) => {
      if (isBoxed) this.#boxed.add(id);
      else this.#boxed.delete(id);
      onChange();
    });
    // The Tab key has left the view before it, or the user has pressed its box.
    host.on('reached', (id: string) => {
      this.prefer(id);
      onChange();
    });
  }

  get current(): KeyboardView {
    const view = this.inFront;
    return view && !this.#boxed.has(view.id) ? view : this.#hostView;
  }

  /** The user's choice, unless something floats above all views. */
  get inFront(): KeyboardView | undefined {
    return this.#isHostInFront ? undefined : this.#choice;
  }

  get #choice(): KeyboardView | undefined {
    return this.#views.find((view) => this.isSeen(view));
  }

  isSeen({ id }: KeyboardView): boolean {
    return this.#seen.has(id);
  }

  add(view: KeyboardView): void {
    this.#views.push(view);
  }

  remove(view: KeyboardView): void {
    this.#views = this.#views.filter((it) => it !== view);
  }

  /** Makes the view the user's choice, unless he has chosen later than that. */
  prefer(id: string, at = Date.now()): void {
    if (at < this.#preferredAt && at > this.#preferredAt - HANG_LIMIT_MS) return;
    this.#preferredAt = at;
    const chosen = this.#views.find((view) => view.id === id);
    if (!chosen) return;
    const former = this.#choice;
    this.#views = [chosen, ...this.#views.filter((view) => view !== chosen)];
    if (former && former !== this.#choice) former.leave();
  }

  /** Puts the view before the other one, wherever that comes among the user's choices. False if it is there already. */
  succeed(view: KeyboardView, former: KeyboardView): boolean {
    const place = this.#views.indexOf(former);
    if (this.#views.indexOf(view) < place) return false;
    this.#views = this.#views.filter((it) => it !== view).toSpliced(place, 0, view);
    return true;
  }

  /** Who had the keyboard then. */
  at(time: number): KeyboardView | undefined {
    return this.#former.find(({ since }) => since <= time)?.view;
  }

  note(view: KeyboardView, since: number): void {
    this.#former = [{ view, since }, ...this.#former].sort((a, b) => b.since - a.since).slice(0, 50);
  }

  noteCurrent(since: number): void {
    if (this.current !== this.#former[0]?.view) this.note(this.current, since);
  }

  /** The last one has it since then, which is earlier than was noted. */
  backdate(since: number): void {
    this.#former[0]!.since = since;
  }
}
