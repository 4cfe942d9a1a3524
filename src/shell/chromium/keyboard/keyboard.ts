import { readFileSync } from 'node:fs';
import type { KeyPress } from '../../types.ts';
import type { HostPage, Protocol } from '../contract.ts';

/** How long the user's last key must be past before the program borrows the focus. */
const PAUSE_MS = 60;
/** Whoever types without a pause does not stop the program's work; caught keys are handed on. */
const PATIENCE_MS = 250;
/** A page that hangs keeps nobody's focus longer than this. */
const ANSWER_LIMIT_MS = 500;

const GUARD = readFileSync(new URL('./key-guard.page.js', import.meta.url), 'utf8');
const WORLD = 'keyboard';
const BINDING = 'tellKeyboard';
const MODIFIER_BITS = { alt: 1, control: 2, meta: 4, shift: 8 };

interface CaughtKey extends Pick<KeyPress, 'key' | 'code' | 'modifiers'> {
  type: 'keydown' | 'keyup';
  keyCode: number;
  location: number;
  repeat: boolean;
  isShortcut: boolean;
  text?: string;
  turn: number;
}

interface ExpectedKey {
  type: 'keydown' | 'keyup';
  key?: string;
}

/** The guard of one frame. */
interface Guard {
  readonly sessionId: string;
  readonly contextId: number;
  /** Keys it has reported. */
  caught: number;
}

interface Loan {
  view: KeyboardView;
  keys: ExpectedKey[];
  since: number;
  use: () => Promise<void>;
  fail: (error: Error) => void;
}

/** One view's share in the keyboard. */
export interface KeyboardView {
  readonly id: string;
  /** The guard of the frame that has the focus within the view. */
  guard: Guard | null;
  /** True when somebody took the key, so that the page does not get it. */
  offerKey(key: Pick<KeyPress, 'type' | 'key' | 'code' | 'modifiers'>): boolean;
}

/**
 * The window has one keyboard focus, and trusted input goes where it is. The user owns it. The program borrows it for
 * one input at a time; what the user types meanwhile is caught and handed on in order.
 */
export class Keyboard {
  readonly #protocol: Protocol;
  readonly #host: HostPage;
  readonly #hostView: KeyboardView;
  readonly #views = new Map<string, KeyboardView>();
  readonly #catching = new Set<Guard>();
  #caught: CaughtKey[] = [];
  #borrower: KeyboardView | null = null;
  #stage: 'moving' | 'lent' | 'returned' = 'returned';
  #loans: Loan[] = [];
  #isWorking = false;
  #typedAt = 0;
  #wake: () => void = () => {};

  constructor(protocol: Protocol, host: HostPage, hostSession: string) {
    this.#protocol = protocol;
    this.#host = host;
    this.#hostView = { id: '', guard: null, offerKey: () => false };
    // Boxes and menus have the focus there, and it passes by there on its way from one view to another.
    this.watch(this.#hostView, hostSession).catch(() => {});
  }

  add(view: KeyboardView): void {
    this.#views.set(view.id, view);
  }

  remove(view: KeyboardView): void {
    this.#views.delete(view.id);
  }

  /**
   * Guards one session's frames. Call it before anything of them runs, with the events of `Page` enabled. A page could
   * tell that the `Runtime` domain is enabled, so it is not, and every document needs its binding anew.
   */
  async watch(view: KeyboardView, sessionId: string): Promise<void> {
    const send = (method: string, params: object = {}) => this.#protocol.send(method, params, sessionId);
    const guards = new Map<number, Guard>();
    const connect = async (frame: { id: string; parentId?: string }) => {
      const [{ executionContextId: contextId }] = await Promise.all([
        send('Page.createIsolatedWorld', { frameId: frame.id, worldName: WORLD }), // gives the one that is there
        send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      ]);
      const guard = guards.get(contextId) ?? { sessionId, contextId, caught: 0 };
      guards.set(contextId, guard);
      if (!frame.parentId) view.guard = guard;
      await send('Runtime.evaluate', { expression: 'connectKeyGuard()', contextId });
    };
    const [{ frameTree }] = await Promise.all([
      send('Page.getFrameTree'),
      send('Page.addScriptToEvaluateOnNewDocument', { source: GUARD, worldName: WORLD, runImmediately: true }),
    ]);
    this.#protocol.listen(sessionId, (method, params) => {
      // In another process, the engine counts its contexts from the start.
      if (method === 'Page.frameNavigated' && params.frame.id === frameTree.frame.id) guards.clear();
      if (method === 'Page.frameNavigated' || method === 'Page.documentOpened') {
        connect(params.frame).catch(() => {}); // the frame has gone on
      } else if (method === 'Runtime.bindingCalled' && params.name === BINDING) {
        const guard = guards.get(params.executionContextId);
        if (guard) this.#hear(view, guard, JSON.parse(params.payload));
      }
    });
    await connect(frameTree.frame);
  }

  #hear(view: KeyboardView, guard: Guard, { caught, hasFocus }: { caught?: CaughtKey; hasFocus?: boolean }): void {
    if (hasFocus || caught) view.guard = guard;
    if (!hasFocus) this.#typedAt = Date.now();
    if (!caught) return;
    guard.caught++;
    this.#catching.add(guard);
    this.#caught.push({ ...caught, turn: this.#turnOf(view) });
    this.#wake();
    void this.#work();
  }

  /** Runs one input of the program with the focus in this view. `keys` tells its own key events from the user's. */
  borrow<Result>(view: KeyboardView, input: () => Promise<Result>, keys: ExpectedKey[] = []): Promise<Result> {
    return new Promise((resolve, reject) => {
      const use = async () => {
        const running = input();
        running.then(resolve, reject);
        await settled(running);
      };
      this.#queue({ view, keys, since: Date.now(), use, fail: reject });
    });
  }

  /** Runs an input of the user's own, such as a menu's "Paste", in the view that has the user's focus. */
  async inputForUser<Result>(input: () => Promise<Result>, keys: ExpectedKey[]): Promise<Result> {
    const owner = this.#viewOf(await this.#host.call<string>('focusOwner'));
    return owner === this.#hostView ? input() : this.borrow(owner, input, keys);
  }

  #queue(loan: Loan): void {
    this.#loans.push(loan);
    void this.#work();
  }

  /**
   * Pages report at their own pace, so keys may arrive in another order than they were pressed. What the owner reports
   * during a loan is from before it; then come the keys that the focus met on its way, and those of the borrower.
   */
  #turnOf(view: KeyboardView): number {
    if (view === this.#borrower) return 2;
    if (view === this.#hostView) return this.#stage === 'moving' ? 1 : 2;
    return this.#stage === 'returned' ? 3 : 0;
  }

  #viewOf(elementId: string): KeyboardView {
    return this.#views.get(elementId) ?? this.#hostView;
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    while (this.#caught.length > 0 || this.#loans.length > 0) {
      const loan = this.#loans[0];
      const pause = loan ? Math.min(this.#typedAt + PAUSE_MS, loan.since + PATIENCE_MS) - Date.now() : 0;
      if (this.#protocol.isClosed) this.#abandon();
      else if (this.#caught.length > 0)
        await this.#handOn().catch(() => this.#caught.splice(0)); // the window is gone
      else if (pause > 0) await this.#rest(pause);
      else await this.#lend(this.#loans.shift()!);
    }
    this.#isWorking = false;
  }

  #abandon(): void {
    this.#caught = [];
    for (const { fail } of this.#loans.splice(0)) fail(new Error('the engine is gone'));
  }

  /** A caught key ends it early. */
  async #rest(ms: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#wake = resolve;
    const timer = setTimeout(resolve, ms);
    await promise;
    clearTimeout(timer);
  }

  async #lend(loan: Loan): Promise<void> {
    const { view, use, fail } = loan;
    this.#borrower = view;
    this.#stage = 'moving';
    try {
      const guarded = this.#setGuard(view.guard, true, loan.keys);
      if (!(await settled(guarded))) {
        // It hangs. Its turn comes again when it answers; until then it gets no focus.
        void guarded.then(() => this.#queue(loan));
        return;
      }
      const owner = this.#viewOf(await this.#host.call<string>('lendFocus', view.id));
      this.#stage = 'lent';
      await Promise.all([use(), owner !== view && settled(this.#setGuard(owner.guard, true))]);
      this.#stage = 'returned';
      await this.#host.call('returnFocus');
      await this.#handOn();
    } catch (error) {
      fail(error as Error); // the view or the window is gone
    } finally {
      this.#borrower = null;
    }
  }

  /** Gives the caught keys to the view that has the user's focus, in the order in which they were pressed. */
  async #handOn(): Promise<void> {
    const owner = this.#viewOf(await this.#host.call<string>('focusOwner'));
    const others = [...this.#catching].filter((guard) => guard !== owner.guard);
    // The owner's guard goes last: while it catches, no later key can overtake one that still comes from elsewhere.
    await settled(Promise.all(others.map((guard) => this.#setGuard(guard, false))));
    do {
      while (this.#caught.length > 0) await this.#press(owner);
      await settled(this.#setGuard(owner.guard, false));
    } while (this.#caught.length > 0);
  }

  async #press(owner: KeyboardView): Promise<void> {
    const pressed = this.#caught.splice(0).sort((a, b) => a.turn - b.turn);
    const keys = pressed.filter(({ type, key, code, modifiers, isShortcut }) => {
      const press = { type: type === 'keydown' ? 'keyDown' : 'keyUp', key, code, modifiers } as const;
      return !isShortcut || !owner.offerKey(press);
    });
    await settled(this.#setGuard(owner.guard, true, keys));
    const sessionId = owner.guard?.sessionId ?? this.#hostView.guard?.sessionId;
    await settled(
      Promise.all(keys.map((key) => this.#protocol.send('Input.dispatchKeyEvent', commandFor(key), sessionId))),
    );
  }

  async #setGuard(guard: Guard | null, isCatching: boolean, keys: ExpectedKey[] = []): Promise<void> {
    if (!guard) return;
    this.#catching.add(guard);
    const known = guard.caught;
    const expected = JSON.stringify(keys.map(({ type, key }) => ({ type, key })));
    const expression = `setKeyGuard(${isCatching}, ${known}, ${expected})`;
    const answer = this.#protocol
      .send('Runtime.evaluate', { expression, contextId: guard.contextId, returnByValue: true }, guard.sessionId)
      .then(({ result }) => !isCatching && result.value === known)
      .catch(() => true); // the page has gone elsewhere
    if (await answer) this.#catching.delete(guard);
  }
}

/** What the program's own input makes the page hear. */
export function expectedKeys(method: string, { type, key }: { type?: string; key?: string }): ExpectedKey[] {
  if (method !== 'Input.dispatchKeyEvent' || type === 'char') return [];
  return [{ type: type === 'keyUp' ? 'keyup' : 'keydown', ...(key && { key }) }];
}

function commandFor({ type, text, keyCode, repeat, modifiers, isShortcut: _, turn: __, ...key }: CaughtKey): object {
  return {
    ...key,
    ...(type === 'keyup' ? { type: 'keyUp' } : text ? { type: 'keyDown', text } : { type: 'rawKeyDown' }),
    windowsVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    modifiers: bitsOf(modifiers),
  };
}

function bitsOf(modifiers: KeyPress['modifiers']): number {
  return Object.entries(MODIFIER_BITS).reduce((bits, [name, bit]) => bits + (modifiers[name as 'alt'] ? bit : 0), 0);
}

/** Waits for the end, whatever it is, but not for a page that hangs. False when the limit came first. */
async function settled(work: Promise<unknown>): Promise<boolean> {
  const { promise: late, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(resolve, ANSWER_LIMIT_MS, false);
  const isSettled = await Promise.race([
    late,
    work.then(
      () => true,
      () => true,
    ),
  ]);
  clearTimeout(timer);
  return isSettled;
}
