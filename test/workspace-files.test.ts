/*
 * Takes one file through its life in the workspace pane: brought in from disk, edited, undone,
 * saved, changed and removed by somebody else, and at last named in a chat draft. The user's part
 * is done with clicks and keys, while `call` reads or changes the stored file behind the pane's
 * back. The steps build on each other, since they share the file, its path and the drafts that the
 * pane keeps.
 */
import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

test('a file of this computer is copied, edited in the pane and handed to the chat', async () => {
  await using app = await startApp({ mode: 'demo' });
  const ui = await app.view('http://localhost:');
  await call(ui, 'fs.mkdir', { path: '/references/first/second', parents: true, requestKey: 'folders' });
  await ui.click('button', 'Open a file');
  await ui.click('.pane .list button', 'references');
  await finishDoubleClick(ui, 'first');
  // The second half of the double click landed on "first", which had taken the place of the
  // clicked folder. Had it been followed, the heading would read "/references/first".
  assert.equal(await ui.evaluate('document.querySelector(".pane .list-head h3").textContent'), '/references');

  const file = join(app.userData, 'reply.md');
  // A textarea turns CRLF into LF in its value, so the byte order mark and the line ends test
  // whether saving puts back what the field cannot show.
  await writeFile(file, '\uFEFFDear team,\r\nthank you.\r\n');
  // The files of an input are set through the browser's protocol, which needs a node id, and that
  // can be asked for only after the document itself.
  const { root } = await ui.send('DOM.getDocument');
  const { nodeId } = await ui.send('DOM.querySelector', { nodeId: root.nodeId, selector: '.pane [type="file"]' });
  await ui.send('DOM.setFileInputFiles', { nodeId, files: [file] });
  await ui.click('.pane button', 'Edit');
  assert.deepEqual(await accessibilityProblems(ui), []);

  const path = await ui.evaluate<string>('document.querySelector(".pane h2 + p").textContent');
  // The click can put the caret anywhere in the text, so Control+End has to come before the
  // typing.
  const append = async (text: string) => {
    await ui.click('.pane textarea');
    await ui.press('Control+End');
    await ui.type(text);
    await ui.click('.pane button', 'Save');
  };
  // Waiting until the pane is gone makes sure that it is really built anew on return, and does not
  // just stay in place.
  const leaveAndComeBack = async () => {
    await ui.click('.rail a', 'Settings');
    await ui.waitFor('!document.querySelector(".pane")');
    await ui.click('.rail a', 'Chat');
  };
  await append('Sam');
  await ui.click('.pane button', 'Undo edit');
  await ui.waitFor('!document.querySelector(".pane").innerText.includes("Sam")');
  await ui.click('.pane button', 'Edit');
  await append('Kim');
  await ui.waitFor('document.querySelector(".pane pre")?.innerText.includes("Kim")');
  // This revision is kept for the foreign write below, which has to name the current one to be
  // accepted.
  const { revision, content } = await readFile(ui, path);
  assert.equal(content, '\uFEFFDear team,\r\nthank you.\r\nKim');

  await ui.click('.pane button', 'Edit');
  await ui.click('.pane textarea');
  await ui.press('Control+End');
  await ui.type('?');
  // The draft has to be noted before the file changes and the page is left, or there might be
  // nothing to come back to.
  await ui.waitFor('document.querySelector(".pane").innerText.includes("Not saved yet")');
  await call(ui, 'fs.write', { path, content: 'Changed', expectedRevision: revision, requestKey: 'other' });
  await leaveAndComeBack();
  // The draft already ends in "Kim?", so this makes it "Kim?!". Its save has to be refused and
  // must leave "Changed" in the file.
  await append('!'); // to the text that was left
  await ui.waitFor('document.querySelector(".pane [role=alert]")?.innerText.startsWith("This file changed.")');
  assert.equal(await ui.evaluate('document.querySelector(".pane textarea").value.endsWith("Kim?!")'), true);
  assert.equal((await readFile(ui, path)).content, 'Changed');

  // The first Cancel only shows the new file, and Edit brings the refused text back. The second
  // Cancel drops that text, so the next Edit starts from "Changed".
  await ui.click('.pane button', 'Cancel');
  const showsChange = () => ui.waitFor('document.querySelector(".pane pre")?.innerText === "Changed"');
  await showsChange();
  await ui.click('.pane button', 'Edit'); // after a look at the new file, with the text that was refused
  await ui.waitFor('document.querySelector(".pane textarea")?.value.endsWith("Kim?!")');
  await ui.click('.pane button', 'Cancel');
  await showsChange();
  await ui.click('.pane button', 'Edit');
  await ui.waitFor('document.querySelector(".pane textarea")?.value === "Changed"');
  await leaveAndComeBack();
  await showsChange(); // nothing was changed, so nothing is kept

  await ui.click('.pane button', 'Edit');
  await ui.click('.pane textarea');
  await ui.type('Un');
  // Removing needs the current revision too, and the foreign write has replaced the one read
  // before.
  const { revision: last } = await readFile(ui, path);
  await call(ui, 'fs.remove', { path, expectedRevision: last, requestKey: 'gone' });
  // The file no longer exists, so this save has to create it again at the same path from the text
  // in the field.
  await ui.click('.pane button', 'Save');
  await ui.waitFor('document.querySelector(".pane pre")?.innerText.includes("Un")');
  assert.match((await readFile(ui, path)).content, /Un/);

  await ui.click('.composer textarea');
  await ui.type('First this.');
  // At this width the pane covers the chat, so it has to be opened by a button and to close by
  // itself after the question.
  await ui.send('Emulation.setDeviceMetricsOverride', { width: 700, height: 700, deviceScaleFactor: 1, mobile: false });
  await ui.click('button', 'Open workspace');
  await ui.click('.pane button', 'Ask about this file');
  await ui.waitFor(
    `document.querySelector('.composer textarea').value.startsWith('First this.\\nRead the file ${path} ')`,
  );
  await ui.waitFor(`!document.querySelector('.pane')`); // it lay over the chat
});

/** Folders are often clicked twice, and after the first click another one lies under the pointer. */
async function finishDoubleClick(ui: DrivenPage, folder: string): Promise<void> {
  // Gives nothing until the folder is listed, which keeps the wait going. The point lies 9 pixels
  // inside the button's upper left corner.
  const place = await ui.waitFor<{ x: number; y: number }>(`(() => {
    const button = [...document.querySelectorAll('.pane .list button')].find((it) => it.textContent === '${folder}');
    const box = button?.getBoundingClientRect();
    return box && { x: box.x + 9, y: box.y + 9 };
  })()`);
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await ui.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 2 });
  }
}

async function readFile(ui: DrivenPage, path: string): Promise<{ revision: string; content: string }> {
  const { entry, content } = await call(ui, 'fs.read', { path });
  return { revision: entry.revision, content };
}

// biome-ignore lint/suspicious/noExplicitAny: what each entry answers is checked where it is used
async function call(ui: DrivenPage, name: string, args: object): Promise<any> {
  // Runs the call inside the page, as the chat app. A refused call fails the test here with its
  // whole reply, so callers only see results.
  const reply = await ui.evaluate<{ ok: boolean; result: unknown }>(
    `cap.app('chat').call('${name}', ${JSON.stringify(args)})`,
  );
  assert.equal(reply.ok, true, `${name}: ${JSON.stringify(reply)}`);
  return reply.result;
}
