import { sessionSender } from '../../src/shell/chromium/engine/protocol.ts';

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

interface Target {
  targetId: string;
  sessionId: string;
}

/** In a window of its own, since a hidden one would paint nothing, unlike a page in which the agent works. */
async function openEmpty(): Promise<Target> {
  const { targetId } = await shell.protocol.send('Target.createTarget', { url: 'about:blank', newWindow: true });
  const { sessionId } = await shell.protocol.send('Target.attachToTarget', { targetId, flatten: true });
  return { targetId, sessionId };
}

async function loadBare({ sessionId }: Target): Promise<void> {
  await shell.protocol.send('Page.enable', {}, sessionId);
  const loaded = new Promise<void>((resolve) => {
    shell.protocol.listen(sessionId, ({ method }) => method === 'Page.loadEventFired' && resolve());
  });
  await shell.protocol.send('Page.navigate', { url: shell.site }, sessionId);
  await loaded;
}

async function openPlace() {
  const place = shell.openPlace();
  await place.open();
  return place;
}

// The program keeps an empty place ready for the next tab, so both begin with one.
let readyPlace = await openPlace();
let readyTarget = await openEmpty();
await compare(
  'a tab with its page',
  async (time) => {
    const tab = shell.openPage({}, readyPlace);
    await tab.load(shell.site);
    time();
    tab.close();
    readyPlace = await openPlace();
  },
  async (time) => {
    await loadBare(readyTarget);
    time();
    await shell.protocol.send('Target.closeTarget', { targetId: readyTarget.targetId });
    readyTarget = await openEmpty();
  },
  { rounds: ROUNDS },
);

const page = shell.openPage();
await page.load(shell.site);
const bridge = await openTestBridge(page);
const bare = await openEmpty();
await loadBare(bare);
const send = sessionSender(shell.protocol, bare.sessionId);

/** Finds the element, shows it, waits until it is at rest and clicks its middle, as the agent does. */
async function clickBare(selector: string): Promise<void> {
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('${selector}')` });
  const { objectId } = result;
  await send('DOM.scrollIntoViewIfNeeded', { objectId });
  const [{ model }] = await Promise.all([
    send('DOM.getBoxModel', { objectId }),
    send('DOM.getContentQuads', { objectId }),
  ]);
  await send('Runtime.evaluate', { expression: 'document.getAnimations().length' });
  const [left = 0, top = 0, , , right = 0, bottom = 0] = model.content;
  const click = { x: (left + right) / 2, y: (top + bottom) / 2, button: 'left', clickCount: 1 } as const;
  await Promise.all([
    send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: click.x, y: click.y }),
    send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click }),
  ]);
  await send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click });
}

await compare(
  'a click',
  () => bridge.clickByCss('button'),
  () => clickBare('button'),
  { rounds: ROUNDS },
);
await bridge.clickByCss('#name');
await clickBare('#name');
await compare(
  `pressing ${TEXT.length} keys`,
  async () => {
    for (const key of TEXT) await bridge.press(key);
  },
  async () => {
    for (const text of TEXT) {
      await send('Input.dispatchKeyEvent', { type: 'keyDown', text });
      await send('Input.dispatchKeyEvent', { type: 'keyUp' });
    }
  },
  { rounds: ROUNDS },
);
await bridge.close();
await shell.close();
