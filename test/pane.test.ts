/*
 * Drives the demo app in a visible window on a test display and checks how a web page fits into
 * the interface around it. One test walks through a table of layout changes and polls after each
 * until the page is where it should be. The other closes pages with and without unsaved text and
 * follows the tabs. Two documents are watched: `window` holds the element that shows the page and
 * the question boxes, `ui` holds the tabs, the address field and the pane. Input through the
 * display takes effect later, so steps wait for a visible result before they go on.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { findWindow, openChat } from './on-screen.ts';

/** A new page may need a new process, for which a busy machine takes seconds. */
const LIMIT_MS = 40_000;

/**
 * The tests put the app on a display of their own through DISPLAY, so on other platforms they are
 * reported as skipped.
 */
const skip = process.platform !== 'linux';

test('a web page lies exactly in its pane, and out of the way of what opens over it', { skip }, async () => {
  const site = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end('<title>Site</title>'),
  );
  // Port 0 lets the system choose a free port, which is known only after 'listening'.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const display = await openTestDisplay();
  try {
    // `await using` disposes of the app when the try block is left, which is before `finally` ends
    // the display it draws on.
    await using app = await startApp({ mode: 'demo', headless: false, env: { DISPLAY: display.name } });
    const window = await app.window();
    const ui = await app.view('http://localhost:');
    await openChat(ui);
    await display.input('key', 'ctrl+t');
    await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
    await ui.type(address);
    await ui.press('Enter');
    await ui.waitFor('document.querySelector(".web-page")', LIMIT_MS);

    const press = (name: string, selector = 'button') => ui.click(selector, name);
    const onScreen = await findWindow(ui, display);
    const divider = await onScreen('.divider');
    // The offset counts from where the divider was at first, not from the last move. Going from
    // -90 to 10 is thus 100 pixels to the right, and the pane goes from 550 to 450.
    const dragTo = (x: number) => display.input('mousemove', divider.x + x, divider.y);
    const pressKey = (keys: string) => display.input('key', keys);
    const findAddress = async () => {
      await pressKey('ctrl+l');
      await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
    };
    // One press is one zoom step, so the caller has to list each step on the way. A later call
    // goes on from the zoom that the earlier one left: 1.1 and 1.25, then 1.5 and 1.75.
    const enlargeTo = async (...zooms: number[]) => {
      for (const zoom of zooms) {
        await pressKey('ctrl+plus');
        await ui.waitFor(`Math.abs(devicePixelRatio - ${zoom}) < 0.01`);
      }
    };
    const openChatMenu = async () => {
      await press('Add a source');
      await ui.waitFor('document.querySelector(".composer-popover")');
      await ui.evaluate(`platform.call('settings.get', {})`); // main has heard by then if the page is to go
    };
    // Moves the open menu by its style alone, since a click or a key might close it.
    const moveChatMenu = () => ui.evaluate(`document.querySelector('.composer-popover').style.translate = '400px'`);
    // The order matters, as each step starts from what the one before it left: the button pressed
    // before the drag is released after it, and Escape closes the menu just opened. No step
    // expects 'elsewhere'.
    const steps: [name: string, act: () => unknown, place: Place][] = [
      ['opened', () => {}, 'in its pane'],
      ['after a reload', () => reloadUnderMenus(ui), 'in its pane'],
      ['before the drag', () => dragTo(0).then(() => display.input('mousedown', 1)), 'in its pane'],
      ['while the pane grows', () => dragTo(-90).then(() => paneIs(ui, 550)), 'in its pane'],
      ['while the pane shrinks', () => dragTo(10).then(() => paneIs(ui, 450)), 'in its pane'],
      ['after the drag', () => display.input('mouseup', 1), 'in its pane'],
      ['under the menu', () => press('New tab'), 'hidden'],
      ['after the menu', () => ui.press('Escape'), 'in its pane'],
      ['beside a menu of the chat', openChatMenu, 'in its pane'],
      ['under its address beside the menu', findAddress, 'in its pane'],
      ['under that menu', moveChatMenu, 'hidden'],
      ['after that menu', () => ui.press('Escape'), 'in its pane'],
      ['behind the tasks', () => press('Tasks', '[role="tab"]'), 'hidden'],
      ['in front again', () => press('Site', '[role="tab"]'), 'in its pane'],
      ['behind the first tab', () => pressKey('ctrl+1'), 'hidden'],
      ['as the second tab', () => pressKey('ctrl+2'), 'in its pane'],
      ['under its address', findAddress, 'in its pane'],
      ['without the chat', () => press('Maximize workspace'), 'in its pane'],
      ['beside the chat', () => press('Restore workspace'), 'in its pane'],
      ['in a collapsed pane', () => press('Collapse workspace'), 'hidden'],
      ['in an open pane', () => press('Open workspace'), 'in its pane'],
      ['enlarged', () => enlargeTo(1.1, 1.25), 'in its pane'],
      ['under the navigation', () => press('Open navigation menu'), 'hidden'],
      ['after the navigation', () => press('Close navigation menu'), 'in its pane'],
      ['without room beside the chat', () => enlargeTo(1.5, 1.75), 'hidden'],
      ['over the chat', () => press('Open workspace'), 'in its pane'],
      ['closed', () => pressKey('ctrl+w'), 'closed'],
    ];
    for (const [name, act, place] of steps) {
      await act();
      // The time starts after the action, so that what the action itself waited for does not
      // count.
      const deadline = Date.now() + LIMIT_MS;
      // An empty `found` is no place, so the page is looked at least once. Where the place is the
      // same as before, the first look may already pass, which is why actions such as the drags
      // wait for their own effect.
      for (let found = ''; found !== place; await sleep(20)) {
        found = await placeOf(address, window, ui);
        assert.ok(Date.now() < deadline, `${name}: the page is ${found}`);
      }
    }
    await pressKey('Escape');
    await ui.waitFor('!document.querySelector(".layer")');
    await pressKey('ctrl+t'); // opens the workspace, too
    await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
  } finally {
    display.end();
    site.close();
  }
});

test('the user closes a page with something unsaved only on purpose, and changes its address', { skip }, async () => {
  // The title is the path, so the tabs tell which page they hold. The page objects to being closed
  // only while its field has text: /c and /d stay empty and go without a question. `text` is
  // global in the page, and the test calls it from outside.
  const site = createServer(({ url }, response) =>
    response.setHeader('content-type', 'text/html').end(`<title>${url}</title><textarea autofocus></textarea>
      <script>const text = () => document.querySelector('textarea').value;
      addEventListener('beforeunload', (event) => text() && event.preventDefault())</script>`),
  );
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(site.address() as AddressInfo).port}`;
  const display = await openTestDisplay();
  try {
    await using app = await startApp({ mode: 'demo', headless: false, env: { DISPLAY: display.name } });
    const [window, ui] = [await app.window(), await app.view('http://localhost:')];
    // Gives each key its own command within one call: 'ctrl+c', 'ctrl+v' becomes 'key', 'ctrl+c',
    // 'key', 'ctrl+v'.
    const press = (...keys: string[]) => display.input(...keys.flatMap((key) => ['key', key]));
    // Compares the whole list, so a tab too many fails as well. The titles start with a comma
    // because they follow 'Tasks': ',/b,/c' stands for Tasks, /b and /c, and '' for Tasks alone.
    const tabs = (titles: string) =>
      ui.waitFor(`[...document.querySelectorAll('[role="tab"]')].map((it) => it.title).join() === 'Tasks${titles}'`);
    const open = async (path: string) => {
      await press('ctrl+t');
      await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
      await ui.type(`http://${host}${path}`);
      await ui.press('Enter');
      const page = await app.view(`http://${host}${path}`);
      await ui.waitFor(`document.querySelector('[role="tab"][aria-selected="true"]').title === '${path}'`, LIMIT_MS);
      return page;
    };
    /** Presses until the box has gone: it takes no key too early. */
    const answer = async (detail: string, key: string) => {
      // The detail is the title of the page in question, which proves that the box asks about the
      // right page even while another tab is selected.
      await window.waitFor(`document.querySelector('.box .detail')?.innerText === '${detail}'`);
      while (await window.evaluate(`document.querySelector('.box') !== null`)) await press(key);
    };

    await openChat(ui);
    const first = await open('/a');
    await press('ctrl+l');
    await ui.waitFor(`document.activeElement.value === '${host}/a'`);
    await press('ctrl+c', 'ctrl+v');
    await ui.waitFor(`document.activeElement.value === 'http://${host}/a'`);
    await press('ctrl+a');
    // An address without a scheme has to work too, and to open in the same tab: afterwards /b is
    // the one page there, and `first` now stands for it.
    await display.input('type', `${host}/b`);
    await press('Return');
    await tabs(',/b');

    const onScreen = await findWindow(ui, display);
    const { x, y } = await onScreen('.web-page');
    // A press may be repeated before the letter is seen, so the text need only end with it.
    const write = (text: string) =>
      until(async () => {
        await press(text);
        return first.evaluate(`text().endsWith('${text}')`);
      });
    // Chromium lets a page object to its closing only after the user has interacted with it, so
    // the click and the letters come as real input.
    await display.input('mousemove', x, y, 'click', 1);
    await first.click('textarea');
    await write('x');
    await press('ctrl+w');
    await answer('/b', 'Escape');
    await write('y'); // the keyboard is still in the page
    // No field or button of the interface has taken the focus while the box was open.
    assert.equal(await ui.evaluate('document.activeElement.localName'), 'body');
    await open('/c');
    await ui.click('[aria-label="Close page"]'); // of the first page, which is not shown
    await answer('/b', 'Escape');
    await tabs(',/b,/c');
    await press('ctrl+w'); // nothing to lose there
    await tabs(',/b');
    await open('/d');
    // Closing a tab that is not selected must leave the selection alone: Tasks stays selected when
    // /d goes.
    await ui.click('[role="tab"]', 'Tasks');
    await ui.click('.tab:last-child .tab-close');
    await tabs(',/b');
    await ui.evaluate(`platform.call('settings.get', {})`); // by now, all that the closing changes is known
    assert.equal(await ui.evaluate(`document.querySelector('[aria-selected="true"]').title`), 'Tasks');
    await display.closeWindows(); // it would take the page with it
    await window.waitFor(`document.querySelector('.box') !== null`);
    // Escape keeps the window open, and with it the page, which the last question is about. The
    // loop looks again before each press, as in `answer`.
    while (await window.evaluate(`document.querySelector('.box') !== null`)) await press('Escape');
    await ui.click('[aria-label="Close page"]');
    await answer('/b', 'Return');
    await tabs('');
    await ui.waitFor('document.activeElement.title === "Tasks"'); // the focus has not gone with the tab
  } finally {
    display.end();
    site.close();
  }
});

/**
 * 'elsewhere' means visible but not on its pane. It turns up while the layout moves, or in the
 * message of a failure.
 */
type Place = 'in its pane' | 'elsewhere' | 'hidden' | 'closed';

/** Where the user sees the page and can click it. */
async function placeOf(address: string, window: DrivenPage, ui: DrivenPage): Promise<Place> {
  // The pane and the page are measured one after the other, so a moving layout can give a wrong
  // answer once; the caller therefore asks again. The order of the checks counts: a missing
  // element is closed, one covered at its centre is hidden, and only then are the edges compared.
  // A side may differ by 1 pixel: 500.8 fits 500, but 502 does not. Without a pane, a visible page
  // is elsewhere.
  const pane = await ui.evaluate('document.querySelector(".web-page")?.getBoundingClientRect().toJSON()');
  return window.evaluate(`(() => {
    const page = document.querySelector('[src="${address}"]');
    if (!page) return 'closed';
    const box = page.getBoundingClientRect();
    if (document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2) !== page) return 'hidden';
    const pane = ${JSON.stringify(pane ?? null)};
    const isSame = (side) => Math.abs(box[side] - pane[side]) <= 1;
    return pane && ['x', 'y', 'width', 'height'].every(isSame) ? 'in its pane' : 'elsewhere';
  })()`);
}

/** Up to its last moment the old document opens menus, under which no page is shown. */
async function reloadUnderMenus(ui: DrivenPage): Promise<void> {
  // The mark is lost with the old document, so its absence shows that the new one has loaded.
  // Until then, a request to hide the pages goes out every 5 ms, and one of the last may still be
  // under way during the reload.
  await ui.evaluate(`globalThis.isOld = true;
    setInterval(() => void platform.call('browser.viewsHide', {}), 5);
    location.reload()`);
  await ui.waitFor('!globalThis.isOld && document.querySelector(".web-page")', LIMIT_MS);
}

/**
 * `offsetWidth` is a whole number of pixels, so it can be compared exactly.
 */
function paneIs(ui: DrivenPage, width: number): Promise<unknown> {
  return ui.waitFor(`document.querySelector('.pane').offsetWidth === ${width}`);
}
