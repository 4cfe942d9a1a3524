export interface KeyDescriptor {
  /** As the DOM names it. */
  key: string;
  /** The physical key. */
  code: string;
  /** The virtual key code of Windows, which the engine expects on every system. */
  keyCode: number;
  /** What the key types. */
  text?: string;
  /** The character needs Shift on the United States layout. */
  shift?: true;
}

export const MODIFIER_BITS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const;
/** While one of these is held, a key types nothing. */
export const HELD_NON_SHIFT = MODIFIER_BITS.Alt | MODIFIER_BITS.Control | MODIFIER_BITS.Meta;

const NAMED: [name: string, keyCode: number, rest?: Partial<KeyDescriptor>][] = [
  ['Enter', 13, { text: '\r' }],
  ['Tab', 9],
  ['Backspace', 8],
  ['Delete', 46],
  ['Escape', 27],
  ['End', 35],
  ['Home', 36],
  ['PageUp', 33],
  ['PageDown', 34],
  ['ArrowUp', 38],
  ['ArrowDown', 40],
  ['ArrowLeft', 37],
  ['ArrowRight', 39],
  ['Meta', 91, { code: 'MetaLeft' }],
  ['Control', 17, { code: 'ControlLeft' }],
  ['Shift', 16, { code: 'ShiftLeft' }],
  ['Alt', 18, { code: 'AltLeft' }],
  ['Space', 32, { key: ' ', text: ' ' }],
];

const PRINTABLE: [base: string, shifted: string, code: string, keyCode: number][] = [
  ['`', '~', 'Backquote', 192],
  ['1', '!', 'Digit1', 49],
  ['2', '@', 'Digit2', 50],
  ['3', '#', 'Digit3', 51],
  ['4', '$', 'Digit4', 52],
  ['5', '%', 'Digit5', 53],
  ['6', '^', 'Digit6', 54],
  ['7', '&', 'Digit7', 55],
  ['8', '*', 'Digit8', 56],
  ['9', '(', 'Digit9', 57],
  ['0', ')', 'Digit0', 48],
  ['-', '_', 'Minus', 189],
  ['=', '+', 'Equal', 187],
  ['[', '{', 'BracketLeft', 219],
  [']', '}', 'BracketRight', 221],
  ['\\', '|', 'Backslash', 220],
  [';', ':', 'Semicolon', 186],
  ["'", '"', 'Quote', 222],
  [',', '<', 'Comma', 188],
  ['.', '>', 'Period', 190],
  ['/', '?', 'Slash', 191],
  [' ', ' ', 'Space', 32],
];

const LETTERS = Array.from('abcdefghijklmnopqrstuvwxyz', (letter): (typeof PRINTABLE)[number] => {
  const capital = letter.toUpperCase();
  return [letter, capital, `Key${capital}`, capital.charCodeAt(0)];
});

/** The United States keyboard, as far as the program presses it. */
const TABLE = new Map<string, KeyDescriptor>([
  ...NAMED.map(([name, keyCode, rest]) => [name, { key: name, code: name, keyCode, ...rest }] as const),
  ...[...PRINTABLE, ...LETTERS].flatMap(([base, shifted, code, keyCode]) => {
    const plain = [base, { key: base, code, keyCode, text: base }] as const;
    if (shifted === base) return [plain];
    return [plain, [shifted, { key: shifted, code, keyCode, text: shifted, shift: true }] as const];
  }),
]);

export function isKey(key: string): boolean {
  return TABLE.has(key);
}

/** Pages that guard against programs take a key without a code for one, so a key that is not known is refused. */
export function keyDescriptor(key: string): KeyDescriptor {
  const descriptor = TABLE.get(key);
  if (!descriptor) throw new Error(`unknown key '${key}' (add it to src/capabilities/browser/internal/cdp/keys)`);
  return { ...descriptor };
}

/** 0 for whatever is not a modifier. */
export function modifierBit(name: string): number {
  return Object.hasOwn(MODIFIER_BITS, name) ? MODIFIER_BITS[name as keyof typeof MODIFIER_BITS] : 0;
}
