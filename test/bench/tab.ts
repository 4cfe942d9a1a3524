/** What the agent's hands on a page cost, each figure beside the same done with bare protocol commands. */
process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
const { openTestBridge } = await import('../../src/capabilities/browser/testing.ts');
const { startTestPages } = await import('../../src/shell/chromium/testing/pages.ts');
const { compare } = await import('../compare.ts');

const ROUNDS = 21;
const TEXT = 'Ada Lovelace, London';
const HTML =
  '<!doctype html><title>Form</title><form onsubmit="return false"><input id="name"><button>Send</button></form>';

const shell = await startTestPages((_, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(HTML);
});

async function openBare(): Promise<{ targetId: string; sessionId: string }> {
  const { targetId } = await shell.protocol.send('Target.createTarget', { url: 'about:blank', hidden: true });
  const { sessionId } = await shell.protocol.send('Target.attachToTarget', { targetId, flatten: true });
  await shell.protocol.send('Page.enable', {}, sessionId);
  const loaded = new Promise<void>((resolve) => {
    shell.protocol.listen(sessionId, (method) => method === 'Page.loadEventFired' && resolve());
  });
  await shell.protocol.send('Page.navigate', { url: shell.site }, sessionId);
  await loaded;
  return { targetId, sessionId };
}

await compare(
  'a tab with its page',
  async (time) => {
    const tab = shell.openPage();
    await tab.load(shell.site);
    time();
    tab.close();
  },
  async (time) => {
    const { targetId } = await openBare();
    time();
    await shell.protocol.send('Target.closeTarget', { targetId });
  },
  { rounds: ROUNDS },
);

const page = shell.openPage();
await page.load(shell.site);
const bridge = await openTestBridge(page);
const bare = await openBare();
const send = (method: string, params: object) => shell.protocol.send(method, params, bare.sessionId);
const place = async (selector: string) => {
  const expression = `(() => { const { x, y } = document.querySelector('${selector}').getBoundingClientRect(); return { x: x + 5, y: y + 5 }; })()`;
  return (await send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
};

async function clickBare(selector: string): Promise<void> {
  const point = await place(selector);
  for (const type of ['mousePressed', 'mouseReleased']) {
    await send('Input.dispatchMouseEvent', { type, ...point, button: 'left', clickCount: 1 });
  }
}

await compare(
  'a click',
  () => bridge.clickByCss('button'),
  () => clickBare('button'),
  { rounds: ROUNDS },
);
await compare(
  `typing ${TEXT.length} characters`,
  () => bridge.fillByCss('#name', TEXT),
  async () => {
    await clickBare('#name');
    for (const text of TEXT) {
      await send('Input.dispatchKeyEvent', { type: 'keyDown', text });
      await send('Input.dispatchKeyEvent', { type: 'keyUp' });
    }
  },
  { rounds: ROUNDS },
);
await bridge.close();
await shell.close();
