import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { beforeEach, test } from 'node:test';
import Type from 'typebox';
import { REGISTRY_CHANNELS } from '../../../../shared/bridge/channels.ts';
import type { StreamEvent } from '../../../../shared/bridge/messages.ts';
import { createMemoryShell, type MemoryPage, type MemoryShell } from '../../../../shell/memory/index.ts';
import { EmptyArgs, type Entry, EntryRegistry } from '../../../registry/index.ts';
import { BRIDGE_SCRIPT_ENTRY } from '../index.ts';
import { setupBridgeIpc } from './bridge-ipc.ts';
import { DesktopDispatcher } from './desktop-dispatcher.ts';
import { uiOrigin } from './trusted-sender.ts';

const Text = Type.Object({ text: Type.String() }, { additionalProperties: false });
const UI = 'app://local/';

/** The values of one stream. */
const LARGE = [
  {
    state: 'running',
    messages: [
      { id: 1, text: 'a long answer' },
      { id: 2, text: 'It' },
    ],
  },
  {
    state: 'running',
    messages: [
      { id: 1, text: 'a long answer' },
      { id: 2, text: 'It grows' },
    ],
  },
  { state: 'idle', messages: [{ id: 1, text: 'a long answer' }, { id: 2, text: 'It grows', error: null }, { id: 3 }] },
  { state: 'idle', messages: [{ id: 1, text: 'a long answer' }, { id: 2, text: 'It grows' }, { id: 3 }] },
  { state: 'idle', messages: [{ id: 1, text: 'a long answer' }] },
  { state: 'idle', messages: {} },
  'gone',
  [],
];

let shell: MemoryShell;
let page: MemoryPage;
let dispatcher: DesktopDispatcher;
let asked: string[];
let emit: (value: unknown) => void;
let openSources: number;

beforeEach(async () => {
  shell = createMemoryShell();
  page = shell.createHiddenPage();
  await page.load(UI);
  openSources = 0;
  const platform = new EntryRegistry();
  const base = { owner: 'test', args: EmptyArgs, result: Text };
  platform.register([
    { ...base, name: 'a.read', kind: 'read', sandbox: ['app-view'], read: (_args, caller) => ({ text: caller.kind }) },
    {
      ...base,
      name: 'a.watch',
      kind: 'subscribe',
      delivery: 'latest',
      sandbox: ['app-view'],
      open(_args, _caller, send) {
        emit = send;
        openSources += 1;
        return {
          initial: { text: '1' },
          close: () => {
            openSources -= 1;
          },
        };
      },
    } satisfies Entry,
    {
      ...base,
      name: 'a.large',
      result: Type.Unknown(),
      kind: 'subscribe',
      delivery: 'latest',
      changesOnly: true,
      open(_args, _caller, send) {
        emit = send;
        return { initial: LARGE[0], close() {} };
      },
    } satisfies Entry,
  ]);
  const file = { ...base, access: { action: 'fs.read' }, sandbox: ['app-view', 'app-script'] } as const;
  const cap = new EntryRegistry();
  cap.register([
    { ...file, name: 'fs.read', kind: 'read', read: () => ({ text: 'Hello' }) },
    {
      ...file,
      name: 'scripts.watch',
      kind: 'subscribe',
      delivery: 'latest',
      open: () => ({ initial: { text: 'Hello' }, close() {} }),
    },
  ]);
  asked = [];
  const access = {
    check: () => 'ask' as const,
    available: () => true,
    resolveConnection: () => ({ id: 'fs:main', name: 'Main' }) as never,
    appName: (appId: string) => appId,
    actionLabel: () => 'Read files',
    connectionName: (id: string) => id,
    onChange: () => () => {},
  };
  const confirm = async ({ appId }: { appId: string }) => {
    asked.push(appId);
    return false;
  };
  dispatcher = new DesktopDispatcher({ platform, cap, access, confirm, warn() {} });
  setupBridgeIpc({
    ipc: shell.ipc,
    dispatcher,
    chrome: page,
    origin: uiOrigin(false, ''),
    viewContext: (id) =>
      id === 'open'
        ? {
            owner: -1,
            signal: new AbortController().signal,
            caller: { kind: 'app-view', appId: 'app', definitionRevision: 'r', isLive: () => true },
          }
        : null,
  });
});

const read = { bridge: 'platform', name: 'a.read' };

test('nobody but the main frame of the user interface is answered', async () => {
  const { call, watch } = REGISTRY_CHANNELS;
  assert.deepEqual(await page.invoke(call, read), { ok: true, result: { text: 'ui' } });
  const tab = shell.createHiddenPage({ partition: 'persist:browse' });
  const refused = { ok: false, code: 'unauthorized' };
  for (const sender of [tab.frame(UI, true), page.frame(UI), page.frame('https://a.example/', true)]) {
    assert.deepEqual(await sender.invoke(call, read), refused);
    assert.deepEqual(await sender.invoke(watch, { bridge: 'platform', name: 'a.watch', id: 'w' }), refused);
  }
  assert.equal(openSources, 0);
});

const messages: { name: string; message: unknown; isAccepted?: boolean }[] = [
  { name: 'no object', message: 'a.read' },
  { name: 'another bridge', message: { ...read, bridge: 'phone' } },
  { name: 'arguments in a list', message: { ...read, args: [] } },
  { name: 'null arguments', message: { ...read, args: null } },
  { name: 'a view beside an app', message: { ...read, viewId: 'open', appId: 'app' } },
  { name: 'a view id of 65 characters', message: { ...read, viewId: 'x'.repeat(65) } },
  { name: 'more than it needs', message: { ...read, args: {}, appId: 'app', more: 1 }, isAccepted: true },
];
for (const { name, message, isAccepted = false } of messages) {
  test(`a request with ${name} is ${isAccepted ? 'accepted' : 'malformed'}`, async () => {
    const reply = (await page.invoke(REGISTRY_CHANNELS.call, message)) as { ok: boolean; code?: string };
    assert.deepEqual([reply.ok, reply.code], isAccepted ? [true, undefined] : [false, 'invalid_args']);
  });
}

test('an opened app view calls as itself, a closed one not at all', async () => {
  const call = (viewId: string) => page.invoke(REGISTRY_CHANNELS.call, { ...read, viewId });
  assert.deepEqual(await call('open'), { ok: true, result: { text: 'app-view' } });
  assert.deepEqual(await call('closed'), { ok: false, code: 'unauthorized' });
});

test('at Ask the user opens a file without a question, and whoever else wants it has to ask', async () => {
  const { call, watch } = REGISTRY_CHANNELS;
  const file = { bridge: 'cap', name: 'fs.read' } as const;
  const run = { bridge: 'cap', name: 'scripts.watch' } as const;
  const opened = { ok: true, result: { text: 'Hello' } };
  assert.deepEqual(await page.invoke(call, { ...file, appId: 'chat' }), opened);
  assert.partialDeepStrictEqual(await page.invoke(watch, { ...run, appId: 'chat', id: 'w' }), opened);
  assert.deepEqual(asked, []);

  const script = {
    kind: 'app-script',
    appId: 'script',
    runId: 'r',
    definitionRevision: 'r',
    isLive: () => true,
  } as const;
  const others = [
    page.invoke(call, { ...file, viewId: 'open', isFromPage: true }),
    page.invoke(watch, { ...run, viewId: 'open', id: 'v' }),
    dispatcher.call({ ...file, appId: 'agent' }),
    dispatcher.call(file, undefined, undefined, script),
  ];
  const denied = { ok: false, code: 'denied' };
  assert.deepEqual(await Promise.all(others), [denied, denied, denied, denied]);
  assert.deepEqual(asked.toSorted(), ['agent', 'app', 'app', 'script']);
  const phone = await dispatcher.call(file, undefined, undefined, { kind: 'phone', peer: {} });
  assert.deepEqual(phone, { ok: false, code: 'unauthorized' });
});

test('streams end with their document, not with a navigation that is refused', async () => {
  const { watch, ack, event } = REGISTRY_CHANNELS;
  const open = (id: string) => page.invoke(watch, { bridge: 'platform', name: 'a.watch', id });
  await open('w');
  const undo = page.on('navigationRequested', (request) => request.refuse());
  await page.navigate('https://a.example/');
  assert.equal(openSources, 1);
  await page.invoke(ack, { id: 'w', sequence: 1.5, generation: 0 });
  emit({ text: '2' });
  assert.equal(page.sent.length, 0);
  await page.invoke(ack, { id: 'w', sequence: 1, generation: 0 });
  const data: StreamEvent = { id: 'w', data: { text: '2' }, sequence: 2, generation: 0 };
  assert.deepEqual(page.sent, [{ channel: event, values: [data] }]);

  undo();
  await page.navigate(UI);
  assert.equal(openSources, 0);
  await open('x');
  await open('y');
  await page.invoke(REGISTRY_CHANNELS.unwatch, { id: 'x' });
  assert.equal(openSources, 1);
  page.events.emit('rendererGone', { reason: 'crashed', exitCode: 1 });
  assert.equal(openSources, 0);
});

// ---- The script on the other side

interface Client {
  call(name: string, args: object): Promise<unknown>;
  watch(name: string, args: object, onEvent: (data: unknown) => void, onEnd: (code: string) => void): () => void;
}

/** Runs the bridge script as the engine does, against main's real handlers. */
function runBridgeScript(values: string[] = []) {
  const exposed: Record<string, never> = {};
  const reports: unknown[] = [];
  const listeners = new Map<string, (message: never) => void>();
  const bridge = {
    arguments: values,
    invoke: (channel: string, ...messages: unknown[]) => page.invoke(channel, ...messages),
    send: (_channel: string, report: unknown) => void reports.push(report),
    listen(channel: string, listener: (message: never) => void) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    listenForDisconnect: (listener: () => void) => page.on('disconnected', listener),
    expose: (name: string, api: never) => {
      exposed[name] = api;
    },
  };
  const source = readFileSync(BRIDGE_SCRIPT_ENTRY, 'utf8');
  new Function('shell', 'addEventListener', 'reportError', source)(
    bridge,
    () => {},
    () => {},
  );
  const deliver = () => {
    for (const { channel, values: sent } of page.sent.splice(0)) listeners.get(channel)?.(sent[0] as never);
  };
  return { exposed, reports, deliver };
}
const settled = () => new Promise((resolve) => setImmediate(resolve));

test('a page hears every value in order, also after one that it could not handle', async () => {
  const { exposed, reports, deliver } = runBridgeScript();
  const platform = exposed.platform as unknown as Client;
  assert.deepEqual(await platform.call('a.read', {}), { ok: true, result: { text: 'ui' } });
  const heard: unknown[] = [];
  const onEvent = (data: unknown) => {
    heard.push(data);
    if (heard.length === 1) throw new Error('broken screen');
  };
  const stop = platform.watch('a.watch', {}, onEvent, (code) => heard.push(code));
  await settled();
  assert.deepEqual(reports, [{ message: 'Registry snapshot callback failed.' }]);
  emit({ text: '2' });
  deliver();
  await settled();
  emit({ text: '3' });
  stop();
  deliver();
  await settled();
  assert.deepEqual(heard, [{ text: '1' }, { text: '2' }]);
  assert.equal(openSources, 0);

  const ends: string[] = [];
  platform.watch('a.missing', {}, onEvent, (code) => ends.push(code));
  await settled();
  assert.deepEqual(ends, ['not_found']);
});

test('of a large value only what changes is sent, and the rest of it stays the same for the page', async () => {
  const { exposed, deliver } = runBridgeScript();
  const heard: unknown[] = [];
  (exposed.platform as unknown as Client).watch('a.large', {}, (value) => heard.push(value), assert.fail);
  await settled();
  for (const value of LARGE.slice(1)) {
    emit(() => value);
    assert.ok(!JSON.stringify(page.sent).includes('a long answer') || value === LARGE[4]); // a list that lost something
    deliver();
    await settled();
  }
  assert.deepEqual(heard, LARGE);
  const [first, second] = heard as { messages: unknown[] }[];
  assert.equal(first?.messages[0], second?.messages[0]);
});

test('when its connection to main is over, every stream of a page ends on both sides', async () => {
  const { exposed } = runBridgeScript();
  const views = exposed.appClient as unknown as { view(id: string): { platform: Client } };
  const ends: string[] = [];
  const onEnd = (code: string) => {
    ends.push(code);
    throw new Error('broken screen');
  };
  for (const client of [exposed.platform as unknown as Client, views.view('open').platform]) {
    client.watch('a.watch', {}, () => {}, onEnd);
  }
  await settled();
  assert.equal(openSources, 2);
  page.events.emit('disconnected', undefined);
  await settled();
  assert.deepEqual([ends, openSources], [['closed', 'closed'], 0]);
});

test('the test bridge serves only test windows, and never the channels of others', async () => {
  interface TestBridge {
    invoke(channel: string): Promise<unknown>;
    on(channel: string, callback: () => void): () => void;
  }
  const api = (values: string[]) => runBridgeScript(values).exposed.api as unknown as TestBridge;
  shell.ipc.handle('test:x', () => 'served');
  await assert.rejects(api([]).invoke('test:x'), /reserved channel/);
  const open = api(['--zivra-test-mode']);
  assert.equal(await open.invoke('test:x'), 'served');
  await assert.rejects(open.invoke(REGISTRY_CHANNELS.call), /reserved channel/);
  assert.throws(() => open.on('remote-access:x', () => {}), /reserved channel/);
});
