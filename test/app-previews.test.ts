/*
 * Runs the app on a display of its own with a scripted model, and has the agent and a simulated
 * user work the same app preview. The preview's text keeps a tally of clicks, so the steps
 * continue from the count the last one left. The chat's file access is the condition under test:
 * it is granted first, withdrawn while the agent is still clicking, and granted again for an app
 * that fails at its start. In between, the Apps page previews the same source without the chat.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { ask } from './ask.ts';
import { startApp } from './driver/index.ts';
import { writeApp } from './install-app.ts';
import { findWindow } from './on-screen.ts';

/**
 * Clicks add to the output and don't replace it, so the pluses tell how often the button was
 * pressed since the mount. The refused call puts its error code there too.
 */
const VIEW = `export function mount(root, client) {
  const button = root.appendChild(document.createElement('button'));
  const output = root.appendChild(document.createElement('output'));
  button.textContent = 'Add';
  button.onclick = () => (output.textContent += '+');
  client.cap.call('clock.now', {}).catch(({ code }) => (output.textContent += code));
  return () => {};
}`;
/** A new page may need a new process, for which a busy machine takes seconds. */
const LIMIT_MS = 40_000;

const skip = process.platform !== 'linux';

test('the agent and the user try an app beside the chat, as long as the chat may read its source', {
  skip,
}, async () => {
  const display = await openTestDisplay();
  // `--import` loads the scripted model in a Node process before that process runs its own code.
  const env = { DISPLAY: display.name, NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}` };
  try {
    await using app = await startApp({ mode: 'demo', headless: false, env });
    const ui = await app.view('http://localhost:');
    const source = await writeApp(ui, 'trial', VIEW);
    // A change names the policy version it builds on, so the current one is read anew each time:
    // the first value of the watch settles the promise.
    const setFileAccess = (level: 'off' | 'allow') =>
      ui.evaluate(`(async () => {
        const { policyVersion } = await new Promise((resolve) => platform.watch('access.state', {}, resolve, resolve));
        const resource = { appId: 'chat', connectionId: 'fs:mount:apps', level: '${level}' };
        const request = { ...resource, expectedVersion: policyVersion, requestKey: crypto.randomUUID() };
        return platform.call('access.setLevel', request);
      })()`);
    await setFileAccess('allow');
    const { id } = await ask(ui, null, ['say Hello']);
    await ui.evaluate(`void location.replace('/chat/${id}')`);
    await ui.waitFor(`document.querySelector('.tabs')`, LIMIT_MS);

    const open = `apps_open_preview ${JSON.stringify({ ...source, view: 'main' })}`;
    // One click between two opens: a second open that mounted the view anew would lose the plus.
    const { messages } = await ask(ui, id, [open, 'click {"target":"Add"}', open, 'snapshot']);
    assert.match(messages.at(-1)!.text, /unauthorized\+/, 'it may do nothing, and opened again it is as it was');
    const { url } = (await app.views()).find((view) => view.url.startsWith('zivra-app:'))!;
    const preview = await app.view(url);
    const onScreen = await findWindow(ui, display);
    const middle = await onScreen('.source-preview-place');
    const size = await preview.evaluate<{ width: number; height: number }>(
      '({ width: innerWidth, height: innerHeight })',
    );
    const button = await preview.evaluate<{ x: number; y: number }>(
      `document.querySelector('button').getBoundingClientRect().toJSON()`,
    );
    // From the middle of the place back by half the view to its corner, then 5 pixels into the
    // button: a middle of 600, a width of 400 and a button at 8 give 413.
    const x = middle.x - size.width / 2 + button.x + 5;
    const y = middle.y - size.height / 2 + button.y + 5;
    // The click gives the button the focus, so the space presses it again: one plus becomes three.
    await display.input('mousemove', x, y, 'click', 1, 'key', 'space');
    await preview.waitFor(`document.body.innerText.endsWith('unauthorized+++')`);

    // Not awaited, so that access can be withdrawn with calls still to come. Two more pluses prove
    // that the clicking has begun.
    const clicking = ask(ui, id, Array(20).fill('click {"target":"Add"}'));
    await preview.waitFor(`document.body.innerText.endsWith('unauthorized+++++')`);
    await setFileAccess('off');
    assert.match((await clicking).messages.at(-1)!.text, /No page or app preview is open in this chat's workspace\./);
    await ui.waitFor(`!document.querySelector('.source-preview, [role="tab"][title="Preview: trial"]')`);
    assert.ok((await app.views()).every((view) => view.url !== url));

    await ui.click('nav a', 'Apps');
    await ui.click('.source-form input', undefined, 3);
    await ui.type(source.path);
    await ui.press('Enter');
    await ui.waitFor(`document.querySelector('.source-review')`);
    const window = await app.window();
    const count = `document.querySelectorAll('.shown').length`;
    // Counted before the preview opens, since other views may be shown already.
    const others = await window.evaluate<number>(count);
    await ui.click('button', 'Preview main');
    await window.waitFor(`${count} === ${others + 1}`, LIMIT_MS);
    // The negative margin scrolls the top of the place 100 pixels out of sight, and the bottom
    // margin makes the page long enough for that.
    await ui.evaluate(`{
      const place = document.querySelector('.source-preview-place');
      place.style.scrollMarginTop = '-100px';
      place.style.marginBottom = '2000px';
      place.scrollIntoView({ block: 'start' });
    }`);
    await window.waitFor(`${count} === ${others}`); // half out of the page it would lie over the rest
    await ui.waitFor(`document.querySelector('.source-preview-hint')`);

    // It has been off since the step with the clicks, and the chat needs it to open the next
    // source.
    await setFileAccess('allow');
    const broken = await writeApp(ui, 'broken', `export const mount = () => { throw new Error('no root'); }`);
    const failing = await ask(ui, id, [`apps_open_preview ${JSON.stringify({ ...broken, view: 'main' })}`]);
    assert.match(failing.messages.at(-1)!.text, /The app could not start: Error: no root/);
  } finally {
    display.end();
  }
});
