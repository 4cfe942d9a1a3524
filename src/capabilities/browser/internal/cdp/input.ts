import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import { HELD_NON_SHIFT, isKey, type KeyDescriptor, keyDescriptor, MODIFIER_BITS, modifierBit } from './keys.ts';
import type { DebuggerTransport } from './transport.ts';

/**
 * Input that a page takes for its user's. All of it goes to the page's main session: the engine finds the frame. Points
 * are in CSS pixels of the page's viewport.
 */
export class DebuggerInput {
  readonly #transport: DebuggerTransport;
  /** The bits of the modifiers that are held. */
  #modifiers = 0;

  constructor(transport: DebuggerTransport) {
    this.#transport = transport;
  }

  async down(key: string): Promise<void> {
    const descriptor = keyDescriptor(key);
    this.#modifiers |= bitsOf(descriptor);
    // A page that ignores a shortcut would otherwise get its letter.
    const text = this.#modifiers & HELD_NON_SHIFT ? undefined : descriptor.text;
    await this.#dispatchKey(text ? 'keyDown' : 'rawKeyDown', descriptor, text);
  }

  async up(key: string): Promise<void> {
    const descriptor = keyDescriptor(key);
    const sent = this.#dispatchKey('keyUp', descriptor);
    this.#modifiers &= ~bitsOf(descriptor); // also if it fails, or whatever is typed later would be lost
    await sent;
  }

  /** A key, or a modifier and a key such as `Control+a`. */
  async press(key: string): Promise<void> {
    const keys = keysOf(key);
    await this.#untilAsked(() => this.#stroke(keys));
  }

  /** Without key events. */
  async insertText(text: string): Promise<void> {
    await this.#transport.send('Input.insertText', { text });
  }

  /** Presses a key for each character that has one, and waits `delay` milliseconds after each character. */
  async type(text: string, { delay = 0 }: { delay?: number } = {}): Promise<void> {
    for (const character of text) {
      if (isKey(character)) await this.press(character);
      else await this.insertText(character);
      if (delay) await sleep(delay);
    }
  }

  async mouseMove(x: number, y: number): Promise<void> {
    await this.#dispatchMouse({ type: 'mouseMoved', x, y });
  }

  async mouseClick(x: number, y: number): Promise<void> {
    try {
      await this.#untilAsked(() => this.#click(x, y));
    } catch (error) {
      this.#transport.letGo(); // or the page would go on as if the button were held
      throw error;
    }
  }

  async mouseWheel(x: number, y: number, deltaX: number, deltaY: number): Promise<void> {
    await this.#dispatchMouse({ type: 'mouseWheel', x, y, deltaX, deltaY });
  }

  /** All at once, since the page has to be given the keyboard for each part that comes alone. */
  async #stroke(keys: string[]): Promise<void> {
    await Promise.all([...keys.map((it) => this.down(it)), ...keys.toReversed().map((it) => this.up(it))]);
  }

  async #click(x: number, y: number): Promise<void> {
    // Together, or a page that hangs would have the move and the next one the press.
    await Promise.all([
      this.mouseMove(x, y),
      this.#dispatchMouse({ type: 'mousePressed', x, y, button: 'left', clickCount: 1 }),
    ]);
    await this.#dispatchMouse({ type: 'mouseReleased', x, y, button: 'left', clickCount: 1 });
  }

  /**
   * Input that makes the page ask the user something has arrived, although the page deals with the rest of it only after
   * the answer. Whoever took it for lost would repeat it.
   */
  async #untilAsked(input: () => Promise<void>): Promise<void> {
    const { promise: asked, resolve } = Promise.withResolvers<void>();
    const stop = this.#transport.on(({ method }) => method === 'Page.javascriptDialogOpening' && resolve());
    await Promise.race([input(), asked]).finally(stop);
  }

  async #dispatchKey(
    type: Devtools.Input.DispatchKeyEventRequest['type'],
    { key, code, keyCode }: KeyDescriptor,
    text?: string,
  ): Promise<void> {
    await this.#transport.send('Input.dispatchKeyEvent', {
      type,
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      nativeVirtualKeyCode: keyCode,
      ...(text && { text, unmodifiedText: text }),
      modifiers: this.#modifiers,
    });
  }

  async #dispatchMouse(event: Devtools.Input.DispatchMouseEventRequest): Promise<void> {
    await this.#transport.send('Input.dispatchMouseEvent', { ...event, modifiers: this.#modifiers });
  }
}

function bitsOf({ key, shift }: KeyDescriptor): number {
  return modifierBit(key) | (shift ? MODIFIER_BITS.Shift : 0);
}

function keysOf(key: string): string[] {
  const plus = key.indexOf('+');
  const [modifier, rest] = [key.slice(0, plus), key.slice(plus + 1)];
  if (!isKey(key) && modifierBit(modifier) && isKey(rest)) return [modifier, rest];
  keyDescriptor(key); // refuses what is no key, before anything is sent
  return [key];
}
