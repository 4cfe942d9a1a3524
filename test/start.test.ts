import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';

const ways = [
  { mode: 'start', page: 'app://local/' },
  { mode: 'dev', page: 'http://localhost:' },
  { mode: 'demo', page: 'http://localhost:' },
] as const;

for (const { mode, page } of ways) {
  test(`${mode} shows the first page and leaves nothing behind`, async () => {
    const app = await startApp({ mode });
    const view = await app.view(page);
    assert.equal(await view.waitFor('document.querySelector("h1")?.textContent'), 'Zivra');
    assert.ok((await (await app.window()).picture()).length > 1000);
    assert.equal(await app.stop(), 0);
  });
}
