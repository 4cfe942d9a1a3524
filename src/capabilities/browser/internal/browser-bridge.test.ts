import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { createMemoryShell, type MemoryPage, type MemoryShell } from '../../../shell/memory/index.ts';
import { type AgentHolds, createAgentHolds } from './agent-holds.ts';
import { buildBrowserBridge } from './browser-bridge.ts';

let shell: MemoryShell;
let page: MemoryPage;
let holds: AgentHolds;

beforeEach(() => {
  shell = createMemoryShell();
  page = shell.createHiddenPage();
  holds = createAgentHolds(shell.power);
});

const state = () => [page.isThrottled ? 'rests' : 'runs', shell.power.isKeptAwake ? 'awake' : 'may sleep'];

test('a page runs at full speed and keeps the computer awake while anybody holds it', async () => {
  const letGo = holds.hold(page);
  const bridge = await buildBrowserBridge({ page, holds });
  letGo();
  letGo();
  assert.deepEqual(state(), ['runs', 'awake']);
  holds.setKeepAwake(false);
  assert.deepEqual(state(), ['runs', 'may sleep']);
  holds.setKeepAwake(true);
  assert.deepEqual(state(), ['runs', 'awake']);
  await bridge.close();
  assert.deepEqual(state(), ['rests', 'may sleep']);

  const last = holds.hold(page);
  page.close();
  last();
  assert.deepEqual(state(), ['runs', 'may sleep'], 'a page that is gone is left alone');
});

test('only the last bridge of a page switches off what it used, and a new one waits for that', async () => {
  const [first, last] = [await buildBrowserBridge({ page, holds }), await buildBrowserBridge({ page, holds })];
  await Promise.all([first.init(), last.init()]);
  await first.close();
  const switches = () =>
    page.debugger.commands.flatMap(({ method }) => /^(?!Inspector).+\.(enable|disable)$/.exec(method)?.[1] ?? []);
  assert.deepEqual([switches().includes('disable'), page.debugger.isAttached], [false, true]);

  const reset = Promise.withResolvers<void>();
  shell.answers.command = (method) => (method.endsWith('.disable') ? reset.promise : {});
  const closing = last.close();
  const building = buildBrowserBridge({ page, holds });
  const ready = building.then((next) => next.init());
  while (!switches().includes('disable')) await new Promise(setImmediate);
  reset.resolve();
  await Promise.all([closing, ready]);
  assert.deepEqual(switches().slice(-8), [...Array(4).fill('disable'), ...Array(4).fill('enable')]);
  await (await building).close();
});

test('a page that refuses the debugger is not held', async () => {
  await page.debugger.attach(); // the developer tools
  await assert.rejects(buildBrowserBridge({ page, holds }), /another client is attached/);
  assert.deepEqual(state(), ['rests', 'may sleep']);
  page.debugger.detach();
  await (await buildBrowserBridge({ page, holds })).close();
  assert.equal(page.debugger.isAttached, false);
});

test('a picture of a page that hangs keeps nobody who closes the bridge', async () => {
  shell.answers.command = () => new Promise(() => {});
  const bridge = await buildBrowserBridge({ page, holds });
  const picture = assert.rejects(bridge.screenshot({ fullPage: false }), /released/);
  await bridge.close();
  await picture;
});
