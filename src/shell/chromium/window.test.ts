/*
 * Checks `ChromiumWindow` against a real engine: without a screen for size, full screen and
 * closing, and on an Xvfb display for a close request as a window manager sends it. `openWindow`
 * starts an engine for each test and registers its end. The browser applies changes in its own
 * time, so the tests look repeatedly with `until` instead of reading once.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startTestEngine, until } from './testing.ts';
import { openTestDisplay } from './testing-display.ts';
import { ChromiumWindow } from './window.ts';

const OPTIONS = { width: 1000, height: 700, minWidth: 900, minHeight: 600, title: 'Test window' };

async function openWindow(t: TestContext, options?: { headless: boolean }) {
  const { engine, close } = await startTestEngine(options);
  t.after(close);
  const window = new ChromiumWindow(engine, OPTIONS);
  await engine.host.call('canHoldViews'); // the page has its options by now
  const { protocol, hostTarget } = engine;
  // Asks the browser anew at each call, so that `until` sees the change.
  const place = () => protocol.send('Browser.getWindowForTarget', { targetId: hostTarget.targetId });
  const size = async () => {
    const { width, height } = (await place()).bounds;
    return `${width} × ${height}`;
  };
  return { protocol, window, place, size };
}

test('the window has its size, keeps a least one, fills the screen and comes back', async (t) => {
  const { protocol, window, place, size } = await openWindow(t);
  await until(async () => (await size()) === '1000 × 700');

  const { windowId } = await place();
  // 950 is above the least width of 900 and stays; 200 is below the least height of 600 and is
  // raised to it.
  await protocol.send('Browser.setWindowBounds', { windowId, bounds: { width: 950, height: 200 } });
  await until(async () => (await size()) === '950 × 600');

  const heard: string[] = [];
  for (const event of ['enterFullScreen', 'leaveFullScreen', 'closed'] as const)
    window.on(event, () => heard.push(event));
  window.setFullScreen(true);
  await until(() => window.isFullScreen);
  window.setFullScreen(false);
  await until(() => !window.isFullScreen);
  window.close();
  // Nothing is awaited after `close()`, so 'closed' has to be heard before it returns.
  assert.deepEqual(heard, ['enterFullScreen', 'leaveFullScreen', 'closed']);
  assert.ok(window.isDestroyed);
});

/**
 * A program that is missing shows up in `error`; the exit code does not matter.
 */
const hasXvfb = spawnSync('Xvfb', ['-help']).error === undefined;

test('its close button asks, and the program may refuse', { skip: !hasXvfb && 'there is no Xvfb' }, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  process.env.DISPLAY = display.name;
  const { window } = await openWindow(t, { headless: false });
  let asked = 0;
  window.on('close', (request) => {
    if (++asked === 1) request.refuse();
  });
  await display.closeWindows();
  await until(() => asked === 1);
  // Nothing happens after a refusal that could be waited for, so a wrongly closed window gets some
  // time to show.
  await sleep(100);
  assert.ok(!window.isDestroyed);
  await display.closeWindows();
  await until(() => window.isDestroyed);
  assert.equal(asked, 2);
});
