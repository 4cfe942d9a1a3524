/*
 * Checks sessions from the outside: pages are opened in a running engine, and scripts in them
 * report what they can reach, store or ask for. One shell and one local site serve all tests,
 * started before the first and closed after the last, so the tests keep their state apart by the
 * names of their partitions. The site puts the path of a request into the title of its document,
 * which lets a title tell which document was loaded and who answered it.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { SchemeResponse } from '../../types.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumSession } from './session.ts';

let shell: TestPages;
/**
 * How often /kept has reached the site. The count is also the body, so an answer that the engine
 * has kept repeats an old number, and a new one never does.
 */
let requests = 0;

before(async () => {
  shell = await startTestPages(({ url }, response) => {
    if (url === '/kept') {
      response.writeHead(200, { 'cache-control': 'max-age=1000' });
      response.end(String(++requests));
      return;
    }
    // Any origin may read these answers, so where a fetch of this site is refused, the engine's
    // check of origins is not the reason.
    const type = url?.endsWith('.js') ? 'text/javascript' : 'text/html';
    response.writeHead(200, { 'content-type': type, 'access-control-allow-origin': '*' });
    response.end(type === 'text/html' ? `<title>${url}</title><body>` : WORKER);
  });
});
after(() => shell.close());

const html = { 'content-type': 'text/html' };

/** Answers every request of its site itself. */
const WORKER = `addEventListener('install', () => skipWaiting());
  addEventListener('activate', (event) => event.waitUntil(clients.claim()));
  addEventListener('fetch', (event) => event.respondWith(
    new Response('<title>worker</title>', { headers: { 'content-type': 'text/html' } }),
  ));`;
/**
 * The ready promise waits for an active worker, so 'registered' says more than that the script was
 * accepted. A failed registration gives 'refused'.
 */
const REGISTER = `navigator.serviceWorker.register('/worker.js')
  .then(() => navigator.serviceWorker.ready).then(() => 'registered', () => 'refused')`;

test('a private scheme is answered by the program, and reads as itself everywhere', async () => {
  const session = shell.session('scheme');
  const asked: string[] = [];
  // Comes in two parts, which have to reach the page as one body. A generator can be read only
  // once, so the test asks for /stream a single time.
  async function* stream() {
    yield Buffer.from('one ');
    yield Buffer.from('two');
  }
  // The policy of the first entry limits the page to its own origin, which the fetch of the site
  // below runs into. The byte 255 is not valid UTF-8, so /bytes would arrive changed if a body
  // were ever treated as text.
  const files: Record<string, SchemeResponse> = {
    '/': {
      status: 200,
      headers: { ...html, 'Content-Security-Policy': "default-src 'self' 'unsafe-inline'" },
      body: '<title>page</title>',
    },
    '/stream': { status: 200, body: stream() },
    '/bytes': { status: 200, headers: { 'x-own': 'app://local/x' }, body: new Uint8Array([0, 255]) },
  };
  // Notes method, address and referrer of each request. A path that is not in the table gets 404
  // without a body, which the page reads as an empty text, and /fault shows what becomes of a
  // handler that throws: the fetch fails.
  const undo = session.handleScheme('app', ({ url, method, headers }) => {
    asked.push(`${method} ${url} ${headers.Referer ?? ''}`.trim());
    const path = new URL(url).pathname;
    if (path === '/fault') throw new Error('fault');
    return files[path] ?? { status: 404 };
  });
  // A second handler is refused and does not replace the first, which goes on to answer everything
  // below.
  assert.throws(() => session.handleScheme('app', () => ({ status: 200 })), /already/);
  const page = shell.openPage({ partition: 'scheme' });
  await page.load('app://local/');
  assert.deepEqual([page.url, page.title, await evaluate(page, 'isSecureContext')], ['app://local/', 'page', true]);
  const read = (path: string) => `fetch('${path}').then(async (it) => [it.status, await it.text()], () => 'failed')`;
  assert.deepEqual(await evaluate(page, read('/stream')), [200, 'one two']);
  assert.deepEqual(await evaluate(page, read('/missing')), [404, '']);
  assert.equal(await evaluate(page, read('/fault')), 'failed');
  assert.equal(
    await evaluate(page, `fetch('/bytes').then((it) => it.arrayBuffer()).then((it) => new Uint8Array(it).join())`),
    '0,255',
  );
  assert.equal(await evaluate(page, `fetch('${shell.site}').catch(() => 'refused by policy')`), 'refused by policy');
  // The handler has to see the private address both as the URL and in the Referer header, since
  // serve translates header values back from the form that the engine uses.
  assert.ok(asked.includes('GET app://local/stream app://local/'), asked.join());
  // Without its handler the scheme has nothing to answer with, so the load fails, and the error
  // names the address as the program wrote it.
  undo();
  await assert.rejects(page.load('app://local/again'), { name: 'LoadError', url: 'app://local/again', aborted: false });
  page.close();
});

test('a view shows a file where the program serves one', async () => {
  // The title repeats the address that the handler was given. If it equals the page's own address,
  // the handler was asked under the very name that the program loads.
  const answer = (url: string) => ({ status: 200, headers: html, body: `<title>${url}</title>` });
  shell.session('files').handleScheme('file', ({ url }) => answer(url));
  const page = shell.openPage({ partition: 'files' });
  const url = 'file:///folder/page.html';
  await page.load(url);
  assert.deepEqual([page.url, page.title], [url, url]);
  await evaluate(page, `location.href = '?next'`);
  await until(() => page.title === `${url}?next`);
  page.close();
});

test('a site reaches nothing that the program serves', async () => {
  // Collects calls of the handler and requests for windows alike, so one empty list rules out
  // both.
  const asked: string[] = [];
  shell.session('reached').handleScheme('file', ({ url }) => {
    asked.push(url);
    return { status: 200, headers: { ...html, 'access-control-allow-origin': '*' }, body: 'secret' };
  });
  const page = shell.openPage({ partition: 'reached' });
  await page.load(`${shell.site}/`);
  page.on('windowRequested', ({ url }) => asked.push(url));
  // Tries one address in four ways, one after the other: as a frame, by fetch, as a new window
  // once the fetch is refused, and as the page's own next document. To the engine it is an http
  // address, but the page reports it as a file: one.
  await evaluate(
    page,
    `new Promise((resolve) => {
      const address = 'http://none.file.localhost/etc/passwd';
      const frame = Object.assign(document.createElement('iframe'), { src: address });
      frame.onload = () => fetch(address).catch(() => open(address)).then(() => (location.href = address)).then(resolve);
      document.body.append(frame);
    })`,
  );
  // The last attempt is over only when the page shows the new address. Looking at the list earlier
  // could pass just because nothing had happened yet.
  await until(() => page.url.startsWith('file:'));
  assert.deepEqual(asked, []);
  page.close();
});

test('a filter sees every request; without one, only documents pass main', async () => {
  const session = shell.session('filtered');
  const page = shell.openPage({ partition: 'filtered' });
  await page.load(`${shell.site}/a`);
  const seen: string[] = [];
  // Set while the page is already open, so the session has to pass the new rules on to it. The
  // load of /a came before and is not in the list.
  session.filterRequests(({ url, resourceType }) => {
    seen.push(`${resourceType} ${url.replace(shell.site, '')}`);
    return !url.includes('secret');
  });
  const load = (path: string) => `fetch('${path}').then(() => 'loaded', () => 'refused')`;
  assert.equal(await evaluate(page, load('/open')), 'loaded');
  assert.equal(await evaluate(page, load('/secret')), 'refused');
  // A worker makes its requests apart from the page, and the filter has to cover them too. Its
  // script comes from a blob address, against which no relative path can be resolved, so the
  // address of the site is written out.
  const worker = `new Promise((resolve) => {
    const code = \`fetch('${shell.site}/secret').then(() => postMessage('loaded'), () => postMessage('refused'))\`;
    new Worker(URL.createObjectURL(new Blob([code]))).onmessage = ({ data }) => resolve(data);
  })`;
  assert.equal(await evaluate(page, worker), 'refused');
  // The engine may ask for an icon at a moment of its own choosing, so that is left out. The
  // second /secret is the worker's.
  assert.deepEqual(
    seen.filter((it) => !it.includes('favicon')),
    ['XHR /open', 'XHR /secret', 'XHR /secret'],
  );
  // With null, the same path that was refused twice loads again, in the same page and without a
  // reload.
  session.filterRequests(null);
  assert.equal(await evaluate(page, load('/secret')), 'loaded');
  page.close();
});

test('storage belongs to a partition, and clearing it leaves the others alone', async () => {
  const partitions = ['persist:one', 'persist:two'];
  // Both pages load the same origin, so nothing but the partition keeps their storage apart.
  const [one, two] = partitions.map((partition) => shell.openPage({ partition }));
  await Promise.all([one!.load(shell.site), two!.load(shell.site)]);
  const fill = `localStorage.setItem('a', 1); document.cookie = 'b=2; max-age=100'; document.cookie`; // is on its way until it is read
  const read = `[localStorage.length, document.cookie]`;
  for (const page of [one!, two!]) await evaluate(page, fill);
  // A page of the partition is open here, and the session clears through it. The other case, where
  // a place has to be opened for the work, follows below.
  await shell.session('persist:one').clearStorage();
  assert.deepEqual(
    [await evaluate(one!, read), await evaluate(two!, read)],
    [
      [0, ''],
      [1, 'b=2'],
    ],
  );
  two!.close();
  await shell.session('persist:two').clearStorage(); // none of its pages is open
  // Storage of this partition outlives its pages: without the clearing, the new page would still
  // read [1, 'b=2'].
  const again = shell.openPage({ partition: 'persist:two' });
  await again.load(shell.site);
  assert.deepEqual(await evaluate(again, read), [0, '']);
  one!.close();
  again.close();
});

for (const partition of ['renewed', 'persist:renewed']) {
  test(`the next one who uses ${partition} finds nothing of the one before`, async () => {
    const site = shell.site.replace('127.0.0.1', 'localhost');
    const before = shell.openPage({ partition });
    await before.load(site);
    // Reads one value for each kind of storage. The first is the body of /kept, which shows
    // whether an old answer is still around; the others are empty or 0 in an unused partition.
    const look = `(async () => [
      await (await fetch('/kept')).text(), document.cookie, localStorage.length, (await caches.keys()).length,
      (await indexedDB.databases()).length, (await navigator.serviceWorker.getRegistrations()).length,
    ])()`;
    await evaluate(
      before,
      `document.cookie = 'a=1'; localStorage.setItem('a', 1);
        caches.open('a').then(() => new Promise((resolve) => (indexedDB.open('a').onsuccess = () => resolve(0))))`,
    );
    assert.equal(await evaluate(before, REGISTER), 'registered');
    const [kept, ...held] = (await evaluate(before, look)) as unknown[];
    assert.deepEqual(held, ['a=1', 1, 1, 1, 1]);
    // The loop starts in a timer so that evaluate can return first. From then on the page writes a
    // cookie without pause until its process ends, so clearing too early would leave 'late=1'
    // behind.
    await evaluate(before, `setTimeout(() => { for (;;) document.cookie = 'late=1'; }); 0`);
    // Closes the open page by itself, which is why the test never does.
    await shell.session(partition).renew();
    assert.equal(before.isDestroyed, true);
    const next = shell.openPage({ partition });
    await next.load(site);
    const [loadedAnew, ...left] = (await evaluate(next, look)) as unknown[];
    assert.deepEqual(left, ['', 0, 0, 0, 0]);
    // Equal bodies would mean that something of the old partition had answered, be it the cache or
    // the service worker.
    assert.notEqual(loadedAnew, kept);
    next.close();
  });
}

for (const { name, script } of [
  { name: 'its page', script: '0' },
  { name: 'its page and of a service worker', script: REGISTER },
]) {
  test(`a partition is as new only once the process of ${name} has ended`, {
    skip: process.platform === 'win32',
  }, async () => {
    const renderers = async () => {
      const { processInfo } = await shell.protocol.send('SystemInfo.getProcessInfo');
      return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
    };
    // Listed before the page is opened, so that the one id missing here is that of the page's
    // process.
    const others = await renderers();
    const page = shell.openPage({ partition: 'ending' });
    await page.load(shell.site);
    await evaluate(page, script);
    const id = (await renderers()).find((it) => !others.includes(it))!;
    process.kill(id, 'SIGSTOP'); // it ends as late as on a busy machine
    await shell.session('ending').renew();
    // Signal 0 only asks whether the process exists, and ESRCH says that it does not. As renew has
    // just returned, it must have waited for the end.
    assert.throws(() => process.kill(id, 0), { code: 'ESRCH' });
  });
}

test('a page gets no permission and no device', async () => {
  const page = shell.openPage({ partition: 'strict' });
  await page.load(shell.site.replace('127.0.0.1', 'localhost'));
  // Each entry gives a promise that has to be rejected. Some of these calls also resolve when
  // nothing is granted, with 'denied', an empty list or null, so their entries turn that into a
  // rejection.
  const cases: Record<string, string> = {
    location: 'new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject))',
    camera: 'navigator.mediaDevices.getUserMedia({ video: true })',
    screen: 'navigator.mediaDevices.getDisplayMedia()',
    clipboard: 'navigator.clipboard.readText()',
    notifications: `Notification.requestPermission().then((it) => it === 'denied' && Promise.reject())`,
    usb: 'navigator.usb.requestDevice({ filters: [] })',
    serial: 'navigator.serial.requestPort()',
    hid: 'navigator.hid.requestDevice({ filters: [] }).then((it) => it.length || Promise.reject())',
    passkey: 'navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16), timeout: 1 } })',
    'identity card': `navigator.credentials.get({ digital: { requests: [{ protocol: 'openid4vp', data: {} }] } })
      .then((it) => it ?? Promise.reject())`,
  };
  for (const [name, request] of Object.entries(cases)) {
    assert.equal(await evaluate(page, `${request}.then(() => 'granted', () => 'refused')`), 'refused', name);
  }
  page.close();
});

test('a site may have a service worker, which answers no document before the program is asked', async () => {
  const page = shell.openPage({ partition: 'persist:worker' });
  await page.load(shell.site.replace('127.0.0.1', 'localhost'));
  // From here on the worker would answer with the title 'worker'. The titles '/next' and '/frame'
  // below therefore prove that both documents came from the site.
  assert.equal(await evaluate(page, REGISTER), 'registered');
  const asked: string[] = [];
  // Documents of frames are asked about as well, so the list has to hold two paths.
  page.on('navigationRequested', ({ url }) => asked.push(new URL(url).pathname));
  await evaluate(page, `location.href = '/next'; 0`);
  await until(() => page.title === '/next');
  const frame = `new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/frame' });
    frame.onload = () => resolve(frame.contentDocument.title);
    document.body.append(frame);
  })`;
  assert.equal(await evaluate(page, frame), '/frame');
  assert.deepEqual(asked, ['/next', '/frame']);
  page.close();
});

test('a page whose every request the program watches gets no service worker', async () => {
  const site = shell.site.replace('127.0.0.1', 'localhost');
  // Serves the worker's script properly, so that a refusal cannot come from a missing file or a
  // wrong type.
  const files = ({ url }: { url: string }) =>
    url.endsWith('.js')
      ? { status: 200, headers: { 'content-type': 'text/javascript' }, body: WORKER }
      : { status: 200, headers: html, body: '' };
  // The filter lets everything pass, so it is the watching itself that rules out the worker. Each
  // session is prepared before its page is opened.
  const cases: { name: string; url: string; prepare: (session: ChromiumSession) => void }[] = [
    { name: 'filtered', url: site, prepare: (session) => session.filterRequests(() => true) },
    { name: 'private', url: 'app://local/', prepare: (session) => session.handleScheme('app', files) },
    {
      name: 'alone',
      url: 'app://local/',
      prepare: (session) => {
        session.handleScheme('app', files);
        session.cutOff();
      },
    },
  ];
  for (const { name: partition, url, prepare } of cases) {
    prepare(shell.session(partition));
    const page = shell.openPage({ partition });
    await page.load(url);
    assert.equal(await evaluate(page, REGISTER), 'refused', partition);
    page.close();
  }
});

test('what a page asks the user for is up to the program', async () => {
  const page = shell.openPage({ partition: 'asking' });
  await page.load(shell.site.replace('127.0.0.1', 'localhost'));
  const asked: string[] = [];
  let mayFillScreen = false;
  // Says no to everything at first, and later yes to fullscreen alone. The comparison checks that
  // the handler gets the same page object that openPage returned.
  shell.session('asking').onPermissionRequest(({ page: asking, permission }) => {
    asked.push(`${permission} ${asking === page}`);
    return permission === 'fullscreen' && mayFillScreen;
  });
  const requests = [
    'new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject))',
    'navigator.clipboard.readText()',
    'document.body.requestPointerLock()',
  ];
  for (const request of requests) {
    assert.equal(await evaluate(page, `${request}.then(() => 'granted', () => 'refused')`), 'refused', request);
  }
  const fillScreen = () => evaluate(page, 'document.body.requestFullscreen().then(() => innerWidth)');
  // The request resolves even though the program says no, so its width can serve as the measure:
  // once fullscreen is allowed, the width has to become another one.
  const width = await fillScreen();
  await until(() => evaluate(page, 'document.fullscreenElement === null')); // it has to leave again
  assert.deepEqual(asked, ['geolocation true', 'clipboardReadWrite true', 'pointerLock true', 'fullscreen true']);
  mayFillScreen = true;
  await fillScreen();
  await until(() => evaluate(page, `innerWidth !== ${width}`));
  page.close();
});

test('a page with a bridge may write to the clipboard, and no other', async () => {
  const copy = `navigator.clipboard.writeText('text').then(() => 'written', () => 'refused')`;
  // The script '0' does nothing, so having a bridge is enough to be allowed to write.
  const cases = [
    { options: { bridgeScript: '', partition: 'strict' }, url: shell.site, seen: 'refused' },
    { options: { bridgeScript: '0' }, url: shell.site.replace('127.0.0.1', 'localhost'), seen: 'written' },
  ];
  for (const { options, url, seen } of cases) {
    const page = shell.openPage(options);
    await page.load(url);
    assert.equal(await evaluate(page, copy), seen);
    page.close();
  }
});
