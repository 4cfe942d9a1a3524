/*
 * Plays the services of the system in memory: secret store, message boxes, menus, clipboard, power
 * and notifications. Each class keeps what the program asked of it in fields that a test reads,
 * and a test answers by setting a field or calling a method. The classes share no state with each
 * other. Boxes and popups stay open as pending promises until somebody answers, and a blocking box
 * also holds the gate closed for that time.
 */
import { Emitter } from '../emitter.ts';
import type { Gate } from '../gate.ts';
import type {
  AppWindow,
  Boxes,
  Clipboard,
  MenuItem,
  MessageBox,
  Notification,
  Power,
  SecretStore,
  Undo,
} from '../types.ts';

export class MemorySecrets implements SecretStore {
  /** `broken`: every call throws. */
  state: 'available' | 'unavailable' | 'locked' | 'broken' = 'available';

  isAvailable(): boolean {
    // `backend`, `encrypt` and `decrypt` ask here first, so in this state they throw the same
    // error.
    if (this.state === 'broken') throw new Error('the secret store does not answer');
    return this.state === 'available';
  }
  isLocked(): boolean {
    return this.state === 'locked';
  }
  backend(): string {
    return this.isAvailable() ? 'memory' : 'none';
  }
  encrypt(text: string): Buffer {
    if (!this.isAvailable()) throw new Error('the secret store is not available');
    // A marker of seven bytes, then each byte of the UTF-8 text changed by `hide`. The text `a`
    // (0x61) becomes eight bytes, the last of them 0x3b.
    return Buffer.concat([SEAL, Buffer.from(text).map(hide)]);
  }
  decrypt(sealed: Buffer): string {
    if (!this.isAvailable()) throw new Error('the secret store is not available');
    // Input shorter than the marker gives a shorter slice, which isn't equal either and is refused
    // as well.
    if (!sealed.subarray(0, SEAL.length).equals(SEAL)) throw new Error('not sealed by this store');
    return Buffer.from(sealed.subarray(SEAL.length).map(hide)).toString();
  }
}

const SEAL = Buffer.from('memory:');
/**
 * Its own inverse, which is why `decrypt` uses it too: 0x61 gives 0x3b, and 0x3b gives 0x61 again.
 */
const hide = (byte: number) => byte ^ 0x5a; // so that a test can search a file for the plain text

export interface AskedBox extends MessageBox {
  window: AppWindow | null;
  isOpen: boolean;
  answer(button: number): void;
}

export class MemoryBoxes implements Boxes {
  readonly asked: AskedBox[] = [];
  readonly errors: { title: string; text: string }[] = [];
  readonly fileDialogs: Parameters<Boxes['openFile']>[1][] = [];
  /** Answers a message box at once; undefined leaves it open for its own `answer`. */
  answer: (box: MessageBox) => number | undefined = () => undefined;
  chooseFiles: (options: Parameters<Boxes['openFile']>[1]) => string[] = () => [];
  readonly #gate: Gate;

  constructor(gate: Gate) {
    this.#gate = gate;
  }

  /**
   * The promise settles by whichever comes first: the test's answer, the abort signal or the
   * closing of the window. Later ones have no effect, since a promise resolves once.
   */
  async ask(window: AppWindow | null, box: MessageBox): Promise<number> {
    // A box aborted beforehand is never shown: it isn't in `asked`, and the gate stays as it is.
    if (box.signal?.aborted) return box.cancelId;
    const { promise, resolve } = Promise.withResolvers<number>();
    const asked = { ...box, window, isOpen: true, answer: resolve };
    this.asked.push(asked);
    const cancel = () => resolve(box.cancelId);
    box.signal?.addEventListener('abort', cancel);
    const forget = window?.on('closed', cancel);
    // Closed before `answer` is asked, so a test's function already finds the gate in the state of
    // an open box.
    const open = box.blocking ? this.#gate.close() : undefined;
    const answer = this.answer(box);
    // Compared with undefined because 0 is a valid button.
    if (answer !== undefined) resolve(answer);
    try {
      return await promise;
    } finally {
      // Runs a moment after the answer, not within it: until the waiting function goes on,
      // `isOpen` is still true and the gate still closed.
      asked.isOpen = false;
      box.signal?.removeEventListener('abort', cancel);
      forget?.();
      open?.();
    }
  }

  async error(title: string, text: string): Promise<void> {
    this.errors.push({ title, text });
  }
  async openFile(_window: AppWindow, options: Parameters<Boxes['openFile']>[1]): Promise<string[]> {
    this.fileDialogs.push(options);
    return this.chooseFiles(options);
  }
}

export class MemoryMenus {
  application: MenuItem[] = [];
  readonly popups: {
    menu: MenuItem[];
    /** Null: at the pointer. */
    at: { x: number; y: number } | null;
    isOpen: boolean;
    choose(idOrLabel: string | null): void;
  }[] = [];

  /** Clicks the item of the application menu with this id, label or accelerator, hidden or not. */
  choose(name: string): void {
    const item = find(this.application, name);
    if (!item) throw new Error(`no menu item ${name}`);
    // A disabled item is found but does nothing, while an unknown name throws.
    if (!item.disabled) item.click?.();
  }

  popup(menu: MenuItem[], at: { x: number; y: number } | null): Promise<string | null> {
    const { promise, resolve } = Promise.withResolvers<string | null>();
    const popup = {
      menu,
      at,
      isOpen: true,
      choose: (name: string | null) => {
        // Only the first choice counts; it closes the popup.
        if (!popup.isOpen) return;
        popup.isOpen = false;
        const item = name === null ? undefined : find(menu, name);
        // Null when the menu was dismissed, when no item has this name, and when the item has no
        // id. In the last case its `click` still runs.
        resolve(item?.id ?? null);
        setImmediate(() => item?.click?.()); // whoever awaits the close goes first
      },
    };
    this.popups.push(popup);
    return promise;
  }
}

/**
 * Depth first: an item is compared before its submenu, and the submenu before the next item. With
 * duplicate names the first in this order wins.
 */
function find(menu: MenuItem[], name: string): MenuItem | undefined {
  for (const item of menu) {
    if (item.id === name || item.label === name || item.accelerator === name) return item;
    const inner = item.submenu && find(item.submenu, name);
    if (inner) return inner;
  }
  return undefined;
}

export class MemoryClipboard implements Clipboard {
  text = '';
  async readText(maxLength: number): Promise<string> {
    return this.text.slice(0, maxLength);
  }
  async writeText(text: string): Promise<void> {
    this.text = text;
  }
}

export class MemoryPower implements Power {
  readonly events = new Emitter<{ suspend: undefined; resume: undefined }>();
  readonly on = this.events.on.bind(this.events);
  /**
   * One symbol for each call, so an undo releases only its own hold. After two calls and one undo
   * the size is 1 and the computer stays awake; the same undo again changes nothing.
   */
  readonly #holders = new Set<symbol>();

  get isKeptAwake(): boolean {
    return this.#holders.size > 0;
  }
  keepAwake(): Undo {
    const holder = Symbol('holder');
    this.#holders.add(holder);
    return () => void this.#holders.delete(holder);
  }
}

export class MemoryNotification implements Notification {
  readonly title: string;
  readonly body: string;
  readonly silent: boolean;
  isClosed = false;
  readonly events = new Emitter<{ show: undefined; click: undefined; failed: string }>();
  readonly on = this.events.on.bind(this.events);

  constructor({ title, body, silent = false }: { title: string; body: string; silent?: boolean }) {
    this.title = title;
    this.body = body;
    this.silent = silent;
  }
  close(): void {
    this.isClosed = true;
  }
}
