/*
 * Films pages whose whole background is one colour and reads that colour back from the pictures,
 * to show that filming survives changes of site, crashes, loads in progress and slow receivers.
 * The server paints the colour named in the address, so /red gives a red page. Pictures arrive
 * through a callback as base64, and the tests poll the newest one until it has the expected
 * colour.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import sharp from 'sharp';
import { until } from '../testing/engine.ts';
import { startTestPages, type TestPages } from '../testing/pages.ts';

const SIZE = { width: 640, height: 480 };

let pages: TestPages;
before(async () => {
  pages = await startTestPages(({ url }, response) => {
    response.setHeader('content-type', 'text/html').end(`<body style="background: ${url!.slice(1)}">`);
  });
});
after(() => pages.close());

test('the pictures of an unseen page go on when it goes to another site, and when it has crashed', async () => {
  const view = pages.openView();
  const { page } = view;
  view.setBounds({ x: 0, y: 0, ...SIZE });
  view.setVisible(false);
  page.setThrottling(false);
  await page.load(`${pages.site}/red`);
  let last = '';
  const take = (picture: string) => {
    last = picture;
  };
  const stop = page.film(take, { ...SIZE, maxFrameRate: 30 });
  const shows = (color: string) => until(async () => (await colorOf(last)) === color);
  await shows('255 0 0');
  // The same server under another host name is another site to the engine, which may then move the
  // page to another process. The film has to go on there.
  await page.load(`${pages.site.replace('127.0.0.1', 'localhost')}/blue`);
  await shows('0 0 255');
  await page.debugger.attach();
  const gone = new Promise((resolve) => page.on('rendererGone', resolve));
  page.debugger.send('Page.crash').catch(() => {});
  await gone;
  const ofCrashed: string[] = [];
  // A second film starts while the page is crashed. It can get its pictures only after the next
  // load has revived the page, and the first film must go on as well.
  const stopOther = page.film((picture) => void ofCrashed.push(picture), { ...SIZE, maxFrameRate: 30 });
  // The engine answers in order: by then it has been asked for pictures of the crashed page.
  for (let round = 0; round < 3; round++) await pages.protocol.send('Target.getTargets');
  await page.load(`${pages.site}/lime`);
  await shows('0 255 0');
  await until(() => ofCrashed.length > 0);
  stop();
  stopOther();
  // Both films are stopped, so the red page must leave the last picture lime.
  await page.load(`${pages.site}/red`);
  assert.equal(await colorOf(last), '0 255 0');
});

test('pictures come also where the page opens at that very moment', async () => {
  const view = pages.openView();
  const { page } = view;
  view.setBounds({ x: 0, y: 0, ...SIZE });
  page.setThrottling(false);
  await page.runScript('0');
  const films: { stop: () => void; pictures: number }[] = [];
  let isLoading = true;
  const loading = page.load(`${pages.site}/red`).finally(() => {
    isLoading = false;
  });
  // Starts a new film about every millisecond while the page loads, so that some fall into the
  // awkward moments. The loaded page stands still, so no later change would help out a film that
  // missed its first picture.
  while (isLoading) {
    const film = { stop: () => {}, pictures: 0 };
    film.stop = page.film(() => void film.pictures++, { ...SIZE, maxFrameRate: 30 });
    films.push(film);
    await sleep(1);
  }
  await loading;
  await until(() => films.every(({ pictures }) => pictures > 0));
  for (const { stop } of films) stop();
  page.close();
});

test('the last change of a page is seen, though it came while two pictures were still on their way', async () => {
  const view = pages.openView();
  const { page } = view;
  view.setBounds({ x: 0, y: 0, ...SIZE });
  page.setThrottling(false);
  await page.load(`${pages.site}/red`);
  let last = '';
  // Each picture takes 300 ms to be received, while the four colours follow one another about 50
  // ms apart. Nothing changes after lime, so its picture must come without another change to
  // prompt it.
  const take = async (picture: string) => {
    await sleep(300);
    last = picture;
  };
  const stop = page.film(take, { ...SIZE, maxFrameRate: 30 });
  await until(async () => (await colorOf(last)) === '255 0 0');
  for (const color of ['blue', 'black', 'white', 'lime']) {
    await page.runScript(`document.body.style.background = '${color}'`);
    await sleep(50);
  }
  await until(async () => (await colorOf(last)) === '0 255 0');
  stop();
  page.close();
});

async function colorOf(picture: string): Promise<string> {
  if (!picture) return '';
  const { channels } = await sharp(Buffer.from(picture, 'base64')).stats();
  // Averages each channel and snaps values near the ends, so slight deviations do not matter:
  // means of 254, 1 and 0 give '255 0 0'. Without a picture the result is empty and matches no
  // colour, so polling goes on.
  return channels.map(({ mean }) => (mean > 250 ? 255 : mean < 5 ? 0 : Math.round(mean))).join(' ');
}
