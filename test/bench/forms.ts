/** What reading a large form costs, beside the engine's own answers for the page's tree and markup. */
import { monitorEventLoopDelay } from 'node:perf_hooks';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
const { openTestBridge } = await import('../../src/capabilities/browser/testing.ts');
const { FORM_ADAPTERS } = await import('../../src/capabilities/forms/internal/form-adapters/registry.ts');
const { scanPage } = await import('../../src/capabilities/forms/internal/form-adapters/scan-page.ts');
const { startTestPages } = await import('../../src/shell/chromium/testing/pages.ts');
const { compare } = await import('../compare.ts');

const FIELDS = 2_000;
const ROUNDS = 11;

const field = (index: number) => `
  <div class="form-group" data-question="${index}">
    <label for="answer-${index}">Question ${index} <span class="mark" aria-hidden="true">*</span></label>
    <p class="hint">${'Say it in your own words, as you would to a friend. '.repeat(5)}</p>
    <input id="answer-${index}" name="answers[${index}]" autocomplete="off" maxlength="200" required>
  </div>`;
const markup = `<!doctype html><meta charset="utf-8"><title>Application</title>
  <form>${Array.from({ length: FIELDS }, (_, index) => field(index)).join('')}</form>`;

const shell = await startTestPages((_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(markup);
});
const bridge = await openTestBridge(shell.openPage());
await bridge.navigate(shell.site);

const fetcher = () => Promise.reject(new Error('The page is of no vendor.'));
const scan = () =>
  scanPage({ bridge, chain: FORM_ADAPTERS, schemas: new Map(), fetcher, signal: new AbortController().signal });
const { fields } = await scan();
if (fields.length !== FIELDS) throw new Error(`The scan found ${fields.length} fields.`);

const bare = async () => {
  await bridge.getAXTreeTexts();
  await bridge.cdpSend('Runtime.evaluate', { expression: 'document.documentElement.outerHTML' }, true);
};
const name = `a scan of ${FIELDS} fields in ${(markup.length / 1e6).toFixed(1)} MB`;
await compare(name, async () => void (await scan()), bare, { rounds: ROUNDS });

const holds: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await scan();
  delay.disable();
  holds.push(delay.max / 1e6);
}
const hold = holds.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
console.log(`${name} holds main for ${hold.toFixed(1)} ms (limit 10)`);
await bridge.close();
await shell.close();
