import type { HostPage, Protocol } from '../contract.ts';
import type { KeyboardView, Owners } from './owners.ts';
import type { PageWaits } from './page-waits.ts';

export interface TurningParts {
  protocol: Protocol;
  host: HostPage;
  hostView: KeyboardView;
  owners: Owners;
  waits: PageWaits;
  /** There is something to do for the owner. */
  onUnsettled(): void;
}

/** Where the engine has turned its one keyboard, and whether the owner has all that is due to it. */
export class Turning {
  readonly #parts: TurningParts;
  /** False when there is something to do for the owner. */
  isSettled = false;
  #isTurned = false;

  constructor(parts: TurningParts) {
    this.#parts = parts;
  }

  /** False when the engine may have turned the keyboard to another view than its owner. */
  get isTurned(): boolean {
    return this.#isTurned;
  }

  /** Sees to it that the owner gets the keyboard, wherever that is now. */
  turn(): void {
    this.#isTurned = false;
    this.settle();
  }

  settle(at = Date.now()): void {
    this.#parts.owners.noteCurrent(at);
    this.isSettled = false;
    this.#parts.onUnsettled();
  }

  /** False for an owner that hangs. It has the keyboard when it answers. */
  async turnBack(): Promise<boolean> {
    const { owners, waits } = this.#parts;
    this.#isTurned = true; // unless there is another owner by the end
    const owner = owners.current;
    const turned = this.turnTo(owner);
    if (await waits.settled(owner, turned)) return true;
    this.#isTurned = false;
    const tryAgain = () => this.turn();
    turned.then(tryAgain, tryAgain);
    return false;
  }

  /** Settles once the engine has turned the keyboard to the view, however busy its page is. */
  async reach(view: KeyboardView): Promise<void> {
    const { protocol, hostView } = this.#parts;
    this.turnTo(view).catch(() => {}); // the input itself reports it
    // The engine looks for the places of presses one after the other, and the host page answers at once.
    const next = { type: 'mouseReleased', x: -1, y: -1, button: 'none', clickCount: 0 } as const;
    await protocol.send('Input.dispatchMouseEvent', next, hostView.sessionId);
  }

  async turnTo(view: KeyboardView): Promise<void> {
    const { protocol, host, hostView, owners } = this.#parts;
    // The engine turns the keyboard to the page that is pressed. Without a button, the page does not hear of it. Outside
    // of the page no frame has to be asked whether it lies there.
    const pointer = { x: -1, y: -1, button: 'none', clickCount: 0 } as const;
    const point = (type: 'mousePressed' | 'mouseReleased') =>
      protocol.send('Input.dispatchMouseEvent', { ...pointer, type }, view.sessionId);
    const turned = point('mousePressed');
    point('mouseReleased').catch(() => {}); // without it the engine believes in a press that goes on, and the next drag never ends
    const taken = view === hostView && host.call('takeKeyboard', owners.inFront?.id);
    await Promise.all([turned, taken]);
  }
}
