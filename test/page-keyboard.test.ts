import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { openChat } from './on-screen.ts';

/** A new page may need a new process, for which a busy machine takes seconds. */
const LIMIT_MS = 40_000;

const skip = process.platform !== 'linux';

test('a web page has the keyboard once the user has asked for it, and takes it from nothing else', {
  skip,
}, async () => {
  let typed: Promise<unknown> | undefined;
  const site = createServer(async ({ url }, response) => {
    response.setHeader('content-type', 'text/html');
    // What is typed first has to come before the page. On a busy machine, the program gets it much later.
    await typed;
    await sleep(url === '/login' ? 2_000 : 300);
    response.end(`<!doctype html><title>${url}</title><input autofocus><p style="height: 9000px">`);
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const { port } = site.address() as AddressInfo;
  const display = await openTestDisplay();
  const type = (text: string) => display.input('type', '--delay', 20, text);
  try {
    await using app = await startApp({ mode: 'demo', headless: false, env: { DISPLAY: display.name } });
    const ui = await app.view('http://localhost:');
    await openChat(ui);
    /** Waits until the page is the one in the pane and has its field. */
    const shown = async (address: string) => {
      const page = await app.view(address);
      await page.waitFor('document.hasFocus() && document.activeElement.localName === "input"', LIMIT_MS);
      const text = address.replace('http://', '');
      await ui.waitFor(`document.querySelector('.address input')?.value === ${JSON.stringify(text)}`, LIMIT_MS);
      return page;
    };

    // In a new tab, and then in the same one for a page of another site, hence of another process.
    await display.input('key', 'ctrl+t');
    await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
    let page: DrivenPage | undefined;
    for (const host of ['127.0.0.1', 'localhost']) {
      const address = `http://${host}:${port}/login`;
      await type(address);
      typed = display.input('key', 'Return', 'type', '--delay', 20, 'early');
      page = await shown(address);
      await type('ada');
      await page.waitFor('document.querySelector("input").value === "ada"');
      await display.input('key', 'Next');
      await page.waitFor('scrollY > 0');
      // The next address follows at once, and the page tells of all these keys together.
      await page.evaluate('void setTimeout(() => { for (const end = Date.now() + 500; Date.now() < end; ); })');
      await display.input('key', 'ctrl+l', 'key', 'End', 'key', 'ctrl+l');
    }
    await ui.waitFor('document.activeElement.ariaLabel === "Page address"');
    await page?.evaluate('history.replaceState(null, "", "/moved")');
    await ui.waitFor('document.activeElement.value.endsWith("/moved")');

    await type(`http://localhost:${port}/opener`);
    await display.input('key', 'Return');
    page = await shown(`http://localhost:${port}/opener`);
    await page.evaluate('void open("/opened")');
    const opened = await shown(`http://localhost:${port}/opened`);
    await type('ada');
    await opened.waitFor('document.querySelector("input").value === "ada"');
    await ui.click('textarea');
    await opened.evaluate('void open("/another")');
    await shown(`http://localhost:${port}/another`);
    await type('Hello');
    await ui.waitFor('document.querySelector("textarea").value === "Hello"');
  } finally {
    display.end();
    site.close();
  }
});
