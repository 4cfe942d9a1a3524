import type { HostPage, Protocol } from '../contract.ts';
import type { KeyEvent } from './key-events.ts';
import { type GuardReport, guardFrames, type KeyGuard } from './key-guards.ts';
import { type InputKind, Loans } from './loans.ts';
import { type KeyboardView, Owners } from './owners.ts';
import { PageWaits } from './page-waits.ts';
import { Turning } from './turning.ts';
import { UserActivity } from './user-activity.ts';
import { UserKeys } from './user-keys.ts';

/**
 * The window has one keyboard, which the engine turns to one view at a time: to the one that was pressed last, be it by
 * the user or by the program.
 *
 * Here it belongs to one view or to the host page, as `Owners` decides. The program borrows it for one input at a time,
 * which is the work of `Loans`. What the user presses meanwhile, or for whatever reason in another view than the owner, is
 * caught there, and `UserKeys` gives it to the owner in the order in which it was pressed.
 */
export class Keyboard {
  readonly #protocol: Protocol;
  readonly #owners: Owners;
  readonly #turning: Turning;
  readonly #keys: UserKeys;
  readonly #loans: Loans;
  readonly #waits = new PageWaits();
  readonly #activity = new UserActivity();
  /** Whoever waits for the keyboard to be settled. */
  #awaiting: (() => void)[] = [];
  #isWorking = false;

  constructor(protocol: Protocol, host: HostPage, hostSession: string) {
    const hostView: KeyboardView = {
      id: '',
      sessionId: hostSession,
      guard: null,
      isTrusted: true,
      offerKey: () => false,
      typed() {},
      pressed() {},
      leave() {},
    };
    this.#protocol = protocol;
    const owners = new Owners(host, hostView, () => turning.turn());
    const shared = { protocol, hostView, owners, waits: this.#waits };
    const turning = new Turning({ ...shared, host, onUnsettled: () => this.#goOn() });
    this.#owners = owners;
    this.#turning = turning;
    this.#keys = new UserKeys({ ...shared, turning });
    const onWanted = () => void this.#work();
    this.#loans = new Loans({ ...shared, turning, keys: this.#keys, activity: this.#activity, onWanted });
    this.watch(hostView, hostSession).catch(() => {}); // the engine is gone
  }

  add(view: KeyboardView): void {
    this.#owners.add(view);
  }

  remove(view: KeyboardView): void {
    this.#owners.remove(view);
    this.#waits.forget(view);
    this.#activity.endComposing(view);
    this.#turning.turn();
  }

  /** Makes the view the user's choice. It has the keyboard as soon as it is seen and nothing floats above it. */
  focus(view: KeyboardView): Promise<void> {
    this.#owners.prefer(view.id);
    this.#turning.turn();
    return this.turned();
  }

  /** Puts the view before the other one, wherever that comes among the user's choices. */
  succeed(view: KeyboardView, former: KeyboardView): void {
    if (this.#owners.succeed(view, former)) this.#turning.turn();
  }

  /** Settles once the keyboard is where it belongs, or where it belongs to a page that hangs. */
  turned(): Promise<void> {
    return new Promise((resolve) => {
      this.#awaiting.push(resolve);
      this.#goOn();
    });
  }

  /** Guards the frames of one session of the view. Call it before anything of them runs. */
  watch(view: KeyboardView, sessionId: string): Promise<void> {
    return guardFrames(this.#protocol, sessionId, {
      onDocument: (guard) => {
        view.guard = guard;
        this.#keys.noteDocument(view, guard);
        this.#activity.endComposing(view);
        if (view === this.#owners.current) this.#turning.settle();
      },
      onReport: (guard, report) => this.#hear(view, guard, report),
      isSeen: () => this.#owners.isSeen(view),
      onDialog: (isOpen) => {
        this.#waits.setStill(view, isOpen);
        if (!isOpen) this.#turning.turn();
      },
    });
  }

  /** Sends one input of the program to this view. A view's inputs keep their order. One that fails never comes later. */
  input(view: KeyboardView, kind: InputKind, send: () => Promise<unknown>): Promise<unknown> {
    return this.#loans.input(view, kind, send);
  }

  /** Whether the program has pressed the pointer there, and the frame that gets it has not told of it yet. */
  awaitsPress(view: KeyboardView): boolean {
    return this.#loans.awaitsPress(view);
  }

  /** Sends one key of the program, for use in `input`. */
  sendKey(view: KeyboardView, event: KeyEvent, sessionId: string): Promise<unknown> {
    return this.#loans.sendKey(view, event, sessionId);
  }

  /** Presses a key for the user, such as the one of a menu's "Paste", in the view that has the keyboard. */
  pressForUser(event: KeyEvent): void {
    this.#keys.press(event);
  }

  #hear(view: KeyboardView, guard: KeyGuard, report: GuardReport): void {
    if (report.isStuck) return void guard.cancelDrag().catch(() => {}); // the page is gone
    const { caught, hasTyped, isComposing, isPressed, isReleased, at = Date.now() } = report;
    if (hasTyped) view.typed();
    if (!view.isTrusted) {
      if (caught) this.#turning.turn(); // in case the keyboard is there indeed
      return;
    }
    if (caught || hasTyped) this.#activity.type();
    if (isComposing !== undefined) this.#activity.compose(view, isComposing);
    if (isReleased) this.#activity.release(view);
    if (hasTyped || isReleased || isComposing !== undefined) return;

    view.guard = guard;
    if (caught && !this.#loans.hasSent(view, caught, at)) this.#keys.keep(guard, caught, at);
    // The engine has turned the keyboard to what the user pressed.
    if (isPressed && !this.#loans.takePress(view)) {
      view.pressed();
      this.#activity.press(view);
      this.#owners.note(view, at);
      this.#owners.prefer(view.id, at);
    }
    if (view === this.#owners.current) this.#turning.settle(at);
    else if (caught) this.#turning.turn();
  }

  #goOn(): void {
    this.#activity.endPause();
    void this.#work();
  }

  /** One thing after the other. What is due to the user comes before the program's inputs. */
  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    try {
      while (true) {
        const loan = this.#loans.next();
        const pause = loan ? this.#loans.pauseBefore(loan) : 0;
        if (this.#turning.isSettled) for (const tell of this.#awaiting.splice(0)) tell();
        if (!this.#turning.isSettled) await this.#keys.give();
        else if (!loan) break;
        else if (pause > 0) await this.#activity.pause(pause);
        else await this.#loans.lend(loan);
      }
    } finally {
      this.#isWorking = false;
    }
  }
}
