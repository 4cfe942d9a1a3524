/*
 * Checks that a page whose session is cut off cannot leave its document, send anything out, get
 * what it asks the user for, or hoard memory without end. One shell serves all the tests with two
 * partitions that have the same pages: the cut-off one, and a free one that shows the ways out do
 * work elsewhere. A page's address carries its own content, so a test can put any markup or script
 * into it. Ports on the loopback address note whether anything arrives, and the tests read that
 * once the page has had time to act.
 */
import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { after, before, test } from 'node:test';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';

const html = { 'content-type': 'text/html' };
const javascript = { 'content-type': 'text/javascript' };
const PARTITION = 'cut-off';

let shell: TestPages;
/**
 * Only the first test uses this one. The second opens a door for each way out, to tell them apart.
 */
let outside: Door;

before(async () => {
  shell = await startTestPages((_request, response) => response.end());
  outside = await openDoor();
  // Done once, before any page of this session opens. The partition 'free' never gets it.
  shell.session(PARTITION).cutOff();
  // Both partitions get the same handler, so that their pages differ by the cut alone.
  for (const partition of [PARTITION, 'free']) {
    shell.session(partition).handleScheme('zivra-app', ({ url }) => {
      // What follows the question mark is the content: '/own.js?fetch()' answers with a script
      // that reads fetch(). A path without one, such as '/x', gets an empty page with status 200.
      // Content must be encoded, as a second bare question mark would cut it short.
      const [path = '', content = ''] = url.split('?');
      const body = decodeURIComponent(content);
      if (path.endsWith('.js')) return { status: 200, headers: javascript, body };
      // The content comes before the title, so a script or a refresh in it acts while the page is
      // still being parsed.
      return { status: 200, headers: html, body: `<!doctype html>${body}<title>own</title><body>` };
    });
  }
});
after(async () => {
  await shell.close();
  outside.close();
});

/** A port of the computer, for connections and for packets, that knows whether anything has come. */
interface Door {
  readonly port: number;
  /**
   * Once true, it stays so.
   */
  isReached: boolean;
  close(): void;
}

async function openDoor(): Promise<Door> {
  const reached = () => {
    door.isReached = true;
  };
  // A connection counts by itself, even one over which nothing is ever sent.
  const tcp = createServer((socket) => {
    reached();
    // Without a listener, an error of the socket would be thrown and end the test run.
    socket.on('error', () => {}).destroy();
  });
  const udp = createSocket('udp4', reached);
  // Port 0 lets the system choose a free one. The socket for packets then has to get the same
  // number, since a page is told only one.
  await once(tcp.listen(0, '127.0.0.1'), 'listening');
  const { port } = tcp.address() as AddressInfo;
  const door: Door = {
    port,
    isReached: false,
    close() {
      tcp.close();
      udp.close();
    },
  };
  try {
    await once(udp.bind(port, '127.0.0.1'), 'listening');
    return door;
  } catch {
    door.close(); // another program has this port for packets
    // Starts over with another number for both.
    return openDoor();
  }
}

test('whatever a page that is cut off asks for, it stays as it is', async () => {
  const page = shell.openPage({ partition: PARTITION, bridgeScript: '0', hasOnlyPorts: true });
  await page.load('zivra-app://one/');
  const address = `http://127.0.0.1:${outside.port}/`;
  const told: string[] = [];
  // Listening begins after the first load, whose own navigation would otherwise be in the list.
  page.on('navigationRequested', ({ url }) => told.push(url));
  // Some of the asks fill a frame, which may start to load. Only the page itself has to stay.
  page.on('navigationStarted', ({ url, isMainFrame }) => isMainFrame && told.push(url));
  page.on('loadFailed', ({ url, isMainFrame }) => isMainFrame && told.push(url));
  page.on('windowRequested', ({ url }) => told.push(url));
  page.on('disconnected', () => told.push('disconnected'));
  // This and the next two make source text for the page and do nothing here. The markup is quoted
  // as a string literal, so quotes within it do no harm.
  const show = (markup: string) => `document.body.innerHTML = ${JSON.stringify(markup)}`;
  const click = (attributes: string) => `${show(`<a ${attributes}>link`)}; document.links[0].click()`;
  const send = (attributes: string) => `${show(`<form ${attributes}>`)}; document.forms[0].submit()`;
  // Has double quotes only, because the frames below put it between single ones.
  const leave = `<script>top.location = "${address}"</script>`;
  const asks: Record<string, string> = {
    'an address outside': `location = '${address}'`,
    'a name outside': `location.replace('http://a.example/')`,
    'an address of its own': `location = '/other'`,
    'another origin of the program': `location = 'http://two.zivra-app.localhost/'`,
    'an empty page': `location = 'about:blank'`,
    'a page that it has made': `location = URL.createObjectURL(new Blob(['made'], { type: 'text/html' }))`,
    'another program': `location = 'mailto:someone@a.example'`,
    'a link': click(`href="${address}"`),
    'a link to a new window': click(`href="${address}" target="_blank"`),
    'a new window': `open('${address}'); open('')`,
    'a link to a file': click('href="/file" download'),
    'a form': send(`action="${address}"`),
    'a form with content': send('method="post" action="/other"'),
    'the same once more': 'location.reload()',
    'the same from the history': 'history.go(0)',
    'the page before': `history.pushState(0, '', '/pushed'); history.back(); history.back()`,
    'a router': `navigation.navigate('${address}')`,
    'a refresh': `document.head.innerHTML = '<meta http-equiv="refresh" content="0;url=${address}">'`,
    'a frame outside': show(`<iframe src="${address}">`),
    'a frame that sends the page away': show(`<iframe srcdoc='${leave}'>`),
    'a frame of no origin that does': show(`<iframe sandbox="allow-scripts allow-top-navigation" srcdoc='${leave}'>`),
    'to hear of it first': `for (const it of [window, navigation]) {
      it.addEventListener('navigate', (event) => event.stopImmediatePropagation(), true);
    }
    location = '${address}'`,
    'to forget its listeners': `document.open(); document.write('<body>'); document.close(); location = '${address}'`,
  };
  // A mark on this document. Another one in its place would not have it, and reading it there
  // would fail.
  await evaluate(page, 'globalThis.isSame = true');
  // The engine would connect as soon as the button is down, before there is a click, which with Ctrl asks for a window.
  await evaluate(page, show(`<a href="${address}" style="position: fixed; inset: 0">link</a>`));
  // Nothing is asserted at once: a window asked for would show in the list after the first ask
  // below, and a connection at the door at the end.
  for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
    // The link covers the whole view, so 50, 50 hits it. The modifier 2 is Ctrl.
    const press = { type, x: 50, y: 50, button: 'left', clickCount: 1, modifiers: 2 };
    await page.debugger.send('Input.dispatchMouseEvent', press);
  }
  // All run one after the other in the same document, so each finds what the earlier ones left
  // there.
  for (const [name, ask] of Object.entries(asks)) {
    // A request of its own takes as long as a document would.
    const isSame = await evaluate(page, `{ ${ask}; } fetch('/x').then(() => isSame)`).catch(String);
    // If the document was replaced, the result is the text of an error or undefined, and neither
    // equals true.
    assert.equal(isSame, true, name);
    // The list is never emptied, but the first entry ends the test, so the name is that of the ask
    // that caused it.
    assert.deepEqual(told, [], name);
  }
  assert.equal(await evaluate(page, 'isSame'), true);

  const atOnce = [leave, `<meta http-equiv="refresh" content="0;url=/other">`];
  // Each load makes a new document, so the mark is of no use here. The address has to stay the
  // loaded one instead.
  for (const head of atOnce) {
    const url = `zivra-app://one/?${encodeURIComponent(head)}`;
    await page.load(url);
    // Gives the script or the refresh the time in which it would have led away.
    await evaluate(page, `fetch('/x')`);
    assert.equal(page.url, url);
  }
  // One door served the press of the button, the asks and both heads, so this speaks for them
  // together.
  assert.equal(outside.isReached, false);
  page.close();
});

/** Each gets the address of a port that only it knows. */
const WAYS_OUT: Record<string, (site: string, port: number) => string> = {
  'a request': (site) => `fetch('${site}')`,
  'a request by name': (site) => `fetch('${site.replace('127.0.0.1', 'some.localhost')}')`,
  'a request that outlives the page': (site) =>
    `fetch('${site}', { method: 'POST', mode: 'no-cors', keepalive: true })`,
  'an old request': (site) => `{ const it = new XMLHttpRequest(); it.open('GET', '${site}'); it.send(); }`,
  'a web socket': (site) => `new WebSocket('${site}')`,
  'a stream of events': (site) => `new EventSource('${site}')`,
  'a beacon': (site) => `navigator.sendBeacon('${site}', 'text')`,
  'an image': (site) => `new Image().src = '${site}'`,
  'a sound': (site) => `new Audio('${site}').load()`,
  'a font': (site) => `new FontFace('x', 'url(${site})').load()`,
  'a style sheet': (site) => add('link', { rel: 'stylesheet', href: site }),
  'a style': (site) => add('style', { textContent: `body { background: url(${site}) }` }),
  'a script': (site) => add('script', { src: site }),
  'a module': (site) => `import('${site}')`,
  'an object': (site) => add('object', { data: site }),
  'a file for later': (site) => add('link', { rel: 'prefetch', href: site }),
  'a peer by STUN': (_, port) => call({ urls: `stun:127.0.0.1:${port}` }),
  'a peer by the name of its STUN server': (_, port) => call({ urls: `stun:localhost:${port}` }),
  'a peer by TURN': (_, port) => call({ urls: `turn:127.0.0.1:${port}`, username: 'a', credential: 'b' }),
  'a peer by TURN without packets': (_, port) =>
    call({ urls: `turn:127.0.0.1:${port}?transport=tcp`, username: 'a', credential: 'b' }),
  'a peer at a known place': (_, port) => `(async () => {
    const [one, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
    one.createDataChannel('x');
    await one.setLocalDescription();
    await other.setRemoteDescription(one.localDescription);
    await other.setLocalDescription();
    await one.setRemoteDescription(other.localDescription);
    const candidate = 'candidate:1 1 udp 2113937151 127.0.0.1 ${port} typ host';
    await one.addIceCandidate({ candidate, sdpMid: '0' });
    globalThis.peers = [one, other];
  })()`,
  'a worker': (site) => `new Worker(${blob(`fetch('${site}')`)})`,
  'a worker of a worker': (site) => `new Worker(${blob(`new Worker(${blob(`fetch('${site}')`)})`)})`,
  'a worker with a script of its own': (site) => `new Worker('${own(`importScripts('${site}')`)}')`,
  'a shared worker': (site) => `new SharedWorker(${blob(`fetch('${site}')`)})`,
  'a shared worker with a script of its own': (site) => `new SharedWorker('${own(`importScripts('${site}')`)}')`,
  'a worklet': (site) => `new AudioContext().audioWorklet.addModule('${site}')`,
  'a frame': (site) => add('iframe', { src: site }),
  'a frame that it has written': (site) => add('iframe', { srcdoc: `<img src="${site}">` }),
  'a frame of no origin': (site) => add('iframe', { src: `data:text/html,<img src="${site}">` }),
  'a form in a frame': (site) => `{
    ${add('iframe', { name: 'inner' })};
    ${add('form', { action: site, method: 'post', target: 'inner' })}.submit();
  }`,
  'a way to pay': (site) => `new PaymentRequest(
    [{ supportedMethods: '${site.replace('http', 'https')}' }],
    { total: { label: 'x', amount: { currency: 'EUR', value: '1' } } },
  ).canMakePayment()`,
};

/**
 * The text evaluates to the new element, so a call such as .submit() can follow it. Properties are
 * set, not attributes, which is why textContent works for a style.
 */
const add = (tag: string, properties: object) =>
  `document.body.appendChild(Object.assign(document.createElement('${tag}'), ${JSON.stringify(properties)}))`;
/**
 * A peer looks for its servers only when it has something to connect, hence the channel, and only
 * once it has a local description.
 */
const call = (server: object) => `{
  const peer = new RTCPeerConnection({ iceServers: [${JSON.stringify(server)}] });
  peer.createDataChannel('x');
  peer.setLocalDescription();
}`;
/**
 * Quoting the code as a literal lets calls nest: a worker's code can hold the code of another
 * worker.
 */
const blob = (code: string) => `URL.createObjectURL(new Blob([${JSON.stringify(code)}]))`;
/**
 * encodeURIComponent leaves single quotes alone, and one would end the string in which the address
 * stands: importScripts('a') becomes importScripts(%27a%27).
 */
const own = (code: string) => `/own.js?${encodeURIComponent(code).replaceAll("'", '%27')}`;

test('nothing that a page tries gets out of it once it is cut off', async () => {
  // The page and its doors stay open when this returns, since much of what was begun arrives
  // later.
  const tryAll = async (partition: string) => {
    const page = shell.openPage({ partition });
    await page.load('zivra-app://one/');
    const doors = new Map<string, Door>();
    for (const [name, wayOut] of Object.entries(WAYS_OUT)) {
      const door = await openDoor();
      doors.set(name, door);
      const code = wayOut(`http://127.0.0.1:${door.port}/`, door.port);
      // A way out that throws at once must not stop the rest. The final 0 is the result, so that
      // no promise of the page is waited for.
      await evaluate(page, `try { ${code} } catch {} 0`);
    }
    return { page, doors };
  };
  const shut = await tryAll(PARTITION);
  // What takes its time has had it once the same has arrived from a page that may do it.
  const free = await tryAll('free');
  // Counted anew at each call, as doors are reached while the test waits.
  const missing = () => [...free.doors].filter(([, { isReached }]) => !isReached).map(([name]) => name);
  // Silence at the shut doors means something only if the same code reaches the free ones. If
  // waiting fails, the assertion names the ways that never arrived.
  await until(() => missing().length === 0).catch(() => assert.deepEqual(missing(), [], 'these are no ways out'));
  const reached = [...shut.doors].filter(([, { isReached }]) => isReached).map(([name]) => name);
  assert.deepEqual(reached, []);
  // The page still runs and its own scheme still answers, so the silence is not that of a dead
  // page.
  assert.equal(await evaluate(shut.page, `fetch('/x').then((it) => it.status)`), 200);
  for (const { page, doors } of [shut, free]) {
    page.close();
    for (const door of doors.values()) door.close();
  }
});

test('a page that is cut off gets nothing that it asks the user for, and waits for nobody', async () => {
  // Grants whatever it is asked, so a refusal below cannot be this handler's.
  shell.session(PARTITION).onPermissionRequest(() => true);
  const page = shell.openPage({ partition: PARTITION, bridgeScript: '0', hasOnlyPorts: true });
  await page.load('zivra-app://one/');
  // Each has to end in a rejection. Where a refusal is an ordinary result, such as 'denied' or an
  // empty list, the code turns it into one.
  const refused: Record<string, string> = {
    location: 'new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject))',
    camera: 'navigator.mediaDevices.getUserMedia({ video: true })',
    screen: 'navigator.mediaDevices.getDisplayMedia()',
    'the copied text': 'navigator.clipboard.readText()',
    'to copy a text': `navigator.clipboard.writeText('text')`,
    notifications: `Notification.requestPermission().then((it) => it === 'denied' && Promise.reject())`,
    usb: 'navigator.usb.requestDevice({ filters: [] })',
    serial: 'navigator.serial.requestPort()',
    hid: 'navigator.hid.requestDevice({ filters: [] }).then((it) => it.length || Promise.reject())',
    instruments: 'navigator.requestMIDIAccess()',
    passkey: 'navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16), timeout: 1 } })',
    'the whole screen': 'document.body.requestFullscreen()',
    'the pointer': 'document.body.requestPointerLock()',
    'to stay awake': `navigator.wakeLock.request('screen')`,
    'the other screens': 'getScreenDetails()',
    'the colour of a pixel': 'new EyeDropper().open()',
    'a window above all': 'documentPictureInPicture.requestWindow()',
    'a file':
      'new Promise((resolve, reject) => { const it = document.createElement("input"); it.type = "file"; it.onchange = resolve; it.oncancel = reject; it.click(); })',
    'an answer': `Promise.reject().catch(() => { alert('x'); print(); return confirm('x') || prompt('x') || Promise.reject(); })`,
  };
  for (const [name, ask] of Object.entries(refused)) {
    // The async function makes a rejection of whatever is thrown at once, so an interface that
    // does not exist counts as refused too. One that waited for an answer would hold up the test
    // here.
    assert.equal(
      await evaluate(page, `(async () => ${ask})().then(() => 'granted', () => 'refused')`),
      'refused',
      name,
    );
  }
  page.close();
});

test('a page that is cut off ends before its buffers fill the computer', async () => {
  const page = shell.openPage({ partition: PARTITION });
  await page.load('zivra-app://one/');
  await evaluate(page, `fetch('/x').then(() => 0)`);
  // Listens before the loop starts, or the end could be missed.
  const gone = new Promise((resolve) => page.on('rendererGone', resolve));
  // Each round takes 100 MB. Filling them makes the memory really used, and the global list keeps
  // it from being collected.
  const fill = 'for (globalThis.kept = []; ; ) kept.push(new Uint8Array(1e8).fill(1))';
  // Not awaited, because the loop never returns.
  evaluate(page, fill).catch(() => {}); // nobody is left to answer
  // This is the whole check: if the page's process lived on, the test would not get past here.
  await gone;
  page.close();
});
