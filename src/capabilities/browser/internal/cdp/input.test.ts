/*
 * Checks the exact commands that key presses, typing and clicks turn into, using an in-memory
 * shell that records them. Each test opens its own input, acts on it, and compares the recorded
 * commands as short lines of text. The held modifiers are state that outlives a single press, so
 * several tests press a plain `b` afterwards to show that nothing leaked into it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { DebuggerInput } from './input.ts';
import { keyDescriptor, modifierBit } from './keys.ts';
import { acquireDebugger } from './transport.ts';

async function openInput() {
  // Reading the log also empties it, so each call gives only what was sent since the last one.
  const shell = createMemoryShell();
  const page = shell.page(shell.createHiddenPage());
  const input = new DebuggerInput(await acquireDebugger(page));
  /** What the page got, a line each: the type, the key or text, its code, what it types, the held modifiers. */
  const sent = () =>
    page.debugger.commands.splice(0).map(({ method, params }) => {
      // Inserted text has neither a type nor a key, so the method and the text take their places.
      // Absent values and a modifier sum of 0 drop out of the line.
      const { type = method, key = params.text, windowsVirtualKeyCode: code, text, modifiers } = params;
      return [type, key, code, method === 'Input.insertText' ? '' : JSON.stringify(text), modifiers]
        .filter(Boolean)
        .join(' ');
    });
  return { shell, page, input, sent };
}

/**
 * A trailing 8 is Shift and 2 is Control. A capital brings its own Shift bit without a separate
 * Shift key. The release still carries the bit, because it is sent before the bit is cleared.
 * Under Control the `a` goes as `rawKeyDown` without text, so no letter is typed.
 */
const strokes: { key: string; sends: string[] }[] = [
  { key: 'a', sends: ['keyDown a 65 "a"', 'keyUp a 65'] },
  { key: 'A', sends: ['keyDown A 65 "A" 8', 'keyUp A 65 8'] },
  { key: '+', sends: ['keyDown + 187 "+" 8', 'keyUp + 187 8'] },
  { key: 'Enter', sends: ['keyDown Enter 13 "\\r"', 'keyUp Enter 13'] },
  { key: 'Tab', sends: ['rawKeyDown Tab 9', 'keyUp Tab 9'] },
  {
    key: 'Control+a',
    sends: ['rawKeyDown Control 17 2', 'rawKeyDown a 65 2', 'keyUp a 65 2', 'keyUp Control 17 2'],
  },
  {
    key: 'Shift+Tab',
    sends: ['rawKeyDown Shift 16 8', 'rawKeyDown Tab 9 8', 'keyUp Tab 9 8', 'keyUp Shift 16 8'],
  },
];

for (const { key, sends } of strokes) {
  test(`presses ${key}`, async () => {
    const { input, sent } = await openInput();
    await input.press(key);
    assert.deepEqual(sent(), sends);
    await input.press('b');
    assert.deepEqual(sent(), ['keyDown b 66 "b"', 'keyUp b 66']); // nothing is held any more
  });
}

test('refuses a key that it does not know before it sends anything', async () => {
  const { input, sent } = await openInput();
  for (const key of ['Control+Shift+a', 'Ctrl+a', 'enter', 'F5', 'é', '', 'toString+a']) {
    const message = `unknown key '${key}' (add it to src/capabilities/browser/internal/cdp/keys)`;
    await assert.rejects(input.press(key), { message });
  }
  assert.deepEqual(sent(), []);
  // `constructor` and `toString` exist on every plain object, so a careless table lookup would
  // find them.
  assert.deepEqual(['Meta', 'constructor', 'toString'].map(modifierBit), [4, 0, 0]);
});

test('types what no key has as text, and clicks where it is told', async () => {
  const { page, input, sent } = await openInput();
  // The emoji is two UTF-16 units but goes out whole, because typing walks the text by code
  // points.
  await input.type('oé😀');
  assert.deepEqual(sent(), ['keyDown o 79 "o"', 'keyUp o 79', 'Input.insertText é', 'Input.insertText 😀']);
  await input.mouseClick(3.5, 4);
  const [x, y, left] = [3.5, 4, { button: 'left', clickCount: 1 }];
  assert.deepEqual(
    page.debugger.commands.map(({ params }) => params),
    [
      { type: 'mouseMoved', x, y, modifiers: 0 },
      { type: 'mousePressed', x, y, ...left, modifiers: 0 },
      { type: 'mouseReleased', x, y, ...left, modifiers: 0 },
    ],
  );
});

test('a shortcut that fails half way holds no key for what is typed later', async () => {
  const { shell, input, sent } = await openInput();
  shell.answers.command = (_, { key }) => {
    if (key === 'a') throw new Error('refused');
  };
  await assert.rejects(input.press('Control+a'));
  // Drops what the failed shortcut sent. Were Control still held, the `b` would show as
  // `rawKeyDown b 66 2`.
  sent();
  await input.press('b');
  assert.deepEqual(sent(), ['keyDown b 66 "b"', 'keyUp b 66']);
});

test('what makes the page ask the user something is done, and ends once the user has answered', async () => {
  const { shell, page, input, sent } = await openInput();
  const answered = Promise.withResolvers<void>();
  shell.answers.command = (_, { type }) => {
    if (type === 'keyUp') return {};
    page.debugger.events.emit('message', { method: 'Page.javascriptDialogOpening', params: {} });
    return answered.promise;
  };
  await input.press('Enter');
  await input.mouseClick(1, 1);
  // Two are the key's down and up, two the mouse's move and press. The release is still held back,
  // as the click waits for the first two to be answered.
  assert.equal(sent().length, 4);
  answered.resolve();
  // Gives the waiting click its turn to send the release.
  await new Promise(setImmediate);
  assert.equal(sent().length, 1);
});

test('a key that is asked about cannot be changed', () => {
  // The change must stay in the returned object, or every later press of Space would type an `x`.
  keyDescriptor('Space').text = 'x';
  assert.deepEqual(keyDescriptor('Space'), { key: ' ', code: 'Space', keyCode: 32, text: ' ' });
});
