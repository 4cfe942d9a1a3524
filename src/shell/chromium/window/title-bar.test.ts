/*
 * Drives a visible window on a test display with real pointer and key input, and checks what
 * followTitleBar and its page script bring about together. Clicks show where the page feels the
 * pointer and where the window takes it for moving. The header's padding shows the room left for
 * the window's buttons, and the host page's theme colour shows what it has heard of the page's
 * colour.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages } from '../testing/pages.ts';
import { ChromiumWindow } from './window.ts';

/**
 * The header can be dragged over its whole width, but for the button from x = 200 to 250 and the
 * dialog, which starts at 400 once it is shown. Each press notes the name of the element that felt
 * it.
 */
const PAGE = `<!doctype html>
  <style>
    body { margin: 0; background: rgb(200 100 50) }
    main { height: 600px }
    header { height: 40px; padding-right: var(--window-buttons-width); app-region: drag }
    button { position: absolute; left: 200px; top: 0; width: 50px; height: 40px; app-region: no-drag }
    dialog { left: 400px; top: 0; width: 100px; height: 200px; margin: 0 }
  </style>
  <header><button></button></header><dialog></dialog><main></main>
  <script>
    felt = [];
    addEventListener('mousedown', ({ target }) => felt.push(target.localName));
  </script>`;

test('the window is moved by the title bar of its page, but not by what lies in it or above it, and has its colour', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  // Set before the engine starts, since a process takes its environment at its start.
  process.env.DISPLAY = display.name;
  const shell = await startTestPages((_, response) => response.end(PAGE), { headless: false });
  t.after(shell.close);
  const window = new ChromiumWindow(shell.engine, {
    width: 1280,
    height: 800,
    minWidth: 9,
    minHeight: 6,
    title: 'Test',
  });
  const view = shell.openView();
  const fill = () => view.setBounds({ x: 0, y: 0, ...window.contentSize() });
  window.on('resize', fill);
  fill();
  window.addView(view);
  await view.page.load(shell.site);

  /** What in the page feels the pointer there. Where the window can be moved, nothing does. */
  async function press(x: number, y = 25): Promise<unknown> {
    await evaluate(view.page, 'felt = []');
    await display.input('mousemove', x, y, 'click', 1);
    // A second click, down in main, marks the end: once it is felt, the first has arrived or was
    // taken by the window. So felt[0] names the element at the first point, or main if nothing
    // there felt it.
    await until(async () => {
      await display.input('mousemove', x, 300, 'click', 1);
      return evaluate(view.page, 'felt.includes("main")');
    });
    return evaluate(view.page, 'felt[0]');
  }
  const roomForButtons = (width: number) =>
    until(() =>
      evaluate(view.page, `parseInt(getComputedStyle(document.querySelector('header')).paddingRight) === ${width}`),
    );

  await until(async () => (await press(225)) === 'button'); // a page that is not drawn yet feels nothing
  await until(async () => (await press(430)) === 'main');
  assert.equal(await press(225), 'button');
  await evaluate(view.page, 'document.querySelector("dialog").show()');
  await until(async () => (await press(430)) === 'dialog');
  // 330 lies between the button and the dialog, so the dialog's hole must not take the whole
  // header.
  assert.equal(await press(330), 'main');

  // The window hears of a new control before the user can click it.
  const first = await view.page.runScript(`(async () => {
    const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
    const known = await titleBar.next('');
    await sleep(300);
    document.querySelector('button').style.width = '60px';
    return Promise.race([titleBar.next(known).then(() => 'heard'), sleep(50)]);
  })()`);
  // The 300 ms of rest exceed the script's pause of 100 ms, so its next look is due at once and
  // must win against the sleep of 50 ms.
  assert.equal(first, 'heard');

  await roomForButtons(96);
  // The window's buttons do not shrink with the page.
  for (let step = 0; step < 5; step++) await display.input('key', 'ctrl+minus');
  // Five steps out halve the page, and 96 / 0.5 is 192.
  await roomForButtons(192);
  // The header is now only 20 pixels high on the screen, so the usual 25 would miss it.
  await until(async () => (await press(350, 10)) === 'main');
  await display.input('key', 'ctrl+0');
  await roomForButtons(96);

  const { protocol, host, engine } = shell;
  const inHost = async (expression: string) =>
    (await protocol.send('Runtime.evaluate', { expression }, engine.hostTarget.sessionId)).result.value;
  const edgeIs = (color: string) =>
    until(async () => (await inHost(`document.querySelector('[name="theme-color"]').content`)) === color);
  await edgeIs('rgb(200,100,50)');
  assert.equal(await inHost('getComputedStyle(floating.layer).colorScheme'), 'light'); // whatever the system's is
  const layer = '<div style="position: fixed; inset: 0; background: rgb(0 0 0 / 50%)">';
  await evaluate(view.page, `document.body.insertAdjacentHTML('beforeend', '${layer}')`);
  // The layer lets half of the light through: 200, 100 and 50 become 100, 50 and 25.
  await edgeIs('rgb(100,50,25)');
  await host.call('openBox', 'box', {
    kind: 'info',
    title: '',
    message: '',
    buttons: ['OK'],
    defaultId: 0,
    cancelId: 0,
  });
  // The box in the host page darkens the halved colour once more, to 0.6 of it: 100 becomes 60.
  await edgeIs('rgb(60,30,15)');
  await host.call('closeBox', 'box');

  window.setFullScreen(true);
  await roomForButtons(0);
});
