/*
 * Times three things done with a web page, which are loading it in a new tab, looking at it and
 * clicking, each beside the engine commands that come closest. One set of test pages serves them
 * all. The tabs are measured first, and then a single page with its bridge stays open for the
 * looking and the clicking.
 */
import type { Protocol } from 'devtools-protocol';
import { openTestBridge } from '../../src/capabilities/browser/testing.ts';
import { startTestPages, type TestPages } from '../../src/shell/chromium/testing/pages.ts';
import { measure, type Wait } from '../measure.ts';

const ROUNDS = 15;

/**
 * Each section adds a text input, a checkbox, a select and a link, so the 64 sections of the form
 * hold 256 such elements.
 */
const section = (index: number) => `
  <fieldset>
    <legend>Person ${index}</legend>
    <label>Name <input required value="Ada ${index}"></label>
    <label><input type="checkbox"> Send news</label>
    <select aria-label="Country"><option>Chad</option><option>Peru</option></select>
    <p>The name as it stands in the <a href="#${index}">passport</a>.</p>
  </fieldset>`;
/**
 * Returning false keeps a click on Send from submitting the form, which would load the page again
 * between rounds. The button stands first, near the top left, where the bare click lands.
 */
const HTML = `<!doctype html><meta charset="utf-8"><title>Travellers</title>
  <form onsubmit="return false"><button>Send</button> ${Array.from({ length: 64 }, (_, index) => section(index)).join('')}</form>`;

export default async function* (): AsyncGenerator<Wait> {
  const shell = await startTestPages((_request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(HTML);
  });
  yield await openTabs(shell);

  const page = shell.openPage();
  await page.load(shell.site);
  const bridge = await openTestBridge(page);
  const look = () => bridge.snapshot(true);
  const tree = () => page.debugger.send('Accessibility.getFullAXTree');
  yield await measure('the assistant has looked at a web page', look, 'the engine gives its tree', tree, ROUNDS);

  const click = () => bridge.clickByCss('button');
  const clickBare = async () => {
    const at = { x: 20, y: 20, button: 'left', clickCount: 1 } as const;
    // The engine makes a click out of a press and a release at one point, so both are sent, in
    // this order.
    for (const type of ['mousePressed', 'mouseReleased'])
      await page.debugger.send('Input.dispatchMouseEvent', { type, ...at });
  };
  yield await measure('the assistant has clicked', click, 'the engine clicks', clickBare, ROUNDS);
  await bridge.close();
  await shell.close();
}

/** The program keeps an empty place ready for the next tab, so both begin with one. */
async function openTabs(shell: TestPages): Promise<Wait> {
  const { protocol, site } = shell;
  const openPlace = async () => {
    const place = shell.openPlace();
    await place.open();
    return place;
  };
  /** In a window of its own, since a hidden one would paint nothing. */
  const openEmpty = async (): Promise<Protocol.Target.AttachToTargetResponse & { targetId: string }> => {
    const { targetId } = await protocol.send('Target.createTarget', { url: 'about:blank', newWindow: true });
    // With `flatten`, commands for the new target travel over the same connection and are told
    // apart by the returned sessionId.
    return { targetId, ...(await protocol.send('Target.attachToTarget', { targetId, flatten: true })) };
  };
  // One place and one empty tab have to be ready before the first round. Each round uses up its
  // own, calls `time()` once the page has loaded, and only then closes it and prepares the next,
  // so that work comes after the mark.
  let place = await openPlace();
  let empty = await openEmpty();
  return measure(
    'a web page has loaded in a new tab',
    async (time) => {
      const tab = shell.openPage({}, place);
      await tab.load(site);
      time();
      tab.close();
      place = await openPlace();
    },
    'the engine loads it',
    async (time) => {
      const { sessionId, targetId } = empty;
      // Page events arrive only once the domain is enabled. The listener is also in place before
      // the navigation starts, so a fast load cannot end unheard.
      await protocol.send('Page.enable', {}, sessionId);
      const loaded = new Promise<void>((resolve) => {
        protocol.listen(sessionId, ({ method }) => method === 'Page.loadEventFired' && resolve());
      });
      await protocol.send('Page.navigate', { url: site }, sessionId);
      await loaded;
      time();
      await protocol.send('Target.closeTarget', { targetId });
      empty = await openEmpty();
    },
    ROUNDS,
  );
}
