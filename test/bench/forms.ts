/*
 * Measures how long the assistant takes to read a form and to fill some of its fields, beside the
 * engine's own commands on the same page. A local server supplies the form, a scripted call has
 * the app open it, and `app.view` then reaches that page directly for the floor. Every later run
 * continues the conversation `id` from that first call.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { ask } from '../ask.ts';
import { startApp } from '../driver/index.ts';
import { measure, type Wait } from '../measure.ts';

const FIELDS = 30;
const FILLED = 2;
const ROUNDS = 3;
const ANSWER = 'I like small teams.';

const labels = Array.from({ length: FIELDS }, (_, index) => `Question ${index}`);
const FORM = `<!doctype html><title>Application</title><h1>Application</h1> <form>
  ${labels.map((label) => `<p><label>${label} <input required></label></p>`).join('\n')}
  <button>Submit application</button></form>`;

export default async function* (): AsyncGenerator<Wait> {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(FORM));
  // Port 0 lets the system choose a free port, which is known only after 'listening'.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const model = `--import=${join(import.meta.dirname, '../scripted-model.ts')}`;
  await using app = await startApp({ mode: 'demo', env: { NODE_OPTIONS: model } });
  const ui = await app.view('http://localhost:');
  const { id } = await ask(ui, null, [`open_page ${JSON.stringify({ url })}`]);
  const page = await app.view(url);

  /** As the assistant does it in a run of its own, whose model answers at once. */
  const run = async (calls: string[]) => {
    const { messages } = await ask(ui, id, calls);
    // Without this check, a run whose tool call failed would be timed as if it had done the work.
    if (messages.at(-1)?.tools.some(({ state }) => state !== 'done'))
      throw new Error('A call of the assistant failed.');
  };
  const read = async () => {
    await page.send('Accessibility.getFullAXTree');
    await page.evaluate('document.documentElement.outerHTML');
  };
  const type = async () => {
    for (let index = 0; index < FILLED; index++) {
      // With the old text selected, insertText replaces it, so the answer does not grow from round
      // to round.
      await page.evaluate(`void document.querySelectorAll('input')[${index}].select()`);
      await page.send('Input.insertText', { text: ANSWER });
    }
  };
  const scan = 'scan_form {}';
  // Makes one call for Question 0 and one for Question 1, with the label in braces as the id:
  // {Question 0}.
  const fill = labels
    .slice(0, FILLED)
    .map((label) => `fill_field ${JSON.stringify({ id: `{${label}}`, value: ANSWER })}`);
  const scanned = `the assistant has read a form of ${FIELDS} fields`;
  yield await measure(scanned, () => run([scan]), 'the engine gives its tree and markup', read, ROUNDS);
  yield await measure(
    `it has filled ${FILLED} of them`,
    () => run([scan, ...fill]),
    'the engine types the same',
    type,
    ROUNDS,
  );
  site.close();
}
