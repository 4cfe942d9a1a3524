/** What the desktop shell costs, each figure beside what the bare engine takes for the same in the same run. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTestEngine } from '../../src/shell/chromium/testing/engine.ts';
import { evaluate, startTestPages } from '../../src/shell/chromium/testing/pages.ts';
import { compare } from '../compare.ts';
import { startApp } from '../driver/index.ts';

/**
 * Every start below uses this one folder, so a later start finds what the earlier ones left in it.
 */
const userData = await mkdtemp(join(tmpdir(), 'zivra-bench-'));
await compare(
  'from the start to the page in the window',
  async (time) => {
    // The app is disposed when the callback ends, after time() was called, just as the bare engine
    // is closed after its own call.
    await using app = await startApp({ mode: 'start', userData });
    await (await app.view('app://local/')).waitFor('document.getElementById("root").childElementCount');
    time();
  },
  async (time) => {
    const engine = await startTestEngine();
    time();
    await engine.close();
  },
);
// The braces end the life of this app before the folder is removed below.
{
  await using app = await startApp({ mode: 'start', userData });
  // Before the first paint there is no entry, and the optional chaining gives undefined instead of
  // an error, so the expression can be asked again. startTime counts from the start of the page's
  // own navigation, not from the start of the program.
  const paint = `performance.getEntriesByType('paint')[0]?.startTime`;
  const time = await (await app.view('app://local/')).waitFor<number>(paint);
  console.log(`the first paint of the page: ${time.toFixed(0)} ms after its load began (limit 300 ms)`);
}
await rm(userData, { recursive: true, force: true });

const shell = await startTestPages((_, response) => response.end());
const body = '<!doctype html><h1>Zivra</h1>';
// Any address of the scheme gets the same small body from memory, so neither disk nor network adds
// to the figures.
shell.session().handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }));
shell.ipc.handle('echo', (_, value) => value);
const bridgeScript = `shell.expose('bridge', { echo: (value) => shell.invoke('echo', value) });`;
const page = shell.openPage({ bridgeScript });
await page.load('app://local/');
// One message goes through the bridge before the measuring, so a broken bridge shows here and the
// first call is not among the timed ones.
await evaluate(page, 'bridge.echo(1)');

await compare(
  '1000 messages of a page and their answers',
  async () => void (await evaluate(page, '(async () => { for (let i = 0; i < 1000; i++) await bridge.echo(i); })()')),
  async () => {
    // As in the page's loop, each command waits for the answer to the one before, so both sides
    // make 1000 round trips in sequence.
    for (let i = 0; i < 1000; i++) await page.debugger.send('Runtime.evaluate', { expression: '1' });
  },
);
await compare(
  'a new view with its page',
  async (time) => {
    const view = shell.openPage({ bridgeScript });
    await view.load('app://local/');
    time();
    view.close();
  },
  async (time) => {
    const { targetId } = await shell.protocol.send('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId } = await shell.protocol.send('Target.attachToTarget', { targetId, flatten: true });
    await shell.protocol.send('Page.enable', {}, sessionId);
    // The listener has to be there before the navigation is sent. A load event that came earlier
    // would be missed, and the promise would never resolve.
    const loaded = new Promise<void>((resolve) => {
      shell.protocol.listen(sessionId, ({ method }) => method === 'Page.loadEventFired' && resolve());
    });
    await shell.protocol.send('Page.navigate', { url: shell.site }, sessionId);
    await loaded;
    time();
    await shell.protocol.send('Target.closeTarget', { targetId });
  },
);
await compare(
  'a picture of a page',
  async () => void (await page.capture()),
  async () => void (await page.debugger.send('Page.captureScreenshot')),
);
await shell.close();
