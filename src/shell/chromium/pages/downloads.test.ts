/*
 * Drives real pages against a small local server and checks which files land in a temporary
 * download folder and what the shell's own window says about them. The server turns an address
 * that begins with /report into an attachment, and a listener notes where the engine has put each
 * completed file. The tests share the shell, the folder and the log of requests. Each begins with
 * a newly opened view on the plain page, and the folder is emptied after it. Notices outlive a
 * test, so the texts waited for mostly carry a file name of their own.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, beforeEach, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumView } from '../window/view.ts';

let shell: TestPages;
let view: ChromiumView;
const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
/**
 * Usually a file system in memory, apart from the temporary folder. A hard link cannot cross file
 * systems, so a download into it has to take the path of copyWhole. Null where the system has no
 * such folder, and the test that needs it is skipped.
 */
const otherDisk = existsSync('/dev/shm') ? mkdtempSync('/dev/shm/downloads-') : null;
const REPORT = 'a report';
const requests: (string | undefined)[] = [];
/** As the engine has saved it. */
let arrived = { path: '', id: 0 };
/**
 * Doubles as the switch for where downloads go: the desktop's user-dirs.dirs names the folder. It
 * lies in the download folder itself, which is why kept leaves it out.
 */
const saveIn = (path: string) => writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${path}"\n`);
const kept = () => readdirSync(folder).filter((it) => it !== 'user-dirs.dirs');

before(async () => {
  saveIn(folder);
  shell = await startTestPages(({ url }, response) => {
    requests.push(url);
    // False for other addresses, and spreading false adds no header. For /report-away the file is
    // named report-away.txt.
    const disposition = url?.startsWith('/report') && {
      'content-disposition': `attachment; filename="${url.slice(1)}.txt"`,
    };
    response.writeHead(200, { 'content-type': 'text/html', ...disposition });
    // The first answer is never ended, so its download stays in progress until it is cancelled.
    // The second is destroyed only once its first bytes are written, so that a download begins
    // before it breaks.
    if (url === '/report-without-end') response.write('begin');
    else if (url === '/report-cut-off') response.write('begin', () => response.destroy());
    else response.end(disposition ? REPORT : '<a href="/report"><h1>report</h1></a>');
  });
  // The inode number has to be read while the file still lies where the engine put it. A hard link
  // keeps that number and a copy gets a new one, which later tells the two apart.
  shell.protocol.listen(undefined, ({ method, params }) => {
    if (method !== 'Browser.downloadProgress' || params.state !== 'completed') return;
    arrived = { path: params.filePath!, id: statSync(params.filePath!).ino };
  });
  process.env.XDG_CONFIG_HOME = folder;
});
beforeEach(async () => {
  saveIn(folder);
  view = openView();
  view.setOrder(1);
  await view.page.load(shell.site);
});
afterEach(() => {
  view.page.close();
  for (const name of kept()) rmSync(join(folder, name));
});
after(async () => {
  await shell.close();
  for (const it of [folder, otherDisk]) if (it) rmSync(it, { recursive: true });
});

function openView(): ChromiumView {
  const opened = shell.openView();
  opened.setBounds({ x: 0, y: 0, width: 600, height: 500 });
  return opened;
}
/**
 * Evaluates in the shell's own window, where notices and questions are drawn, not in the page
 * under test.
 */
async function inHost(expression: string): Promise<unknown> {
  const { protocol, engine } = shell;
  const command = { expression, returnByValue: true };
  return (await protocol.send('Runtime.evaluate', command, engine.hostTarget.sessionId)).result.value;
}
/**
 * Goes through the engine's input, so the page gets a real user gesture. The point lies on the
 * link of the plain page.
 */
async function click(): Promise<void> {
  if (!view.page.debugger.isAttached) await view.page.debugger.attach();
  for (const type of ['mousePressed', 'mouseReleased']) {
    await view.page.debugger.send('Input.dispatchMouseEvent', { type, x: 30, y: 40, button: 'left', clickCount: 1 });
  }
}
const says = (text: string) => until(async () => String(await inHost('document.body.innerText')).includes(text));

// This view never gets an order, so it is unseen, and it is still empty. allows() therefore
// refuses at once instead of waiting. The promise is made before the load, so the event cannot be
// missed.
test('a page that nobody sees saves nothing', async () => {
  const asked = new Promise<void>((resolve) => shell.host.on('permissionRequested', () => resolve()));
  const { page } = openView();
  await assert.rejects(page.load(`${shell.site}/report-unseen`), { aborted: true });
  await asked; // the load may end before
  assert.deepEqual(kept(), []);
  assert.doesNotMatch(String(await inHost('document.body.innerText')), /report-unseen/);
  page.close();
});

test("a seen page saves in the user's folder and says so; without a click it has to ask for more", async () => {
  await assert.rejects(view.page.load(`${shell.site}/report`), { aborted: true });
  await until(() => kept().length > 0);
  await says('report.txt is in your Downloads folder.');
  assert.equal(statSync(join(folder, 'report.txt')).ino, arrived.id, 'moved, not copied');
  const runUntouched = (source: string) => view.page.runScript(source, { isOnlyLook: true });
  // The mark dies with the old document, so its absence shows that the new one is there. A page
  // that reloads itself does not win back its one free download.
  await runUntouched(`isOld = true, location.reload(), 0`);
  await until(() => runUntouched(`document.links.length > 0 && !globalThis.isOld`));
  await runUntouched(`location = '/report', 0`);
  await says('wants to save several files on this computer.');
  view.setVisible(false); // refuses it
  view.setVisible(true);
  assert.deepEqual(kept(), ['report.txt']);
  const isDrawn = 'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(true))))';
  await runUntouched(isDrawn); // a view that has just come back takes no click yet
  // The refusal still holds for this document, but allows() looks at the click first. Each click
  // is used up by one file, hence one click for each numbered name.
  await click();
  await until(() => kept().includes('report (1).txt'));
  await click();
  await until(() => kept().includes('report (2).txt'));
  assert.equal(readFileSync(join(folder, 'report.txt'), 'utf8'), REPORT);
});

test('a file that comes while the user looks elsewhere is saved once they are back', async () => {
  const isKept = () => kept().includes('report-away.txt');
  const told: string[] = [];
  view.page.on('download', ({ name, state }) => told.push(`${state} ${name}`));
  view.setVisible(false);
  await assert.rejects(view.page.load(`${shell.site}/report-away`), { aborted: true }); // the program waits for nobody
  // Leaves time for a file that is wrongly saved to turn up. The name in the event is still empty,
  // which is why 'waiting ' ends in a space.
  await sleep(300);
  assert.equal(isKept(), false);
  assert.deepEqual(told, ['waiting ']);
  view.setVisible(true);
  await until(isKept);
  await until(() => told.length === 3);
  assert.deepEqual(told.slice(1), ['saving report-away.txt', 'saved report-away.txt']);
});

// Each я takes two bytes, so the full name has 7 + 300 + 4 = 311. fittingName keeps 122 of them
// before .txt, and 120 before " (1).txt", which makes 255 bytes both times. The lower bound of 250
// shows that no more is cut off than needed.
test('a file whose name is longer than the disk takes is saved under its beginning', async () => {
  const long = () => kept().filter((it) => it.includes('я')); // one of the test before may come late
  for (const count of [1, 2]) {
    view.page.load(`${shell.site}/report-${'я'.repeat(150)}`).catch(() => {});
    await until(() => long().length === count);
  }
  assert.deepEqual(
    long().map((it) => [it.slice(-5), Buffer.byteLength(it) > 250]),
    [
      ['я.txt', true],
      [').txt', true],
    ].toSorted(),
  );
});

test('a file that cannot be saved takes no space', async () => {
  saveIn(join(folder, 'user-dirs.dirs')); // no folder
  await assert.rejects(view.page.load(`${shell.site}/report`), { aborted: true });
  await says('report.txt could not be saved in your Downloads folder.');
  // The notice comes before the removal of the engine's file, so this has to wait. By then arrived
  // belongs to this download, as the notice follows its completion.
  await until(() => !existsSync(arrived.path));
});

test('a file reaches another disk', { skip: !otherDisk }, async () => {
  saveIn(otherDisk!);
  await assert.rejects(view.page.load(`${shell.site}/report-elsewhere`), { aborted: true });
  await says('report-elsewhere.txt is in your Downloads folder.');
  assert.equal(readFileSync(join(otherDisk!, 'report-elsewhere.txt'), 'utf8'), REPORT);
});

test('a download that the site cuts off says so', async () => {
  await assert.rejects(view.page.load(`${shell.site}/report-cut-off`), { aborted: true });
  await says('report-cut-off.txt could not be saved in your Downloads folder.');
});

test('the user cancels a download', async () => {
  await assert.rejects(view.page.load(`${shell.site}/report-without-end`), { aborted: true });
  await says('Saving report-without-end.txt');
  // Notices of earlier tests may still be there, so the right one is found by how its text begins.
  const notice = `[...document.querySelectorAll('.notice')].find((it) => it.innerText.startsWith('Saving'))`;
  await inHost(`${notice}.querySelector('button').click()`);
  await until(() => inHost(`${notice} === undefined`));
});

test('a page opened for a file saves it once it is seen', async () => {
  const opened = openView();
  await assert.rejects(opened.page.load(`${shell.site}/report`), { aborted: true });
  assert.deepEqual(kept(), []);
  // The order makes the view seen. Only then is the address that was refused before tried again.
  opened.setOrder(2);
  await until(() => kept().length === 1);
  opened.page.close();
});

test('a file that the user opens in a new window is asked for once, and the window goes', async () => {
  const taken = new Promise<ChromiumView>((resolve) => {
    view.page.on('windowRequested', (request) => resolve(request.take() as ChromiumView));
  });
  await evaluate(view.page, `open('/report-beside'), 0`);
  const opened = await taken;
  // The new window is still empty and has an opener, so it closes as the download begins, and the
  // opener's side shows the notice.
  await until(() => kept().includes('report-beside.txt') && opened.page.isDestroyed);
  await says('report-beside.txt is in your Downloads folder.');
  assert.equal(requests.filter((it) => it === '/report-beside').length, 1);
});
