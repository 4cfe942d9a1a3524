import type { Protocol as Devtools } from 'devtools-protocol';
import type { KeyPress } from '../../types.ts';
import type { Protocol } from '../contract.ts';

/** As the guard of a frame describes a key that it has caught. */
export interface CaughtKey extends Pick<KeyPress, 'key' | 'code' | 'modifiers'> {
  type: 'keydown' | 'keyup';
  keyCode: number;
  location: number;
  repeat: boolean;
  isShortcut: boolean;
  /** It was pressed before the frame had the focus. */
  isForOtherFrame: boolean;
  text?: string;
}

export type KeyEvent = Devtools.Input.DispatchKeyEventRequest;

/** By this code the guard knows a key that only announces another. No keyboard has it. */
const TWIN_CODE = 100_001;
const MODIFIER_BITS = { alt: 1, control: 2, meta: 4, shift: 8 };

/**
 * Sends a key past the guard of the frame that gets it. Nothing may be sent between the two, so that both go to the
 * same frame. They have the same time, by which the guard tells them from the same key of the user.
 */
export function sendKey(protocol: Protocol, key: KeyEvent, sessionId: string): Promise<unknown> {
  // Like the engine's own clock, this one stands still while the computer sleeps.
  const event: KeyEvent = { ...key, timestamp: (performance.timeOrigin + performance.now()) / 1000 };
  if (event.type !== 'char') {
    const { text: _, unmodifiedText: __, commands: ___, ...twin } = event;
    const type = event.type === 'keyUp' ? 'keyUp' : 'rawKeyDown';
    const announcement: KeyEvent = { ...twin, type, windowsVirtualKeyCode: TWIN_CODE };
    protocol.send('Input.dispatchKeyEvent', announcement, sessionId).catch(() => {}); // the key itself reports it
  }
  return protocol.send('Input.dispatchKeyEvent', event, sessionId);
}

export function eventOf({ type, key, code, keyCode, location, repeat, modifiers, text }: CaughtKey): KeyEvent {
  return {
    type: type === 'keyup' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
    ...{ key, code, location, text },
    windowsVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    modifiers: Object.entries(MODIFIER_BITS).reduce(
      (bits, [name, bit]) => bits + (modifiers[name as keyof typeof MODIFIER_BITS] ? bit : 0),
      0,
    ),
  };
}
