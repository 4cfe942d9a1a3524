import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { startTestPages, type TestPages } from '../src/shell/chromium/testing/pages.ts';
import { ask } from './ask.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { pairWithDemo } from './phone-link/pair.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';
import { DRAW_NUMBER, VIEWER, Viewer } from './phone-link/viewer.ts';

/** Shows the number of its address, or the time as long as it is at `/busy`. */
const PAGE = `<!doctype html><title>Page</title>
  <canvas width="1200" height="700" style="position: absolute; inset: 0"></canvas> <script>
    const pen = document.querySelector('canvas').getContext('2d');
    let pictures = 0;
    ${DRAW_NUMBER}
    function draw() {
      const isBusy = location.pathname === '/busy';
      drawNumber(pen, isBusy ? Date.now() % 2 ** 24 : +location.pathname.slice(1));
      pen.clearRect(0, 50, 1200, 650);
      for (let y = 80; y < 680; y += 20) pen.fillText('A line of a page that scrolls. '.repeat(8), 10, y + pictures % 20);
      pictures++;
      if (isBusy) requestAnimationFrame(draw);
    }
    draw();
  </script>`;

let relay: Relay;
let pages: TestPages;
let app: App;
let ui: DrivenPage;
let phone: RemotePhone;
before(async () => {
  relay = await Relay.start();
  pages = await startTestPages(({ url }, response) => {
    response.setHeader('content-type', 'text/html').end(url === '/phone' ? VIEWER : PAGE);
  });
  const service = { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url };
  const NODE_OPTIONS = `--import=${join(import.meta.dirname, 'scripted-model.ts')}`;
  app = await startApp({ mode: 'demo', env: { ...service, NODE_OPTIONS } });
  ui = await app.view('http://localhost:');
  phone = await startPhone();
  await pairWithDemo(ui, phone, relay);
});
after(async () => {
  await phone?.[Symbol.asyncDispose]();
  await app?.stop();
  await pages?.close();
  await relay?.[Symbol.asyncDispose]();
});

const openPage = (path: string) => `open_page ${JSON.stringify({ url: `${pages.site}/${path}` })}`;
const view = (conversationId: string) => Viewer.open(phone, pages, `${pages.site}/phone`, conversationId);

test('a phone sees the page of a chat, busy or at rest, and nothing is drawn once it has gone', async () => {
  const { id } = await ask(ui, null, [openPage('busy')]);
  const viewer = await view(id);
  await until(() => viewer.last?.phase === 'live');
  await viewer.connect();
  await until(() => viewer.run('ages.at(-1) < 1000'));
  await ask(ui, id, [openPage('4711')]);
  await viewer.shows(4711);
  await viewer.close();

  const next = await view(id);
  await until(() => next.last?.phase === 'live');
  await next.connect();
  await next.shows(4711);
  await next.close();
  await until(async () => !(await app.views()).some(({ title }) => title === 'Live view host'));
});
