/*
 * Sends mouse and keyboard input through a test display to pages that ask for new windows, then
 * checks what the program is told, what the other site receives and what remains afterwards. One
 * server plays both sites: it builds a page around the markup in the query, or a plain target page
 * without it, and notes requests to `/opened` in a shared list. A test loads its element, listens
 * for `windowRequested` before it clicks, and takes the new page from that request. The table
 * tests empty the shared list first, so their counts hold as long as tests do not overlap.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import type { Page, WindowRequest } from '../../types.ts';
import { openTestDisplay, type TestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumView } from '../window/view.ts';

const skip = process.platform !== 'linux';
const CLICK = ['click', 1];
/**
 * Wraps the click in key strokes, one flat list of arguments: `held('ctrl')` gives keydown, ctrl,
 * click, 1, keyup, ctrl.
 */
const held = (...keys: string[]) => [
  ...keys.flatMap((key) => ['keydown', key]),
  ...CLICK,
  ...keys.flatMap((key) => ['keyup', key]),
];

/** What lies under the pointer. `TO` is a page of another site. */
const link = (more = '') => `<a ${more} href="TO"></a>`;
/**
 * The code sits in a double-quoted attribute, so it must not contain double quotes itself. In such
 * a handler the names of `document` come before those of `window`, which is why the snippets write
 * `window.open` and `window.URL` in full.
 */
const script = (code: string) => `<a onclick="${code}"></a>`;

/**
 * One request for `/opened` as the server saw it. `from` is the `sec-fetch-site` header, turned
 * into text even if it is missing, while `cookie` and `referrer` stay undefined when they were not
 * sent.
 */
interface Opened {
  method: string;
  body: string;
  from: string | undefined;
  cookie: string | undefined;
  referrer: string | undefined;
  /** Whether the site takes the page for one of an ordinary browser. */
  isOrdinary: boolean;
}

let display: TestDisplay;
let shell: TestPages;
let elsewhere: string;
const opened: Opened[] = [];

async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://localhost');
  const body = (await request.toArray()).join('');
  // These two show how a request came about. A navigation from another site brings the lax cookie
  // if it is a GET and neither of them if it is a POST, hence the form case expects no cookie.
  response.setHeader('set-cookie', ['strict=1; SameSite=Strict', 'lax=1; SameSite=Lax']);
  response.setHeader('content-type', 'text/html');
  if (pathname === '/opened') {
    const { method = '', headers } = request;
    const { cookie, referer: referrer, 'sec-fetch-site': from, 'sec-ch-ua': brands } = headers;
    const isOrdinary = /Chromium/.test(String(brands)) && !/ControlledFrame/.test(String(brands));
    opened.push({ method, body, from: String(from), cookie, referrer, isOrdinary });
  }
  // `TO` is filled in this late because the tables are built when the module loads, before
  // `elsewhere` has a value.
  const element = searchParams.get('element')?.replaceAll('TO', `${elsewhere}/opened`);
  // The element covers the left half and leaves the right half free for a harmless click. Only a
  // page without an element has the title `opened` and greets its opener, so tests can wait for
  // either. A built-in function names itself in its source text, so `isPrepared` is true once
  // `print` has been replaced by one whose text lacks the word.
  response.end(`<!doctype html>${element ?? '<title>opened</title>'}
    <style>a, button, iframe { position: fixed; inset: 0 50% 0 0; height: 100% }</style>
    <script>
      isPrepared = !String(print).includes('print'); // by the layer's own script
      isClicked = false; addEventListener('click', () => isClicked = true);
      heard = []; addEventListener('message', ({ data }) => heard.push(data));
      if (!${Boolean(element)}) opener?.postMessage('hello', '*');
    </script>`);
}

// The display's name must be in the environment before the shell starts, as it runs with
// `headless: false`.
before(async () => {
  if (skip) return;
  display = await openTestDisplay();
  process.env.DISPLAY = display.name;
  shell = await startTestPages(serve, { headless: false });
  // The same server under another host name, which the browser counts as another site.
  elsewhere = `http://other.localhost:${new URL(shell.site).port}`;
  await shell.openPage().load(elsewhere); // which leaves its cookies
});
// Both are undefined if the tests were skipped, as `before` then returns early.
after(async () => {
  await shell?.close();
  display?.end();
});

/** A page whose left half is the element, once it takes clicks. */
async function openPage(element: string): Promise<ChromiumView> {
  const view = shell.openView();
  view.setBounds({ x: 0, y: 0, width: 400, height: 500 });
  view.setOrder(1);
  await view.page.load(`${shell.site}/?element=${encodeURIComponent(element)}`);
  // Clicks at x 370, in the free half of the 400 pixels, until the page notices. From then on a
  // single click on the element can be relied on, and the element itself has not been touched yet.
  await until(async () => {
    await display.input('mousemove', 370, 200, 'click', 1);
    return evaluate(view.page, 'isClicked');
  });
  return view;
}

const click = (steps: (string | number)[] = CLICK) => display.input('mousemove', 100, 200, ...steps);

/**
 * What each case sends unless its `sent` says otherwise. The referrer is added in the test, since
 * the address of the site is not known yet.
 */
const CROSS = { method: 'GET', body: '', from: 'cross-site', cookie: 'lax=1', isOrdinary: true };
/**
 * Without `steps` the case is a plain left click. `target="_blank"` gives no opener unless
 * `rel="opener"` asks for it, whereas `window.open` does give one.
 */
const cases: {
  name: string;
  element: string;
  steps?: (string | number)[];
  kind?: string;
  hasOpener?: boolean;
  sent?: Partial<Opened>;
}[] = [
  { name: 'a link without an opener', element: link('target="_blank"') },
  { name: 'a link with one', element: link('target="_blank" rel="opener"'), hasOpener: true },
  { name: 'a popup', element: script(`window.open('TO', '', 'width=300')`), kind: 'window', hasOpener: true },
  {
    name: 'an empty popup that is sent on later',
    element: script(`const it = window.open(''); setTimeout(() => it.location = 'TO', 300)`),
    hasOpener: true,
  },
  {
    name: 'a form',
    element: `<form target="_blank" method="post" action="TO"><input type="hidden" name="word" value="kept"><button></form>`,
    sent: { method: 'POST', body: 'word=kept', cookie: undefined },
  },
  { name: 'Ctrl+click', element: link(), steps: held('ctrl'), kind: 'background' },
  { name: 'the middle button', element: link(), steps: ['click', 2], kind: 'background' },
  { name: 'Ctrl+Shift+click', element: link(), steps: held('ctrl', 'shift') },
  { name: 'Shift+click', element: link(), steps: held('shift'), kind: 'window' },
];

for (const { name, element, steps, kind = 'foreground', hasOpener = false, sent } of cases) {
  test(`${name} opens a view and makes one request, as the site asks for it`, { skip }, async () => {
    opened.length = 0;
    const opener = await openPage(element);
    const asked: WindowRequest[] = [];
    // The listener stands before the click and takes the page within the event; a request that
    // nobody takes ends in a closed window, as the `refused` cases below show.
    const taken = new Promise<Page>((resolve) => {
      opener.page.on('windowRequested', (request) => {
        asked.push(request);
        resolve(request.take().page);
      });
    });
    await click(steps);
    const page = await taken;
    await until(() => page.title === 'opened');
    // The whole list is compared, so a second request would fail. The empty popup, too, is
    // reported once and with the address it was sent to later.
    assert.deepEqual(
      asked.map(({ url, disposition }) => [url, disposition]),
      [[`${elsewhere}/opened`, kind]],
    );
    assert.equal(await evaluate(page, 'opener !== null'), hasOpener);
    if (hasOpener) await until(async () => (await evaluate(opener.page, 'heard.join()')) === 'hello');
    const referrer = `${shell.site}/`;
    // The strict comparison tells a missing key from an undefined one, so the form case must spell
    // out `cookie: undefined`.
    assert.deepEqual(opened, [{ ...CROSS, referrer, ...sent }]);
    assert.equal(await evaluate(page, 'document.referrer'), referrer);
    assert.equal(await evaluate(page, 'isPrepared'), true);
    opener.page.close();
    page.close();
  });
}

/**
 * `heard` is what the opener's list must finally join to, `opened` how many pages the program
 * takes, and `requests` how many reach the server, by default the same number. Of ten windows for
 * one touch nine close by themselves; the script sees 9, closes the first, and ends at 10. Writing
 * to `heard[0]` keeps a repeating timer from lengthening the list.
 */
const ends: { name: string; element: string; heard: string; isSeen?: boolean; opened?: number; requests?: number }[] = [
  {
    name: 'one that its opener closes',
    element: script(`const it = window.open('TO'); onmessage = () => { it.close(); heard.push(it.closed) }`),
    heard: 'hello,true',
    opened: 1,
  },
  {
    name: 'one that closes itself',
    element: script(`window.open('TO?element=<script>close()</script>'); heard.push('on')`),
    heard: 'on',
    opened: 1,
  },
  {
    name: 'one that its opener closes at once',
    element: script(`const it = window.open('TO'); it.close(); heard.push(it.closed)`),
    heard: 'true',
    opened: 1,
    requests: 0,
  },
  {
    name: 'one that the program does not take',
    element: script(`const it = window.open('TO?refused'); setInterval(() => it.closed && (heard[0] = 'closed'))`),
    heard: 'closed',
  },
  {
    name: 'an empty one that its opener sends to a document of its own making',
    element: script(`const it = window.open(''); setInterval(() => it.closed && (heard[0] = 'closed'));
      setTimeout(() => it.location = window.URL.createObjectURL(new Blob(['text'])) + '#refused', 100)`),
    heard: 'closed',
  },
  {
    name: 'an empty one that its opener writes into',
    element: script(`const it = window.open(''); it.alert(1); it.document.write('text');
      heard.push(it.document.body.textContent); it.close()`),
    heard: 'text',
  },
  {
    name: 'an empty one that is printed while nobody sees its opener',
    element: script(`window.open('').print(); heard.push('on')`),
    heard: 'on',
    isSeen: false,
  },
  {
    name: 'a script',
    element: script(
      `const it = window.open('javascript:alert(1)'); heard.push('on'); setTimeout(() => it.close(), 100)`,
    ),
    heard: 'on',
  },
  {
    name: 'nine of ten for one touch',
    element: script(`const all = Array.from({ length: 10 }, () => window.open('TO'));
      onmessage = () => setInterval(() => {
        heard[0] = all.filter((it) => it.closed).length;
        if (heard[0] === 9) all[0].close();
      })`),
    heard: '10',
    opened: 1,
  },
];

for (const { name, element, heard, isSeen = true, opened: expected = 0, requests = expected } of ends) {
  test(`nothing is left of ${name}`, { skip }, async () => {
    opened.length = 0;
    const opener = await openPage(element);
    // Counted with the opener already there, so the number must come back while the opener is
    // still open.
    const before = await targets();
    const taken: Page[] = [];
    opener.page.on('windowRequested', (request) => {
      if (!request.url.endsWith('refused')) taken.push(request.take().page);
    });
    if (isSeen) await click();
    else {
      // A view without an order is not on show, so the pointer cannot reach it and a script has to
      // click.
      opener.setOrder(null);
      await evaluate(opener.page, `document.querySelector('a').click()`);
    }
    await until(async () => (await evaluate(opener.page, 'heard.join()')) === heard);
    await until(() => taken.length === expected && taken.every((it) => it.isDestroyed));
    await until(async () => (await targets()) === before);
    // Compared last, once all windows are gone, so that a late request counts as well.
    assert.deepEqual([taken.length, opened.length], [expected, requests]);
    opener.page.close();
  });
}

async function targets(): Promise<number> {
  // An empty filter entry matches targets of every type, including those that the default list
  // leaves out.
  return (await shell.protocol.send('Target.getTargets', { filter: [{}] })).targetInfos.length;
}

test('a frame of another site opens a window too', { skip }, async () => {
  // Encoded for the frame's address here and for the outer page's in `openPage`. `TO` passes
  // through encoding unchanged, so the outer page already fills it in.
  const inFrame = encodeURIComponent(script(`window.open('TO')`));
  const opener = await openPage(`<iframe src="${elsewhere}/?element=${inFrame}"></iframe>`);
  const taken = new Promise<Page>((resolve) => {
    opener.page.on('windowRequested', (request) => resolve(request.take().page));
  });
  await click();
  const page = await taken;
  await until(() => page.title === 'opened');
  // The opener is the frame itself, not the page around it.
  assert.equal(await evaluate(page, 'opener.top !== opener'), true);
  opener.page.close();
  page.close();
});

for (const [name, element] of [
  ['of its own site', '<a target="named" href="/opened"></a>'],
  ['of another site', link('target="named"')],
] as const) {
  test(`a page is sent on by a click in one ${name}, and goes on by itself`, { skip }, async () => {
    const opener = await openPage(element);
    const taken = new Promise<Page>((resolve) => {
      opener.page.on('windowRequested', (request) => resolve(request.take().page));
    });
    await click();
    const page = await taken;
    await until(() => page.title === 'opened');
    const heard: string[] = [];
    page.on('sentOn', () => heard.push('sent on'));
    page.on('navigationCommitted', () => heard.push('arrived'));
    // The reload waits for a timer, so the script has returned before its document goes.
    await page.runScript('void setTimeout(() => location.reload())', { isOnlyLook: true });
    await until(() => heard.length === 1);
    // The name now belongs to the opened page, so this click sends that page on instead of opening
    // another. Only this step adds `sent on`; the page's own reload did not.
    await click();
    await until(() => heard.length === 3);
    assert.deepEqual(heard, ['arrived', 'sent on', 'arrived']);
    opener.page.close();
    page.close();
  });
}

test('an opened page outlives its opener, and the user types there', { skip }, async () => {
  const opener = await openPage(script(`window.open('TO')`));
  const taken = new Promise<ChromiumView>((resolve) => {
    opener.page.on('windowRequested', (request) => resolve(request.take() as ChromiumView));
  });
  await click();
  const view = await taken;
  const { page } = view;
  await until(() => page.title === 'opened');
  opener.page.close();
  // The opened page learns of the closing with a delay, either as no opener or as a closed one.
  await until(() => evaluate(page, 'opener === null || opener.closed'));
  view.setBounds({ x: 0, y: 0, width: 400, height: 500 });
  view.setOrder(1);
  await evaluate(page, `document.body.innerHTML = '<textarea style="position: fixed; inset: 0">'`);
  // Repeated, because a view that has only just been shown may miss a click. Typing starts once
  // the field has the focus.
  await until(async () => {
    await click();
    return evaluate(page, `document.activeElement.localName === 'textarea'`);
  });
  await display.input('type', 'secret');
  await until(() => evaluate(page, `document.activeElement.value === 'secret'`));
  page.close();
});
