import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { after, before, test } from 'node:test';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';

const html = { 'content-type': 'text/html' };
const PARTITION = 'cut-off';

let shell: TestPages;
let outside: string;
/** What has reached the computer's own ports. */
const arrived: string[] = [];
const tcp = createServer((socket) => {
  arrived.push('connection');
  socket.on('error', () => {}).destroy();
});

before(async () => {
  shell = await startTestPages((_request, response) => response.end());
  await once(tcp.listen(0, '127.0.0.1'), 'listening');
  outside = `http://127.0.0.1:${(tcp.address() as AddressInfo).port}/`;
  const session = shell.session(PARTITION);
  session.cutOff();
  session.handleScheme('zivra-app', ({ url }) => {
    const head = decodeURIComponent(new URL(url).search.slice(1));
    return { status: 200, headers: html, body: `<!doctype html>${head}<title>own</title><body>` };
  });
});
after(async () => {
  await shell.close();
  tcp.close();
});

test('whatever a page that is cut off asks for, it stays as it is', async () => {
  const page = shell.openPage({ partition: PARTITION, bridgeScript: '0', hasOnlyPorts: true });
  await page.load('zivra-app://one/');
  const told: string[] = [];
  page.on('navigationRequested', ({ url }) => told.push(url));
  page.on('navigationStarted', ({ url, isMainFrame }) => isMainFrame && told.push(url));
  page.on('loadFailed', ({ url }) => told.push(url));
  page.on('disconnected', () => told.push('disconnected'));
  const show = (markup: string) => `document.body.innerHTML = ${JSON.stringify(markup)}`;
  const click = (attributes: string) => `${show(`<a ${attributes}>link`)}; document.links[0].click()`;
  const send = (attributes: string) => `${show(`<form ${attributes}>`)}; document.forms[0].submit()`;
  const leave = `<script>top.location = "${outside}"</script>`;
  const asks: Record<string, string> = {
    'an address outside': `location = '${outside}'`,
    'a name outside': `location.replace('http://a.example/')`,
    'an address of its own': `location = '/other'`,
    'another origin of the program': `location = 'http://two.zivra-app.localhost/'`,
    'an empty page': `location = 'about:blank'`,
    'a page that it has made': `location = URL.createObjectURL(new Blob(['made'], { type: 'text/html' }))`,
    'another program': `location = 'mailto:someone@a.example'`,
    'a link': click(`href="${outside}"`),
    'a link to a new window': click(`href="${outside}" target="_blank"`),
    'a link to a file': click('href="/file" download'),
    'a form': send(`action="${outside}"`),
    'a form with content': send('method="post" action="/other"'),
    'the same once more': 'location.reload()',
    'the same from the history': 'history.go(0)',
    'the page before': `history.pushState(0, '', '/pushed'); history.back(); history.back()`,
    'a router': `navigation.navigate('${outside}')`,
    'a refresh': `document.head.innerHTML = '<meta http-equiv="refresh" content="0;url=${outside}">'`,
    'a frame outside': show(`<iframe src="${outside}">`),
    'a frame that sends the page away': show(`<iframe srcdoc='${leave}'>`),
    'a frame of no origin that does': show(`<iframe sandbox="allow-scripts allow-top-navigation" srcdoc='${leave}'>`),
    'to hear of it first': `for (const it of [window, navigation]) {
      it.addEventListener('navigate', (event) => event.stopImmediatePropagation(), true);
    }
    location = '${outside}'`,
    'to forget its listeners': `document.open(); document.write('<body>'); document.close(); location = '${outside}'`,
  };
  await evaluate(page, 'globalThis.isSame = true');
  for (const [name, ask] of Object.entries(asks)) {
    // A request of its own takes as long as a document would.
    const isSame = await evaluate(page, `{ ${ask}; } fetch('/x').then(() => isSame)`).catch(String);
    assert.equal(isSame, true, name);
    assert.deepEqual(told, [], name);
  }
  assert.equal(await evaluate(page, 'isSame'), true);

  const atOnce = [leave, `<meta http-equiv="refresh" content="0;url=/other">`];
  for (const head of atOnce) {
    const url = `zivra-app://one/?${encodeURIComponent(head)}`;
    await page.load(url);
    await evaluate(page, `fetch('/x')`);
    assert.equal(page.url, url);
  }
  assert.deepEqual(arrived, []);
  page.close();
});
