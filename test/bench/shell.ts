/** What the desktop shell costs, each figure beside what the bare engine takes for the same in the same run. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTestEngine } from '../../src/shell/chromium/testing/engine.ts';
import { evaluate, startTestPages } from '../../src/shell/chromium/testing/pages.ts';
import { startApp } from '../driver/index.ts';

const userData = await mkdtemp(join(tmpdir(), 'zivra-bench-'));
await compare(
  'from the start to the page in the window',
  async (time) => {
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
await rm(userData, { recursive: true, force: true });

const shell = await startTestPages((_, response) => response.end());
const body = '<!doctype html><h1>Zivra</h1>';
shell.session().handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }));
shell.ipc.handle('echo', (_, value) => value);
const bridgeScript = `shell.expose('bridge', { echo: (value) => shell.invoke('echo', value) });`;
const page = shell.openPage({ bridgeScript });
await page.load('app://local/');
await evaluate(page, 'bridge.echo(1)');

await compare(
  '1000 messages of a page and their answers',
  async () => void (await evaluate(page, '(async () => { for (let i = 0; i < 1000; i++) await bridge.echo(i); })()')),
  async () => {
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
    const loaded = new Promise<void>((resolve) => {
      shell.protocol.listen(sessionId, (method) => method === 'Page.loadEventFired' && resolve());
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

type Run = (time: () => void) => Promise<void>;

/** Alternates the two, so that a busy moment of the machine meets both. A run that cleans up says when its time is over. */
async function compare(name: string, own: Run, bare: Run): Promise<void> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) {
    for (const [index, run] of [own, bare].entries()) {
      const start = performance.now();
      let end = 0;
      await run(() => {
        end = performance.now();
      });
      times[index]!.push((end || performance.now()) - start);
    }
  }
  const [median, floor] = times.map((it) => it.sort((a, b) => a - b)[2]!) as [number, number];
  console.log(
    `${name}: ${median.toFixed(0)} ms, ${(median / floor).toFixed(1)} times the bare engine's ${floor.toFixed(0)} ms`,
  );
}
