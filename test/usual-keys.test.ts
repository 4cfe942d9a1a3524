/*
 * Drives the app in a real window on a test display: mouse and keys go in through the display, and
 * the results are read back from the chat UI, the window that holds the menus, and a web page. A
 * local server answers every path with the same HTML, so only the address tells one visit from
 * another. The subtests share one app and depend on their order, because each goes on from the
 * tabs, address and text that the earlier ones left.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';
import { findWindow, openChat } from './on-screen.ts';

const LIMIT_MS = 40_000;
/**
 * The field is fixed, so it stays in the upper 60% of the view even when the page is scrolled. The
 * tall block puts both visible matches below the first screen, and the hidden paragraph must not
 * count, which leaves "One lamp" and "Two lamps" as the 2 that the search reports.
 */
const PAGE = `<title>Lamps</title><input autofocus style="position: fixed; left: 0; top: 0; width: 100%; height: 60%">
  <div style="height: 3000px"></div>One lamp<p hidden>lamp<p>Two lamps`;

const skip = process.platform !== 'linux';

test('the keys and menus that every program has', { skip }, async (t) => {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(PAGE));
  // Port 0 lets the system choose a free port, which can be read from `site.address()` only once
  // the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const display = await openTestDisplay();
  try {
    // `await using` ends the app when the try block is left, before `finally` takes away the
    // display and the server that it uses.
    await using app = await startApp({ mode: 'demo', headless: false, env: { DISPLAY: display.name } });
    const window = await app.window();
    const ui = await app.view('http://localhost:');
    await openChat(ui);
    const onScreen = await findWindow(ui, display);
    // The position is looked up for every click, as the layout may have moved since the last one.
    // Button 1 is the left one and 3 the right one.
    const click = async (selector: string, button: number, page = ui) => {
      const { x, y } = await onScreen(selector, page);
      await display.input('mousemove', Math.round(x), Math.round(y), 'click', button);
    };
    const press = (...keys: string[]) => display.input('key', ...keys);
    const isFocused = (label: string) => ui.waitFor(`document.activeElement.ariaLabel === "${label}"`);

    await t.test('a right click into a field or on selected text offers to edit it', async () => {
      // Compares the enabled entries with `offered`, in their order, before it chooses one. A CSS
      // selector cannot match by text, so the wanted entry is given an id that `click` can find.
      const choose = async (name: string, offered: string, selector = 'textarea') => {
        await click(selector, 3);
        const items = `[...document.querySelectorAll('.menu-item:enabled span')]`;
        assert.equal(await window.waitFor(`${items}.map((it) => it.textContent).join(', ')`), offered);
        await window.evaluate(`${items}.find((it) => it.textContent === '${name}').id = 'wanted'`);
        await click('#wanted', 1, window);
      };
      const holds = (text: string) => ui.waitFor(`document.querySelector('textarea').value === '${text}'`);
      await click('textarea', 1);
      await display.input('type', 'one two');
      await holds('one two');
      // Three steps to the left from the end of "one two" select "two", so the cut below leaves
      // "one " with its space.
      await press('shift+Left', 'shift+Left', 'shift+Left');
      await ui.waitFor('String(getSelection()) === "two"');
      await choose('Cut', 'Undo, Cut, Copy, Paste, Select All');
      await holds('one ');
      // After the cut nothing is selected, so Cut and Copy are not offered. Redo comes up only in
      // the later menu, once this undo has happened.
      await choose('Undo', 'Undo, Paste, Select All');
      await holds('one two');

      // A heading cannot be edited, so only Copy and Select All are expected. Pasting over the
      // whole field then shows that exactly the heading was copied.
      await ui.evaluate(`getSelection().selectAllChildren(document.querySelector('.pane h2'))`);
      await choose('Copy', 'Copy, Select All', '.pane h2');
      await click('textarea', 1);
      await press('ctrl+a');
      await choose('Paste', 'Undo, Redo, Cut, Copy, Paste, Select All');
      await holds('Tasks');
    });

    await press('ctrl+t');
    await isFocused('Page address');
    await display.input('type', `${address}first`);
    await press('Return');
    const page = await app.view(address);
    await ui.waitFor('document.querySelector(".web-page")', LIMIT_MS);
    const isAt = (path: string) => page.waitFor(`location.pathname === '/${path}'`);

    await t.test('back and forward, from the address and from the page', async () => {
      await press('ctrl+l');
      await isFocused('Page address');
      await display.input('type', `${address}second`);
      await press('Return');
      await isAt('second');
      // The first click puts the keyboard into the address field, the second into the page. Each
      // round ends at "second", where the next one has to start.
      for (const place of ['.address input', '.web-page']) {
        await click(place, 1);
        await press('alt+Left');
        await isAt('first');
        await press('alt+Right');
        await isAt('second');
      }
    });

    await t.test('the whole address is copied and cut with its scheme', async () => {
      const holds = (text: string) => ui.waitFor(`document.querySelector('.address input').value === '${text}'`);
      const shown = `${address}second`.replace('http://', '');
      for (const [keys, left] of [
        ['ctrl+c', shown],
        ['ctrl+x', ''],
      ] as const) {
        await press('ctrl+l', keys);
        await holds(left);
        await press('ctrl+v');
        await holds(`${address}second`);
        await press('ctrl+z');
        await holds(left);
        // After a cut, the first undo takes back only the paste and leaves the field empty; the
        // second takes back the cut itself.
        if (!left) await press('ctrl+z');
        await holds(shown);
      }
    });

    await t.test('finding a text, from the page and back to it', async () => {
      const says = (text: string) =>
        ui.waitFor(`document.querySelector('search [role="status"]').textContent === '${text}'`);
      await click('.web-page', 1);
      await press('ctrl+f');
      await isFocused('Find in page');
      await display.input('type', 'lamp');
      await says('1 of 2');
      // Starting from 1 of 2, these go to 2, 1 and 2, then wrap round the end to 1 and back over
      // the start to 2. The order of the entries matters.
      const steps = { Return: 2, 'shift+Return': 1, F3: 2, 'ctrl+g': 1, 'ctrl+shift+g': 2 };
      for (const [key, at] of Object.entries(steps)) {
        await press(key);
        await says(`${at} of 2`);
      }
      assert.deepEqual(await accessibilityProblems(ui), []);

      await ui.click('[role="tab"]', 'Tasks');
      // The marks have to leave the page while another tab is shown. On return the search is still
      // open and counts from 1 again.
      await page.waitFor('CSS.highlights.size === 0');
      await ui.click('[role="tab"]', 'Lamps');
      await says('1 of 2');
      await press('ctrl+f');
      await isFocused('Find in page');
      await press('Return');
      await says('2 of 2');
      await press('Escape');
      await ui.waitFor('!document.querySelector("search")');
      await page.waitFor('String(getSelection()) === "lamp" && scrollY > 0');
      // One more character turns "lamp" into "lamps" only at the second match, so this shows both
      // where the selection is and that the page has the keyboard.
      await press('shift+Right');
      await page.waitFor('String(getSelection()) === "lamps"');
    });

    await t.test('a click into the page closes the menu beside it, and works there', async () => {
      await click('[aria-label="Add a source"]', 1);
      await ui.waitFor('document.querySelector(".composer-popover")');
      await click('.web-page', 1);
      await ui.waitFor('!document.querySelector(".composer-popover")');
      await display.input('type', 'lit');
      await page.waitFor(`document.querySelector('input').value === 'lit'`);
    });

    await t.test('keys for tabs go on from where the last one has led, however quickly they follow', async () => {
      const shows = (tabs: string) =>
        ui.waitFor(`[...document.querySelectorAll('[role="tab"]')].map((it) => it.ariaSelected).join() === '${tabs}'`);
      await press('ctrl+t');
      await isFocused('Page address');
      await display.input('type', `${address}third`);
      await press('Return');
      const third = await app.view(`${address}third`);
      await third.waitFor('document.hasFocus()', LIMIT_MS); // until then, keys can go to the page that it replaces
      await shows('false,false,true');
      // Sent in one go, these lead to tabs 1, 2, 3 and back to 2. A key that started from an
      // outdated tab would end elsewhere.
      await press('ctrl+1', 'ctrl+Tab', 'ctrl+Tab', 'ctrl+shift+Tab');
      await shows('false,true,false');
      // The keyboard has to be in the chat, so that the keys below do not wait for the page that
      // is about to be blocked.
      await click('textarea', 1);
      // The timer lets `evaluate` return first; the loop then keeps the page of the selected tab
      // busy for 1.5 seconds.
      await page.evaluate('void setTimeout(() => { for (const end = Date.now() + 1500; Date.now() < end; ); })');
      await press('ctrl+w', 'ctrl+w'); // the page is slow to say whether it would lose something
      // Two of the three tabs have to go, so the second key may not be lost while the first is
      // still waiting for its answer.
      await ui.waitFor(`document.querySelectorAll('[role="tab"]').length === 1`);
    });
  } finally {
    display.end();
    site.close();
  }
});
