/*
 * Runs pages of the shell against a small local server and checks what their events, methods and
 * debugger client do, also when pages hang, crash or are closed halfway. The server gives certain
 * paths a behaviour of their own and titles its plain pages with their path, so a title tells
 * where a page has arrived. Events are either recorded as short lines and compared in order, or
 * awaited one at a time, which requires listening before the step that causes them. One shell
 * serves all tests, so those that count targets compare with a count taken shortly before.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { SCROLLBAR_CSS } from '../../../shared/interface/scrollbar-style.ts';
import type { PageEvents } from '../../types.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumPage } from './page.ts';

let shell: TestPages;
let other: string; // the same site under another name, so that its frames run in a process of their own

before(async () => {
  shell = await startTestPages(answer);
  other = shell.site.replace('127.0.0.1', 'localhost');
});
after(() => shell.close());

/** In `heard`, what happens to the button, be it in the page itself or in a frame. */
const LISTENER = `<script>heard = []; addEventListener('message', ({ data }) => heard.push(data))</script>`;
/**
 * The events go to `top`, so the outermost page gathers them in `heard` whether the button is in
 * that page or in a frame of it. `LISTENER` is therefore part of both the button page and the page
 * around the frame.
 */
const BUTTON = `<body><button style="position: fixed; inset: 0">Pay</button>${LISTENER}<script>
  for (const type of ['mousedown', 'mouseup', 'click']) addEventListener(type, () => top.postMessage(type, '*'));
</script>`;

function answer({ url = '', headers }: IncomingMessage, response: ServerResponse): void {
  // Left without an answer on purpose: a load of this path stays pending until something else ends
  // it.
  if (url === '/silent') return;
  if (url === '/redirect') response.writeHead(302, { location: '/landed' }).end();
  else if (url === '/nothing') response.writeHead(204).end();
  else if (url === '/file') response.writeHead(200, { 'content-disposition': 'attachment' }).end('text');
  else if (url === '/brands') response.end(headers['sec-ch-ua']);
  else if (url === '/button') response.writeHead(200, { 'content-type': 'text/html' }).end(BUTTON);
  else {
    // Other paths find nothing in this table and get a page without a frame. The frames come from
    // `other`, so they are frames of another site.
    const inner = { '/frames': 'inner', '/framed-button': 'button' }[url];
    const frames = inner ? `<iframe src="${other}/${inner}"></iframe>${LISTENER}` : '';
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title><body>${frames}`);
  }
}

/** What a page tells, in one line each. */
function record(page: ChromiumPage, ...names: (keyof PageEvents)[]): string[] {
  const told: string[] = [];
  for (const name of names) {
    page.on(name, (value) => {
      // Events without a value, or without these fields, read as concerning the main frame and no
      // redirect. For `destroyed` the address is empty and is filtered out, which leaves just the
      // name.
      const { url = '', isMainFrame = true, isRedirect = false } = (value ?? {}) as unknown as Record<string, unknown>;
      // Without the host and port the lines are the same in each run: a frame's address becomes
      // `other:/inner`.
      const where = String(url).replace(shell.site, '').replace(other, 'other:');
      told.push([name, where, !isMainFrame && 'in a frame', isRedirect && 'redirected'].filter(Boolean).join(' '));
    });
  }
  return told;
}

/**
 * Resolves with the first such event after the call; one that has already passed is missed, so
 * call it before the event can arrive.
 */
const heard = <Name extends keyof PageEvents>(page: ChromiumPage, name: Name) =>
  new Promise<PageEvents[Name]>((resolve) => page.on(name, resolve));

test('a navigation is asked about, begins if nobody refuses, and arrives', async () => {
  const page = shell.openPage();
  const told = record(
    page,
    'navigationRequested',
    'navigationStarted',
    'navigationCommitted',
    'navigatedWithinDocument',
  );
  // Each step lists all that may be told, in order. A redirect is asked about again under its new
  // address but does not start a second time, and `pushState` is not asked about at all.
  const steps: { go: string; hears: string[] }[] = [
    { go: `location.href = '/a'`, hears: ['navigationRequested /a', 'navigationStarted /a', 'navigationCommitted /a'] },
    {
      go: `location.href = '/redirect'`,
      hears: [
        'navigationRequested /redirect',
        'navigationStarted /redirect',
        'navigationRequested /landed redirected',
        'navigationCommitted /landed',
      ],
    },
    { go: `history.pushState(0, '', '/pushed')`, hears: ['navigatedWithinDocument /pushed'] },
    {
      go: `location.href = '/frames'`,
      hears: [
        'navigationRequested /frames',
        'navigationStarted /frames',
        'navigationCommitted /frames',
        'navigationRequested other:/inner in a frame',
        'navigationStarted other:/inner in a frame',
        'navigationCommitted other:/inner in a frame',
      ],
    },
  ];
  await page.load(`${shell.site}/start`);
  assert.deepEqual(told.splice(0), ['navigationStarted /start', 'navigationCommitted /start']); // the program's own wish
  for (const { go, hears } of steps) {
    // The trailing `0` makes the result a plain number, whatever the step itself returns.
    await evaluate(page, `${go}; 0`);
    await until(() => told.length >= hears.length);
    // `splice(0)` empties the list while reading it, so each step is compared with its own events.
    assert.deepEqual(told.splice(0), hears);
  }
  page.close();
});

test('a refused navigation leaves the page where it is, also in a frame and after a redirect', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/start`);
  const told = record(page, 'navigationStarted', 'navigationCommitted');
  // Replaced before each step; the listener resolves whichever one is current, so a step cannot
  // pass on the strength of the one before.
  let asked = Promise.withResolvers<void>();
  page.on('navigationRequested', (request) => {
    // Lets the first request through, so that the refusal meets `/landed`, the address after the
    // redirect.
    if (/redirect$/.test(request.url)) return;
    request.refuse();
    asked.resolve();
  });
  const frame = `document.body.append(Object.assign(document.createElement('iframe'), { src: '${other}/inner' }))`;
  for (const go of [`location.href = '/a'`, `location.href = '/redirect'`, frame]) {
    asked = Promise.withResolvers();
    await evaluate(page, `${go}; 0`);
    await asked.promise;
  }
  // Gives an unwanted arrival time to show itself; there is no event to wait for when nothing
  // happens.
  await sleep(50);
  assert.equal(await evaluate(page, 'location.pathname'), '/start');
  // Only `/redirect` was allowed to begin, and nothing arrived, not even its target.
  assert.deepEqual(told, ['navigationStarted /redirect']);
  // What needs no request cannot be held, so the page may have to come back.
  for (const go of [`location.href = URL.createObjectURL(new Blob(['x']))`, `location.href = 'about:blank'`]) {
    asked = Promise.withResolvers();
    await evaluate(page, `${go}; 0`);
    await asked.promise;
    await sleep(50);
    // A script may fail while the document is being exchanged. That counts as not being back yet,
    // and `until` asks again.
    const where = () => evaluate(page, 'location.pathname').catch(() => '');
    await until(async () => (await where()) === '/start');
    assert.equal(page.url, `${shell.site}/start`);
  }
  page.close();
});

test('a page of the program that may not leave keeps its state, also where no request leads', async () => {
  const page = shell.openPage({ bridgeScript: '0' });
  await page.load(`${shell.site}/start`);
  const told = record(page, 'navigationRequested', 'navigationCommitted');
  // Takes back only the refusal when called later; the recording listener stays and still tells of
  // the third request.
  const undo = page.on('navigationRequested', (request) => request.refuse());
  for (const go of [`location.href = 'about:blank#1'`, `location.replace('about:blank#2')`]) {
    const asked = heard(page, 'navigationRequested');
    await evaluate(page, `${go}; 0`);
    await asked;
  }
  undo();
  const arrived = heard(page, 'navigationCommitted');
  await evaluate(page, `setTimeout(() => (location.href = 'about:blank#3')); 0`); // once this has been answered
  await arrived;
  // The first two attempts show no commit at all. Had the page left and come back, as an ordinary
  // page may in the test above, a commit would be in this list and the state of the page would be
  // lost.
  assert.deepEqual(told, [
    'navigationRequested about:blank#1',
    'navigationRequested about:blank#2',
    'navigationRequested about:blank#3',
    'navigationCommitted about:blank#3',
  ]);
  page.close();
});

test('a load settles at its end and tells a failure from an interruption', async () => {
  const page = shell.openPage();
  // `aborted` left out means that the load succeeds, false that it failed, and true that something
  // interrupted it. `during` runs 50 ms after the load has begun. The closing case must stay last,
  // as the page cannot be used after it; the final check relies on that too.
  const cases: { name: string; path: string; during?: () => unknown; aborted?: boolean }[] = [
    { name: 'a page', path: `${shell.site}/a` },
    { name: 'another place in it', path: `${shell.site}/a#there` },
    { name: 'nobody answers', path: 'http://127.0.0.1:9', aborted: false },
    { name: 'stopped', path: `${shell.site}/silent`, during: () => page.stop(), aborted: true },
    { name: 'overtaken', path: `${shell.site}/silent`, during: () => page.load(`${shell.site}/b`), aborted: true },
    { name: 'nothing to show', path: `${shell.site}/nothing`, aborted: true },
    { name: 'a download', path: `${shell.site}/file`, aborted: true },
    { name: 'closed', path: `${shell.site}/silent`, during: () => page.close(), aborted: true },
  ];
  for (const { name, path, during, aborted } of cases) {
    const loading = page.load(path);
    if (during) {
      // The load may be rejected while `during` still runs, before `assert.rejects` listens.
      // Without this handler that would count as an unhandled rejection and fail the test.
      loading.catch(() => {});
      await sleep(50);
      await during();
    }
    if (aborted === undefined) await loading;
    else await assert.rejects(loading, { name: 'LoadError', aborted, url: path }, name);
  }
  await assert.rejects(page.load(shell.site));
});

test('a load arrives after whatever the program asked for before', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/first`);
  // A second page in the history gives `goBack` somewhere to go.
  await page.load(`${shell.site}/second`);
  for (const before of ['stop', 'reload', 'goBack', 'stop'] as const) {
    // Not awaited on purpose: the load follows at once, and its title must win over whatever this
    // call still brings about.
    page[before]();
    await page.load(`${shell.site}/after-${before}`);
    assert.equal(page.title, `/after-${before}`);
  }
  page.close();
});

test('address, title and history are known when a load ends', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  assert.deepEqual([page.url, page.title, page.canGoBack], [`${shell.site}/a`, '/a', false]);
  await page.load(`${shell.site}/b`);
  // Both listeners are needed before `goBack`, as the second event could otherwise pass while the
  // first is being awaited.
  const [arrived, ready] = [heard(page, 'navigationCommitted'), heard(page, 'documentReady')];
  page.goBack();
  assert.equal((await arrived).url, `${shell.site}/a`);
  await ready;
  assert.equal(page.canGoForward, true);
  // A trace on the global object, which a new document does not inherit. Its absence after the
  // reload proves that the page was really loaded again.
  await evaluate(page, 'globalThis.mark = 1');
  page.reload();
  await heard(page, 'documentReady');
  assert.equal(await evaluate(page, 'typeof mark'), 'undefined');
  // The reloaded page may still tell its own title.
  const renamed = new Promise<void>((resolve) => {
    page.on('titleChanged', (title) => {
      if (title === 'new') resolve();
    });
  });
  await evaluate(page, `document.title = 'new'`);
  await renamed;
  page.close();
});

test('a new window never opens; who listens hears of those that the user wants', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  const count = async () => (await shell.protocol.send('Target.getTargets')).targetInfos.length;
  const before = await count();
  const opened: string[] = [];
  page.on('windowRequested', ({ url }) => opened.push(url));
  // Two ways in which a script asks for a window by itself, a call and a made-up Ctrl+click. They
  // go through the debugger client without a user gesture, and the page must not report them,
  // unlike those that `evaluate` opens further down.
  const unasked = `open('/unasked');
    Object.assign(document.createElement('a'), { href: '/unasked' })
      .dispatchEvent(new MouseEvent('click', { ctrlKey: true }))`;
  let offered = 0;
  const stop = shell.host.on('windowOffered', () => offered++);
  await page.debugger.attach();
  await page.debugger.send('Runtime.evaluate', { expression: unasked });
  // Waits until the host has seen both, since an empty `opened` would prove nothing while they
  // were still on their way.
  await until(() => offered === 2);
  stop();
  assert.deepEqual(opened, []);
  const link = `Object.assign(document.createElement('a'), { href: '/x', target: '_blank' }).click()`;
  const cases = [
    { open: `open('/x')`, disposition: 'foreground' },
    { open: `open('/x', '', 'width=200')`, disposition: 'window' },
    { open: link, disposition: 'foreground' },
  ];
  for (const { open, disposition } of cases) {
    const asked = heard(page, 'windowRequested');
    await evaluate(page, `${open}; 0`);
    const request = await asked;
    assert.deepEqual([request.url, request.disposition], [`${shell.site}/x`, disposition]);
  }
  assert.equal(opened.length, cases.length, 'nothing came late');
  // Nobody took the requested windows, so their targets must disappear again.
  await until(async () => (await count()) === before);
  page.close();
});

test('the program works in a world of its own, on the document of the page', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  // The id is on the document, which both worlds share, so the program sees it. `secret` and the
  // broken `map` are on the page's own globals, so the program finds the first undefined and can
  // still use the second.
  await evaluate(page, `document.body.id = 'here'; globalThis.secret = 1; Array.prototype.map = null`);
  assert.deepEqual(await page.runScript(`[document.body.id, typeof secret, [1].map(String)]`), [
    'here',
    'undefined',
    ['1'],
  ]);
  await assert.rejects(page.runScript('missing()'), /missing is not defined/);
  page.close();
});

test('to a site, a page is one of an ordinary browser', async () => {
  const page = shell.openPage();
  await page.load(`${other}/a`); // a site with a secure connection is told more
  // Asks for the brands twice, from the script interface and from the header that the server
  // receives, because a site can read either and both have to agree.
  const seen = `fetch('/brands').then((it) => it.text())
    .then((told) => [navigator.webdriver, navigator.userAgentData.brands.map((it) => it.brand).join(), told])`;
  const [isDriven, brands, told] = (await evaluate(page, seen)) as [boolean, string, string];
  assert.equal(isDriven, false);
  assert.equal(await evaluate(page, `'showOpenFilePicker' in window`), false, 'a promise that a view cannot keep');
  for (const names of [brands, told]) {
    assert.match(names, /Chromium/);
    assert.doesNotMatch(names, /ControlledFrame/);
  }
  page.close();
});

test("the program's scrollbar gives way to a page's own, which may lie in a layer", async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  // Among styles of the same origin, those outside a layer beat those inside one. The page's own
  // 20 pixels lie in a layer here, which makes this the hard case for the program's styles to give
  // way.
  await evaluate(
    page,
    `document.body.innerHTML = \`
      <style>@layer own { .own::-webkit-scrollbar { width: 20px } }</style>
      <div style="width: 100px; overflow-y: scroll"></div>
      <div style="width: 100px; overflow-y: scroll" class="own"></div>\``,
  );
  await page.insertCss(SCROLLBAR_CSS);
  const widths = `Array.from(document.querySelectorAll('div'), (it) => it.offsetWidth - it.clientWidth)`;
  // The boxes have no border, so outer width minus inner width is the scrollbar: 6 from the
  // program's styles, 20 from the page's own.
  assert.deepEqual(await evaluate(page, widths), [6, 20]);
  page.close();
});

test('a page at rest gives one picture after the other', async () => {
  const page = shell.openPage();
  await page.load(shell.site);
  // Nothing changes on the page between the pictures. More than 100 bytes merely rules out an
  // empty one.
  for (let count = 0; count < 10; count++) assert.ok((await page.capture()).length > 100);
  page.close();
});

test('a page can be zoomed, measured like another device and captured', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  const width = Number(await evaluate(page, 'innerWidth'));
  // Set before a load from another site, so the zoom has to survive the change of site. At 2 the
  // same view holds half as many CSS pixels.
  page.setZoom(2);
  await page.load(`${other}/b`);
  await until(async () => (await evaluate(page, 'innerWidth')) !== width);
  assert.equal(await evaluate(page, 'innerWidth'), width / 2);
  page.setZoom(1);
  await page.emulate({ width: 320, height: 200, scale: 2, mobile: true });
  const picture = await page.capture();
  // In a PNG the width stands at byte 16 and the height at byte 20, after the signature and the
  // start of the first chunk. At scale 2 the 320 by 200 of the emulated device become 640 by 400.
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [640, 400]);
  await page.emulate(null);
  assert.equal(await evaluate(page, 'innerWidth'), width);
  page.close();
});

test('a context menu is reported, unless the page has one of its own', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  // The large link lies at the top and the tall paragraph below it, so 30, 30 hits the link and
  // 30, 160 the paragraph, which suppresses the menu.
  await evaluate(
    page,
    `document.body.innerHTML = '<a href="/x" style="font-size: 50px">link</a><p style="height: 200px">free';
    document.querySelector('p').addEventListener('contextmenu', (event) => event.preventDefault()); 0`,
  );
  const click = async (x: number, y: number) => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.debugger.send('Input.dispatchMouseEvent', { type, x, y, button: 'right', clickCount: 1 });
    }
  };
  const menus: PageEvents['contextMenu'][] = [];
  page.on('contextMenu', (menu) => menus.push(menu));
  await click(30, 160); // the page has a menu of its own there
  // Comes second, so that its menu marks the point by which one from the first click would have
  // been reported too.
  await click(30, 30);
  await until(() => menus.length > 0);
  // Nothing is selected and nothing can be edited at that place, so selecting all is what remains.
  const edits = { undo: false, redo: false, cut: false, copy: false, paste: false, selectAll: true };
  assert.deepEqual(menus, [{ x: 30, y: 30, linkUrl: `${shell.site}/x`, selectionText: '', edits }]);
  page.close();
});

test('a context menu in a frame has its place in the page', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/a`);
  page.setZoom(2);
  const points: string[] = [];
  page.on('contextMenu', ({ x, y }) => points.push(`${x}, ${y}`));
  for (const site of [shell.site, other]) {
    const frame = `<iframe src="${site}/inner" style="position: absolute; left: 60px; top: 50px">`;
    await evaluate(page, `document.body.innerHTML = '${frame}'; 0`);
    // Emptied for each site, otherwise the point from the first frame would satisfy the wait for
    // the second.
    points.length = 0;
    // Repeated, because a frame that has only just been inserted may not react yet. The point must
    // be the one that was sent; counted from the corner of the frame it would be smaller.
    await until(async () => {
      for (const type of ['mousePressed', 'mouseReleased']) {
        const click = { type, x: 80, y: 75, button: 'right', clickCount: 1 };
        await page.debugger.send('Input.dispatchMouseEvent', click);
      }
      return points.includes('80, 75');
    });
  }
  page.close();
});

test('a crash is reported, touches no other page, and the next load works', async () => {
  const [page, neighbour] = [shell.openPage(), shell.openPage()];
  await Promise.all([page.load(`${shell.site}/a`), neighbour.load(`${shell.site}/b`)]);
  const gone = heard(page, 'rendererGone');
  page.debugger.on('detached', () => {});
  await page.debugger.attach();
  // The renderer dies while handling this command, so a rejection is expected and is ignored.
  page.debugger.send('Page.crash').catch(() => {});
  assert.equal((await gone).reason, 'crashed');
  await page.load(`${shell.site}/again`);
  assert.equal(page.title, '/again');
  page.close();
  neighbour.close();
});

test('a page that hangs holds up no other and can still be left', async () => {
  const [page, neighbour] = [shell.openPage(), shell.openPage({ partition: 'other' })];
  await Promise.all([page.load(`${shell.site}/a`), neighbour.load(`${other}/b`)]);
  await page.debugger.attach();
  page.debugger.send('Runtime.evaluate', { expression: 'for (;;);' }).catch(() => {});
  // Cannot run while the loop holds the page. It is not rejected but waits for the next document,
  // hence the answer `/free` instead of `/a`.
  const waiting = page.runScript('location.pathname');
  assert.equal(await neighbour.runScript('1 + 1'), 2);
  await page.load(`${other}/free`);
  assert.equal(await waiting, '/free');
  page.close();
  neighbour.close();
});

test('a page that hangs can be sent on within its site', async () => {
  // Each way starts with `/a` and `/b` in the history, so going back ends at `/a` and reloading at
  // `/b`. `before` runs while the page still reacts, `go` once it hangs, and `title` is where it
  // must arrive.
  const ways: { name: string; before?(page: ChromiumPage): unknown; go(page: ChromiumPage): unknown; title: string }[] =
    [
      { name: 'to another address', go: (page) => page.load(`${shell.site}/c`), title: '/c' },
      {
        name: 'to where a client of its debugger sends it',
        go: async (page) => {
          await page.debugger.attach();
          await page.debugger.send('Page.navigate', { url: `${shell.site}/d` });
        },
        title: '/d',
      },
      { name: 'back', go: (page) => page.goBack(), title: '/a' },
      { name: 'to itself', go: (page) => page.reload(), title: '/b' },
      {
        name: 'after a step within it',
        // Goes one step forward and back inside the same document, so the history has moved
        // without a load when the page begins to hang.
        before: async (page) => {
          await page.runScript(`history.pushState(null, '', '#on')`);
          await until(() => page.url.endsWith('#on'));
          page.goBack();
          await until(() => page.url.endsWith('/b'));
        },
        go: (page) => page.load(`${shell.site}/c`),
        title: '/c',
      },
    ];
  const goOn = async ({ name, before, go, title }: (typeof ways)[number]) => {
    const page = shell.openPage({ partition: name }); // in a process of its own
    for (const path of ['/a', '/b']) await page.load(shell.site + path);
    await before?.(page);
    // The loop starts from a timer, so this script can still return and the new title can still
    // get out. That title is the sign that the page is about to hang.
    await page.runScript(`document.title = 'hangs'; setInterval(() => { for (;;); })`);
    await until(() => page.title === 'hangs');
    await go(page);
    await until(() => page.title === title);
    page.close();
  };
  // All at once, which works because each page has a partition named after its case: a loop in one
  // does not stop the others.
  await Promise.all(ways.map(goOn));
});

test('input for a page that hangs does not reach the next one', async () => {
  const [page, neighbour] = [shell.openPage(), shell.openPage({ partition: 'other' })];
  await Promise.all([page.load(`${shell.site}/a`), neighbour.load(`${other}/b`)]);
  await Promise.all([page.debugger.attach(), neighbour.debugger.attach()]);
  const press = ({ debugger: client }: ChromiumPage, key: string) =>
    client.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
  page.debugger.send('Runtime.evaluate', { expression: 'for (;;);' }).catch(() => {});
  // Stays pending while the page hangs and is rejected when the load takes the page elsewhere. The
  // check is set up before that load, so the rejection finds a handler.
  const lost = assert.rejects(press(page, 'x'), /gone elsewhere/);
  await press(neighbour, 'z'); // its turn comes when the page has been given up
  await page.load(`${other}/c`);
  await lost;
  await page.runScript(`addEventListener('keydown', ({ key }) => (document.title += key))`);
  await press(page, 'y');
  // `/c` from the load plus the one key pressed since. A late `x` from before would show up in the
  // title as well.
  await until(() => page.title === '/cy');
  page.close();
  neighbour.close();
});

test('a click that its sender gives up in the middle lets the button go, and does nothing', async () => {
  for (const path of ['/button', '/framed-button']) {
    const page = shell.openPage();
    await page.load(shell.site + path);
    await page.debugger.attach();
    const heard = () => evaluate(page, 'heard.join()');
    // Presses without ever releasing. The release has to come from `letGo`, and the page must not
    // take the two together for a click.
    const press = () => {
      const event = { type: 'mousePressed', x: 20, y: 20, button: 'left', clickCount: 1 };
      return page.debugger.send('Input.dispatchMouseEvent', event);
    };
    // A page that is not drawn yet misses some of it.
    await until(async () => {
      await evaluate(page, 'heard = []');
      await press();
      page.debugger.letGo();
      await sleep(200);
      return (await heard()) === 'mousedown,mouseup';
    });

    // Keeps the page busy for a second, so the next press is still waiting when `letGo` is called.
    const busy = evaluate(page, 'for (const end = Date.now() + 1_000; Date.now() < end; ); 0');
    const lost = assert.rejects(press(), /given up/); // it waits for the page
    page.debugger.letGo();
    await Promise.all([busy, lost]);
    // The list was not emptied after the loop above, so it still holds that earlier pair. Anything
    // from the press given up just now would have been added to it.
    assert.equal(await heard(), 'mousedown,mouseup');
    page.close();
  }
});

test('closing settles everything that is open, once', async () => {
  const page = shell.openPage();
  const told = record(page, 'destroyed');
  await page.load(`${shell.site}/a`);
  // A script whose promise never settles, so only the closing can end the wait.
  const waiting = assert.rejects(page.runScript('new Promise(() => {})'));
  const detached = new Promise((resolve) => page.debugger.on('detached', resolve));
  await page.debugger.attach();
  page.close();
  // The second call must do nothing: `destroyed` is expected once in `told`.
  page.close();
  await Promise.all([waiting, detached]);
  assert.deepEqual([page.isDestroyed, page.id > 0, told.length], [true, true, 1]);
  // A bridge script that does not parse is rejected at once, by a throw from `openPage` itself.
  assert.throws(() => shell.openPage({ bridgeScript: 'return (' }), SyntaxError);
  const count = async () => (await shell.protocol.send('Target.getTargets')).targetInfos.length;
  const before = await count();
  const early = shell.openPage();
  // Closed in the same turn in which it was opened. Its load must be rejected, and the number of
  // targets must return to what it was.
  early.close();
  await assert.rejects(early.load(shell.site));
  await until(async () => (await count()) === before);
});

test('a page that is closed while it asks without end takes no other along', async () => {
  const beside = shell.openPage(); // in the same process
  await beside.load(`${shell.site}/beside`);
  // A page on show asks without end; one that is not on show asks nine times per round of its
  // timer. The repeats give a fault that depends on timing more than one chance to appear.
  for (const isSeen of [true, true, false, false, false]) {
    const view = shell.openView();
    const { page } = view;
    if (isSeen) view.setOrder(1);
    await page.load(`${shell.site}/asking`);
    const stands = new Promise((resolve) => shell.host.on('boxed', resolve));
    const asks = `new Promise((resolve) => setInterval(() => { resolve(); for (let i = 0; i < ${isSeen ? 'Infinity' : 9}; i++) alert(i) }))`;
    // `resolve()` comes before the questions, but its effect waits until the timer's function
    // returns. With `Infinity` that does not happen by itself, so there the event from the host
    // has to end the race.
    await Promise.race([stands, evaluate(page, asks).catch(() => {})]);
    page.close();
    // A fresh page must load and the neighbour must still answer, which shows that closing did not
    // take their process along.
    const next = shell.openPage();
    await next.load(`${shell.site}/next`);
    assert.equal(await beside.runScript('document.title'), '/beside');
    next.close();
  }
  beside.close();
});

test('an outside client of the debugger gets nothing that the user has copied', async () => {
  const page = shell.openPage();
  await page.load(shell.site);
  await evaluate(
    page,
    `document.body.innerHTML = '<textarea>copied</textarea>'; document.querySelector('textarea').select()`,
  );
  const press = (event: object) => page.debugger.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
  // Puts the selected text on the clipboard, so that a paste that got through would have something
  // to insert.
  await press({ key: 'c', windowsVirtualKeyCode: 67, modifiers: 2, commands: ['copy'] });
  // Moves the caret to the end and drops the selection, so the letter typed later is added instead
  // of replacing the text.
  await press({ key: 'End', windowsVirtualKeyCode: 35 });
  // Ctrl+V, Ctrl+Shift+V and Shift+Insert, then an unrelated key that carries the paste command.
  // The middle button follows separately, because it is a mouse event.
  const pastes = [
    { key: 'v', windowsVirtualKeyCode: 86, modifiers: 2 },
    { key: 'V', windowsVirtualKeyCode: 86, modifiers: 2 | 8 },
    { key: 'Insert', windowsVirtualKeyCode: 45, modifiers: 8 },
    { key: 'a', windowsVirtualKeyCode: 65, commands: ['Paste'] },
  ];
  for (const event of pastes) await assert.rejects(press(event), { message: 'only the user may paste' });
  const click = { type: 'mouseReleased', x: 20, y: 20, button: 'middle', clickCount: 1 };
  await assert.rejects(page.debugger.send('Input.dispatchMouseEvent', click), { message: 'only the user may paste' });
  await press({ type: 'keyDown', key: 'v', windowsVirtualKeyCode: 86, text: 'v' });
  // Plain typing still works, and the text was not inserted a second time: `copied` plus the typed
  // `v`.
  assert.equal(await evaluate(page, `document.querySelector('textarea').value`), 'copiedv');
});

test('a page loads all of its frames while a client of the debugger asks for their sessions', async () => {
  const page = shell.openPage();
  await page.load(shell.site);
  await page.debugger.attach();
  const attached = new Set<unknown>();
  // Each message brings an object of its own, so the size of the set is the number of sessions
  // announced.
  page.debugger.on('message', ({ method, params }) => method === 'Target.attachedToTarget' && attached.add(params));
  for (let round = 0; round < 5; round++) {
    let isLoaded = false;
    const loading = page.load(`${shell.site}/frames`).then(() => {
      isLoaded = true;
    });
    const options = { autoAttach: true, flatten: true, waitForDebuggerOnStart: false };
    // Asks again and again while the page loads, so that some requests fall into the moment when
    // the frame comes into being.
    while (!isLoaded) await page.debugger.send('Target.setAutoAttach', options);
    await loading;
    // One frame per round, announced once: after the third round the set holds 3, however often
    // the client asked.
    await until(() => attached.size === round + 1);
    await page.load(shell.site);
  }
  page.close();
});

test('an outside client of the debugger has a session of its own, for this page only', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/frames`);
  await page.debugger.attach();
  await assert.rejects(page.debugger.attach(), /already/);
  // Commands that concern the whole browser or other targets are refused, since the client was
  // given one page.
  for (const method of ['Browser.close', 'Target.getTargets', 'Target.attachToTarget', 'SystemInfo.getInfo']) {
    await assert.rejects(page.debugger.send(method), /not for one page/);
  }
  const frame = new Promise<string>((resolve) => {
    page.debugger.on('message', ({ method, params }) => {
      if (method === 'Target.attachedToTarget') resolve(String(params.sessionId));
    });
  });
  await page.debugger.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  // The third argument is the session of the frame, so the script runs there and answers `/inner`
  // instead of `/frames`.
  const { result } = await page.debugger.send('Runtime.evaluate', { expression: 'location.pathname' }, await frame);
  assert.deepEqual(result, { type: 'string', value: '/inner' });
  // The client switches off page events for its own session. The commit after the reload shows
  // that the shell still receives them.
  await page.debugger.send('Page.disable');
  await page.debugger.send('Page.reload');
  assert.equal((await heard(page, 'navigationCommitted')).url, `${shell.site}/frames`);
  page.debugger.detach();
  await assert.rejects(page.debugger.send('Page.enable'), /not attached/);
  // The page is closed while the client is still attaching; afterwards it must not count as
  // attached.
  await Promise.all([page.debugger.attach(), page.close()]);
  await until(() => !page.debugger.isAttached);
});
