/*
 * Clicks mail links in four views and checks which of them reach the system's opener. Shell
 * scripts named like the xdg programs come first on the PATH and append their arguments to one
 * file, which so lists what was opened. Each page holds a variable that a new document would lose,
 * which shows at the end that no view has left its page. The test runs on Linux only.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumView } from '../window/view.ts';

const skip = process.platform !== 'linux';
const folder = mkdtempSync(join(tmpdir(), 'links-'));
const opened = join(folder, 'opened');
const { PATH } = process.env;

const linkTo = (name: string) => {
  return `<a href="mailto:${name}@example.com" ${name === 'beside' ? 'target="_blank"' : ''}><h1>mail</h1></a>`;
};

let shell: TestPages;

before(async () => {
  if (skip) return;
  for (const name of ['xdg-open', 'xdg-email', 'xdg-settings']) {
    const program = join(folder, name);
    writeFileSync(program, `#!/bin/sh\necho "$*" >> ${opened}\n`);
    chmodSync(program, 0o755);
  }
  // Set before the pages start, since a child process gets its environment when it is launched.
  process.env.PATH = `${folder}:${PATH}`;
  shell = await startTestPages(({ url = '' }, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    // The path picks the link: /seen serves a mail link to seen, /beside one that also asks for a
    // new window.
    response.end(linkTo(url.slice(1)));
  });
});
after(async () => {
  await shell?.close();
  process.env.PATH = PATH;
  rmSync(folder, { recursive: true });
});

/** A view whose link has been clicked at least once. */
async function clickLink(view: ChromiumView, url: string): Promise<void> {
  const { page } = view;
  view.setBounds({ x: 0, y: 0, width: 600, height: 500 });
  page.setThrottling(false);
  await page.load(url);
  await evaluate(page, `state = 'kept', clicks = 0, addEventListener('click', () => clicks++), 0`);
  // Presses until the page itself has counted a click, so one call may press more than once.
  await until(async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.debugger.send('Input.dispatchMouseEvent', { type, x: 30, y: 40, button: 'left', clickCount: 1 });
    }
    return evaluate(page, 'clicks > 0');
  });
}

test('a link that only another program knows leaves the page where it is; a seen site begins a mail', {
  skip,
}, async () => {
  const unseen = shell.openView();
  await clickLink(unseen, `${shell.site}/unseen`);
  const frame = `<iframe src="mailto:frame@example.com"></iframe>`;
  await evaluate(unseen.page, `document.body.insertAdjacentHTML('beforeend', '${frame}')`);

  const alone = shell.openView({ partition: 'alone' });
  const body = linkTo('alone');
  shell.session('alone').handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }));
  shell.session('alone').cutOff();
  alone.setOrder(1);
  await clickLink(alone, 'app://local/');

  const seen = shell.openView();
  seen.setOrder(2);
  await clickLink(seen, `${shell.site}/seen`);
  await until(() => existsSync(opened));
  // Sent by script with no new click: none of the three may show up in the file.
  for (const url of ['mailto:second@example.com', 'tel:123', 'meeting://join']) {
    await evaluate(seen.page, `location.href = '${url}', 0`);
  }
  const beside = shell.openView();
  beside.setOrder(3);
  await clickLink(beside, `${shell.site}/beside`);
  const mails = () => readFileSync(opened, 'utf8');
  await until(() => mails().includes('beside'));
  for (const { page } of [unseen, alone, seen, beside]) assert.equal(await evaluate(page, 'state'), 'kept');
  // The line of seen comes first because the file was awaited before beside was clicked. The exact
  // match also rules out the unseen and the cut-off page, the frame and the three scripted
  // addresses.
  assert.equal(mails(), 'mailto:seen@example.com\nmailto:beside@example.com\n');
});
