/*
 * Fills in and sends a form that lies two frames deep on other sites, while simulated keystrokes
 * go to a text area in a separate view. The hooks set up the display and the web server, whose
 * handler serves the nested pages and parses what arrives at /sent into the shared `sent`. The
 * test starts fillAndSend without awaiting it and keeps typing until that settles. It then
 * compares both results: the form as the server got it, and the user's text without a lost or
 * foreign character.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { text } from 'node:stream/consumers';
import { after, before, test } from 'node:test';
import { openTestDisplay, type TestDisplay } from '../../../../shell/chromium/testing/display.ts';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

/**
 * The before hook returns early on this too, which leaves `shell` and `display` unset; hence the
 * optional calls in the after hook.
 */
const skip = process.platform !== 'linux';
const FORM = readFileSync(new URL('./bad-form.page.html', import.meta.url));
const SENTENCE = 'The user types on. ';

let display: TestDisplay;
let shell: TestPages;
let sent: unknown;

before(async () => {
  if (skip) return;
  display = await openTestDisplay();
  process.env.DISPLAY = display.name;
  shell = await startTestPages(
    async (request, response) => {
      const frame = (site: string, path: string) => {
        // Swapping only the host keeps the port and makes every frame another site than the
        // document around it.
        const address = `${shell.site.replace('127.0.0.1', `${site}.localhost`)}${path}`;
        return `<p style="height: 1000px"></p><iframe src="${address}" style="width: 600px; height: 500px"></iframe>`;
      };
      const pages: Record<string, string | Buffer> = {
        '/user': '<textarea style="position: fixed; inset: 0; width: 100%; height: 100%"></textarea>',
        '/': frame('jobs', '/jobs'),
        '/jobs': frame('forms', '/form'),
        '/form': FORM,
      };
      if (request.url === '/sent') sent = JSON.parse(await text(request));
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(pages[request.url ?? '']);
    },
    { headless: false },
  );
});
after(async () => {
  await shell?.close();
  display?.end();
});

test('fills and sends a form of a frame in a frame that nobody sees, while the user types elsewhere', {
  skip,
}, async () => {
  const user = shell.openView();
  user.setBounds({ x: 0, y: 0, width: 1000, height: 700 });
  user.setOrder(1);
  await user.page.load(`${shell.site}/user`);
  const typed = async () => String(await evaluate(user.page, `document.querySelector('textarea').value`));
  await until(async () => {
    await display.input('mousemove', 500, 400, 'click', 1, 'key', 'x');
    return (await typed()) !== '';
  });
  await evaluate(user.page, `document.querySelector('textarea').value = ''`);

  let sentences = 0;
  const filling = fillAndSend();
  let isOver = false;
  // This branch swallows a rejection so that it does not count as unhandled while the loop still
  // types; awaiting `filling` after the loop raises it again.
  filling
    .catch(() => {})
    .finally(() => {
      isOver = true;
    });
  // The count grows after a whole sentence, so one that is under way when the filling ends still
  // counts.
  for (; !isOver; sentences++) await display.input('type', '--delay', 90, SENTENCE);
  await filling;

  assert.deepEqual(sent, {
    name: 'Ada',
    file: basename(import.meta.filename),
    email: 'ada@example.com',
    country: 'Country 5000',
    agrees: true,
    motivation: 'I count',
  });
  // The last keys may still be on their way. After three sentences of 19 characters this waits for
  // 57, and the exact comparison follows.
  await until(async () => (await typed()).length >= SENTENCE.length * sentences);
  assert.equal(await typed(), SENTENCE.repeat(sentences));
});

async function fillAndSend(): Promise<void> {
  const page = shell.openPage();
  const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
  await bridge.init();
  await bridge.navigate(shell.site);
  await until(() => bridge.focusFormFrame());
  const find = async (name: string) => {
    await bridge.refreshAddressIndex();
    return bridge.resolveByName(name, ['textbox', 'button', 'checkbox']);
  };
  const type = async (name: string, value: string) => {
    await bridge.click(await find(name));
    await bridge.keyboardType(value);
  };
  await type('Full name', 'Ada');
  await bridge.upload(await find('CV'), [import.meta.filename]);
  await bridge.fill(await find('Email'), 'ada@example.com');
  await bridge.clickComboboxOptionByText('Choose a country');
  await bridge.keyboardPress('End');
  // The option may not be there right after End; the call answers false until it is found.
  await until(() => bridge.clickComboboxOptionByText('Country 5000'));
  await bridge.checkByBackendId(await find('I agree'), true);
  await type('Motivation', 'I count');
  await bridge.clickByText('send');
  await until(() => sent);
  await bridge.close();
}
