import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAccelerator, labelOf } from './accelerators.ts';

const NONE = { alt: false, control: false, meta: false, shift: false };
const CONTROL = { ...NONE, control: true };

const cases: { name: string; accelerator: string; press: Parameters<typeof isAccelerator>[1]; is: boolean }[] = [
  { name: 'a letter', accelerator: 'CmdOrCtrl+T', press: { key: 't', code: 'KeyT', modifiers: CONTROL }, is: true },
  {
    name: 'no modifier held',
    accelerator: 'CmdOrCtrl+T',
    press: { key: 't', code: 'KeyT', modifiers: NONE },
    is: false,
  },
  {
    name: 'one modifier more',
    accelerator: 'CmdOrCtrl+E',
    press: { key: 'E', code: 'KeyE', modifiers: { ...CONTROL, shift: true } },
    is: false,
  },
  {
    name: 'with Shift',
    accelerator: 'CmdOrCtrl+Shift+E',
    press: { key: 'E', code: 'KeyE', modifiers: { ...CONTROL, shift: true } },
    is: true,
  },
  {
    name: 'a Cyrillic keyboard',
    accelerator: 'Ctrl+T',
    press: { key: 'е', code: 'KeyT', modifiers: CONTROL },
    is: true,
  },
  {
    name: 'a Dvorak keyboard',
    accelerator: 'Ctrl+T',
    press: { key: 'y', code: 'KeyT', modifiers: CONTROL },
    is: false,
  },
  { name: 'a French digit', accelerator: 'Ctrl+1', press: { key: '&', code: 'Digit1', modifiers: CONTROL }, is: true },
  { name: 'a function key', accelerator: 'F11', press: { key: 'F11', code: 'F11', modifiers: NONE }, is: true },
];

for (const { name, accelerator, press, is } of cases) {
  test(`accelerators: ${name}`, () => assert.equal(isAccelerator(accelerator, press, 'linux'), is));
}

test('accelerators read as on the platform', () => {
  assert.equal(labelOf('CmdOrCtrl+Shift+E', 'linux'), 'Ctrl+Shift+E');
  assert.equal(labelOf('CmdOrCtrl+Shift+E', 'darwin'), '⇧⌘E');
  assert.throws(() => labelOf('Command+T'), /Command/);
});
