/** What tabs cost that nobody sees, beside the same tabs awake. */
import { setTimeout as sleep } from 'node:timers/promises';
import { startTestPages } from '../../src/shell/chromium/testing/pages.ts';

const TABS = 50;
const MEASURE_MS = 10_000;
/** After a minute, the timers of a page at rest come once a minute. */
const SETTLE_MS = 70_000;

/**
 * The three elements move by three means, a style animation, animation frames and a 100 ms timer,
 * so that a tab at rest has each kind of work to hold back.
 */
const html = `<!doctype html><title>Moves</title>
  <style>@keyframes go { to { translate: 300px } } p { animation: go 2s infinite }</style>
  <p>by a style</p> <div id="drawn">by frames</div> <div id="timed">by a timer</div>
  <script>
    const move = (element) => { element.style.translate = Date.now() / 10 % 300 + 'px'; };
    (function draw() { move(drawn); requestAnimationFrame(draw); })();
    setInterval(move, 100, timed);
  </script>`;

const shell = await startTestPages((_, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(html);
});
const views = Array.from({ length: TABS }, () => shell.openView());
// Each tab gets a host of its own, from s0.localhost to s49.localhost, so no two of them share an
// origin.
for (const [index, { page }] of views.entries())
  await page.load(shell.site.replace('127.0.0.1', `s${index}.localhost`));

/** Processors busy with the engine. */
async function load(): Promise<number> {
  const spent = async () => {
    const { processInfo } = await shell.protocol.send('SystemInfo.getProcessInfo');
    return processInfo.reduce((sum: number, it: { cpuTime: number }) => sum + it.cpuTime, 0);
  };
  const before = await spent();
  const start = performance.now();
  await sleep(MEASURE_MS);
  // cpuTime adds up in seconds and the clock counts milliseconds, hence the 1000: 5 s of work in
  // 10,000 ms is 0.5 of a processor. The second reading is awaited before the clock is read, so
  // its own duration is in the divisor too.
  return (1000 * ((await spent()) - before)) / (performance.now() - start);
}

await sleep(SETTLE_MS);
const resting = await load();
// The tabs at rest have to be measured before this, as waking them ends the state that the long
// sleep brought about.
for (const { page } of views) page.setThrottling(false);
await sleep(1000);
const awake = await load();
console.log(
  `${TABS} moving tabs at rest: ${resting.toFixed(2)} of a processor (limit 0.1); awake ${awake.toFixed(1)} processors`,
);
await shell.close();
