/*
 * Measures how old the pictures of a live page are when a phone shows them, beside a bare WebRTC
 * video that a page sends to itself. Both sources draw the clock into their pictures, modulo 2 **
 * 24 ms, which wraps after about 4.7 hours, and the receiving page turns what it reads into
 * `ages`. The app and the phone are paired through the relay before the viewer connects. The bare
 * page runs only after the viewer has closed, so the two do not compete.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay } from '../../src/shell/chromium/testing/display.ts';
import { until } from '../../src/shell/chromium/testing/engine.ts';
import { evaluate, startTestPages } from '../../src/shell/chromium/testing/pages.ts';
import { ask } from '../ask.ts';
import { startApp } from '../driver/index.ts';
import type { Wait } from '../measure.ts';
import { pairWithDemo } from '../phone-link/pair.ts';
import { startPhone } from '../phone-link/phone-process.ts';
import { Relay } from '../phone-link/relay.ts';
import { DRAW_NUMBER, VIEWER, Viewer } from '../phone-link/viewer.ts';

const SECONDS = 10;
const TEXT = 'The roof is new, and its scaffold stands in the price of May while we wait for a word. ';
/** Scrolls without an end and shows the time in the squares that a viewer reads. */
const PAGE = `<!doctype html><title>Article</title>
  <canvas width="1200" height="50" style="position: fixed; inset: 0"></canvas>
  <main style="font: 12px sans-serif">${`<h2>A part of it</h2><p>${TEXT.repeat(12)}</p>`.repeat(60)}</main>
  <script>
    const pen = document.querySelector('canvas').getContext('2d');
    ${DRAW_NUMBER}
    function draw(now) {
      drawNumber(pen, Date.now() % 2 ** 24);
      scrollTo(0, now / 5 % 5000);
      requestAnimationFrame(draw);
    }
    requestAnimationFrame(draw);
  </script>`;
/** Sends its own canvas to itself. */
const BARE = `${VIEWER}<canvas width="1280" height="900"></canvas><script>
  ${DRAW_NUMBER}
  const canvas = document.querySelector('canvas').getContext('2d');
  function draw(now) {
    canvas.clearRect(0, 0, 1280, 900);
    drawNumber(canvas, Date.now() % 2 ** 24);
    for (let y = 60; y < 900; y += 15) canvas.fillText(${JSON.stringify(TEXT.repeat(3))}, 10, y + now / 5 % 15);
    requestAnimationFrame(draw);
  }
  requestAnimationFrame(draw);
  async function sendToItself() {
    const sender = new RTCPeerConnection();
    sender.addTrack(canvas.canvas.captureStream().getTracks()[0]);
    await sender.setRemoteDescription({ type: 'offer', sdp: await connect([]) });
    await sender.setLocalDescription();
    sender.onicecandidate = ({ candidate }) => peer.addIceCandidate(candidate);
    await peer.setRemoteDescription(sender.localDescription);
  }
</script>`;

/** Desktop and phone are both on this machine, and so are their browsers. */
export default async function* (): AsyncGenerator<Wait> {
  const display = await openTestDisplay();
  await using relay = await Relay.start();
  // Serves the viewer at /phone and the bare video at /bare; any other path gets the scrolling
  // article.
  const pages = await startTestPages(({ url }, response) => {
    response.setHeader('content-type', 'text/html');
    response.end({ '/phone': VIEWER, '/bare': BARE }[url!] ?? PAGE);
  });
  const env = {
    ZIVRA_REMOTE_ENVIRONMENT: 'development',
    ZIVRA_REMOTE_ACCESS_URL: relay.url,
    NODE_OPTIONS: `--import=${join(import.meta.dirname, '../scripted-model.ts')}`,
    DISPLAY: display.name,
  };
  // With headless off the app needs a screen to draw on, which is the test display named in
  // `env.DISPLAY`.
  await using app = await startApp({ mode: 'demo', headless: false, env });
  const ui = await app.view('http://localhost:');
  await using phone = await startPhone();
  await pairWithDemo(ui, phone, relay);
  const { id } = await ask(ui, null, [`open_page ${JSON.stringify({ url: pages.site })}`]);
  const viewer = await Viewer.open(phone, pages, `${pages.site}/phone`, id);
  // The viewer connects only after its last known phase has become 'live'.
  await until(() => viewer.last?.phase === 'live');
  await viewer.connect();
  const times = await agesIn((script) => viewer.run(script));
  await viewer.close();
  // Takes the article off the screen, since its endless drawing would otherwise slow the bare
  // video.
  await ask(ui, id, ['open_page {"url":"about:blank"}']);

  const bare = pages.openPage();
  await bare.load(`${pages.site}/bare`);
  await evaluate(bare, 'sendToItself()');
  const floorTimes = await agesIn((script) => evaluate(bare, script));
  // Built by hand and not by `measure`, because the samples are ages read from pictures and not
  // durations of calls.
  yield { name: 'a phone shows a change of a page', times, floorName: 'a bare video shows its canvas', floorTimes };
  await pages.close();
  display.end();
}

/** How old each picture of a viewer is, once the connection has found its pace. */
async function agesIn(run: (script: string) => Promise<unknown>): Promise<number[]> {
  // While `ages` is empty, at(-1) is undefined and the comparison false, so this also waits for
  // the first picture.
  await until(() => run('ages.at(-1) < 5000'));
  await sleep(5_000);
  // Drops what was collected while the connection settled; the following ten seconds fill the list
  // anew.
  await run('ages = []');
  await sleep(SECONDS * 1_000);
  return (await run('ages')) as number[];
}
