import type { KeyPress, MenuItem } from '../../types.ts';

type Key = Pick<KeyPress, 'key' | 'code' | 'modifiers'>;

/** Whether a pressed key is the one that an accelerator such as `CmdOrCtrl+Shift+E` names. */
export function isAccelerator(
  accelerator: string,
  { key, code, modifiers }: Key,
  platform = process.platform,
): boolean {
  const { name, ...wanted } = parse(accelerator, platform);
  if (modifiers.alt !== wanted.alt || modifiers.control !== wanted.control) return false;
  if (modifiers.meta !== wanted.meta || modifiers.shift !== wanted.shift) return false;
  if (key.toLowerCase() === name.toLowerCase()) return true;
  // On a keyboard without Latin letters, or where a digit needs Shift, the key's place counts.
  return code === codeOf(name) && !/^[a-z0-9]$/i.test(key);
}

/** Items whose accelerators are in force, hidden ones included. */
export function findByKey(menu: MenuItem[], key: Key, platform = process.platform): MenuItem | undefined {
  for (const item of menu) {
    if (item.accelerator && !item.disabled && isAccelerator(item.accelerator, key, platform)) return item;
    const inner = item.submenu && findByKey(item.submenu, key, platform);
    if (inner) return inner;
  }
  return undefined;
}

/** As people read it: `Ctrl+Shift+E`, on macOS `⇧⌘E`. */
export function labelOf(accelerator: string, platform = process.platform): string {
  const { name, alt, control, meta, shift } = parse(accelerator, platform);
  const isMac = platform === 'darwin';
  const words = isMac ? ['⌃', '⌥', '⇧', '⌘'] : ['Ctrl', 'Alt', 'Shift', 'Super'];
  const held = [control, alt, shift, meta].map((isHeld, index) => (isHeld ? words[index]! : ''));
  return [...held, name].filter(Boolean).join(isMac ? '' : '+');
}

const MODIFIERS = ['Alt', 'Cmd', 'Ctrl', 'Shift'];

function parse(accelerator: string, platform: NodeJS.Platform) {
  const parts = accelerator.split('+');
  const name = parts.pop()!;
  const main = platform === 'darwin' ? 'Cmd' : 'Ctrl';
  const held = new Set(parts.map((part) => (part === 'CmdOrCtrl' ? main : part)));
  const unknown = [...held].find((part) => !MODIFIERS.includes(part));
  if (unknown) throw new Error(`${accelerator}: ${unknown} is none of CmdOrCtrl, ${MODIFIERS.join(', ')}`);
  return { name, alt: held.has('Alt'), control: held.has('Ctrl'), meta: held.has('Cmd'), shift: held.has('Shift') };
}

function codeOf(name: string): string {
  if (/^[a-z]$/i.test(name)) return `Key${name.toUpperCase()}`;
  if (/^\d$/.test(name)) return `Digit${name}`;
  return { '[': 'BracketLeft', ']': 'BracketRight' }[name] ?? name;
}
