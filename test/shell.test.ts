/*
 * Drives one demo program in a real window on a test display and checks its sidebar, app views,
 * workspace and pending requests. Pointer input goes through the display wherever the real path of
 * the mouse matters, and through the page elsewhere. All tests share the program, its interface
 * page and the window corner that is measured once at the start. They also follow on from each
 * other: the divider test, for one, reads its conversation from the chat that the test before it
 * has left open.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay, type TestDisplay } from '../src/shell/chromium/testing/display.ts';
import { ask } from './ask.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { installApp } from './install-app.ts';

const skip = process.platform !== 'linux';
/** For what a busy machine does slowly: a new process, and the packages that the development server bundles first. */
const LOADED_MS = 60_000;
/** A request that has just come or moved ignores clicks for a shorter time. */
const READING_MS = 600;

let display: TestDisplay;
let app: App;
let ui: DrivenPage;
/** Of the window's content on the screen. */
let corner: { x: number; y: number };

before(async () => {
  if (skip) return;
  display = await openTestDisplay();
  // Node reads NODE_OPTIONS at its start, so the scripted model is loaded ahead of the program's
  // own code. The path is absolute because the program may run in another folder.
  const env = { DISPLAY: display.name, NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}` };
  app = await startApp({ mode: 'demo', headless: false, env });
  ui = await app.view('http://localhost:');
  // The frame is taken to be as thick at the bottom as at the sides, and the rest of the extra
  // height lies on top. A window at 100, 50 that is 1010 by 740 outside and 1000 by 700 inside has
  // sides of 5, so its content begins at 105, 85.
  corner = await (await app.window()).evaluate(`(() => {
    const side = (outerWidth - innerWidth) / 2;
    return { x: screenX + side, y: screenY + outerHeight - innerHeight - side };
  })()`);
  await ui.waitFor(`document.querySelector('.conversation')`, LOADED_MS);
});
// Runs after a failed test too, so a narrow width never leaks into the next one. Where the set-up
// was skipped there is no page to ask.
afterEach(() => ui?.send('Emulation.clearDeviceMetricsOverride'));
// The program goes first, because its window lives on the display.
after(async () => {
  await app?.stop();
  display?.end();
});

const path = () => ui.evaluate<string>('location.pathname');
const focusIsOn = (name: string) => ui.waitFor(`document.activeElement.ariaLabel === ${JSON.stringify(name)}`);

/** Where the user's pointer must be to lie on it once it has come to rest. */
async function placeOf(selector: string): Promise<{ x: number; y: number }> {
  // Compares the middle of the element across two animation frames and gives it only when it has
  // not moved. While the element is missing, both places are undefined and so is the answer, which
  // keeps the wait going.
  const { x, y } = await ui.waitFor<{ x: number; y: number }>(`(async () => {
    const middle = () => {
      const box = document.querySelector(${JSON.stringify(selector)})?.getBoundingClientRect();
      return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
    };
    const before = middle();
    for (const _ of 'ab') await new Promise(requestAnimationFrame);
    const now = middle();
    return now?.x === before?.x && now?.y === before?.y && now;
  })()`);
  // Turns a place in the page into one on the screen: with the corner at 105, 85, a middle at 30,
  // 200 becomes 135, 285.
  return { x: corner.x + x, y: corner.y + y };
}

function resize(width: number): Promise<unknown> {
  // Changes only the size that the page believes it has. The real window keeps its own, and the
  // hook after each test takes this back.
  return ui.send('Emulation.setDeviceMetricsOverride', { width, height: 700, deviceScaleFactor: 1, mobile: false });
}

test('the collapsed sidebar shows a name above everything, and the pointer may go on to it', { skip }, async () => {
  const phone = await placeOf('.rail [aria-label="Phone"]');
  await display.input('mousemove', phone.x, phone.y);
  while (!(await app.views()).some(({ title }) => title === 'Sidebar label')) await sleep(50); // a new process
  const label = await app.view('Sidebar label');
  const isOpen = async () => (await path()) === '/remote-access';
  // A busy machine can notice only after the label has gone that the pointer is on it. The user tries again.
  for (let attempt = 1; attempt <= 5 && !(await isOpen()); attempt++) {
    // Each attempt begins on the item again, since the last one has left the pointer beside it.
    await display.input('mousemove', phone.x, phone.y);
    // The view of the label can exist while it is hidden or still shows something else, so text,
    // visibility and height must agree before the pointer moves on.
    const isShown = 'document.body.innerText === "Phone" && !document.hidden && innerHeight === 34';
    await label.waitFor(isShown, LOADED_MS);
    // Goes from the middle of the item to the label on its right. The click then has to land on
    // the label and still open the item's screen.
    await display.input('mousemove', phone.x + 50, phone.y);
    await display.input('click', 1);
    // Gives the click about a second, 20 times 50 ms, before the next attempt.
    for (let wait = 0; wait < 20 && !(await isOpen()); wait++) await sleep(50);
  }
  assert.ok(await isOpen());
  await ui.waitFor(`!document.querySelector('.rail-flyout')`);

  // Focus from the keyboard brings up the label as well. Escape must take it away without opening
  // Settings, which the path below confirms.
  await ui.evaluate(`document.querySelector('.rail [aria-label="Settings"]').focus()`);
  await label.waitFor('document.body.innerText === "Settings"');
  await ui.press('Escape');
  await ui.waitFor(`!document.querySelector('.rail-flyout')`);
  assert.equal(await path(), '/remote-access');
});

test('a pressed item of the collapsed sidebar shows no name, which would take the release from it', {
  skip,
}, async () => {
  const profile = await placeOf('.rail [aria-label="Profile"]');
  await display.input('mousemove', profile.x, profile.y, 'mousedown', 1);
  // The focus proves that the press has arrived. Without it, a missing name could just mean that
  // nothing has happened yet.
  await ui.waitFor(`document.activeElement.ariaLabel === 'Profile' && !document.querySelector('.rail-flyout')`);
  await display.input('mouseup', 1);
});

test('a view of an app stays open behind other screens until the app changes', { skip }, async () => {
  // The title is all that tells one version of the app from the next, and it is how the view is
  // found below.
  const titled = (title: string) => `export const mount = () => { document.title = '${title}'; return () => {}; }`;
  const window = await app.window();
  // Asks the window's page which element lies on top at the middle of the view. A view that is
  // gone fulfils neither case, so waiting for false also proves that it still exists behind the
  // other screen.
  const seen = (isSeen: boolean) =>
    window.waitFor(`(() => {
      const view = document.querySelector('[src*="zivra-app"]');
      const { x, y, width, height } = view?.getBoundingClientRect() ?? {};
      return view && (document.elementFromPoint(x + width / 2, y + height / 2) === view) === ${isSeen};
    })()`);
  await installApp(ui, 'notes', titled('First notes'));
  await ui.click('.rail a', 'notes');
  const view = await app.view('First notes');
  await seen(true);
  await ui.click('.rail a', 'Settings');
  await seen(false);
  await ui.click('.rail a', 'notes');
  await seen(true);
  assert.equal(await view.evaluate('document.title'), 'First notes'); // it is still the same

  await resize(900);
  await ui.click('button', 'Open navigation menu');
  await seen(false);
  await ui.press('Escape');
  await seen(true);

  // Installing under the same name replaces the app. Its view must then show the new code, and the
  // old view must be gone.
  await installApp(ui, 'notes', titled('New notes'));
  const changed = await app.view('New notes');
  await seen(true);
  assert.ok(!(await app.views()).some(({ title }) => title === 'First notes'));

  changed.send('Page.crash').catch(() => {}); // it does not live to answer
  await window.waitFor(`!document.querySelector('[src*="zivra-app"]')`);
  const { x, y } = await placeOf('.app-view:not([hidden]) .app-view-place');
  // The page can hear of the pointer before main has heard of the crash.
  while (!(await ui.evaluate(`document.querySelector('.app-view:not([hidden]) button') !== null`))) {
    // Two moves in one go make sure that the pointer really moves in each round, even when it
    // already lies on the first place.
    await display.input('mousemove', x, y, 'mousemove', x + 9, y);
    await sleep(50);
  }
  await ui.click('.app-view button', 'Try again');
  await seen(true);

  // pushState tells nobody of the new address, so the event that the interface listens for is sent
  // by hand.
  await ui.evaluate(`history.pushState({}, '', '/apps/notes/other'); dispatchEvent(new PopStateEvent('popstate'))`);
  await ui.click('a', 'Open app details');
  await ui.waitFor(`location.pathname === '/apps/notes'`); // its screen is loaded first
});

test('a narrow window opens the sidebar and the workspace over the screen', { skip }, async () => {
  await ui.click('.rail a', 'Chat');
  await focusIsOn('Message'); // the chat is open, so no change of the page closes what is opened now
  await resize(700);
  await ui.click('button', 'Open navigation menu');
  await ui.waitFor(`document.activeElement.textContent === 'Chat'`);
  await ui.press('Escape');
  await focusIsOn('Open navigation menu');

  await ui.click('button', 'Open workspace');
  await ui.waitFor(`document.querySelector('.layer [aria-label="Workspace"]')`);
  await ui.click('button', 'New tab');
  const { x, y } = await ui.waitFor<{ x: number; y: number }>(
    `document.querySelector('.add-menu')?.getBoundingClientRect().toJSON()`,
  );
  await ui.clickAt(x + 3, y + 40); // between the items and the edge
  await ui.press('Escape');
  await focusIsOn('New tab'); // only the menu has closed
  // A click beside the opened layer closes it and must give the focus back to the button that
  // opened it.
  await ui.clickAt(20, 300);
  await focusIsOn('Open workspace');
  await ui.click('button', 'Open workspace');
  // The window grows wide while the workspace is open, so the workspace has to move from the layer
  // into the content instead of closing.
  await ui.send('Emulation.clearDeviceMetricsOverride');
  await ui.waitFor(`!document.querySelector('.layer') && document.querySelector('.content [aria-label="Workspace"]')`);
});

test('the user drags the divider over a web page, and the agent closes the workspace', { skip }, async () => {
  const site = createServer((_request, response) => response.end('<title>Page</title>'));
  // Port 0 lets the system choose a free one, which is read from the server afterwards.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const conversationId = (await path()).replace('/chat/', '');
  const paneWidth = () => ui.evaluate<number>(`document.querySelector('.pane-place').offsetWidth`);
  try {
    await ask(ui, conversationId, [`open_page {"url":"${url}"}`]);
    const page = await app.view(url);
    await page.waitFor('innerWidth > 400'); // it has its place in the pane
    const { x, y } = await placeOf('.divider');
    const width = await paneWidth();
    await display.input('mousemove', x, y, 'mousedown', 1);
    await ui.waitFor(`document.querySelector('.divider:active')`); // no hand moves on before, even on a busy machine
    await display.input('mousemove', x + 9, y, 'mousemove', x + 20, y, 'mouseup', 1);
    // The pane lies right of the divider, so 20 pixels to the right take 20 from it, but never
    // below 440: a width of 500 becomes 480, and 450 becomes 440.
    await ui.waitFor(`document.querySelector('.pane-place').offsetWidth === ${Math.max(width - 20, 440)}`);
    await page.waitFor(`innerWidth < ${width - 10}`);

    await ui.evaluate(`document.querySelector('.divider').focus()`);
    // Home takes the divider to the end of its range where the pane is narrowest, the same 440
    // that limits the drag.
    await ui.press('Home');
    await ui.waitFor(`document.querySelector('.divider').ariaValueNow === '440'`);

    const add = async (what: string) => {
      await ui.click('button', 'New tab');
      await ui.click('[role=menuitem]', what);
    };
    await add('File');
    // Leaving the chat removes the pane, and coming back must build it again with the tab that was
    // selected.
    await ui.click('.rail a', 'Settings');
    await ui.waitFor(`!document.querySelector('.pane')`);
    await ui.click('.rail a', 'Chat');
    await ui.waitFor(`document.querySelector('.web-page')`); // and no longer the files to pick from
    await add('Web page'); // the pages of the agent come before it

    await ui.waitFor(`document.querySelector('.rail-collapsed')`);
    // The order counts: read_screen comes last, so its answer is the last message and shows the
    // path after the other two calls.
    const calls = ['set_sidebar {"expanded":true}', 'set_workspace_open {"open":false}', 'read_screen'];
    const { messages } = await ask(ui, conversationId, calls);
    assert.match(messages.at(-1)!.text, new RegExp(`"path":"/chat/${conversationId}"`));
    await ui.waitFor(`document.querySelector('.rail:not(.rail-collapsed)') && !document.querySelector('.divider')`);

    await ui.click('button', 'Maximize conversation');
    const pages = [2, 3].map((number) => `open_page {"url":"${url}${number}"}`);
    await ask(ui, conversationId, [...pages, 'set_workspace_open {"open":true}']);
    // The newest tab must be selected and lie wholly within the list. The width rules out a tab
    // that is not laid out, whose box is all zeros.
    await ui.waitFor(`(() => {
      const list = document.querySelector('.tab-list').getBoundingClientRect();
      const tab = document.querySelector('.tab:last-child:has([aria-selected=true])')?.getBoundingClientRect();
      return tab?.width > 0 && tab.right <= list.right;
    })()`);
    // Closing a tab removes the focused button with it, so the focus has to pass to one of the
    // remaining tabs.
    await ui.evaluate(`document.querySelector('.tab:last-child .tab-close').focus()`);
    await ui.press('Enter');
    await ui.waitFor(`document.querySelectorAll('.tab').length === 3 && document.activeElement.role === 'tab'`);
  } finally {
    // An open server would keep the test process alive after a failure.
    site.close();
  }
});

test('neither a double click nor one that comes just then answers the request that moves up', { skip }, async () => {
  const count = (number: number) => ui.waitFor(`document.querySelectorAll('.activity-request').length === ${number}`);
  // Every message has a key of its own, in the path too, so the three requests cannot be taken for
  // the same one.
  for (const requestKey of [randomUUID(), randomUUID(), randomUUID()]) {
    const file = { path: `/references/${requestKey}`, content: '', expectedRevision: null, requestKey };
    const message = { conversationId: null, text: `fs_write ${JSON.stringify(file)}`, model: null, requestKey };
    await ui.evaluate(`platform.call('chat.send', ${JSON.stringify(message)})`);
  }
  await ui.click('button', 'Open pending requests');
  await count(3);
  const { x, y } = await placeOf('.activity .button-primary');
  // As soon as the list changes, a click is sent to whichever request is now first. The observer
  // stops itself before that, so this happens once.
  await ui.evaluate(`void new MutationObserver((_, observer) => {
    observer.disconnect();
    const click = new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true });
    document.querySelector('.activity .button-primary').dispatchEvent(click); // was on its way to the first one
  }).observe(document.querySelector('.activity'), { childList: true })`);
  await sleep(READING_MS);
  // The first click answers the first request, and the second comes 200 ms later, when another
  // request has moved under the pointer. Exactly one may go, from three to two.
  await display.input('mousemove', x, y, 'click', '--repeat', 2, '--delay', 200, 1);
  await count(2);
  // Counts once more after a pause, so that an answer that comes late is noticed too.
  await sleep(READING_MS);
  await count(2);
  await display.input('mousemove', x + 9, y, 'click', 1); // elsewhere, or it would be a third click
  await count(1);
});
