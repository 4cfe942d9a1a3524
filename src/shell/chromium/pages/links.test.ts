import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';

const skip = process.platform !== 'linux';
const folder = mkdtempSync(join(tmpdir(), 'links-'));
const opened = join(folder, 'opened');
const { PATH } = process.env;

let shell: TestPages;

before(async () => {
  if (skip) return;
  for (const name of ['xdg-open', 'xdg-email', 'xdg-settings']) {
    const program = join(folder, name);
    writeFileSync(program, `#!/bin/sh\necho "$*" >> ${opened}\n`);
    chmodSync(program, 0o755);
  }
  process.env.PATH = `${folder}:${PATH}`;
  shell = await startTestPages((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end('<title>site</title><a href="mailto:ada@example.com"><h1>mail</h1></a>');
  });
});
after(async () => {
  await shell?.close();
  process.env.PATH = PATH;
  rmSync(folder, { recursive: true });
});

test('a link that only another program knows leaves the page where it is; a seen page begins a mail', {
  skip,
}, async () => {
  const view = shell.openView();
  const { page } = view;
  view.setBounds({ x: 0, y: 0, width: 600, height: 500 });
  page.setThrottling(false);
  await page.load(`${shell.site}/`);
  await evaluate(page, `state = 'kept', clicks = 0, addEventListener('click', () => clicks++), 0`);
  const click = async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.debugger.send('Input.dispatchMouseEvent', { type, x: 30, y: 40, button: 'left', clickCount: 1 });
    }
  };
  await until(async () => {
    await click();
    return evaluate(page, 'clicks > 0');
  });
  for (const url of ['tel:123', 'meeting://join', 'mailto:bob@example.com']) {
    await evaluate(page, `location.href = '${url}', 0`);
  }
  assert.deepEqual([await evaluate(page, 'state'), page.url], ['kept', `${shell.site}/`]);
  assert.equal(existsSync(opened), false);

  view.setOrder(1);
  await until(async () => {
    await click();
    await click();
    return existsSync(opened);
  });
  await evaluate(page, `location.href = 'mailto:bob@example.com', 0`);
  assert.equal(readFileSync(opened, 'utf8'), 'mailto:ada@example.com\n');
  assert.equal(await evaluate(page, 'state'), 'kept');
});
