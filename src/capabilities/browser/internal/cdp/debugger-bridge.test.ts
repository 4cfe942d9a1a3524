/*
 * Drives `DebuggerBridge` against real pages from a local server whose answers a test can hold
 * back. `answer` serves the markup in `PAGES` by path, or parks the response in `held` until a
 * test ends it. Most tests get a bridge that has already navigated from `openBridge`; those that
 * need the page, the transport or a second bridge build theirs by hand. The tests share the server
 * and `held`, but open pages of their own, and compare what the bridge reads through `controls`.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { setImmediate as immediately } from 'node:timers/promises';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { startTestPages, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { DebuggerBridge } from './debugger-bridge.ts';
import { acquireDebugger } from './transport.ts';

let shell: TestPages;
/** Requests that the server has not answered yet. */
const held = new Map<string, ServerResponse>();

before(async () => {
  shell = await startTestPages(answer);
});
after(() => shell.close());

/** Every name under `localhost` is a site of its own. */
const site = (name: string) => shell.site.replace('127.0.0.1', `${name}.localhost`);

function answer({ url = '' }: IncomingMessage, response: ServerResponse): void {
  // Kept under the whole path, so `/held-picture` and `/held-page` can be answered apart. Until
  // then the browser goes on waiting, which holds up the load of the page that asked.
  if (url.startsWith('/held')) return void held.set(url, response);
  if (url === '/nothing') return void response.writeHead(204).end();
  if (url === '/moved') return void response.writeHead(302, { location: '/name' }).end();
  response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html>${PAGES[url]?.() ?? ''}`);
}

/**
 * Functions rather than texts, because `site` reads `shell`, which is not set before the `before`
 * hook has run.
 */
const PAGES: Record<string, () => string> = {
  '/name': () => '<input aria-label="Name">',
  '/other': () => '<input aria-label="Other">',
  '/unfinished': () => '<p>Come in<img src="/held-picture">',
  '/stopped': () => '<p>Come in<img src="/held-for-good">',
  '/frames': () => `
    <input aria-label="Search">
    <div id="host"></div>
    <script>
      const root = host.attachShadow({ mode: 'closed' });
      root.innerHTML = '<fieldset><legend>Visit</legend><input type="checkbox" aria-label="Morning"></fieldset>';
    </script>
    <iframe src="/name"></iframe>
    <iframe srcdoc="<button>Help</button>"></iframe>
    <iframe src="${site('shop')}/outer"></iframe>`,
  '/outer': () => `<input aria-label="Coupon"><iframe src="${site('bank')}/form"></iframe>`,
  '/form': () => `
    <input aria-label="Card"><input aria-label="Month"><select aria-label="Country"><option>Peru</select>
    <input type="hidden"><input type="submit"><input aria-label="Unseen" style="display: none">`,
  '/asking': () => `<input aria-label="Name"><script>onload = () => setInterval(() => confirm('Stay?'))</script>`,
  '/long': () => {
    // Thirty sections of 900 pixels make about 27,000 pixels, so most lie far outside the
    // viewport, where `content-visibility: auto` lets the engine skip their content.
    const part =
      '<section style="content-visibility: auto; contain-intrinsic-size: 900px"><button>Buy</button></section>';
    return part.repeat(30);
  },
  '/restless': () => `
    <script>
      let turn = 0;
      const rebuild = () => {
        turn++;
        document.body.innerHTML = '<input aria-label="First ' + turn + '"><input aria-label="Last ' + turn + '">';
      };
      onload = () => setInterval(rebuild);
    </script>`,
};

/**
 * `onClose` closes the page along with the bridge, so callers close the bridge alone.
 */
async function openBridge(path = '/name'): Promise<DebuggerBridge> {
  const page = shell.openPage();
  const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url, { onClose: () => page.close() });
  await bridge.init();
  await bridge.navigate(`${shell.site}${path}`);
  return bridge;
}

/** The controls and what groups them, without the refs. */
async function controls(bridge: DebuggerBridge): Promise<string[]> {
  // Takes `[ref=e1]` away in two steps: the ref goes first, then the empty brackets that it
  // leaves. In `[checked=false, ref=e3]` the comma goes with the ref, and the state stays.
  const lines = (await bridge.snapshot()).split('\n').filter((line) => !/StaticText|Iframe/.test(line));
  return lines.map((line) => line.replace(/(, )?ref=e\d+/, '').replace(' []', ''));
}

test('reads shadow trees and frames of its own site, and moves into the form in a frame of another site', async () => {
  const bridge = await openBridge('/frames');
  // The form is two frames deep, in `/outer` of one site and there in a frame of another. Waiting
  // for it keeps the steps below from depending on when the bridge learns of it.
  await until(async () => (await bridge.evaluateInAllFrames('location.pathname')).includes('/form'));
  // `Coupon` and `Card` are missing, although their frames are known by now: a snapshot leaves out
  // the frames of other sites. The `srcdoc` frame counts as the page's own.
  assert.deepEqual(await controls(bridge), [
    '- textbox "Search"',
    '- group "Visit"',
    '  - checkbox "Morning" [checked=false]',
    '- textbox "Name"',
    '- button "Help"',
  ]);
  const name = await bridge.resolveByName('name', ['textbox']);
  assert.equal(await bridge.callOnRef(name, 'function () { return this.ownerDocument.location.pathname }'), '/name');

  // From here on snapshots and both kinds of evaluation work in `/form`, until a navigation leads
  // back to the page's main document.
  assert.equal(await bridge.focusFormFrame(), true);
  assert.deepEqual(await controls(bridge), [
    '- textbox "Card"',
    '- textbox "Month"',
    '- combobox "Country" [expanded=false]: Peru',
    '  - option "Peru"',
    '- button "Submit"',
  ]);
  // The quotes within the second argument have to arrive as they are, not end a string in the code
  // that is sent.
  assert.equal(await bridge.evaluate((start: string, end: string) => start + end, 'a', '"b"'), 'a"b"');
  assert.equal(await bridge.evaluateIsolated('() => location.pathname'), '/form');

  await bridge.navigate(`${shell.site}/name`);
  // The snapshots above gave out an `e1`, but the navigation has made it void; it takes a new
  // snapshot to have refs again.
  await assert.rejects(
    bridge.resolveSnapshotRef(1),
    /^Error: unknown snapshot ref e1 \(no snapshot taken, or ref from/,
  );
  assert.deepEqual(await controls(bridge), ['- textbox "Name"']);
  await bridge.close();
});

test('a bridge finds the frames of a page that another one has read before', async () => {
  const page = shell.openPage();
  let isLast = false;
  const open = async () => {
    const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url, { isLastBridge: () => isLast });
    await bridge.init();
    return bridge;
  };
  const paths = (bridge: DebuggerBridge) => bridge.evaluateInAllFrames('location.pathname');
  const first = await open();
  await first.navigate(`${shell.site}/frames`);
  // Five documents: `/frames`, `/name`, the `srcdoc` one, `/outer` and `/form`.
  await until(async () => (await paths(first)).length === 5);
  const second = await open();
  // No waiting here: the second bridge has to know the frames as soon as `init` is done, though
  // they were there before it.
  assert.deepEqual(await paths(second), await paths(first));
  assert.equal(await second.focusFormFrame(), true);

  // Held across all the closings below, so that the debugger has a holder even while no bridge is
  // open.
  const holder = await acquireDebugger(page);
  await first.close();
  await second.close(); // as while the next one is built: everything stays switched on
  isLast = true;
  // The first turn starts from what bridges left that were not the last, the second from what a
  // last one left. Both have to find all five documents again.
  for (let turn = 0; turn < 2; turn++) {
    const next = await open();
    await until(async () => (await paths(next)).length === 5);
    await next.close();
  }
  holder.release();
});

test('a navigation ends with the load of its own document', async (t) => {
  const bridge = await openBridge();
  const host = '127.0.0.1';
  const cases: { name: string; url: string; at?: string; error?: string }[] = [
    { name: 'a redirect', url: '/moved', at: '/name' },
    { name: 'another place in the document', url: '/name#end', at: '/name#end' },
    { name: 'no document', url: '/nothing', error: `navigation to ${host} failed: net::ERR_ABORTED` },
    { name: 'no server', url: 'http://127.0.0.1:1/', error: `navigation to ${host} failed: net::ERR_UNSAFE_PORT` },
    { name: 'a file', url: 'file:///etc/hosts', error: 'unsupported-url: the page is not http or https' },
  ];
  // The cases share one bridge, and their order matters: the redirect ends at `/name`, so
  // `/name#end` stays within the same document and brings no load event.
  for (const { name, url, at, error } of cases) {
    await t.test(name, async () => {
      const going = bridge.navigate(url.startsWith('/') ? shell.site + url : url);
      if (error) return assert.rejects(going, { message: error });
      await going;
      assert.equal(await bridge.evaluate('location.pathname + location.hash'), at);
    });
  }
  await bridge.close();
});

test('the load of the page that is left ends no navigation', async () => {
  const page = shell.openPage();
  const transport = await acquireDebugger(page);
  const bridge = new DebuggerBridge(transport, () => page.url);
  await bridge.init();
  // Not by `navigate`, which would wait for the load that the held picture delays.
  await bridge.evaluate(`location.href = '${shell.site}/unfinished'`);
  await until(() => held.has('/held-picture'));
  let hasEnded = false;
  const going = bridge.navigate(`${shell.site}/held-page`).then(() => {
    hasEnded = true;
  });
  // Has to listen before the picture is answered, or the event could pass unnoticed.
  const loaded = new Promise<void>((resolve) => {
    transport.on(({ method }) => method === 'Page.loadEventFired' && resolve());
  });
  // Once the server has this request, the new navigation is under way while `/unfinished` is still
  // the document shown. Ending the picture now fires the load of the old page.
  await until(() => held.has('/held-page'));
  held.get('/held-picture')!.end();
  await loaded;
  // Gives promise callbacks a turn, so that a navigation ended by the wrong load would have set
  // `hasEnded` by now.
  await immediately();
  assert.equal(hasEnded, false);

  held.get('/held-page')!.writeHead(200, { 'content-type': 'text/html' }).end();
  await going;
  assert.equal(await bridge.evaluate('location.pathname'), '/held-page');
  await bridge.close();
});

test('a navigation ends when the user stops the load', async () => {
  const page = shell.openPage();
  const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
  await bridge.init();
  const going = bridge.navigate(`${shell.site}/stopped`);
  // `interactive` means that the document is parsed but its picture is still pending. That picture
  // is never answered, so only the stop can end the load. An evaluation may fail while the
  // documents change, hence the `catch`.
  await until(async () => (await bridge.evaluate('document.readyState').catch(() => null)) === 'interactive');
  page.stop();
  await going;
  await bridge.close();
});

test('what was read of a page means nothing on the next one, whose process gives the same ids', async () => {
  const bridge = await openBridge();
  await bridge.snapshot();
  // The page moves by itself here, so the bridge has to notice the change without a call of
  // `navigate`. Both pages hold a single textbox, so an old id could otherwise reach the wrong
  // input.
  await bridge.evaluate(`void (location.href = '${site('shop')}/other')`);
  await until(async () => (await bridge.evaluate('location.pathname').catch(() => null)) === '/other');
  await assert.rejects(bridge.resolveSnapshotRef(1), /unknown snapshot ref e1/);
  await assert.rejects(bridge.resolveByName('Name', ['textbox']), /Available: \["Other"\]/);
  await bridge.close();
});

test('a long page is read to its end, also what the engine has not drawn', async () => {
  const bridge = await openBridge('/long');
  assert.equal((await controls(bridge)).length, 30);
  await bridge.close();
});

test('a page that rebuilds itself without a pause is read as it stood at one moment', async () => {
  const bridge = await openBridge('/restless');
  for (let reading = 0; reading < 20; reading++) {
    const [first, last, ...others] = await controls(bridge);
    assert.deepEqual(others, []);
    // A rebuild writes one number into both labels, so `First 7` belongs with `Last 7`. A reading
    // that spans two rebuilds would pair it with `Last 8`.
    assert.equal(first?.replace('First', 'Last'), last);
  }
  await bridge.close();
});

test('a page that asks on and on is read, and left', async () => {
  const bridge = await openBridge('/asking');
  // Each `confirm` halts the page's scripts until it is answered, and the interval soon opens the
  // next. Answering a single dialog would not be enough to read the page or leave it.
  assert.deepEqual(await controls(bridge), ['- textbox "Name"']);
  await bridge.navigate(`${shell.site}/name`);
  await bridge.close();
});

test('the isolated calls share one world, into which the page does not see', async () => {
  const bridge = await openBridge();
  // Stores its argument and returns what the call before had stored. `undefined` and then `secret`
  // show that both calls had the same global object, which the page's own `typeof kept` does not
  // reach.
  const keep = `function (it) { const known = globalThis.kept; globalThis.kept = it; return String(known); }`;
  assert.equal(await bridge.evaluateIsolated(keep, 'secret'), 'undefined');
  assert.equal(await bridge.evaluateIsolated(keep, ''), 'secret');
  assert.equal(await bridge.evaluate('typeof kept'), 'undefined');
  await assert.rejects(bridge.evaluateIsolated('() => missing'), /ReferenceError: missing is not defined/);
  await bridge.close();
});

test('a page that hangs keeps nobody who closes its bridge', async () => {
  const bridge = await openBridge();
  // Not awaited yet, since the endless loop never gives a result: only the closing below settles
  // it. The rejection is expected from the start, so it cannot go unhandled.
  const reading = assert.rejects(bridge.evaluate('while (true);'), /detached: released/);
  await bridge.close();
  await reading;
  await assert.rejects(bridge.init(), { message: 'browser bridge is closed' });
});

test('a page that crashed says so, and takes another address', async () => {
  const bridge = await openBridge();
  // The command itself fails, as the process that would answer it is gone.
  await assert.rejects(bridge.cdpSend('Page.crash'));
  await assert.rejects(bridge.snapshot(), /crashed/);
  await bridge.navigate(`${shell.site}/name`);
  assert.deepEqual(await controls(bridge), ['- textbox "Name"']);
  await bridge.close();
});

for (const { end, method } of [
  { end: 'crashed', method: 'Page.crash' },
  { end: 'hangs', method: 'Runtime.evaluate' },
]) {
  test(`a page that ${end} before its bridge is built takes another address`, async () => {
    const page = shell.openPage();
    await page.load(shell.site);
    const before = await acquireDebugger(page);
    // The expression matters to `Runtime.evaluate` alone; both commands get it so that the two
    // cases can share the code.
    const ending = assert.rejects(before.relay(method, { expression: 'while (true);' }));
    // A crash rejects the command at once, so it can be awaited before the release. The hanging
    // evaluation is rejected only by the release, and waiting for it here would never end.
    if (end === 'crashed') await ending;
    before.release();
    await ending;

    const bridge = new DebuggerBridge(await acquireDebugger(page), () => page.url);
    await bridge.init();
    await bridge.navigate(`${site('shop')}/frames`);
    // A second `init` on the same bridge must do no harm: the form in the other site's frame still
    // has to be found after it.
    await bridge.init();
    await until(() => bridge.focusFormFrame());
    await bridge.close();
    page.close();
  });
}
