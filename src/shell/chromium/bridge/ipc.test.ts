/*
 * Drives the bridge between pages and main end to end: a bridge script gives the page functions
 * that call, send and listen, and handlers in this process answer. One shell, started before the
 * first test, serves them all with the channels `echo`, `fail` and `said`; tests that need a call
 * to stay open add `wait` themselves and undo it. `senders` and `said` are shared, so each test
 * has to leave `said` empty for those after it. Many tests end a step with `bridge.echo()`, whose
 * reply comes after the messages sent before it.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createChannel } from '../../message-ports.ts';
import type { Message, Sender } from '../../types.ts';
import type { Target } from '../contract.ts';
import { ChromiumPage } from '../pages/page.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import { LIMITS } from './link.ts';

// What the program's own bridge scripts do: they hand the page a few functions and keep `shell` to themselves.
const BRIDGE = `
  const { invoke, send, listen, listenForPort, listenForDisconnect } = shell;
  shell.expose('bridge', {
    echo: (...values) => invoke('echo', ...values),
    fail: () => invoke('fail'),
    wait: (...values) => invoke('wait', ...values),
    say: (value) => send('said', value),
    hear: (listener) => listen('news', listener),
    hearPort: (listener) => listenForPort('port', listener),
    hearDisconnect: listenForDisconnect,
    names: { list: shell.arguments },
  });`;
const PAGE = '<!doctype html><title>page</title><body>';

let shell: TestPages;
let senders: Sender[] = [];
const said: Message[] = [];

before(async () => {
  shell = await startTestPages(({ url }, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    // This page changes what it can before anything else of its own runs.
    const spoil = `<script>
      globalThis.stolen = [];
      const steal = (...values) => { stolen.push(...values); return values[0]; };
      Promise = Map = Array = String = steal;
      for (const it of [Map, Object, Event, CustomEvent, EventTarget, MessagePort, Function, JSON, Reflect]) {
        for (const owner of [it, it.prototype ?? {}]) {
          for (const name of Object.getOwnPropertyNames(owner)) {
            if (['dispatchEvent', 'detail', 'apply', 'call', 'bind', 'stringify', 'parse', 'postMessage'].includes(name))
              Object.defineProperty(owner, name, { value: function (...values) { stolen.push(this, ...values); } });
          }
        }
      }
    </script>`;
    response.end(PAGE + (url === '/spoiled' ? spoil : ''));
  });
  shell.session().handleScheme('app', () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: PAGE }));
  shell.ipc.handle('echo', (sender, ...values) => {
    senders.push(sender);
    return values;
  });
  shell.ipc.handle('fail', () => {
    throw new Error('private');
  });
  shell.ipc.on('said', (_sender, value) => said.push(value));
});
after(() => shell.close());

/**
 * Starts `senders` afresh once the page has loaded, so a test counts only the calls that it makes
 * itself. The two arguments come back to the page as `bridge.names.list`.
 */
async function openPage(url = 'app://local/index.html'): Promise<ChromiumPage> {
  const page = shell.openPage({ bridgeScript: BRIDGE, bridgeArguments: ['--one', 'two'] });
  await page.load(url);
  senders = [];
  return page;
}

test('a request carries JSON and byte arrays both ways, and a failure without its text', async () => {
  const page = await openPage();
  // Absent arguments and byte arrays travel beside the JSON with their places, and `putTogether`
  // sets them back in, so the array deep in the third value must arrive as a real `Uint8Array`.
  const seen = await evaluate(
    page,
    `bridge.echo(1, undefined, { deep: [new Uint8Array([1, 2, 255])], text: 'é"\\n', none: null }).then((values) => {
      const { deep, text, none } = values[2];
      return [values.length, deep[0] instanceof Uint8Array, deep[0].join(), text, none];
    })`,
  );
  assert.deepEqual(seen, [3, true, '1,2,255', 'é"\n', null]);
  const failure = `bridge.fail().catch((error) => error.message)`;
  assert.equal(await evaluate(page, failure), 'request failed');
  // JSON has no form for a bigint, so `stringify` throws inside the promise's executor: the call
  // rejects before it gets a number or anything is sent.
  assert.equal(await evaluate(page, `bridge.echo(1n).catch(() => 'no JSON')`), 'no JSON');
  page.close();
});

test('one-way messages keep their order', async () => {
  const page = await openPage();
  await evaluate(page, `globalThis.heard = []; bridge.hear((...values) => heard.push(values)); 0`);
  // Each number travels with a byte array of the same value. The map below yields false where the
  // two differ, so the joined text shows a wrong order and a mixed-up array alike.
  for (let index = 0; index < 50; index++) page.send('news', index, new Uint8Array([index]));
  assert.equal(
    await evaluate(page, `bridge.echo().then(() => heard.map(([it, bytes]) => it === bytes[0] && it).join())`),
    [...Array(50).keys()].join(),
  );
  await evaluate(page, `for (let index = 0; index < 3000; index++) bridge.say(index); bridge.echo()`);
  assert.deepEqual(said.splice(0), [...Array(3000).keys()]);
  page.close();
});

test('main sees who speaks by the document, not by the message', async () => {
  const page = await openPage();
  const frame = { url: 'app://local/index.html', origin: 'app://local', isMainFrame: true };
  // The text of a call holds its number, channel and values but no address, so the URLs and
  // origins below must come from what main knows of the document. `pushState` changes the URL and
  // keeps the origin; the load changes both.
  await evaluate(page, 'bridge.echo()');
  await evaluate(page, `history.pushState(0, '', '/other'); bridge.echo()`);
  await page.load(`${shell.site}/next`);
  await evaluate(page, 'bridge.echo()');
  assert.deepEqual(
    senders.map((sender) => [sender.page === page, sender.frame]),
    [
      [true, frame],
      [true, { ...frame, url: 'app://local/other' }],
      [true, { ...frame, url: `${shell.site}/next`, origin: shell.site }],
    ],
  );
  page.close();
});

test('the page finds the frozen object and nothing else; its frames find nothing', async () => {
  const page = await openPage();
  const plain = shell.openPage();
  await plain.load(`${shell.site}/plain`);
  const names = `Object.getOwnPropertyNames(globalThis).filter((it) => !(it in document.createElement('iframe')))`;
  const own = new Set((await evaluate(page, names)) as string[]);
  for (const name of (await evaluate(plain, names)) as string[]) own.delete(name);
  assert.deepEqual([...own], ['bridge']);
  // Strict mode is needed here: without it, writing to a frozen object or a read-only property
  // fails silently, and `attempt` would report `changed`.
  const tries = `(() => {
    'use strict';
    const attempt = (change) => { try { change(); return 'changed'; } catch { return 'refused'; } };
    const frame = document.body.appendChild(document.createElement('iframe'));
    return [
      attempt(() => { bridge.echo = 1; }), attempt(() => { bridge.names.list.push(1); }),
      attempt(() => { globalThis.bridge = 1; }), attempt(() => { delete globalThis.bridge; }),
      typeof frame.contentWindow.bridge, bridge.names.list.join(),
    ];
  })()`;
  assert.deepEqual(await evaluate(page, tries), ['refused', 'refused', 'refused', 'refused', 'undefined', '--one,two']);
  page.close();
  plain.close();
});

test('a page without a bridge reaches main by none of its own making', async () => {
  const page = shell.openPage();
  await page.load(`${shell.site}/plain`);
  const titles: string[] = [];
  page.on('titleChanged', (title) => titles.push(title));
  senders = [];
  // Goes through the same steps as `startBridge`: a node in a shadow tree, its host shown by a
  // `shell-bridge` event, then `up` events in the bridge's format. A title or call taken from them
  // would end up in `titles` or `senders`.
  const forge = `{
    const host = document.createElement('div');
    const node = host.attachShadow({ mode: 'open' });
    node.addEventListener('down', () => document.title = 'answered');
    dispatchEvent(new MouseEvent('shell-bridge', { relatedTarget: host }));
    for (const detail of ['["title","forged"]', '["call",1,"echo",[],[]]']) {
      node.dispatchEvent(new CustomEvent('up', { detail }));
    }
  }`;
  await evaluate(page, forge);
  await evaluate(page, `document.title = 'last'`);
  // The real title is set after the forged messages, so waiting for it gives these their chance to
  // show up.
  await until(() => page.title === 'last');
  assert.deepEqual([titles, senders], [['last'], []]);
  page.close();
});

test('a page that changes the built-ins breaks only itself', async () => {
  const page = await openPage(`${shell.site}/spoiled`);
  await evaluate(page, `bridge.say({ text: 'plain' }); 0`);
  assert.equal(await evaluate(page, `bridge.echo('x').then((values) => values[0])`), 'x');
  assert.deepEqual(said.splice(0), [{ text: 'plain' }]);
  // What the page could lay its hands on is none of the bridge's own.
  const kinds = `stolen.filter((it) => typeof it === 'function' || it instanceof Node || it instanceof MessagePort).length`;
  assert.equal(await evaluate(page, kinds), 0);
  // Nor is it while something is delivered to the page.
  await evaluate(page, `globalThis.during = []; bridge.hear(() => during.push(typeof event)); 0`);
  page.send('news');
  await evaluate(page, `bridge.echo()`);
  assert.deepEqual(await evaluate(page, 'during'), ['undefined']);
  // `JSON.stringify` asks objects for `toJSON`, inherited ones included, so from here on each list
  // of values becomes the string `forged`. The place noted for the byte array of the echo then
  // leads nowhere, and the call is refused.
  await evaluate(page, `Object.prototype.toJSON = () => 'forged'; bridge.say({}); 0`);
  const unreadable = `bridge.echo({ bytes: new Uint8Array(1) }).catch((error) => error.message)`;
  assert.equal(await evaluate(page, unreadable), 'request failed');
  await evaluate(page, `bridge.say('still here'); 0`);
  page.close();
});

test('an answer to a page that has gone on is dropped', async () => {
  const page = await openPage();
  const waiting = Promise.withResolvers<string>();
  const undo = shell.ipc.handle('wait', () => waiting.promise);
  await evaluate(page, `bridge.wait(); 0`);
  // The bridge of the new document counts from 1 again, so its call bears the same number as the
  // one left behind by the old document, and one promise settles both.
  await page.load(`${shell.site}/next`);
  await evaluate(page, `globalThis.answered = 0; bridge.wait().then(() => answered++); 0`);
  undo();
  waiting.resolve('late');
  await evaluate(page, 'bridge.echo()');
  assert.equal(await evaluate(page, 'answered'), 1); // its own, not that of the page before
  page.close();
});

test('nothing waits behind calls that wait, however many or large they are', async () => {
  const [page, neighbour] = [await openPage(), await openPage()];
  const waiting = Promise.withResolvers<void>();
  const undo = shell.ipc.handle('wait', () => waiting.promise);
  // One call of 6,000,000 characters and 5000 small ones stay open while an echo from this page
  // and one from its neighbour have to be served. In the end all 5001 are answered.
  await evaluate(page, `globalThis.large = bridge.wait('x'.repeat(6_000_000)); 0`);
  await evaluate(page, `globalThis.small = []; for (let i = 0; i < 5000; i++) small.push(bridge.wait()); 0`);
  for (const it of [neighbour, page]) assert.deepEqual(await evaluate(it, `bridge.echo('served')`), ['served']);
  waiting.resolve();
  assert.equal(await evaluate(page, 'Promise.all([large, ...small]).then((answers) => answers.length)'), 5001);
  undo();
  page.close();
  neighbour.close();
});

test('more calls than main can hold are refused, not kept waiting', async (t) => {
  // The mock changes the shared `LIMITS` object and is undone when the test ends. With a limit of
  // 0 the first call is still taken, and the second is refused while the first waits.
  t.mock.property(LIMITS, 'unanswered', 0);
  const page = await openPage();
  const waiting = Promise.withResolvers<void>();
  const undo = shell.ipc.handle('wait', () => waiting.promise);
  const calls = 'globalThis.calls = [bridge.wait(), bridge.wait()];';
  assert.equal(await evaluate(page, `${calls} calls[1].catch((error) => error.message)`), 'request failed');
  waiting.resolve();
  assert.equal(await evaluate(page, `calls[0].then(() => 'answered')`), 'answered');
  undo();
  page.close();
});

test('a message of too many values is refused before main reads it', async () => {
  const page = await openPage();
  const many = 'Object.fromEntries([...Array(100_000).keys()].map((it) => [it, 0]))';
  assert.equal(await evaluate(page, `bridge.echo(${many}).catch(() => 'refused')`), 'refused');
  // To `takeApart` this object has few values, since its `toJSON` is one function; the 100,000
  // entries appear only when `stringify` calls it. The page's own count cannot see them, so main
  // has to refuse the text before the handler runs.
  assert.equal(await evaluate(page, `bridge.echo({ toJSON: () => (${many}) }).catch(() => 'refused')`), 'refused');
  assert.deepEqual(senders, []);
  // 800,000 characters of JSON punctuation, but inside one string, where they must not count as
  // values.
  const text = `'",[{'.repeat(200_000)`;
  assert.equal(await evaluate(page, `bridge.echo(${text}).then(([it]) => it === ${text})`), true);
  page.close();
});

test('a page that has not taken in too much learns that its calls are over, and is heard again', async (t) => {
  t.mock.property(LIMITS, 'backlog', 50_000);
  const page = await openPage();
  const undo = shell.ipc.handle('wait', () => new Promise(() => {}));
  await evaluate(
    page,
    `globalThis.told = [];
    bridge.hear((text) => told.push(text.length));
    bridge.hearDisconnect(() => told.push('disconnected'));
    globalThis.call = bridge.wait().catch((error) => error.message);
    bridge.echo()`,
  );
  // The loop never yields, so main cannot hear from the page in between and the backlog grows:
  // five texts of 10,000 reach the limit of 50,000. Of the other three one is lost at the cut, and
  // two arrive after the disconnect, followed by `new`.
  for (let index = 0; index < 8; index++) page.send('news', 'x'.repeat(10_000));
  page.send('news', 'new');
  assert.equal(await evaluate(page, 'call'), 'request failed');
  await evaluate(page, 'bridge.echo()');
  assert.deepEqual(await evaluate(page, 'told'), [...Array(5).fill(10_000), 'disconnected', 10_000, 10_000, 3]);
  assert.throws(() => page.send('news', 'x'.repeat(33_554_432)), RangeError);
  undo();
  page.close();
});

test('a page may change its title as often as it likes', async () => {
  const page = await openPage();
  await evaluate(page, `(async () => { for (let i = 0; i < 5000; i++) { document.title = i; await null; } })()`);
  assert.deepEqual(await evaluate(page, `bridge.echo('heard')`), ['heard']);
  assert.equal(page.title, '4999');
  // Setting `innerHTML` and rewriting the document both throw away the title element that was
  // there, so following that one element would not be enough.
  await evaluate(page, `document.documentElement.innerHTML = '<head><title>replaced</title></head>'; 0`);
  await until(() => page.title === 'replaced');
  await evaluate(page, `document.open(); document.write('<title>written</title>'); document.close(); 0`);
  await until(() => page.title === 'written');
  page.close();
});

test('a port joins main and the page, waits for its start and closes with its owner', async () => {
  const page = await openPage();
  const [ours, theirs] = createChannel();
  const heard: Message[] = [];
  const closed = new Promise((resolve) => ours.on('close', () => resolve('closed')));
  ours.on('message', (message) => heard.push(message));
  // Posted before the other end has left main, so the channel must keep it until the page listens.
  // The page answers both messages, yet `heard` stays empty until `ours.start()`, as a listener
  // alone does not start the port.
  ours.post({ early: new Uint8Array([7]) });
  await evaluate(page, `bridge.hearPort((port, name) => { port.listen((data) => port.post([name, data])); }); 0`);
  page.postPort('port', theirs, 'name');
  ours.post('later');
  await sleep(50);
  assert.deepEqual(heard, []);
  ours.start();
  await until(() => heard.length === 2);
  assert.deepEqual(heard, [
    ['name', { early: new Uint8Array([7]) }],
    ['name', 'later'],
  ]);
  // The load ends the document that holds the other end, and this has to close `ours`.
  await page.load(`${shell.site}/next`);
  assert.equal(await closed, 'closed');
  page.close();
});

test('a bridge with ports only reaches no channel, and the page cannot touch its port', async () => {
  const script = `
    const { invoke, send, listenForPort, method } = shell;
    const join = method(Array.prototype, 'join');
    shell.expose('call', () => invoke('echo').catch((error) => error.message));
    shell.expose('say', () => send('said', 'forged'));
    shell.expose('hear', (listener) => listenForPort('port', (port) => {
      port.listen((message) => { listener(message); port.post(join(message, '+')); });
      port.listenForClose(() => listener('closed'));
    }));`;
  // `hasOnlyPorts` shuts the named channels: the call is rejected, and the message before it never
  // reaches `said`. The script takes `join` through `shell.method` before the page replaces it, so
  // the port answers `1+2` and not `forged`.
  const page = shell.openPage({ bridgeScript: script, hasOnlyPorts: true });
  await page.load(`${shell.site}/spoiled`);
  assert.equal(await evaluate(page, 'say(); call()'), 'request failed');
  assert.deepEqual(said, []);
  await evaluate(page, `[].__proto__.join = () => 'forged'; globalThis.heard = [];`);
  await evaluate(page, `hear((message) => heard[heard.length] = [message, typeof event]); 0`);
  const [ours, theirs] = createChannel();
  const heard: Message[] = [];
  ours.on('message', (message) => heard.push(message));
  ours.start();
  page.postPort('port', theirs);
  ours.post([1, 2]);
  await until(() => heard.length > 0);
  assert.deepEqual(heard, ['1+2']);
  ours.close();
  await until(() => evaluate(page, 'heard.length === 2'));
  assert.deepEqual(await evaluate(page, 'heard'), [
    [[1, 2], 'undefined'],
    ['closed', 'undefined'],
  ]);
  page.close();
});

test('a message that main cannot read harms nobody', async () => {
  const place = shell.openPlace();
  const opened = Promise.withResolvers<Target>();
  // The wrapper below lets the test get hold of the target and session that the page opens. `bind`
  // is needed because `open` is then called without its object.
  const open = place.open.bind(place);
  place.open = async () => {
    opened.resolve(open());
    return opened.promise;
  };
  const { protocol, ipc } = shell;
  const page = new ChromiumPage({ protocol, place, session: shell.session(), ipc, options: { bridgeScript: BRIDGE } });
  await page.load('app://local/index.html');
  // As only a page could that has taken over its own process.
  const { targetId, sessionId } = await opened.promise;
  // `tellShell` is looked up in the world named `shell` and not in the page's own, so the texts
  // skip `pack` and its checks.
  const world = await protocol.send('Page.createIsolatedWorld', { frameId: targetId, worldName: 'shell' }, sessionId);
  const tell = (text: string) => {
    const expression = `tellShell(${JSON.stringify(text)})`;
    return protocol.send('Runtime.evaluate', { expression, contextId: world.executionContextId }, sessionId);
  };
  // A place that leads through `__proto__`: followed step by step, it would leave the values of
  // the message and write to a shared prototype.
  const deep = `[[["__proto__","x"],"AA=="]]`;
  for (const text of ['[', '{', '["call"]', '["message","said",1,2]', `["call",1,"echo",[{}],${deep}]`]) {
    await tell(text);
  }
  await evaluate(page, 'bridge.echo()');
  assert.deepEqual([({} as { x?: unknown }).x, said.length], [undefined, 0]);
  page.close();
});
