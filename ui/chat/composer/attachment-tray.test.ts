/*
 * Tests the tray with a fake copy and a fake check, then the naming of pasted texts and the
 * display of sizes. The tests act through the tray's methods and read the outcome from its store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageCheckResult } from '../../../src/shared/platform-contracts/image-check.ts';
import { formatByteSize, pasteAsFile } from './attached-files.ts';
import { AttachmentTray } from './attachment-tray.ts';

const READY: ImageCheckResult = { state: 'ready', hiddenText: 1, hiddenFaces: 0, facesChecked: true };
const file = (name: string, type = '') => new File(['x'], name, { type });

/**
 * The set of broken names is handed back, so a test can empty it and let a retry succeed.
 */
function openTray({ broken = new Set<string>(), check = async () => READY } = {}) {
  const copy = async ({ name }: File) => {
    if (broken.has(name)) throw new Error('in use');
    return `/references/attachments/1/${name}`;
  };
  const tray = new AttachmentTray({ copy, check });
  return { tray, broken, names: () => tray.state.getState().list.items.map(({ name }) => name) };
}

test('a file that cannot be added keeps no other away, and can be tried again unless it is too large', async () => {
  const { tray, broken, names } = openTray({ broken: new Set(['b', 'large']) });
  // The fake copy ignores sizes, so this name must be broken as well: the tray looks at the size
  // after a copy has failed.
  const large = new File([new Uint8Array(4_194_305)], 'large');
  await tray.add([file('a'), large, file('b'), file('c')]);
  const { failed, tooLarge, adding } = tray.state.getState();
  assert.deepEqual([names(), failed.map((it) => it.file.name), tooLarge, adding], [['a', 'c'], ['b'], ['large'], []]);
  broken.clear();
  await tray.retry();
  assert.deepEqual([names(), tray.state.getState().failed], [['a', 'c', 'b'], []]);
});

test('only the last removal can be undone, and its file comes back where there is room', async () => {
  const { tray, names } = openTray();
  await tray.add(['a', 'b', 'c'].map((name) => file(name)));
  const path = (name: string) => `/references/attachments/1/${name}`;
  tray.remove(path('a'));
  // The list is b, c by now, so c is remembered with index 1. Once b is sent the list is empty,
  // and the splice at 1 puts c at the end. The second restore finds nothing remembered.
  tray.remove(path('c'));
  tray.clearSent([path('b')]);
  tray.restore();
  assert.deepEqual(names(), ['c']);
  tray.restore();
  assert.deepEqual(names(), ['c']);
});

test('a check that ends after the removal still counts once the image is back', async () => {
  const { promise, resolve } = Promise.withResolvers<ImageCheckResult>();
  const { tray } = openTray({ check: () => promise });
  await tray.add([file('a.JPG')]);
  const { path, check } = tray.state.getState().list.items[0]!;
  assert.equal(check?.state, 'checking');
  tray.remove(path);
  resolve(READY);
  await promise;
  // The tray stores the result some promise steps after the check resolves; this turn of the event
  // loop lets them run.
  await new Promise(setImmediate);
  tray.restore();
  assert.deepEqual(tray.state.getState().list.items[0]?.check, READY);
});

test('a long pasted text becomes a file, and text again', async () => {
  const { tray, names } = openTray();
  assert.equal(tray.paste('x'.repeat(2000)), false);
  // The third word would push the title past 60 characters, so "Dear all" is left.
  const text = `Dear all, ${'x'.repeat(2000)}`;
  assert.equal(tray.paste(text), true);
  // The paste reports at once and gives no promise for the copy, so the test waits for the name.
  while (names().length === 0) await new Promise(setImmediate);
  assert.deepEqual(names(), ['Dear all.txt']);
  assert.equal(tray.takeText('/references/attachments/1/Dear all.txt'), text);
  assert.deepEqual([names(), tray.state.getState().toast], [[], null]);
});

for (const [text, name] of [
  ['-'.repeat(2001), 'Pasted text.txt'],
  ['x'.repeat(2001), `${'x'.repeat(60)}.txt`],
  [`one two three four five six seven ${' '.repeat(2000)}`, 'one two three four five six.txt'],
] as const) {
  test(`a pasted text is called ${name.slice(0, 20)}`, () => assert.equal(pasteAsFile(text)?.name, name));
}

test('sizes', () => {
  // The unit is chosen before rounding: 1048575 is below 1 MB, and 1023.999 KB rounds to 1024.
  const sizes = [0, 1, 1023, 1024, 1536, 1048575, 1048576].map(formatByteSize);
  assert.deepEqual(sizes, ['0 bytes', '1 byte', '1023 bytes', '1 KB', '1.5 KB', '1024 KB', '1 MB']);
});
