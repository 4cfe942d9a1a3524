/*
 * Runs small view and script apps in sandboxes of a headless Chromium shell and checks how each
 * ends: by result, load or runtime failure, close, disabling, or loss of the window. One shell,
 * window, interface page and sandbox service are set up once and shared, along with the `calls`
 * counter and the `disabled` set. The order of the tests matters: the first expects the counter to
 * reach exactly 1, and the last destroys the shared window. A test registers a one-file app,
 * starts it, and then follows its page, its handle or its outcome promise.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { bringBuildUpToDate } from '../scripts/set-up.mjs';
import { PackageSnapshot } from '../src/platform/app-host/index.ts';
import { DesktopDispatcher } from '../src/platform/ingress/ipc/index.ts';
import { EmptyArgs, EntryRegistry } from '../src/platform/registry/index.ts';
import { type SandboxHandle, SandboxService } from '../src/platform/sandbox/index.ts';
import { JsonObject } from '../src/shared/sdk/schemas.ts';
import { createChromiumShell } from '../src/shell/chromium/index.ts';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { evaluate } from '../src/shell/chromium/testing/pages.ts';
import type { AppWindow, Page, Shell } from '../src/shell/types.ts';
import { endShell } from './end-shell.ts';

// Real sandboxes in a real window, with the smallest apps that show each of their ends.

const root = join(import.meta.dirname, '..');
const INTERFACE = '<!doctype html><title>interface</title>';
/**
 * Load limit for the two failure cases that would otherwise never finish loading. The shared
 * service is started without a limit and keeps its own.
 */
const SHORT_LIMIT_MS = 2_000;
/**
 * How long one `test.work` call holds up main. The bound in the busy test is a multiple of it: 4 *
 * 30 = 120 ms.
 */
const WORK_MS = 30;
const LOOP = 'for (;;);';
const WAIT = 'export default () => new Promise(() => {});';

let folder: string;
let shell: Shell;
let window: AppWindow;
let ui: Page;
let service: SandboxService;
/**
 * Ids of apps that are switched off. The service asks through a callback, so an id added here
 * counts from the next question on. Nothing is taken out again, so a test that adds an id needs
 * one of its own.
 */
const disabled = new Set<string>();
/**
 * Counts `test.read` and `test.work` together, over all services and tests. It is not reset, so
 * only the first test can expect an exact number.
 */
let calls = 0;

before(async () => {
  await bringBuildUpToDate();
  folder = await mkdtemp(join(tmpdir(), 'zivra-'));
  // Set before the shell is created, so that whatever looks up this variable from then on finds
  // the temporary folder.
  process.env.XDG_CONFIG_HOME = folder;
  shell = createChromiumShell({ root, version: '0.0.0', isPackaged: true, headless: true });
  await shell.app.whenReady();
  const html = { 'content-type': 'text/html' };
  // Has to be in place before `ui.load` below, which asks for a page of this scheme.
  shell.session().handleScheme('app', () => ({ status: 200, headers: html, body: INTERFACE }));
  window = shell.createWindow({ width: 1000, height: 700, minWidth: 0, minHeight: 0, title: 'Test' });
  // Gives the interface a global `ask()` that goes to main and back. The handler for it is set
  // below, and `answerMs` measures this round trip.
  const view = shell.createView({ bridgeScript: `shell.expose('ask', () => shell.invoke('ask'))` });
  ui = view.page;
  window.addView(view);
  view.setBounds({ x: 0, y: 0, width: 1000, height: 700 });
  shell.ipc.handle('ask', () => 'answer');
  await ui.load('app://local/');
  service = startService();
});

after(async () => {
  // Sandboxes go before the shell they run in, and the folder goes last. The service and the shell
  // may be unset if `before` failed halfway.
  await service?.close();
  if (shell) await endShell(shell);
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Each service gets its own registry and dispatcher but the same shell, window and interface page,
 * so one with a short load limit can run beside the shared one.
 */
function startService(loadLimitMs?: number): SandboxService {
  const platform = new EntryRegistry();
  const entry = {
    owner: 'test',
    args: EmptyArgs,
    result: JsonObject,
    kind: 'read',
    sandbox: ['app-view', 'app-script'],
  } as const;
  platform.register([
    { ...entry, name: 'test.read', read: () => ({ calls: ++calls }) },
    {
      ...entry,
      name: 'test.work',
      read() {
        const end = performance.now() + WORK_MS;
        // Spins on purpose: a timer would leave main free meanwhile, and the busy test would then
        // measure nothing.
        while (performance.now() < end);
        return { calls: ++calls };
      },
    },
  ]);
  // Access that allows whatever is checked and never reports a change. An app is therefore
  // switched off through `disabled` alone.
  const access = {
    check: () => 'allow' as const,
    available: () => true,
    resolveConnection: () => null,
    appName: (id: string) => id,
    actionLabel: (id: string) => id,
    onChange: () => () => {},
  };
  const dispatcher = new DesktopDispatcher({
    platform,
    cap: new EntryRegistry(),
    access: access as never,
    confirm: async () => false,
    warn() {},
  });
  // The limit is spread in only when given, so without one the option is absent rather than
  // undefined.
  return new SandboxService({
    shell,
    dispatcher,
    available: (appId) => !disabled.has(appId),
    host: { window, page: ui },
    ...(loadLimitMs && { loadLimitMs }),
  });
}

/** An app with one module, which may be a view or a script. */
function register(id: string, code: string, to = service) {
  // The module is listed as a view even when it runs as a script. `run` names the file itself as
  // `entry`, so the list of scripts can stay empty.
  const views = [{ name: 'main', entry: 'app.js' }];
  const lists = { actions: [], profiles: [], collections: [], scripts: [], views };
  const files = [{ key: 'app.js', mime: 'text/javascript', body: Buffer.from(code) }];
  const snapshot = new PackageSnapshot(id, { formatVersion: 2, id, name: id, ...lists }, files);
  return to.register(snapshot.definition, snapshot.revision, snapshot);
}

/** `end` is its result, or how it failed. */
function run(id: string, code: string, by: SandboxService = service) {
  const registered = register(id, code, by);
  // Success and failure resolve the same promise, so a failure arrives as a value such as
  // 'load_failed' and awaiting `end` does not throw.
  const { promise: end, resolve } = Promise.withResolvers<unknown>();
  const options = { kind: 'script', entry: 'app.js', input: { a: 1 }, runId: 'run', isLive: () => true } as const;
  return { registered, sandbox: by.create(id, { ...options, result: resolve, failed: resolve }), end };
}

/** How long the interface waits for main, in the middle of many times. */
async function answerMs(): Promise<number> {
  // With 21 sorted times, index 10 has ten on each side, so a few slow answers do not decide the
  // outcome.
  const times: number[] = [];
  while (times.length < 21) {
    const begin = performance.now();
    assert.equal(await evaluate(ui, 'ask()'), 'answer');
    times.push(performance.now() - begin);
  }
  return times.toSorted((a, b) => a - b)[10]!;
}

test('a view mounts, calls and is shown', async () => {
  register(
    'view',
    `export function mount(root, client) {
      client.platform.call('test.read').then(({ calls }) => { root.textContent = 'calls: ' + calls; });
      return () => {};
    }`,
  );
  const { viewId } = await service.open('view', 'main');
  const page = service.contents(viewId)!;
  service.layout(viewId, { x: 100, y: 100, width: 400, height: 300 }, true);
  // The view mounts before its call is answered, so the text is polled for.
  await until(async () => (await evaluate(page, 'root.textContent')) === 'calls: 1');
  await until(async () => (await evaluate(page, 'innerWidth')) === 400);
  await service.closeView(viewId);
  // Not polled: the page has to be gone by the time `closeView` resolves.
  assert.ok(page.isDestroyed);
});

test('a script gives its result', async () => {
  const { sandbox, end } = run('script', 'export default ({ a }, { runId }) => ({ a: a + 1, runId });');
  assert.deepEqual(await end, { a: 2, runId: 'run' });
  await sandbox.close();
});

/**
 * `end` acts on the page from outside once the script is ready. `isShort` marks the cases that
 * only the load limit can end, such as a top-level await that never settles.
 */
const failures: { name: string; code: string; end?: (page: Page) => unknown; outcome: string; isShort?: true }[] = [
  { name: 'that cannot be loaded', code: `import './missing.js';`, outcome: 'load_failed' },
  { name: 'that never begins', code: 'await new Promise(() => {});', outcome: 'load_failed', isShort: true },
  { name: 'that loops before it begins', code: LOOP, outcome: 'load_failed', isShort: true },
  { name: 'that throws', code: 'export default () => { throw new Error(); };', outcome: 'runtime_failed' },
  {
    name: 'that fills its memory',
    code: `export default () => 'x'.repeat(2 ** 28).split('');`,
    outcome: 'runtime_failed',
  },
  {
    name: 'whose process is killed',
    code: WAIT,
    async end(page) {
      await page.debugger.attach();
      // Not awaited, as the reply may never come. The catch keeps its failure from becoming an
      // unhandled rejection.
      page.debugger.send('Page.crash').catch(() => {}); // nobody is left to answer
    },
    outcome: 'runtime_failed',
  },
];
for (const { name, code, end, outcome, isShort } of failures) {
  test(`a script ${name} fails`, async () => {
    // Without `isShort` the third argument is undefined, so the default of `run`, the shared
    // service, applies.
    const started = run('broken', code, isShort && startService(SHORT_LIMIT_MS));
    if (end) await started.sandbox.ready.then(() => end(started.sandbox.view.page));
    assert.equal(await started.end, outcome);
    await started.sandbox.close();
  });
}

test('a script that loops for ever is closed at once, and leaves its partition to the next', async () => {
  const { sandbox } = run('endless', `export default () => { ${LOOP} };`);
  await sandbox.ready;
  // Read before the close, while the page is still there.
  const { partition } = sandbox.view.page.session;
  await sandbox.close();
  const others: SandboxHandle[] = []; // open, or they would have each other's partitions
  await until(async () => {
    const next = run('next', 'export default () => 1;');
    others.push(next.sandbox);
    assert.equal(await next.end, 1);
    return next.sandbox.view.page.session.partition === partition; // not before nothing is left in it
  });
  await Promise.all(others.map((it) => it.close()));
});

test('an app that keeps main at work leaves time for the interface', async () => {
  // Fifteen chains, each making its next call when the last is answered. Up to 15 * 30 = 450 ms of
  // work can be queued, so an interface that had to wait behind all of it would miss the 120 ms
  // bound.
  const code = `const work = () => zivra.platform.call('test.work').then(work);
    for (let calls = 0; calls < 15; calls++) work();
    ${WAIT}`;
  const { sandbox } = run('busy', code);
  // The counter may already stand at 1 from the first test. Above 5, the chains are surely
  // running.
  await until(() => calls > 5);
  const waitMs = await answerMs();
  assert.ok(waitMs < 4 * WORK_MS, `${waitMs} ms`);
  await sandbox.close();
});

test('an app that is disabled meanwhile calls no more, and its work is ended', async () => {
  const code = `export default (_, { signal }) => new Promise(() => {
    const call = () => zivra.platform.call('test.read').then(call);
    signal.onabort = () => { globalThis.isAborted = true; };
    call();
  });`;
  const { sandbox, registered } = run('disabled', code);
  const { page } = sandbox.view;
  await sandbox.ready;
  disabled.add('disabled');
  // No event tells the service that the app was disabled; it learns it by asking `available`. The
  // script's abort handler then leaves this mark in its page.
  await until(() => evaluate(page, 'globalThis.isAborted'));
  await registered.stop();
  assert.ok(page.isDestroyed && !service.busy('disabled'));
});

test('a view ends with its window, and a script goes on', async () => {
  register('view', 'export const mount = () => () => {};');
  const page = service.contents((await service.open('view', 'main')).viewId)!;
  const { sandbox } = run('script', WAIT);
  await sandbox.ready;
  // Takes the interface page along, so no test that needs `ui` or a view can follow this one.
  window.destroy();
  await until(() => page.isDestroyed);
  assert.equal(sandbox.view.page.isDestroyed, false);
});
