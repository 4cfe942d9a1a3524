/** A small program on the shell, which its tests start, signal and kill. It tells what happens, a line each. */
import { createChromiumShell } from '../index.ts';

const say = (...words: unknown[]) => process.stdout.write(`${words.join(' ')}\n`);

const shell = createChromiumShell({ root: import.meta.dirname, version: '1.0.0', isPackaged: true });
shell.app.setName('ZIVRA Shell Test');
shell.app.on('activate', () => say('called'));
shell.app.on('processGone', ({ kind }) => say('gone', kind));
/**
 * With the variable set, the first request to quit is refused and the program asks again a second
 * later. The flag is cleared first, so the second request passes.
 */
let isBusy = 'ZIVRA_TEST_ENDS_SLOWLY' in process.env;
shell.app.on('quit', (request) => {
  say('asked to quit');
  if (!isBusy) return;
  isBusy = false;
  request.refuse();
  setTimeout(() => shell.app.quit(), 1_000);
});
shell.app.on('allWindowsClosed', () => {
  say('closed');
  shell.app.quit();
});

try {
  await shell.app.whenReady();
} catch (error) {
  process.stderr.write(`${(error as Error).message}\n`);
  process.exit(1);
}
// Every path gets the same page; it is there to give the storage below an origin.
shell.session().handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: '<p>' }));
const window = shell.createWindow({ width: 1280, height: 800, minWidth: 900, minHeight: 600, title: 'ZIVRA' });
const view = shell.createView();
window.addView(view);
await view.page.load('app://local/');
// Storage keeps text, hence `Number`: a new profile yields 1, the next start with the same profile
// 2.
await view.page.runScript('localStorage.starts = Number(localStorage.starts ?? 0) + 1');
const hidden = shell.createHiddenPage(); // of the same partition
await hidden.load('app://local/');
say('start', await hidden.runScript('localStorage.starts'));
process.stdin.once('data', () => window.close());
// Waiting for input must not keep the process alive by itself.
process.stdin.unref();
