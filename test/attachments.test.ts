/*
 * Follows two files through the message field of a chat: one dropped from disk, one pasted. They
 * are attached, left behind for a new chat, found again, removed, restored and at last sent, with
 * the focus expected back in the field after most steps. That focus matters to the test itself,
 * since `paste` aims at whatever element has it.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

const MESSAGE_HAS_FOCUS = `document.activeElement.ariaLabel === 'Message'`;

test('files are dropped and pasted into a message, taken back, and opened from the thread', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-files-'));
  await writeFile(join(folder, 'Avery notes.txt'), `Dropped notes${' '.repeat(50_000)}`); // copied in pieces
  try {
    await using app = await startApp({ mode: 'demo', env: { ZIVRA_DEMO: '1' } });
    const ui = await app.view('http://localhost:');
    await ui.waitFor(MESSAGE_HAS_FOCUS);
    // Gives an expression for the page to evaluate, not an answer, so that callers can put `!`
    // before it or join it with others.
    const isAttached = (name: string) => `!!document.querySelector('.composer [aria-label="Remove ${name}"]')`;

    await drop(ui, '.composer textarea', join(folder, 'Avery notes.txt'));
    await ui.waitFor(isAttached('Avery notes.txt'));
    await paste(ui, `data.items.add(new File(['Pasted'], 'page.html', { type: 'text/html' }))`);
    await ui.waitFor(isAttached('page.html'));
    await ui.click('button', 'New chat');
    await ui.waitFor(`!${isAttached('page.html')} && ${MESSAGE_HAS_FOCUS}`);
    await ui.click('.chat-main');
    await ui.waitFor(`${isAttached('page.html')} && ${MESSAGE_HAS_FOCUS}`);
    // Text this long isn't put in the field until the user asks for it. `Long words ` has 11
    // characters, and 200 of them make the 2200 expected below.
    await paste(ui, `data.setData('text/plain', 'Long words '.repeat(200))`);
    await ui.click('button', 'Show in text field');
    await ui.waitFor(`document.querySelector('.composer textarea').value.length === 2200`);
    await ui.press('Control+a');
    await ui.press('Delete');

    await ui.click('button', 'Remove page.html');
    await ui.waitFor(`!${isAttached('page.html')} && ${MESSAGE_HAS_FOCUS}`);
    await ui.click('button', 'Undo');
    await ui.waitFor(`${isAttached('page.html')} && ${MESSAGE_HAS_FOCUS}`);
    // Removed for good this time, so that just the dropped file goes with the message and the
    // thread ends up with one chip.
    await ui.click('button', 'Remove page.html');
    await ui.waitFor(`!${isAttached('page.html')}`);

    await ui.click('button', 'Send message');
    await ui.click('.thread .file-chip:has([aria-label="Private detail hidden"])'); // the user is called Avery
    await ui.waitFor(`document.body.innerText.includes('Dropped notes')`);
    assert.equal(await ui.evaluate(`document.querySelectorAll('.thread .file-chip').length`), 1);
  } finally {
    await rm(folder, { recursive: true });
  }
});

async function drop(ui: DrivenPage, selector: string, file: string): Promise<void> {
  // A point a little inside the element's upper left corner, which all three events share.
  const place = await ui.evaluate<{ x: number; y: number }>(
    `(({ x, y }) => ({ x: x + 20, y: y + 5 }))(document.querySelector('${selector}').getBoundingClientRect())`,
  );
  // The engine needs the drag to enter and move over the page before it can be dropped there. It
  // gets a path and reads the file itself.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    await ui.send('Input.dispatchDragEvent', { type, ...place, data });
  }
}

/**
 * `fill` is a statement run in the page, where `data` is the clipboard's content. An event made by
 * a script inserts nothing by itself, so what appears is the work of the page's own handler.
 */
async function paste(ui: DrivenPage, fill: string): Promise<void> {
  await ui.evaluate(`(() => {
    const data = new DataTransfer();
    ${fill};
    const event = new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true });
    document.activeElement.dispatchEvent(event);
  })()`);
}
