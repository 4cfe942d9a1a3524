/*
 * Checks on a real display which windows of the browser `closeBrowserWindows` closes and which it
 * leaves. A listener keeps the open pages in `open` and counts new ones in `opened`; both tests
 * share them, along with the engine. Keys come from the display, as a user's would, so the
 * browser's own shortcuts take effect.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { openTestDisplay, type TestDisplay } from '../testing/display.ts';
import { startTestEngine, type TestEngine, until } from '../testing/engine.ts';
import { closeBrowserWindows } from './browser-windows.ts';

const skip = process.platform !== 'linux';
/** What the browser's windows show. */
const open = new Set<string>();
/**
 * `open` is also empty before a window appears; only the count proves that one came and went.
 */
let opened = 0;
let display: TestDisplay;
let engine: TestEngine;

before(async () => {
  if (skip) return;
  display = await openTestDisplay();
  process.env.DISPLAY = display.name;
  engine = await startTestEngine({ headless: false });
  engine.protocol.listen(undefined, ({ method, params }) => {
    if (method === 'Target.targetDestroyed') open.delete(params.targetId);
    else if (method === 'Target.targetCreated' && params.targetInfo.type === 'page') {
      open.add(params.targetInfo.targetId);
      opened++;
    }
  });
  closeBrowserWindows(engine.engine);
});
after(async () => {
  // The hook also runs where the tests are skipped or the start failed, and then there may be
  // nothing to end.
  await engine?.close();
  display?.end();
});

test('a window that a key of the browser opens closes, and the page has the keyboard again', { skip }, async () => {
  const { protocol, host, openPlace } = engine;
  // Forgets the pages counted while the engine started, so that the shortcuts below count from 1.
  opened = 0;
  const place = openPlace(); // nothing in its page catches the keys
  const { sessionId } = await place.open();
  await host.call('showView', place.id, true, 1);
  await host.call('styleView', place.id, { width: '1000px', height: '600px' });
  const url = 'data:text/html,<script>pressed = ""; onkeydown = ({ key }) => (pressed += key)</script>';
  await protocol.send('Page.navigate', { url }, sessionId);
  // Presses the letter repeatedly, since a key may get lost while the page is not ready for it,
  // and stops once the page has recorded it.
  const untilHeard = (letter: string, ...before: (string | number)[]) =>
    until(async () => {
      await display.input(...before, 'key', letter);
      const { result } = await protocol.send('Runtime.evaluate', { expression: 'globalThis.pressed' }, sessionId);
      return result.value?.includes(letter);
    });

  await untilHeard('a', 'mousemove', 300, 300, 'click', 1);
  // Each shortcut adds one window, so `opened` has to reach 1, 2 and 3. Each then gets a letter of
  // its own, b, c or d, which an earlier press cannot have left in the page. No click comes before
  // it: the keyboard has to return by itself.
  for (const [index, key] of ['ctrl+n', 'ctrl+shift+n', 'F1'].entries()) {
    await display.input('key', key);
    await until(() => opened === index + 1 && open.size === 0);
    await untilHeard('bcd'[index]!);
  }
});

test("a page's tools and the preview of what is printed stay open", { skip }, async () => {
  const { protocol } = engine;
  const { hostTarget } = engine.engine;
  const tools = await protocol.send('Target.openDevTools', { targetId: hostTarget.targetId });
  const show = (url: string) => protocol.send('Target.createTarget', { url });
  // The settings are opened last and are expected to close. Their end shows that closing is at
  // work before the other two are checked.
  const [preview, settings] = [await show('chrome://print/'), await show('chrome://settings/')];
  const isOpen = async ({ targetId }: { targetId: string }) => {
    const { targetInfos } = await protocol.send('Target.getTargets');
    return targetInfos.some((it) => it.targetId === targetId);
  };
  await until(async () => !(await isOpen(settings)));
  assert.ok(await isOpen(tools));
  assert.ok(await isOpen(preview));
  for (const { targetId } of [tools, preview]) await protocol.send('Target.closeTarget', { targetId });
  // Leaves the shared set empty, as it was found.
  await until(() => open.size === 0);
});
