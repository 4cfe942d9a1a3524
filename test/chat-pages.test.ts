/*
 * Lets a chat work on a small form served from the loopback address, while keys typed on a test
 * display go into a field over the program's own window. The form notes each click and key it
 * gets, so the last snapshot of the chat tells what reached it. The typing goes on until the
 * answer settles, and the field must then hold exactly what was typed. That shows that neither
 * input strays into the other's page. Afterwards the same chat is asked for a screenshot until a
 * message carries one.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { openTestDisplay, type TestDisplay } from '../src/shell/chromium/testing/display.ts';
import { ask } from './ask.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

/**
 * Start notes its click and moves the focus to the City field, so an ArrowDown pressed next is
 * noted there and the output reads "clicked ArrowDown".
 */
const FORM = `<!doctype html><title>Form</title>
  <button onclick="note('clicked'); city.focus()">Start</button>
  <label>City <input id="city" onkeydown="note(event.key)"></label> <output></output>
  <a href="report" download>Report</a>
  <script>const note = (step) => { document.querySelector('output').textContent += step + ' '; };</script>`;
const WORDS = 'the user writes on ';

const skip = process.platform !== 'linux';

test('a chat reads and uses a page, and keeps pictures of it, while the user types elsewhere', { skip }, async () => {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(FORM));
  // Port 0 lets the system choose a free one, which address() can tell only once the server
  // listens.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const display = await openTestDisplay();
  const env = { DISPLAY: display.name, NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}` };
  try {
    await using app = await startApp({ mode: 'demo', headless: false, env });
    const ui = await app.view('http://localhost:');
    await focusNewField(ui, display);
    const answered = ask(ui, null, [
      `open_page ${JSON.stringify({ url })}`,
      'click {"target":"Start"}',
      'press_key {"key":"ArrowDown"}',
      'click {"target":"Report"}',
      'snapshot {"interactive_only":false}',
    ]);
    // The answer is not awaited before this, so the chat's tools and the typing run at the same
    // time.
    const typed = await typeUntil(display, answered);
    const { id, messages } = await answered;
    // The pattern wants a backslash before each quote, as in JSON text. Its dots do not cross line
    // breaks, so the field and the notes must stand in one line.
    assert.match(messages[1]!.text, /textbox \\"City\\".*clicked ArrowDown/);
    assert.match(messages[1]!.text, /A file .* is not saved yet: it waits until the user looks at this page/);
    // The last keys may still be on their way when typing ends, so the length is awaited before
    // the texts are compared.
    await ui.waitFor(`field.value.length >= ${typed.length}`);
    assert.equal(await ui.evaluate('field.value'), typed);

    // A page that paints too late for its picture goes on without one.
    let last = messages.at(-1)!;
    while (!last.images) last = (await ask(ui, id, ['screenshot'])).messages.at(-1)!;
    assert.ok(last.images[0]!.width > 0);
  } finally {
    display.end();
    site.close();
  }
});

/** Puts a text field over the interface, and the user's keyboard into it. */
async function focusNewField(ui: DrivenPage, display: TestDisplay): Promise<void> {
  await ui.waitFor('document.activeElement.matches("textarea")'); // the chat takes the focus once it is there
  await ui.evaluate(`globalThis.field = document.body.appendChild(document.createElement('textarea'));
    field.style = 'position: fixed; inset: 0; z-index: 1000'`);
  // Clicks and types an x until the field has the focus and a letter has really arrived, which
  // proves the whole way from the display to the page. The letters are then cleared, so the
  // comparison starts from an empty field.
  while (!(await ui.evaluate('field.matches(":focus") && document.hasFocus() && field.value'))) {
    await display.input('mousemove', 400, 400, 'click', 1, 'key', 'x');
  }
  await ui.evaluate(`field.value = ''`);
}

/** Gives all that was typed. */
async function typeUntil(display: TestDisplay, end: Promise<unknown>): Promise<string> {
  let isOver = false;
  const stop = () => (isOver = true);
  // Stops on failure as well, or the loop would type forever. The error itself comes up where the
  // test awaits the answer.
  end.then(stop, stop);
  let typed = '';
  while (!isOver) {
    // The flag is looked at only between rounds of 19 characters, so the text returned holds whole
    // repetitions.
    await display.input('type', '--delay', 40, WORDS);
    typed += WORDS;
  }
  return typed;
}
