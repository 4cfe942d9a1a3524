import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, afterEach, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '../../types.ts';
import type { TestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, type TestPages } from '../testing/pages.ts';
import { openTestWindow, type TestWindow, untilClicked } from '../testing/window.ts';
import type { ChromiumView } from '../window/view.ts';

const skip = process.platform !== 'linux';

let window: TestWindow;
let display: TestDisplay;
let shell: TestPages;

before(async () => {
  if (skip) return;
  process.env.LC_ALL = 'C.UTF-8'; // otherwise no letter is composed of several keys
  window = await openTestWindow(answer);
  ({ display, shell } = window);
});
afterEach(() => window?.closeViews());
after(() => window?.close());

/** A page with a text field, or with a frame that has one. `typed` is what the field holds. */
function answer({ url, headers }: IncomingMessage, response: ServerResponse): void {
  const elsewhere = `http://other.localhost:${headers.host?.split(':')[1]}`;
  const frame = (address: string) =>
    `<iframe src="${address}" style="width: 280px; height: 300px; border: 0"></iframe>`;
  const field = `<input style="display: block; width: 200px; height: 40px">
    <script>
      addEventListener('input', ({ target }) => top.postMessage({ typed: target.value }, '*'));
      addEventListener('click', () => top.postMessage({ isClicked: true }, '*'));
    </script>`;
  const renewing = `<script>
      addEventListener('mousedown', () => {
        const page = document.documentElement.outerHTML;
        document.open();
        document.write(page);
        document.close();
        for (const end = Date.now() + 100; Date.now() < end; );
      });
    </script>`;
  const bodies: Record<string, string> = {
    '/frame': frame('/field'),
    '/foreign-frame': frame(`${elsewhere}/field`),
    '/renewing': renewing,
    '/undrawn': '<link rel="stylesheet" href="/never">',
  };
  if (url === '/never') return;
  response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html><body style="margin: 0">
    <script>
      typed = ''; keys = [];
      addEventListener('message', ({ data }) => Object.assign(window, data));
      addEventListener('keydown', ({ key }) => keys.push(key));
    </script>${bodies[url ?? ''] ?? field}`);
}

const open = (path = '/field', partition?: string) => window.open(path, partition);
const click = (view: ChromiumView) => window.click(view, 50, 20);

function programClicks(page: Page): Promise<void> {
  const left = { x: 50, y: 20, button: 'left', clickCount: 1 };
  // Together, as clients do.
  return untilClicked(page, () =>
    Promise.all([
      page.debugger.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...left }),
      page.debugger.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...left }),
    ]),
  );
}

const typed = (page: Page) => evaluate(page, 'typed');
const typedIs = (page: Page, text: string) => until(async () => (await typed(page)) === text);

async function programTypes(page: Page, text: string): Promise<void> {
  for (const key of text) await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
}

test('the keyboard goes back when the clicked view vanishes', { skip }, async () => {
  const [first, label, closing] = [await open(), await open(), await open()];
  await click(first);
  await display.input('key', 'a');
  await typedIs(first.page, 'a');
  await click(label);
  label.setVisible(false);
  await until(async () => {
    await display.input('key', 'b');
    return (await typed(first.page)) !== 'a';
  });
  await click(closing);
  await display.input('key', 'c');
  await typedIs(closing.page, 'c');
  closing.page.close();
  const before = await typed(first.page);
  await until(async () => {
    await display.input('key', 'd');
    return (await typed(first.page)) !== before;
  });
  assert.match(String(await typed(first.page)), /^ab+d+$/);
});

test('a shortcut arrives once in the view that was clicked last', { skip }, async () => {
  const [first, second] = [await open(), await open()];
  await click(first);
  await click(second);
  await display.input('key', 'Escape', 'key', 'F5', 'key', 'ctrl+f', 'key', 'Alt_L', 'key', 'z');
  await typedIs(second.page, 'z');
  assert.equal(await evaluate(second.page, 'keys.join(" ")'), 'Escape F5 Control f Alt z');
  assert.equal(await evaluate(first.page, 'keys.join(" ")'), '');
});

test('a page has what is typed before it is drawn, and no click that was meant for the one before', {
  skip,
}, async () => {
  const view = await open();
  await click(view);
  view.page.load(`${shell.site}/undrawn`).catch(() => {}); // it never ends
  await until(() => evaluate(view.page, 'location.pathname === "/undrawn"'));
  await evaluate(view.page, `addEventListener('click', ({ timeStamp }) => (clickedAt = timeStamp)), 0`);
  await display.input('click', 1, 'key', 'x');
  await until(() => evaluate(view.page, 'keys.join() === "x"'));
  const clickedAt = await evaluate(view.page, 'globalThis.clickedAt ?? 1e9');
  assert.ok(Number(clickedAt) >= 1_000, 'only a busy machine clicks so late that it counts');
});

for (const path of ['/field', '/frame', '/foreign-frame']) {
  test(`the program clicks and types in ${path} while the user types elsewhere`, { skip }, async () => {
    const [user, tab] = [await open('/foreign-frame'), await open(path)];
    await click(user);
    await programClicks(tab.page);
    await Promise.all([
      programTypes(tab.page, 'PROGRAM'),
      display.input('type', '--delay', 40, 'the user types on and on'),
    ]);
    await typedIs(tab.page, 'PROGRAM');
    await typedIs(user.page, 'the user types on and on');
  });
}

test('a page that renews its document at each click, and is busy then, does not keep the keyboard', {
  skip,
}, async () => {
  const [user, tab] = [await open(), await open('/renewing', 'persist:apart')];
  await click(user);
  await evaluate(tab.page, '0');
  const text = 'the user types on and on while the program clicks';
  let isOver = false;
  const typing = display.input('type', '--delay', 30, text).finally(() => (isOver = true));
  const left = { x: 50, y: 20, button: 'left', clickCount: 1 };
  while (!isOver) {
    await tab.page.debugger.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...left });
    await tab.page.debugger.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...left });
  }
  await typing;
  // A key that falls into the moment of the program's press can still get lost there. Without a guard, most of them do.
  await until(async () => String(await typed(user.page)).length >= text.length - 5);
});

test('a page that hung when it was clicked does not take the keyboard once it answers', { skip }, async () => {
  const [user, hanging] = [await open(), await open('/field', 'persist:apart')];
  await click(hanging);
  await click(user);
  await evaluate(hanging.page, 'void setTimeout(() => { for (const end = Date.now() + 2500; Date.now() < end; ); })');
  const at = (view: ChromiumView) => ['mousemove', ...window.onScreen(view, 50, 20), 'click', 1];
  await display.input('sleep', 0.1, ...at(hanging), 'type', 'late');
  await display.input('sleep', 0.3, ...at(user), 'sleep', 0.3, 'type', 'one ');
  await typedIs(hanging.page, 'late');
  await display.input('type', 'two');
  await typedIs(user.page, 'one two');
});

test('each press of the keys for the zoom counts, also while the program types elsewhere', { skip }, async () => {
  const [user, tab] = [await open(), await open()];
  await click(user);
  await programClicks(tab.page);
  const zoom = async () => Number(await evaluate(user.page, 'devicePixelRatio'));
  const pressed = display.input('key', '--delay', 40, 'ctrl+plus', 'ctrl+plus', 'ctrl+plus', 'ctrl+plus', 'ctrl+minus');
  await Promise.all([pressed, programTypes(tab.page, 'PROGRAM '.repeat(10))]);
  await until(async () => Math.abs((await zoom()) - 1.5) < 0.01);
  await display.input('key', 'ctrl+0');
  await until(async () => (await zoom()) === 1);
});

test('a view that is not shown takes the clicks of the program and none of the user', { skip }, async () => {
  const [hidden, user] = [await open('/foreign-frame'), await open()];
  hidden.page.setThrottling(false); // a page at rest is drawn only for the moment of each click
  hidden.setVisible(false);
  await programClicks(hidden.page);
  await evaluate(hidden.page, 'isClicked = false');
  await display.input('mousemove', ...window.onScreen(hidden, 50, 20), 'click', 1);
  await click(user);
  assert.equal(await evaluate(hidden.page, 'isClicked'), false);
});

test('letters are composed whatever the program does elsewhere', { skip }, async () => {
  const [user, tab] = [await open(), await open()];
  await click(user);
  await programClicks(tab.page);
  await programTypes(tab.page, 'P');
  await until(async () => {
    await display.input('key', 'ctrl+shift+u'); // begins to compose once the field has the input method back
    for (let wait = 0; wait < 20; wait++) {
      if ((await typed(user.page)) === 'u') return true;
      await sleep(50);
    }
    await display.input('key', 'Escape'); // or the next try would go on with this one
    return false;
  });
  await display.input('key', 'e');
  await typedIs(user.page, 'ue');
  const program = programTypes(tab.page, 'Q'); // waits until the letter is there
  await display.input('key', '9', 'key', 'space');
  await program;
  await typedIs(user.page, 'é');
  await typedIs(tab.page, 'PQ');
});

test('the Tab key leads from view to view and round', { skip }, async () => {
  const [first, second] = [await open(), await open()];
  await click(first);
  for (const page of [second.page, first.page]) {
    await until(async () => {
      await display.input('key', 'Tab', 'key', 'x');
      return (await typed(page)) !== '';
    });
  }
});

test('the Tab key passes the pages that nobody sees, and no key is lost on its way round', { skip }, async () => {
  const view = await open();
  const unseen = shell.openPage();
  await unseen.load(`${shell.site}/field`);
  await click(view);
  await display.input('key', 'Tab');
  await until(() => evaluate(view.page, 'document.activeElement === document.body && document.hasFocus()'));
  await display.input('key', 'Tab', 'key', 'x');
  await typedIs(view.page, 'x');
  unseen.close();
});
