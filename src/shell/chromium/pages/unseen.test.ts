/*
 * Runs the shell outside headless mode, on a display of its own, so that a dialog could really
 * open. An unseen page meets a login, printing, a file chooser and a passkey, and has to get past
 * each with nobody there to answer. Then it is marked as seen, and the file chooser must appear.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { openTestDisplay, type TestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumPage } from './page.ts';

let display: TestDisplay;
let shell: TestPages;

before(async () => {
  // The display comes first, because the engine takes its name from the environment when it
  // starts.
  display = await openTestDisplay();
  process.env.DISPLAY = display.name;
  // The title turns to 'cancelled' when the chooser ends without a file, which makes a suppressed
  // dialog visible to the test.
  const site = `<title>site</title><input type="file" oncancel="document.title = 'cancelled'">`;
  const headers = { 'content-type': 'text/html', 'www-authenticate': 'Basic realm="area"' };
  const answer = ({ url }: IncomingMessage, response: ServerResponse) => {
    response.writeHead(url === '/login' ? 401 : 200, headers).end(site);
  };
  shell = await startTestPages(answer, { headless: false });
});
after(async () => {
  await shell.close();
  display.end();
});

test('a page that nobody sees opens nothing over the program', async () => {
  // Without a handler, passkeys are refused anyway, and the check below would say nothing about
  // unseen pages.
  shell.session().onPasskeyRequest(async () => null);
  const page = shell.openPage();
  await page.load(`${shell.site}/login`); // it shows what the site says to those who do not log in
  assert.equal(page.title, 'site');
  // A print dialog would hold the script up, so reaching 'went on' is the proof. The object reads
  // as 'bold' first and 'print' afterwards; the getter catches a function wrapped in a proxy; the
  // frame brings a print function of its own.
  const printInEveryWay = `(() => {
    print();
    document.execCommand('print');
    let reads = 0;
    document.execCommand({ toString: () => (reads++ ? 'print' : 'bold') });
    let native;
    Object.prototype.get = (target) => void (native ??= target);
    void print.name;
    delete Object.prototype.get;
    native?.();
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.contentWindow.print();
    frame.remove();
    return 'went on';
  })()`;
  assert.equal(await evaluate(page, printInEveryWay), 'went on');
  await clickUntil(page, () => page.title === 'cancelled');
  await page.load(shell.site.replace('127.0.0.1', 'localhost')); // passkeys are for names
  const passkey = `navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16), timeout: 1 } })`;
  assert.equal(await evaluate(page, `${passkey}.catch((error) => error.name)`), 'NotAllowedError');

  page.setSeen(true);
  await evaluate(page, `document.title = 'seen'`);
  await clickUntil(page, () => page.title === 'cancelled'); // the program's click opens none over the user's work
  // Repeated because the window takes a moment to appear; it is found by its title.
  await until(async () => {
    await evaluate(page, `document.querySelector('input').click()`);
    return spawnSync('xdotool', ['search', '--name', '^Open File']).stdout.length > 0;
  });
});

/** On a busy machine, a page may not be drawn yet and miss a click. */
async function clickUntil(page: ChromiumPage, is: () => boolean): Promise<void> {
  // Press and release make one click on the file input, sent again until the condition holds.
  await until(async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.debugger.send('Input.dispatchMouseEvent', { type, x: 30, y: 20, button: 'left', clickCount: 1 });
    }
    return is();
  });
}
