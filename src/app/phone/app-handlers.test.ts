/*
 * Drives the app handlers as a phone would, against a catalog, host, access and dispatcher that
 * run on a database in memory. start() builds this desktop and returns the handles by which a test
 * steers it: state for what entries answer, changes for what streams send, and a clock moved by
 * hand. A test usually opens a view first, since the context it gets back must go with the calls
 * that follow. The later tests cover limits, sessions, large values and paging on the same setup.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import Type from 'typebox';
import { createTestAccess } from '../../platform/access/testing.ts';
import { AppCatalog, AppHost, PackageStore } from '../../platform/app-host/index.ts';
import { APP_INSTALLATIONS_SCHEMA, APP_PACKAGES_SCHEMA } from '../../platform/app-host/schema.ts';
import { testAsset, testPackage } from '../../platform/app-host/testing.ts';
import { openConnection } from '../../platform/db/index.ts';
import { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { RemoteApps } from '../../platform/ingress/remote/index.ts';
import { PlayedClock } from '../../platform/ingress/remote/internal/connector/testing-clock.ts';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import { type Entry, EntryRegistry } from '../../platform/registry/index.ts';
import { Listeners } from '../../shared/listeners.ts';
import { appHandlers } from './app-handlers.ts';
import { fitCards } from './fit-cards.ts';

const SECOND = 1_000;
const SCHEDULES = {
  snapshot: testPackage({ id: 'schedules', name: 'Schedules', views: [] }),
  trustedViews: { main: 'schedules.main', other: 'schedules.other' },
  platformScope: ['scheduleAdmin.list', 'scheduleAdmin.runNow'],
  icon: 'clock',
};
/**
 * Index 0 makes an empty file, as 'x'.repeat(0) is '', and the other 69 hold 30,000 bytes each.
 * With the 7 bytes of view.js, Notes has 71 files of 69 * 30,000 + 7 bytes.
 */
const assets = Array.from({ length: 70 }, (_, index) => testAsset(`a/${index}.js`, 'x'.repeat(index && 30_000)));
const NOTES = testPackage({}, [testAsset('view.js', 'mount()'), ...assets]);
/**
 * Has the default id, as NOTES does, so installing it updates that app. Its revision differs,
 * which also serves as a wrong revision further down.
 */
const NEW_NOTES = testPackage({ name: 'New notes' });

const open = Type.Object({});
/**
 * Both schemas accept any object, because a typebox object allows extra properties unless told
 * otherwise. So the tests can send and return what they like.
 */
const base = { owner: 'test', args: open, result: open, appScoped: true, sandbox: ['app-view'] } as const;

/** A desktop whose entries give what the test says, with the apps Notes and Schedules. */
async function start() {
  const { access } = createTestAccess({ connectors: [], apps: [], connections: [] });
  const db = openConnection(':memory:', null).exec(APP_PACKAGES_SCHEMA + APP_INSTALLATIONS_SCHEMA);
  const packages = new PackageStore(() => db);
  const host = new AppHost(access, [], packages);
  const catalog = new AppCatalog({
    ...{ db, packages, host, builtins: [SCHEDULES] },
    ports: {
      reserved: () => false,
      purge: async () => {},
      revoke: (appId) => access.disableApp(appId),
      closeViews: async () => {},
      schedules: { install() {}, pauseApp() {} },
      pickPackage: async () => null,
    },
  });
  await catalog.start();
  // Installing takes two steps: the preview gives a token, and install accepts that token in place
  // of the package.
  const install = (snapshot: typeof NOTES) => catalog.install(catalog.previewSnapshot(snapshot).token);
  await install(NOTES);

  // answer looks at state.value when it is called, so a test can set a new value between reads, or
  // replace answer with a promise of its own to hold a read open. keys gets the requestKey of each
  // mutating call in order, undefined where none came.
  const state = { value: {} as object, answer: async (): Promise<object> => state.value, keys: [] as unknown[] };
  const changes = new Listeners<object>();
  const run = async ({ requestKey }: { requestKey?: string }) => {
    state.keys.push(requestKey);
    return {};
  };
  const [cap, platform] = [new EntryRegistry(), new EntryRegistry()];
  cap.register([
    { ...base, name: 'database.get', kind: 'read', read: () => state.answer() },
    { ...base, name: 'fs.read', kind: 'read', read: () => ({}) },
    { ...base, name: 'harness.start', kind: 'mutate', run },
    { ...base, name: 'scripts.cancel', kind: 'mutate', run },
    {
      ...{ ...base, name: 'harness.watch', kind: 'subscribe', delivery: 'latest' },
      // The first value is state.value at the time of opening; later ones come from changes.emit,
      // until close stops listening.
      open: (_args: unknown, _caller: unknown, emit: (value: object) => void) => ({
        initial: state.value,
        close: changes.listen(emit),
      }),
    },
  ] as Entry[]);
  // The entries of the platform registry go without appScoped and sandbox, so both are taken out
  // of the shared base.
  const { appScoped: _, sandbox: __, ...ofPages } = base;
  platform.register([
    { ...ofPages, name: 'scheduleAdmin.list', kind: 'read', read: () => ({ schedules: 1 }) },
    { ...ofPages, name: 'scheduleAdmin.runNow', kind: 'mutate', run },
  ] as Entry[]);
  const clock = new PlayedClock();
  const apps = new RemoteApps({
    catalog: {
      list: () => catalog.list().apps,
      onChange: (listener) => catalog.onChange(listener),
      icon: (appId) => (appId === 'schedules' ? 'clock' : null),
      package: (appId) => host.get(appId),
      // An app that the catalog does not trust at this very revision gets an empty scope.
      platformScope: (appId, revision) => catalog.trusted(appId, revision)?.platformScope ?? [],
    },
    nativeViews: { schedules: ['main'] },
    dispatcher: new DesktopDispatcher({ platform, cap, access, confirm: async () => false, warn() {} }),
    ...{ confirm: async () => false, clock, fitCards },
  });
  // Each call makes a new session. The fingerprint tells which phone it is: connect() is the phone
  // f once more, connect('other') a different one.
  const connect = (fingerprint = 'f') => new PlayedPhone(appHandlers(apps), { clock, fingerprint });
  const phone = connect();
  const openView = async (appId = 'notes', from = phone) => {
    // Looked up at each call, so a view also opens after an update. A test that needs a wrong
    // revision sends app.open itself.
    const { revision: expectedRevision } = catalog.get(appId);
    return from.change('app.open', { appId, view: 'main', expectedRevision });
  };
  const call = (context: string, entry = 'database.get', bridge: 'cap' | 'platform' = 'cap') => ({
    ...{ context, bridge, entry, args: {} },
  });
  return { catalog, install, state, changes, clock, apps, connect, phone, openView, call };
}

type Started = Awaited<ReturnType<typeof start>>;

/** What the phone reads of a value that comes in chunks. */
async function fetched(phone: PlayedPhone, answer: object): Promise<unknown> {
  assert.ok('handle' in answer, 'a large value');
  const { id: handle, size, sha256 } = answer.handle as { id: string; size: number; sha256: string };
  const chunks: Buffer[] = [];
  // Follows nextOffset until it is null. The chunks are joined as bytes before they are parsed,
  // since a chunk may end inside a character.
  for (let offset: number | null = 0; offset !== null; ) {
    const { bytes, nextOffset }: { bytes: string; nextOffset: number | null } = await phone.read('app.value', {
      ...{ handle, offset },
    });
    chunks.push(Buffer.from(bytes, 'base64'));
    offset = nextOffset;
  }
  const whole = Buffer.concat(chunks);
  // The handle promised a size and a hash before the first chunk, and the joined bytes must match
  // both.
  assert.deepEqual([whole.length, createHash('sha256').update(whole).digest('hex')], [size, sha256]);
  // Reading to the end uses the value up: the same handle is unknown afterwards, even from offset
  // 0.
  await assert.rejects(phone.read('app.value', { handle, offset: 0 }), { code: 'not_found' });
  return JSON.parse(whole.toString());
}

test('a phone opens an app, loads its files and closes it', async () => {
  const { phone, openView, connect } = await start();
  const { apps } = await phone.read('app.list', {});
  assert.deepEqual(
    apps.map(({ name, icon, views }) => [
      name,
      icon,
      ...views.map((view) => [view.name, view.loader, view.unavailable]),
    ]),
    [
      ['Notes', null, ['main', 'web', null]],
      ['Schedules', 'clock', ['main', 'native', null], ['other', 'native', 'Open this view on Desktop.']],
    ],
  );
  const opened = await openView();
  const { context } = opened;
  assert.deepEqual([opened.loader, opened.contractVersion, opened.entries.length], ['web', 7, 29]);
  // Opening the same view again in the same session gives the context it already has.
  assert.equal((await openView()).context, context);

  const first = await phone.read('app.package', { context });
  assert.deepEqual([first.entry, first.assetCount, first.totalBytes], ['view.js', 71, 69 * 30_000 + 7]);
  const second = await phone.read('app.package', { context, cursor: first.nextCursor! });
  const keys = [...first.assets, ...second.assets].map(({ key }) => key);
  // The first page holds 64 files and the second the other 7. Joined, they are the sorted keys,
  // with no gap and no double.
  assert.deepEqual([first.assets.length, second.nextCursor, keys], [64, null, NOTES.keys().sort()]);
  // The middle two carry the first 8 characters of this context, but a negative number or none
  // after them; the outer two lack those characters.
  for (const cursor of ['p1', `p${context.slice(0, 8)}_-5`, `p${context.slice(0, 8)}_`, 'p00000000_0']) {
    await assert.rejects(phone.read('app.package', { context, cursor }), { code: 'invalid_args' }, cursor);
  }
  const asset = { context, key: 'a/1.js' };
  const beginning = await phone.read('app.asset', { ...asset, offset: 0 });
  const end = await phone.read('app.asset', { ...asset, offset: beginning.nextOffset! });
  // 30,000 bytes come as 24,576 and 5,424. The two base64 texts can be joined before decoding
  // because 24,576 is divisible by 3, so the first ends without padding.
  assert.deepEqual(
    [beginning.nextOffset, end.nextOffset, atob(beginning.bytes + end.bytes).length],
    [24_576, null, 30_000],
  );
  await assert.rejects(phone.read('app.asset', { ...asset, offset: 30_001 }), { code: 'invalid_args' });
  await assert.rejects(phone.read('app.asset', { ...asset, key: 'none.js', offset: 0 }), { code: 'not_found' });

  // Closing from another phone raises no error but leaves the view open, as the read after it
  // shows. Closing from a second session of the same phone does end it, although such a session
  // may not call the view.
  await connect('other').change('app.close', { context });
  await phone.read('app.package', { context });
  await connect().change('app.close', { context });
  await assert.rejects(phone.read('app.package', { context }), { code: 'unauthorized' });
});

/**
 * Each row is sent as app.read from the Notes view, over the cap bridge unless it names another.
 * fs.read is registered in start() and object.constructor is not, yet both give unauthorized, so
 * the code does not tell which entries exist.
 */
const refusedCalls: { name: string; entry: string; bridge?: 'platform'; action?: 'app.mutate'; code: string }[] = [
  { name: 'an entry that phones have not', entry: 'fs.read', code: 'unauthorized' },
  { name: 'no entry', entry: 'object.constructor', code: 'unauthorized' },
  { name: 'a write as a read', entry: 'harness.start', code: 'invalid_args' },
  { name: 'what only Schedules may', entry: 'scheduleAdmin.list', bridge: 'platform', code: 'unauthorized' },
];

test('a view calls what a phone may, as its app', async () => {
  const { phone, openView, call, state, connect } = await start();
  const { context } = await openView();
  for (const { name, entry, bridge, code } of refusedCalls) {
    await assert.rejects(phone.read('app.read', call(context, entry, bridge)), { code }, name);
  }
  // An é takes two bytes in UTF-8, so these 8,192 characters are 16,384 bytes before the rest of
  // the request is added.
  const large = { ...call(context), args: { text: 'é'.repeat(8_192) } };
  await assert.rejects(phone.read('app.read', large), { message: 'The request is too large.' });
  assert.deepEqual(await phone.read('app.read', call(context)), { value: {} });

  const native = (await openView('schedules')).context;
  assert.deepEqual(await phone.read('app.read', call(native, 'scheduleAdmin.list', 'platform')), {
    value: { schedules: 1 },
  });
  const runNow = call(native, 'scheduleAdmin.runNow', 'platform');
  // Standing in platformScope is enough for the list read above, but not for this write.
  await assert.rejects(phone.change('app.mutate', runNow), { code: 'unauthorized' });
  // The context is valid, so this is not unauthorized: a native view has no files to fetch.
  await assert.rejects(phone.read('app.package', { context: native }), { code: 'invalid_args' });

  const write = call(context, 'harness.start');
  const key = randomUUID();
  const other = connect('other');
  const { context: othersContext } = await openView('notes', other);
  await phone.change('app.mutate', write, key);
  await phone.change('app.mutate', { ...write, args: { requestKey: key } }, key);
  await other.change('app.mutate', { ...write, context: othersContext }, key);
  await phone.change('app.mutate', call(context, 'scripts.cancel'), key);
  // All four writes used one phone key, and the entry ran each time. The first two got the same
  // derived key, which is not the phone's own; the other phone got a different one for the same
  // key, and scripts.cancel got none.
  const [first, repeated, others, unkeyed] = state.keys;
  assert.ok(first === repeated && first !== key && first !== others && unkeyed === undefined);
  // A requestKey among the arguments must equal the key of the change itself, as in the repeated
  // write above; a different one is refused.
  const differs = { ...write, args: { requestKey: randomUUID() } };
  await assert.rejects(phone.change('app.mutate', differs, key), { code: 'invalid_args' });
});

test('a view has 16 calls at once and then one a second, and a phone 8 under way', async () => {
  const { phone, openView, call, state, clock } = await start();
  const { context } = await openView();
  const gate = Promise.withResolvers<object>();
  state.answer = () => gate.promise;
  // All 17 start before any has ended, so 8 get under way and the other 9 are refused.
  const calls = Array.from({ length: 17 }, () => phone.read('app.read', call(context)));
  const outcomes = Promise.allSettled(calls);
  gate.resolve({});
  const codes = (await outcomes).map((it) => (it.status === 'fulfilled' ? 'ok' : it.reason.code));
  assert.deepEqual(codes, [...Array(8).fill('ok'), ...Array(9).fill('rate_limited')]);
  // Nothing is under way any more, so here it is the allowance of 16 that refuses. Just 8 calls
  // succeeded, so the refused ones were counted too.
  await assert.rejects(phone.read('app.read', call(context)), { code: 'rate_limited' });
  // The wall clock goes back an hour, yet one second of passed time is enough for the next call:
  // the allowance does not depend on the wall clock.
  clock.moveWall(-3_600 * SECOND);
  clock.pass(SECOND);
  await phone.read('app.read', call(context));
});

const endings: { name: string; end: (started: Started) => unknown }[] = [
  { name: 'is disabled', end: ({ catalog }) => catalog.disable('notes') },
  { name: 'is updated', end: ({ install }) => install(NEW_NOTES) },
  { name: 'is removed', end: ({ catalog }) => catalog.remove('notes') },
];

for (const { name, end } of endings) {
  test(`nothing more reaches the view of an app that ${name} during its call`, async () => {
    const started = await start();
    const { phone, openView, call, state, changes } = started;
    const { context } = await openView();
    // Too large for one message, so the answer is a handle. The test then holds three things that
    // must end with the app: a stored value, a stream and a call under way.
    state.value = { text: 'x'.repeat(50_000) };
    const answer = await phone.read('app.read', call(context));
    const stream = await phone.watch('app.subscribe', call(context, 'harness.watch'));
    const gate = Promise.withResolvers<object>();
    state.answer = () => gate.promise;
    // The expectation is attached now and awaited later. Without a handler in place, a rejection
    // during the ending would count as unhandled and fail the test by itself.
    const pending = assert.rejects(phone.read('app.read', call(context)), { code: 'unauthorized' });
    await end(started);
    // The entry answers after the app has ended, and the call must still be rejected.
    gate.resolve({});
    await pending;
    changes.emit({ late: true });
    started.clock.pass(10 * SECOND);
    // The one value is the initial one; { late: true } does not arrive, even after ten seconds.
    assert.deepEqual([stream.values.length, stream.end], [1, 'unauthorized']);
    assert.ok('handle' in answer);
    await assert.rejects(phone.read('app.value', { handle: answer.handle.id, offset: 0 }), { code: 'not_found' });
    await assert.rejects(phone.read('app.read', call(context)), { code: 'unauthorized' });
  });
}

test('a view belongs to one session of one phone, which has four at most', async () => {
  const { phone, openView, install, connect, call } = await start();
  const { context } = await openView();
  // The second stranger is the same phone in a new session, and is refused like another phone.
  for (const stranger of [connect('other'), connect()]) {
    await assert.rejects(stranger.read('app.read', call(context)), { code: 'unauthorized' });
  }
  for (const id of ['b', 'c', 'd', 'e']) await install(testPackage({ id, name: id }));
  for (const id of ['b', 'c', 'd']) await openView(id);
  const full = { code: 'rate_limited', message: 'Close an app to open another.' };
  await assert.rejects(openView('e'), full);
  // Notes, b, c and d make four. A new session of the same phone finds them counted, while another
  // phone has room of its own.
  await assert.rejects(openView('e', connect()), full);
  await openView('e', connect('other'));
  // The end of the session gives its views back, so the same phone can open e from a new one.
  phone.end();
  await openView('e', connect());
});

/**
 * The innermost empty object counts as a level: nested(1) is {} and nested(3) is { a: { a: {} } }.
 */
const nested = (levels: number): object => (levels === 1 ? {} : { a: nested(levels - 1) });
/**
 * {"a":""} is 8 bytes, so 40,952 letters make exactly 40,960 bytes, the most that goes inline; one
 * letter more goes in chunks. The fraction, the half emoji and the 13th level go in chunks
 * whatever their size.
 */
const values: { name: string; value: object; isInline: boolean }[] = [
  { name: '40 KiB', value: { a: 'x'.repeat(40_960 - 8) }, isInline: true },
  { name: 'a byte more', value: { a: 'x'.repeat(40_960 - 7) }, isInline: false },
  { name: 'a fraction', value: { a: 0.5 }, isInline: false },
  { name: 'half an emoji', value: { a: '👍'[0] }, isInline: false },
  { name: '12 levels', value: nested(12), isInline: true },
  { name: '13 levels', value: nested(13), isInline: false },
  { name: '2 MiB', value: { a: 'é'.repeat(1_048_576) }, isInline: false },
];

test('every value reaches the phone, in a message or in chunks', async () => {
  const { phone, openView, call, state } = await start();
  const { context } = await openView();
  for (const { name, value, isInline } of values) {
    state.value = value;
    const answer = await phone.read('app.read', call(context));
    if (isInline) assert.deepEqual(answer, { value }, name);
    else assert.deepEqual(await fetched(phone, answer), value, name);
  }
});

test('large values wait for half a minute, within the room that a phone has for them', async () => {
  const { phone, openView, call, state, changes, clock, connect } = await start();
  const { context } = await openView();
  const stream = await phone.watch('app.subscribe', call(context, 'harness.watch'));
  const large = { text: 'x'.repeat(5 * 2 ** 20) };
  state.value = large;
  const answers = [];
  // Three values of 5 MiB may wait for one phone; the fourth read finds no room and is refused.
  for (let index = 0; index < 3; index++) answers.push(await phone.read('app.read', call(context)));
  await assert.rejects(phone.read('app.read', call(context)), { code: 'rate_limited' });
  const [answer] = answers;
  assert.ok(answer && 'handle' in answer);
  const chunk = { handle: answer.handle.id, offset: 0 };
  await assert.rejects(connect('other').read('app.value', chunk), { code: 'not_found' });
  // Reads just the first chunk, so the value is not used up and its later loss comes from time
  // alone.
  await phone.read('app.value', chunk);

  clock.pass(SECOND);
  changes.emit(large);
  clock.pass(SECOND);
  // The emitted value finds no room beside the three that wait, so the stream still has its first
  // value and is told to resync.
  assert.deepEqual([stream.values.length, stream.resyncs > 0], [1, true]);
  // The handles are now 32 seconds old and gone. That frees the room in which the stream's value
  // can come, as the last line checks.
  clock.pass(30 * SECOND);
  await assert.rejects(phone.read('app.value', chunk), { code: 'not_found' });
  clock.pass(10 * SECOND);
  assert.deepEqual(await fetched(phone, stream.values.at(-1)!), large);
});

test('after the network took nothing, a view gets the newest value', async () => {
  const { phone, openView, call, changes, clock } = await start();
  const { context } = await openView();
  const stream = await phone.watch('app.subscribe', call(context, 'harness.watch'));
  phone.hasCredit = false;
  for (let count = 1; count <= 5; count++) {
    changes.emit({ count });
    clock.pass(SECOND);
  }
  phone.hasCredit = true;
  clock.pass(SECOND);
  // The values 1 to 4 are dropped, not queued: after one resync the phone gets 5 directly after
  // the initial value.
  assert.deepEqual([stream.resyncs, stream.values], [1, [{ value: {} }, { value: { count: 5 } }]]);
});

test('forty apps of long names fit, and each is on some page', async () => {
  const { phone, catalog, install, clock } = await start();
  const stream = await phone.watch('app.watch', {});
  const before = await phone.read('app.list', { limit: 1 });
  const views = Array.from({ length: 8 }, (_, index) => ({ name: `${'v'.repeat(60)}${index}`, entry: 'view.js' }));
  for (let index = 0; index < 40; index++) {
    // 長 takes three bytes in UTF-8, so these 70 characters alone are 210 bytes of each name,
    // beside eight view names of 61 letters and digits.
    await install(testPackage({ id: `app-${index}`, name: `${index} ${'長'.repeat(70)}`, views }));
  }
  // This cursor was made before the forty installs, and is refused so that a phone does not page
  // through a mixture of two lists.
  const old = phone.read('app.list', { cursor: before.nextCursor! });
  await assert.rejects(old, { code: 'invalid_args', message: 'The list changed.' });
  const seen: string[] = [];
  let cursor: string | null = null;
  do {
    // The type is written out because page is read with cursor and cursor is set from page, so
    // TypeScript could not infer it.
    const page: Awaited<ReturnType<typeof phone.read<'app.list'>>> = await phone.read('app.list', {
      ...(cursor && { cursor }),
    });
    seen.push(...page.apps.map(({ id }) => id));
    cursor = page.nextCursor;
  } while (cursor);
  // Sorted on both sides, so the order of the pages does not matter, but an app that is missing or
  // comes twice fails.
  assert.deepEqual(
    seen.toSorted(),
    catalog
      .list()
      .apps.map(({ id }) => id)
      .toSorted(),
  );
  clock.pass(SECOND);
  assert.ok(stream.values.at(-1)!.apps.length > 15);
});

test('says why a view does not open', async () => {
  const { phone, catalog, install, openView } = await start();
  // By default the revision is the present one, so that a case differs in one thing alone. The app
  // none passes its own, as the catalog has none to look up.
  const change = (appId: string, view = 'main', expectedRevision = catalog.get(appId).revision) =>
    phone.change('app.open', { appId, view, expectedRevision });
  // The key has 204 characters. The package installs, but its view does not open on a phone.
  const long = `${'k'.repeat(201)}.js`;
  await install(testPackage({ id: 'long', views: [{ name: 'main', entry: long }] }));
  await assert.rejects(openView('long'), { code: 'unavailable', message: 'Open this view on Desktop.' });
  // Schedules has this view, but nativeViews in start() names main alone.
  await assert.rejects(change('schedules', 'other'), { code: 'unavailable', message: 'Open this view on Desktop.' });
  await assert.rejects(change('none', 'main', NOTES.revision), { code: 'not_found' });
  await assert.rejects(change('notes', 'none'), { code: 'not_found' });
  // NEW_NOTES is not installed in this test, so its revision stands for a list that is out of
  // date.
  await assert.rejects(change('notes', 'main', NEW_NOTES.revision), {
    message: 'The app changed on Desktop. Reload the list.',
  });
  await catalog.disable('notes');
  // A disabled app keeps its place and revision in the catalog, so openView gets as far as asking,
  // and the refusal is about running.
  await assert.rejects(openView(), { message: 'The app is not running on Desktop.' });
});
