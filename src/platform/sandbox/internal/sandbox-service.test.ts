/*
 * Drives the sandbox service against an in-memory shell, with a real dispatcher and registry
 * between them. Before each test two apps, `one` and `two`, are registered with a new service, and
 * the shared variables are reset. A test opens a view or creates a script, then plays the code
 * inside it through `guestIn`, which talks JSON over the page's port. The handlers of the test
 * entries record callers, hold calls open or hand out `emit`, so that a test decides when main's
 * side moves on.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import Type from 'typebox';
import {
  createMemoryShell,
  type MemoryPage,
  type MemoryShell,
  type MemoryWindow,
} from '../../../shell/memory/index.ts';
import type { Page } from '../../../shell/types.ts';
import { PackageSnapshot } from '../../app-host/index.ts';
import { DesktopDispatcher } from '../../ingress/ipc/index.ts';
import { type EntryCaller, EntryRegistry } from '../../registry/index.ts';
import type { SandboxOptions } from './contract.ts';
import { SandboxService } from './sandbox-service.ts';

/**
 * Only for sandboxes that are meant to fail before they are ready; the others get ten seconds, so
 * that a slow computer does not end them.
 */
const LIMIT_MS = 50;

let shell: MemoryShell;
let window: MemoryWindow;
let service: SandboxService;
let available: Set<string>;
let callers: EntryCaller[];
/** Each call of `a.wait` under way. */
let waiting: ((result: object) => void)[];
/**
 * Belongs to the stream of `a.stream` that was opened last.
 */
let emit: (value: object) => void;

beforeEach(() => {
  shell = createMemoryShell();
  window = shell.createWindow({ width: 1000, height: 600, minWidth: 0, minHeight: 0, title: '' });
  available = new Set(['one', 'two']);
  callers = [];
  waiting = [];
  service = startService();
  for (const id of ['one', 'two']) {
    const snapshot = packageOf(id);
    service.register(snapshot.definition, snapshot.revision, snapshot);
  }
});

/**
 * A service made here knows no package yet, so whoever calls this has to register the apps again.
 */
function startService(loadLimitMs = 10_000): SandboxService {
  const platform = new EntryRegistry();
  // Recording the caller also shows whether a request got as far as a handler: `callers` stays
  // empty when it was stopped before.
  const now = (_args: object, caller: EntryCaller) => {
    callers.push(caller);
    return { at: 1 };
  };
  const base = {
    owner: 'test',
    args: Type.Object({}),
    result: Type.Object({}),
    sandbox: ['app-view', 'app-script'] as const,
  };
  // `a.now` answers at once, while `a.wait` stays under way until the test calls its resolver in
  // `waiting`. That is how the tests fill the request limits and hold up `drain`.
  platform.register([
    { ...base, name: 'a.now', kind: 'read', read: now },
    { ...base, name: 'a.wait', kind: 'read', read: () => new Promise<object>((resolve) => waiting.push(resolve)) },
    {
      ...base,
      name: 'a.stream',
      kind: 'subscribe',
      delivery: 'latest',
      open(_args, _caller, send) {
        emit = send;
        return { initial: { at: 1 }, close() {} };
      },
    },
  ]);
  // Access allows everything, so no refusal in these tests stems from an access level.
  const access = {
    check: () => 'allow' as const,
    available: () => true,
    resolveConnection: () => null as never,
    appName: (id: string) => id,
    actionLabel: (id: string) => id,
    connectionName: (id: string) => id,
    onChange: () => () => {},
  };
  const dispatcher = new DesktopDispatcher({
    platform,
    cap: new EntryRegistry(),
    access,
    confirm: async () => false,
    warn() {},
  });
  return new SandboxService({
    shell,
    dispatcher,
    // Asks the current set each time, so a test can take an app away while its sandbox runs.
    available: (appId) => available.has(appId),
    host: { window, page: { zoom: 1.5 } },
    // `guestIn` plays the guest's side, so neither text has to do anything.
    readGuest: () => ({ bridgeScript: '0', bootstrap: 'start()' }),
    loadLimitMs,
  });
}

/**
 * Equal ids have to give equal revisions, since a test compares the revision of a second snapshot
 * with that of the registered one. The files do not include the `run.js` of the scripts, which no
 * test fetches.
 */
function packageOf(id: string): PackageSnapshot {
  const views = [{ name: 'main', entry: 'view.js' }];
  const lists = { actions: [], profiles: [], collections: [], scripts: [], views };
  return new PackageSnapshot(id, { formatVersion: 2, id, name: id, ...lists }, [
    { key: 'view.js', mime: 'text/javascript', body: Buffer.from('1') },
    { key: 'a/style.css', mime: 'text/css', body: Buffer.from('*{}') },
  ]);
}

/** What runs in a sandbox, played by the test. */
async function guestIn(page: Page = shell.pages.at(-1)!) {
  // The port arrives some turns after the page was made, and the binding is known only from its
  // handover.
  while (shell.page(page).ports.length === 0) await turn();
  const { port, values } = shell.page(page).ports[0]!;
  const { binding, initialization } = values[0] as { binding: string; initialization: object };
  const heard: Record<string, unknown>[] = [];
  let isOver = false;
  let asked = 0;
  let answered = 0;
  port.on('message', (text) => {
    const { binding: told, ...message } = JSON.parse(String(text));
    assert.equal(told, binding);
    // Answers to the helper's own questions stay out of `heard`, so tests can compare that list
    // exactly.
    if (message.id === `question ${asked}`) answered = asked;
    else heard.push(message);
    isOver ||= Boolean(message.abort);
  });
  port.start();
  // The spread comes last, so a message can carry a false `binding` on purpose.
  const post = (message: object) => port.post(JSON.stringify({ binding, ...message }));
  return {
    binding,
    initialization,
    heard,
    port,
    /** Settles once main has heard it. */
    async say(...messages: object[]) {
      for (const message of messages) post(message);
      // Messages are heard in order, so the answer to this last one proves that those before it
      // were heard. The entry does not exist and reaches no handler; a refusal for too many
      // requests serves as an answer just as well.
      post(request(`question ${++asked}`, 'a.missing'));
      // An aborted sandbox answers no more, so without `isOver` this would wait forever.
      while (answered < asked && !isOver) await turn();
    },
    /** Until so many messages have come. */
    async hears(count: number) {
      // For replies that come in their own time, which may be after `say` has returned.
      while (heard.length < count) await turn();
      return heard;
    },
  };
}

const script = (options: Partial<SandboxOptions> = {}): SandboxOptions => ({
  kind: 'script',
  entry: 'run.js',
  runId: 'run',
  input: { a: 1 },
  isLive: () => true,
  ...options,
});

const request = (id: string, name = 'a.now') => ({ kind: 'call', id, bridge: 'platform', name, args: {} });

async function openView(appId = 'one'): Promise<{ viewId: string; page: MemoryPage }> {
  // Not awaited yet, because it settles only after the guest has said `ready`. The page exists as
  // soon as the call returns, so it is the last one in the list.
  const opening = service.open(appId, 'main');
  const page = shell.pages.at(-1)!;
  await (await guestIn(page)).say({ kind: 'ready' });
  return { ...(await opening), page };
}

test('a view waits in the window, hidden, until its app is ready, and one is shown at a time', async () => {
  const opening = service.open('one', 'main');
  // The view is in the window before its guest has said anything.
  const [view] = window.views;
  const guest = await guestIn();
  assert.deepEqual(guest.initialization, { kind: 'view', entry: '/view.js' });
  assert.deepEqual(view?.page.loads, [`zivra-app://${guest.binding}/__host_document__`]);
  await guest.say({ kind: 'ready' });
  const { viewId } = await opening;
  assert.equal(service.contents(viewId), view?.page);
  assert.equal(view?.isVisible, false);

  // Until its first layout a view stays hidden. Laying out the second one as visible hides the
  // first.
  service.layout(viewId, { x: 10, y: -10, width: 100, height: 100 }, true);
  const other = await openView('two');
  service.layout(other.viewId, { x: 0, y: 0, width: 10, height: 10 }, true);
  assert.deepEqual(
    window.views.map((it) => it.isVisible),
    [false, true],
  );
  await service.closeView(other.viewId);
  // Closing a view again does no harm, whereas a layout for it is refused.
  await service.closeView(other.viewId);
  assert.deepEqual(window.views, [view]);
  assert.throws(() => service.layout(other.viewId, view!.bounds, true), { code: 'not_found' });
  await assert.rejects(service.open('one', 'missing'), { code: 'not_found' });
});

/**
 * The zoom is 1.5 and the window 1000 by 600. In the second row 1 becomes 1.5 and then 2, and the
 * width 7 becomes 10.5 and then 11, rounded by itself and not from the edges. In the third row x
 * becomes 900, which leaves 100 of the width 1350; the height runs from -15 to 735 and is cut to
 * 600. In the last row 1050 lies past the edge, so x stops at 1000 with no width left.
 */
const places: { name: string; bounds: number[]; placed: number[] }[] = [
  {
    name: 'pixels of the interface are those of the window times its zoom',
    bounds: [10, 20, 30, 40],
    placed: [15, 30, 45, 60],
  },
  { name: 'halves are rounded up', bounds: [1, 0, 7, 1], placed: [2, 0, 11, 2] },
  { name: 'what lies outside is cut off', bounds: [600, -10, 900, 500], placed: [900, 0, 100, 600] },
  { name: 'nothing is left beyond the edge', bounds: [700, 0, 10, 10], placed: [1000, 0, 0, 15] },
];
for (const { name, bounds, placed } of places) {
  test(`in the layout of a view, ${name}`, async () => {
    const { viewId } = await openView();
    const [x, y, width, height] = bounds as [number, number, number, number];
    service.layout(viewId, { x, y, width, height }, true);
    // Compares by position, so the bounds must keep the order x, y, width, height.
    assert.deepEqual(Object.values(window.views[0]!.bounds), placed);
  });
}

test('a sandbox is served its own files, each under one address', async () => {
  const { page } = await openView();
  const origin = page.loads[0]!.replace('/__host_document__', '');
  // An address with `?`, `#` or `%` is refused with 403 even if a file would match after decoding.
  // 404 is for a well-formed address without a file. Neither has a content type.
  const cases: [path: string, status: number, type?: string][] = [
    ['/__host_document__', 200, 'text/html'],
    ['/__host_bootstrap__.js', 200, 'text/javascript'],
    ['/a/style.css', 200, 'text/css'],
    ['/missing.js', 404],
    ['/__host_document__?', 403],
    ['/view.js#part', 403],
    ['/a%2fstyle.css', 403],
  ];
  for (const [path, status, type] of cases) {
    const answer = await page.session.fetch(origin + path);
    assert.deepEqual([answer.status, answer.headers['Content-Type']], [status, type], path);
  }
  assert.equal((await page.session.fetch(`${origin}/view.js`, { method: 'POST' })).status, 403);
  // The origin carries the binding, so the address of another sandbox is refused in this session.
  assert.equal((await page.session.fetch('zivra-app://another/view.js')).status, 403);
});

test('a script reports, finishes and may call nothing more', async () => {
  const told: unknown[] = [];
  const sandbox = service.create(
    'one',
    script({
      ready: () => told.push('ready'),
      progress: (report) => told.push(report),
      result: (value) => told.push(value),
      failed: (code) => told.push(code),
    }),
  );
  const guest = await guestIn();
  assert.deepEqual(guest.initialization, { kind: 'script', entry: '/run.js', input: { a: 1 }, runId: 'run' });
  await guest.say({ kind: 'ready' });
  await sandbox.ready;
  await guest.say(request('1'));
  // `isLive` is a function and cannot be compared by value, so it is set apart and called before
  // and after closing.
  const { isLive, ...caller } = callers[0] as Extract<EntryCaller, { kind: 'app-script' }>;
  assert.deepEqual(caller, {
    kind: 'app-script',
    appId: 'one',
    runId: 'run',
    definitionRevision: packageOf('one').revision,
  });
  // Still under way when the script finishes. It may complete, while request 3, sent after the
  // result, is refused; so the replies arrive in the order 1, 3, 2.
  await guest.say(request('2', 'a.wait'));
  await guest.say({ kind: 'progress', progress: { current: 1, total: 2 } });
  await guest.say({ kind: 'finish', result: { done: true } });
  await guest.say(request('3'));
  assert.deepEqual(told, ['ready', { current: 1, total: 2 }, { done: true }]);
  const drained = sandbox.drain();
  waiting[0]!({ late: true });
  await drained;
  assert.deepEqual(await guest.hears(3), [
    { id: '1', reply: { ok: true, result: { at: 1 } } },
    { id: '3', reply: { ok: false, code: 'unavailable' } },
    { id: '2', reply: { ok: true, result: { late: true } } },
  ]);
  // Finishing alone does not end the sandbox: its caller stays live and its app busy until
  // `close`, which changes both before its promise settles.
  assert.ok(isLive());
  assert.ok(service.busy('one') && !service.busy('two'));
  const closed = sandbox.close();
  assert.equal(sandbox.close(), closed);
  assert.ok(!isLive() && !service.busy('one'));
  await closed;
  // Closing after the result reports no failure to the owner.
  assert.equal(told.length, 3);
});

test('a stream gives its next value once the last one was taken in, and ends with the work', async () => {
  const sandbox = service.create('one', script());
  const guest = await guestIn();
  await guest.say({ ...request('1', 'a.stream'), kind: 'watch', watchId: 'w' });
  // Held back, because the guest has not yet acknowledged sequence 1. The empty `say` makes sure
  // that nothing else has come meanwhile.
  emit({ at: 2 });
  await guest.say();
  assert.deepEqual(guest.heard, [{ id: '1', reply: { ok: true, result: { at: 1 }, sequence: 1, generation: 0 } }]);
  await guest.say({ kind: 'ack', watchId: 'w', sequence: 1, generation: 0 });
  assert.deepEqual(guest.heard[1], { event: { id: 'w', data: { at: 2 }, sequence: 2, generation: 0 } });
  sandbox.quiesce();
  // Neither the acknowledgement nor a new value brings anything once the stream has ended.
  await guest.say({ kind: 'ack', watchId: 'w', sequence: 2, generation: 0 });
  emit({ at: 3 });
  await guest.say();
  assert.equal(guest.heard.length, 2);
});

test('a sandbox has sixteen requests under way at most, and all of them sixty-four', async () => {
  const refused = { ok: false, code: 'rate_limited' };
  // Four sandboxes with sixteen open calls each make up the sixty-four. The seventeenth call of
  // each meets its own limit, and the first call of the fifth sandbox meets the common one.
  for (let sandboxes = 0; sandboxes < 4; sandboxes++) {
    service.create('one', script());
    const guest = await guestIn();
    for (let id = 1; id <= 17; id++) await guest.say(request(`${id}`, 'a.wait'));
    assert.deepEqual(await guest.hears(1), [{ id: '17', reply: refused }]);
  }
  service.create('two', script());
  const guest = await guestIn();
  await guest.say(request('1'));
  // Ends one call of the first sandbox, which makes room for the fifth. The turn lets main remove
  // it from its set first.
  waiting[0]!({});
  await turn();
  // A refused request was never under way, so its id is free to be used again.
  await guest.say(request('1'));
  assert.deepEqual(guest.heard, [
    { id: '1', reply: refused },
    { id: '1', reply: { ok: true, result: { at: 1 } } },
  ]);
});

/**
 * The text takes `length` bytes at two per character, and the other fields come on top. So
 * 1,048,000 stays within the limit of 1,048,576 bytes, and 1,048,576 goes beyond it, though both
 * have only about half as many characters.
 */
const long = (length: number) => ({ ...request('1'), args: { text: 'é'.repeat(length / 2) } });
/**
 * Each row ends its sandbox, except the one that `holds`. The 50,000 empty lists exceed the 20,000
 * values that main reads in a message. The 70 long messages are posted in one go and cost 500,000
 * characters plus 1,024 each, about 35 million together, while 33,554,432 may wait.
 */
const breaches: { name: string; says: object[]; text?: unknown; kind?: 'view'; holds?: true }[] = [
  { name: 'bytes', says: [], text: new Uint8Array(2) },
  { name: 'no JSON', says: [], text: '{' },
  { name: 'a message for another', says: [{ kind: 'ready', binding: 'another' }] },
  { name: 'an unknown kind', says: [{ kind: 'open' }] },
  { name: 'a field too many', says: [{ kind: 'ready', now: true }] },
  { name: 'a message of nearly a megabyte', says: [long(1_048_000)], holds: true },
  { name: 'a message of more than a megabyte', says: [long(1_048_576)] },
  { name: 'a message that takes long to read', says: [{ ...request('1'), args: { all: Array(50_000).fill([]) } }] },
  {
    name: 'more than main has heard',
    says: Array.from({ length: 70 }, (_, index) => ({ ...long(1_000_000), id: `${index}` })),
  },
  { name: 'a request under the id of another', says: [request('1', 'a.wait'), request('1')] },
  { name: 'a result before the start', says: [{ kind: 'finish', result: 1 }] },
  { name: 'no result', says: [{ kind: 'ready' }, { kind: 'finish' }] },
  { name: 'the result of a view', says: [{ kind: 'ready' }, { kind: 'finish', result: 1 }], kind: 'view' },
  {
    name: 'a report that its owner refuses',
    says: [{ kind: 'ready' }, { kind: 'progress', progress: { current: 2, total: 1 } }],
  },
];
for (const { name, says, text, kind = 'script', holds = false } of breaches) {
  test(`${name} ${holds ? 'is taken' : 'ends a sandbox'}`, async () => {
    const failures: string[] = [];
    const refuseAll = () => {
      throw new Error('refused');
    };
    const sandbox = service.create('one', script({ kind, progress: refuseAll, failed: (code) => failures.push(code) }));
    const guest = await guestIn();
    // Posted as it is, since `say` would wrap it into a well-formed message.
    if (text) guest.port.post(text);
    await guest.say(...says);
    assert.deepEqual(failures, holds ? [] : ['runtime_failed']);
    if (!holds) assert.deepEqual(guest.heard.at(-1), { abort: true });
    // A failed view loses its page at once; that of a script remains until its owner closes the
    // sandbox.
    assert.equal(shell.page(sandbox.view.page).isDestroyed, kind === 'view');
  });
}

test('a script that reports ten thousand times goes on, and no further', async () => {
  const failures: string[] = [];
  let reports = 0;
  service.create('one', script({ progress: () => void reports++, failed: (code) => failures.push(code) }));
  const guest = await guestIn();
  await guest.say({ kind: 'ready' });
  const report = JSON.stringify({ binding: guest.binding, kind: 'progress', progress: { current: 1, total: 1 } });
  // Posts 10,001 reports, one more than are let through. They go straight to the port without
  // waiting for answers, and as this loop never yields, none has been heard when it ends.
  for (let sent = 0; sent <= 10_000; sent++) guest.port.post(report);
  assert.equal(reports, 0);
  while (failures.length === 0) await turn();
  assert.deepEqual([reports, failures], [10_000, ['runtime_failed']]);
});

/**
 * The same event counts as `load_failed` before the guest is ready and as `runtime_failed` after
 * it, as the two rows about the process show.
 */
const ends: { name: string; kind?: 'view'; isReady?: true; end(page: MemoryPage): unknown; code: string }[] = [
  { name: 'nothing is heard of it', end() {}, code: 'load_failed' },
  { name: 'its process goes early', end: gone, code: 'load_failed' },
  { name: 'its process goes', isReady: true, end: gone, code: 'runtime_failed' },
  { name: 'its page closes', isReady: true, end: (page) => page.close(), code: 'runtime_failed' },
  { name: 'it loads again', isReady: true, end: (page) => page.reload(), code: 'runtime_failed' },
  { name: 'its port closes', isReady: true, end: (page) => page.ports[0]!.port.close(), code: 'runtime_failed' },
];
for (const { name, isReady, end, code } of ends) {
  test(`a sandbox fails when ${name}`, async () => {
    // Without `ready` the short limit applies, which is what ends the sandbox that says nothing.
    service = startService(isReady ? 10_000 : LIMIT_MS);
    const snapshot = packageOf('one');
    service.register(snapshot.definition, snapshot.revision, snapshot);
    const failed = Promise.withResolvers<string>();
    const sandbox = service.create('one', script({ failed: failed.resolve }));
    const guest = await guestIn();
    if (isReady) await guest.say({ kind: 'ready' });
    end(shell.page(sandbox.view.page));
    // A pending promise does not keep Node running, so this timer does until the failure is
    // reported.
    const keepsAlive = setTimeout(() => {}, 10_000);
    assert.equal(await failed.promise, code);
    clearTimeout(keepsAlive);
    if (!isReady) await assert.rejects(sandbox.ready, { code: 'unavailable' });
  });
}
function gone(page: MemoryPage): void {
  page.events.emit('rendererGone', { reason: 'crashed', exitCode: 1 });
}

test('a view that fails before it is ready leaves nothing in the window', async () => {
  const userMessage = 'The app could not start: Error: no root';
  // The expectation is attached before the guest fails, so the rejection never goes unhandled. The
  // guest's reason becomes part of what the user reads.
  const refused = assert.rejects(service.open('one', 'main'), { code: 'unavailable', userMessage });
  await (await guestIn()).say({ kind: 'failed', reason: 'Error: no root' });
  await refused;
  assert.deepEqual(window.views, []);
});

test('views end with their window or at once, also those still opening, and scripts go on', async () => {
  const run = service.create('one', script());
  // The window has to close last, because no view can be opened after that.
  for (const end of [() => service.closeViews(), () => window.close()]) {
    const { page } = await openView();
    // No guest says `ready` for this one, so it is still opening when the end comes.
    const opening = service.open('two', 'main');
    end();
    assert.ok(page.isDestroyed);
    await assert.rejects(opening, { code: 'unavailable' });
  }
  await assert.rejects(service.open('one', 'main'), { code: 'not_found' });
  assert.equal(run.view.page.isDestroyed, false);
  await service.close();
  assert.equal(run.view.page.isDestroyed, true);
});

test('an app that may no longer work is stopped at its next word', async () => {
  const snapshot = packageOf('three');
  available.add('three');
  const registered = service.register(snapshot.definition, snapshot.revision, snapshot);
  const sandbox = service.create('three', script());
  const guest = await guestIn();
  // Nobody tells the service. It notices at the guest's next message, which therefore reaches no
  // handler and is answered with an abort alone.
  available.delete('three');
  await guest.say(request('1'));
  assert.deepEqual([callers, guest.heard], [[], [{ abort: true }]]);
  assert.throws(() => service.create('three', script()), { code: 'unavailable' });
  await registered.stop();
  assert.equal(sandbox.view.page.isDestroyed, true);
  registered.unregister();
  // Being available again does not help, since the package is no longer registered.
  available.add('three');
  assert.throws(() => service.create('three', script()), { code: 'unavailable' });
});

test('a partition goes to the next sandbox once nothing is left in it, and never to two', async () => {
  const partitions = () => shell.pages.map((it) => it.session.partition);
  const first = service.create('one', script());
  service.create('two', script());
  const { session } = shell.page(first.view.page);
  const renewing = Promise.withResolvers<void>();
  // Keeps the cleaning of the first partition unfinished until the test resolves it.
  session.renewing = () => renewing.promise;
  // Settles although the partition is still being cleaned; if it waited for that, the test would
  // hang here.
  await first.close(); // a run has only seconds to end, and a busy computer may take longer to clean up
  // Gets a third partition, as the first is not clean yet and the second is in use. After the
  // renewal the fourth sandbox takes the first again.
  service.create('one', script());
  renewing.resolve();
  await turn();
  const fourth = service.create('one', script());
  const [one, two, three] = new Set(partitions());
  assert.deepEqual(partitions(), [one, two, three, one]);
  assert.ok(session.isCutOff);

  // After a failed renewal the partition is given to nobody, so the next sandbox needs a fourth
  // one.
  session.renewing = () => Promise.reject(new Error('something is left'));
  await fourth.close();
  await turn();
  service.create('one', script());
  assert.equal(new Set(partitions()).size, 4);
});

test('a package is kept only for the app that it defines', () => {
  const { definition } = packageOf('one');
  // The definition passes only together with a snapshot of the same app: it is refused without
  // one, and with that of `two`.
  assert.throws(() => service.validate(definition), { code: 'invalid_args' });
  assert.throws(() => service.validate(definition, packageOf('two')), { code: 'invalid_args' });
  service.validate(definition, packageOf('one'));
});
