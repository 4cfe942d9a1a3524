/*
 * Runs ChromiumWindow against a real engine: its size and full screen, the stacking of its views,
 * closing, focus and context menus. Tests that need a window system or real input open a display
 * of their own and run only on Linux. What happens in the engine or on the display arrives later,
 * so they poll with `until`, while plain assertions check what must hold at once.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay } from '../testing/display.ts';
import { startTestEngine, until } from '../testing/engine.ts';
import { evaluate, startTestPages } from '../testing/pages.ts';
import { WindowPlace } from './places.ts';
import { ChromiumView, type ViewPage } from './view.ts';
import { ChromiumWindow } from './window.ts';

const OPTIONS = { width: 1000, height: 700, minWidth: 900, minHeight: 600, title: 'Test window' };

async function openWindow(t: TestContext, options?: { headless: boolean }) {
  const { engine, close } = await startTestEngine(options);
  t.after(close);
  const window = new ChromiumWindow(engine, OPTIONS);
  await engine.host.call('canHoldViews'); // the page has its options by now
  const { protocol, hostTarget } = engine;
  // Asks the engine itself, so that the tests see the real window and not what ChromiumWindow
  // believes of it.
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
  // The width of 950 is above the least one of 900 and stays, but the height of 200 must be raised
  // to 600.
  await protocol.send('Browser.setWindowBounds', { windowId, bounds: { width: 950, height: 200 } });
  await until(async () => (await size()) === '950 × 600');

  const heard: string[] = [];
  for (const event of ['enterFullScreen', 'leaveFullScreen', 'closed'] as const)
    window.on(event, () => heard.push(event));
  window.setFullScreen(true);
  // Waits for the state to arrive before leaving again, so that both events are heard in turn.
  await until(() => window.isFullScreen);
  window.setFullScreen(false);
  await until(() => !window.isFullScreen);
  window.close();
  // Nothing is awaited after close(), so `closed` must have been told by the time it returns.
  assert.deepEqual(heard, ['enterFullScreen', 'leaveFullScreen', 'closed']);
  assert.ok(window.isDestroyed);
});

test('views lie in their order, with round corners, transparent or not seen', async (t) => {
  const { engine, close } = await startTestEngine();
  t.after(close);
  const { protocol, host, hostTarget } = engine;
  const window = new ChromiumWindow(engine, { ...OPTIONS, width: 1280, height: 800 });

  const covered = new Set<string>();
  // Puts a square of 200 pixels at x, on top of the views added before. Red spans 0 to 200, lime
  // 100 to 300 and the transparent one 200 to 400.
  async function addView(color: string, x: number, transparent = false): Promise<ChromiumView> {
    const place = new WindowPlace(engine, { partition: 'colors', transparent });
    const { sessionId } = await place.open();
    const setCovered = (is: boolean) => (is ? covered.add(color) : covered.delete(color));
    // Of the page only setCovered matters here, and it notes the view's colour. The other methods
    // are there because the view or the window may call them.
    const page = { on() {}, close() {}, setSeen() {}, setCovered } as unknown as ViewPage;
    const view = new ChromiumView(host, place.id, page, transparent);
    view.setBounds({ x, y: 0, width: 200, height: 200 });
    window.addView(view);
    const expression = `document.documentElement.style.background = '${color}'`;
    await protocol.send('Runtime.evaluate', { expression }, sessionId);
    return view;
  }

  /** The colours along the upper edge and in the middle of the row of views, as the user sees them. */
  async function colors(...points: [x: number, y: number][]): Promise<string> {
    const { data } = await protocol.send('Page.captureScreenshot', {}, hostTarget.sessionId);
    // The host page decodes the picture and reads its pixels. The first three bytes of a pixel
    // turn into a key such as '255,0,0', and any colour without a name is 'none'.
    const expression = `(async () => {
      const image = Object.assign(new Image(), { src: 'data:image/png;base64,${data}' });
      await image.decode();
      const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
      context.drawImage(image, 0, 0);
      const names = { '255,0,0': 'red', '0,255,0': 'lime', '0,0,255': 'blue' };
      return ${JSON.stringify(points)}.map(([x, y]) => names[context.getImageData(x, y, 1, 1).data.slice(0, 3)] ?? 'none').join(' ');
    })()`;
    const command = { expression, awaitPromise: true, returnByValue: true };
    return (await protocol.send('Runtime.evaluate', command, hostTarget.sessionId)).result.value;
  }

  const red = await addView('red', 0);
  const lime = await addView('lime', 100);
  await addView('transparent', 200, true);
  lime.setCornerRadius(50);
  // Alone, shared, shared with the transparent one, and the round corner between them.
  const points: [number, number][] = [
    [50, 100],
    [150, 100],
    [250, 100],
    [102, 2],
  ];
  // Lime lies above red where they share, and shows through the transparent one at 250. At (102,
  // 2) its corner is cut off by the radius of 50, so red is seen there.
  await until(async () => (await colors(...points)) === 'red lime lime red');
  // Adding a view that is already there moves it to the top: now red wins at 150. At 250 lime
  // stays, since red ends at 200.
  window.addView(red);
  await until(async () => (await colors(...points)) === 'red red lime red');
  // Position 0 is the bottom, which brings back the first picture.
  window.addView(red, 0);
  await until(async () => (await colors(...points)) === 'red lime lime red');
  red.setVisible(false);
  await until(async () => (await colors(...points)) === 'none lime lime none');

  assert.deepEqual([...covered], []);
  red.setBounds({ x: 150, y: 0, width: 100, height: 100 });
  // Red now spans 150 to 250 and lies wholly within lime's 100 to 300. This is checked without
  // waiting, as the bounds' change is worked out within the call.
  assert.deepEqual([...covered], ['red']);
  red.setBounds({ x: 250, y: 0, width: 50, height: 100 });
  // Red, at 250 to 300, is still within lime and also within the transparent one. With lime hidden
  // only the latter lies over it, and that covers nothing.
  lime.setVisible(false);
  assert.deepEqual([...covered], [], 'something is seen through a transparent one');
});

test('each frame shows something new for as long as pictures are taken, also one right after the other', async (t) => {
  const { engine, close } = await startTestEngine();
  t.after(close);
  // Painting is stopped and started again without a pause, which must not leave it stopped. Then
  // the opacity of `pixel` is noted in six frames, and those equal to the one before are counted.
  // The first has none before it and never counts.
  const expression = `(async () => {
    for (const isWanted of [true, false, true]) host.keepPainting(isWanted);
    const shown = [];
    while (shown.length < 6) {
      await new Promise(requestAnimationFrame);
      shown.push(pixel.style.opacity);
    }
    return shown.filter((it, at) => it === shown[at - 1]).length;
  })()`;
  const command = { expression, awaitPromise: true, returnByValue: true };
  const { result } = await engine.protocol.send('Runtime.evaluate', command, engine.hostTarget.sessionId);
  assert.equal(result.value, 0);
});

test('its close button asks, and the program may refuse', { skip: process.platform !== 'linux' }, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  process.env.DISPLAY = display.name;
  const { window } = await openWindow(t, { headless: false });
  let asked = 0;
  // Only the first request is refused; the second is left to take its course and closes the
  // window.
  window.on('close', (request) => {
    if (++asked === 1) request.refuse();
  });
  await display.closeWindows();
  await until(() => asked === 1);
  // Gives a window that closes in spite of the refusal the time to do so, or the next check would
  // pass too early.
  await sleep(100);
  assert.ok(!window.isDestroyed);
  await display.closeWindows();
  await until(() => window.isDestroyed);
  assert.equal(asked, 2);
});

test('it fits the screen, and pictures of its pages come also while it is minimized', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  process.env.DISPLAY = display.name;
  const shell = await startTestPages((_, response) => response.end('<!doctype html>Page'), { headless: false });
  t.after(() => shell.close());
  // Even the least width of 1500 exceeds the screen's 1400, and the screen must win.
  const large = { width: 2000, height: 1200, minWidth: 1500, minHeight: 600, title: 'Large window' };
  new ChromiumWindow(shell.engine, large);

  const view = shell.openView();
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  // The view is not added to the window here, so it gets its order by hand; without one it would
  // not be shown.
  view.setOrder(1);
  await view.page.load(shell.site);
  const { protocol, hostTarget } = shell.engine;
  const place = async () =>
    (await protocol.send('Browser.getWindowForTarget', { targetId: hostTarget.targetId })).bounds;
  await until(async () => (await place()).width === 1400);
  assert.ok((await place()).height! <= 900);
  await view.page.capture(); // a window minimized before it has drawn its new size would draw nothing more
  await display.minimizeWindows();
  await until(async () => (await place()).windowState === 'minimized');
  // Several in a row, since a single picture could come from a frame drawn before the window was
  // minimized.
  for (let count = 0; count < 3; count++) assert.ok((await view.page.capture()).length > 0);
});

test('it tells when the user goes to another program and returns, whichever view has the keyboard', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  process.env.DISPLAY = display.name;
  const { engine, openPlace, close } = await startTestEngine({ headless: false });
  t.after(close);
  const window = new ChromiumWindow(engine, OPTIONS);
  const place = openPlace();
  await place.open();
  await engine.host.call('showView', place.id, true, 1);
  // Puts the keyboard into a page inside the window, not the host page, since focus must be told
  // from there too.
  await place.focus();
  const heard: string[] = [];
  for (const event of ['focus', 'blur'] as const) window.on(event, () => heard.push(event));
  const own = await display.input('getwindowfocus');
  const [root] = (await display.input('search', '--maxdepth', 0, '--name', '.*')).split('\n');

  // Giving the focus to the root window stands for going to another program; `own` gets it back
  // afterwards.
  await display.input('mousemove', 1399, 899, 'windowfocus', root!);
  await until(() => heard.length > 0);
  await display.input('windowfocus', own);
  await until(() => heard.length > 1);
  // Exactly one of each, in this order.
  assert.deepEqual(heard, ['blur', 'focus']);
});

test('a menu in a frame opens at the pointer, also when the user has zoomed the window', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const display = await openTestDisplay();
  t.after(() => display.end());
  process.env.DISPLAY = display.name;
  const shell = await startTestPages((_, response) => response.end('<!doctype html>'), { headless: false });
  t.after(shell.close);
  const window = new ChromiumWindow(shell.engine, {
    width: 1280,
    height: 800,
    minWidth: 9,
    minHeight: 6,
    title: 'Test',
  });
  const view = shell.openView();
  view.setBounds({ x: 0, y: 0, ...window.contentSize() });
  window.addView(view);
  await view.page.load(shell.site);
  const points: { x: number; y: number }[] = [];
  view.page.on('contextMenu', (menu) => points.push(menu));
  // Right-clicks at the same spot until a menu is reported, as a page that is not drawn yet may
  // miss a click. Older points are cleared first, so that the answer belongs to the present page
  // and zoom.
  const ask = async () => {
    points.length = 0;
    await until(async () => {
      await display.input('mousemove', 600, 400, 'click', 3);
      return points.length > 0;
    });
    return points[0]!;
  };
  await ask(); // the window has the keyboard now
  await display.input('key', 'ctrl+minus', 'key', 'ctrl+minus', 'key', 'ctrl+minus');
  await until(() => evaluate(view.page, 'devicePixelRatio === 0.75'));
  const inPage = await ask();
  // The frame fills the page without a border, so the same pointer position must give the same
  // point with and without it.
  const frame = '<iframe src="/" style="position: fixed; inset: 0; width: 100%; height: 100%; border: 0">';
  await evaluate(view.page, `document.body.innerHTML = '${frame}'; 0`);
  // A new frame first holds an empty document that may also count as complete, so its address is
  // compared too.
  await until(() =>
    evaluate(view.page, 'frames[0].location.href === location.href && frames[0].document.readyState === "complete"'),
  );
  await until(async () => {
    const inFrame = await ask();
    // Allows for rounding only. A mix-up of scales would be far off: at a zoom of 0.75, 600 on the
    // screen is 800 in the page.
    return Math.hypot(inFrame.x - inPage.x, inFrame.y - inPage.y) < 3;
  });
});
