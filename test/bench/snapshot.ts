/** What the agent's look at a page costs, beside the engine's own answer for the same tree and another library's look. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { chromium } from 'playwright-core';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
/**
 * Static imports would run before the assignment above, whatever their place in the text, so these
 * modules are loaded by awaited imports.
 */
const { DebuggerBridge } = await import('../../src/capabilities/browser/internal/cdp/debugger-bridge.ts');
const { acquireDebugger } = await import('../../src/capabilities/browser/internal/cdp/transport.ts');
const { findChromium } = await import('../../src/shell/chromium/engine/find-chromium.mjs');
const { startTestPages } = await import('../../src/shell/chromium/testing/pages.ts');
const { compare } = await import('../compare.ts');

const ROUNDS = 41;

const section = (index: number) => `
  <fieldset>
    <legend>Person ${index}</legend>
    <label>Name <input required value="Ada ${index}"></label>
    <label><input type="checkbox"> Send news</label>
    <select aria-label="Country"><option>Chad</option><option>Peru</option></select>
    <p>The name as it stands in the <a href="#${index}">passport</a>.</p>
    <button type="button">Remove</button>
  </fieldset>`;
const pageOf = (sections: number) => `<!doctype html><meta charset="utf-8"><title>Travellers</title><h1>Travellers</h1>
  <form>${Array.from({ length: sections }, (_, index) => section(index)).join('')}</form>`;

const shell = await startTestPages(({ url }, response) => {
  response.setHeader('content-type', 'text/html');
  // The address chooses the size: /large has 280 fieldsets, any other path 64. The comparisons use
  // the smaller page, the measuring of the event loop the larger one.
  response.end(pageOf(url === '/large' ? 280 : 64));
});
const page = shell.openPage();
await page.load(shell.site);
const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
await bridge.init();
/**
 * Counted once, for the label of the comparisons below; the larger page is counted anew at the
 * end.
 */
const nodes = (await bridge.getAXTree()).length;

const bare = async () => void (await page.debugger.send('Accessibility.getFullAXTree'));
for (const [name, interactiveOnly] of [
  ['a snapshot', true],
  ['a full snapshot', false],
] as const) {
  // The bridge and the bare command work on the same page object, so both answer for the same
  // tree.
  const own = async () => void (await bridge.snapshot(interactiveOnly));
  await compare(`${name} of ${nodes} nodes (limit 1.3)`, own, bare, { rounds: ROUNDS });
}

const browser = await chromium.launch({ executablePath: findChromium()! });
const otherPage = await browser.newPage();
// The other browser loads the same address and so gets the same 64 fieldsets.
await otherPage.goto(shell.site);
await compare(
  'a full snapshot',
  async () => void (await bridge.snapshot(false)),
  async () => void (await otherPage.ariaSnapshot({ mode: 'ai' })),
  { rounds: ROUNDS, otherName: 'playwright-core' },
);
await browser.close();

await bridge.navigate(`${shell.site}/large`);
const holds: number[] = [];
for (let round = 0; round < 11; round++) {
  // A new monitor for each round keeps the longest delay of one snapshot apart from those of the
  // others. It samples every millisecond.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await bridge.snapshot(false);
  delay.disable();
  // The monitor reports nanoseconds: 12,500,000 becomes 12.5 ms.
  holds.push(delay.max / 1e6);
}
/**
 * Index 5 of 11 sorted values is the median, with five on either side, so one slow round does not
 * decide the figure. Without the comparator the numbers would be sorted as text, with 10.2 before
 * 9.8.
 */
const hold = holds.sort((a, b) => a - b)[5]!;
console.log(
  `a full snapshot of ${(await bridge.getAXTree()).length} nodes holds main for ${hold.toFixed(1)} ms (limit 10)`,
);
await bridge.close();
await shell.close();
