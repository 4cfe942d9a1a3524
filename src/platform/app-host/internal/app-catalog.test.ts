/*
 * Runs the app catalog with a real package store, app host and access control over SQLite, while
 * the app service and the ports are small fakes. start builds the whole set, and a second start
 * with the db of the first plays a restart of the program. Through named steps a test makes a fake
 * fail, wait or call back into the catalog in the middle of a change. Results are read from the
 * app list, the stored package revisions and a schedules table. The last test replays what a kill
 * could leave on disk after each commit.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AppSummary } from '../../../shared/platform-contracts/apps.ts';
import { createTestAccess } from '../../access/testing.ts';
import { openConnection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { APP_INSTALLATIONS_SCHEMA, APP_PACKAGES_SCHEMA } from '../schema.ts';
import { testPackage } from '../testing.ts';
import { AppCatalog } from './app-catalog.ts';
import { AppHost } from './app-host.ts';
import type { BuiltinApp, CatalogPorts } from './app-lifecycle.ts';
import { PackageStore } from './package-store.ts';

/**
 * The places where the fakes call the hook of a test: app start, app stop, closing views, deleting
 * data and saving schedules.
 */
type Step = 'register' | 'stop' | 'closeViews' | 'purge' | 'schedules';

const NOTES = testPackage();
/**
 * Has the id of NOTES but another name and so another revision, which makes it an update of NOTES.
 */
const NEW_NOTES = testPackage({ name: 'New notes' });
const REVIEW_AGAIN = { code: 'invalid_args', userMessage: 'Review the app again.' };

const builtin = (snapshot = testPackage({ id: 'profile', name: 'Profile', views: [] })): BuiltinApp => ({
  snapshot,
  trustedViews: { main: 'profile.main' },
  platformScope: [],
  icon: 'user',
});

/**
 * The schedules table is created without IF NOT EXISTS, so this is for new files; a file that has
 * the tables is opened with openConnection.
 */
function openFile(path = ':memory:') {
  const db = openConnection(path, null).exec(APP_PACKAGES_SCHEMA + APP_INSTALLATIONS_SCHEMA);
  return db.exec('CREATE TABLE schedules (app_id TEXT PRIMARY KEY, revision TEXT, is_on INTEGER)');
}

/** A catalog over the file of the one before, if given. Each app has a schedule. A step waits or fails when told to. */
function start({ db = openFile(), builtins = [] as BuiltinApp[] } = {}) {
  const { access } = createTestAccess({ connectors: [], apps: [], connections: [] });
  const steps = new Map<Step, () => unknown>();
  // Looks the hook up at the moment of the call, so a test can set, replace or clear it while a
  // change is under way.
  const take = (step: Step) => steps.get(step)?.();
  const packages = new PackageStore(() => db);
  const service = {
    validate() {},
    busy: () => false,
    register() {
      take('register');
      // The hook is awaited inside an async function: a promise from it holds the stop open, and
      // an error thrown by it becomes a rejection.
      return { stop: async () => void (await take('stop')), unregister() {} };
    },
  };
  const host = new AppHost(access, [service], packages);
  const clock = { now: 0 };
  const ports: CatalogPorts = {
    // 'old' plays an app that was removed but whose data is still kept.
    reserved: (appId) => appId === 'old' || access.hasRetainedIdentity(appId),
    purge: async () => void (await take('purge')),
    revoke: (appId) => access.disableApp(appId),
    closeViews: async () => void (await take('closeViews')),
    schedules: {
      // A new row starts switched off. The same revision again changes nothing, so a schedule that
      // is on stays on; another revision replaces the old one and sets is_on to 0.
      install({ id }, revision) {
        db.prepare(
          `INSERT INTO schedules VALUES (?, ?, 0) ON CONFLICT DO UPDATE SET revision = excluded.revision, is_on = 0
          WHERE revision <> excluded.revision`,
        ).run(id, revision);
        // Called after the row is written, so a failure here also tests that this write is undone
        // with the rest.
        take('schedules');
      },
      pauseApp: (appId) => void db.prepare('UPDATE schedules SET is_on = 0 WHERE app_id = ?').run(appId),
    },
    pickPackage: async () => NOTES,
  };
  // Time comes from clock.now, so a test can let a review run out without waiting.
  const catalog = new AppCatalog({ db, packages, host, builtins, ports, now: () => clock.now });
  return {
    catalog,
    access,
    db,
    packages,
    ports,
    clock,
    steps,
    // The step fails each time until the test clears or replaces the hook.
    fail: (step: Step) =>
      steps.set(step, () => {
        throw new EntryError('denied');
      }),
    switchOn: () => db.exec('UPDATE schedules SET is_on = 1'),
    // An app without a row gives undefined, which counts as off.
    isOn: (appId = 'notes') => db.prepare('SELECT is_on FROM schedules WHERE app_id = ?').pluck().get(appId) === 1,
    // Lists every stored package, which shows whether replaced or abandoned revisions were cleaned
    // up.
    revisions: () => db.prepare('SELECT revision FROM app_package_revisions').pluck().all(),
  };
}

const brief = ({ id, name, desiredState, state, error }: AppSummary) => [id, name, desiredState, state, error];

test('a package that the user has reviewed is installed and runs', async () => {
  const { catalog, access } = start();
  const first = await catalog.preview();
  const review = catalog.previewSnapshot(NOTES);
  // The second preview has taken the place of the first, so the first token is no longer valid.
  await assert.rejects(catalog.install(first!.token), REVIEW_AGAIN);
  const app = await catalog.install(review.token);
  assert.deepEqual(app, {
    id: 'notes',
    name: 'Notes',
    revision: NOTES.revision,
    source: 'imported',
    desiredState: 'enabled',
    state: 'ready',
    error: null,
    views: [{ name: 'main', runtime: 'sandbox' }],
  });
  assert.equal(access.available('notes'), true);
  // A successful install uses its review up.
  await assert.rejects(catalog.install(review.token), REVIEW_AGAIN);
});

test('a review ends after five minutes, and with the document that shows it', async () => {
  const { catalog, clock, ports } = start();
  const { token } = catalog.previewSnapshot(NOTES);
  // Exactly 300,000 ms, five minutes, is already too late.
  clock.now = 300_000;
  await assert.rejects(catalog.install(token), REVIEW_AGAIN);
  const later = catalog.previewSnapshot(NOTES);
  catalog.documentClosed();
  await assert.rejects(catalog.install(later.token), REVIEW_AGAIN);

  // Holds the package picker open, so that the document can close while the user is still
  // choosing.
  const picked = Promise.withResolvers<typeof NOTES>();
  ports.pickPackage = () => picked.promise;
  const preview = catalog.preview();
  // A second picker is refused while the first is open.
  await assert.rejects(catalog.preview(), { code: 'unavailable' });
  catalog.documentClosed();
  // The choice arrives after the document has closed and must not turn into a review.
  picked.resolve(NOTES);
  await assert.rejects(preview, { code: 'unavailable' });
});

test('a failed install can be tried again with the same review, unless the app has changed', async () => {
  const { catalog, fail, steps, revisions } = start();
  const { token } = catalog.previewSnapshot(NOTES);
  fail('schedules');
  await assert.rejects(catalog.install(token), { code: 'denied' });
  // Neither the app nor its package may be left over from the failed save.
  assert.deepEqual([catalog.list().apps, revisions()], [[], []]);
  steps.clear();
  // The failure did not use the token up.
  assert.equal((await catalog.install(token)).state, 'ready');

  const update = catalog.previewSnapshot(NEW_NOTES);
  // Changes the installed revision after the review was made, so what the user saw no longer
  // describes the update.
  await catalog.installSnapshot(testPackage({ name: 'Other notes' }));
  await assert.rejects(catalog.install(update.token), {
    userMessage: 'The installed app changed. Review the new version again.',
  });
});

test('an install can be canceled until it is saved', async () => {
  const { catalog, revisions } = start();
  const operationId = randomUUID();
  const { token } = catalog.previewSnapshot(NOTES);
  // Not awaited, so that the cancel below meets an install that has begun but is not saved.
  const install = catalog.install(token, operationId);
  assert.deepEqual(catalog.cancelInstall(operationId), { state: 'cancel_requested' });
  await assert.rejects(install, { code: 'unavailable', userMessage: 'Installation canceled.' });
  assert.deepEqual(revisions(), []);
  // Unlike a failure, a cancel ends the review too.
  await assert.rejects(catalog.install(token), REVIEW_AGAIN);

  const next = randomUUID();
  await catalog.install(catalog.previewSnapshot(NOTES).token, next);
  assert.deepEqual(catalog.cancelInstall(next), { state: 'already_finished' });
  // An operation id that has finished cannot be used for another install.
  await assert.rejects(catalog.installSnapshot(NOTES, { operationId: next }), REVIEW_AGAIN);
});

/**
 * 'profile' is taken because the catalog under test has a built-in app of that id, and 'old'
 * because the reserved port says so.
 */
const reserved = [
  { id: 'preview-1', userMessage: 'This app ID is reserved for previews.' },
  ...['marketplace', 'scripts', 'user', 'profile'].map((id) => ({ id, userMessage: 'This app ID is reserved.' })),
  { id: 'old', userMessage: 'This app ID has retained data.' },
];

test('no package takes an id that has another meaning', () => {
  const { catalog } = start({ builtins: [builtin()] });
  for (const { id, userMessage } of reserved) {
    assert.throws(() => catalog.previewSnapshot(testPackage({ id })), { code: 'invalid_args', userMessage });
  }
});

test('an update runs in place of the old revision, with its schedules paused', async () => {
  const { catalog, switchOn, isOn, revisions } = start();
  await catalog.installSnapshot(NOTES);
  switchOn();
  const { revision } = NEW_NOTES;
  // Names the new revision where the installed one is expected, so the update is refused before
  // the right call below succeeds.
  await assert.rejects(catalog.updateSnapshot('notes', NEW_NOTES, { expectedRevision: revision }), {
    code: 'invalid_args',
  });
  const updated = await catalog.updateSnapshot('notes', NEW_NOTES, { expectedRevision: NOTES.revision });
  assert.deepEqual([updated.state, updated.revision, updated.name], ['ready', revision, 'New notes']);
  assert.deepEqual([revisions(), isOn()], [[revision], false]);
});

test('an update gets nothing by itself that the old revision did not ask for', async () => {
  const { catalog, access } = start();
  for (const id of ['web', 'profile', 'disk', 'mail']) {
    // Four kinds of action for each connector: read and save have no level settings, find cannot
    // be set to 'ask', and use is a write that is allowed by default.
    const actions = ['read', 'find', 'save', 'use'].map((verb) => ({
      ...{ id: `${id}.${verb}`, label: verb, kind: 'read' as const, tools: [] },
      ...(verb === 'find' && { levels: ['off', 'allow'] as const }),
      ...(verb === 'use' && {
        kind: 'write' as const,
        defaultLevel: 'allow' as const,
        levels: ['off', 'allow'] as const,
      }),
    }));
    const connector = { id, name: id, description: '', icon: '', group: 'data' as const, multiple: false, actions };
    access.register({ connectors: [connector] });
    access.addConnection({ id: `${id}:me`, connectorId: id, name: id, owner: 'user', ref: 'me', isDefault: true });
  }
  await catalog.installSnapshot(testPackage({ actions: ['web.save', 'profile.save', 'mail.save'] }));
  // The user switches off the one action that the app has on these two connectors, before the
  // update asks for more.
  for (const id of ['profile', 'mail']) access.setLevel('notes', `${id}:me`, `${id}.save`, 'off');
  const ofProfile = ['profile.save', 'profile.read', 'profile.find'];
  const actions = ['web.save', 'web.read', ...ofProfile, 'disk.read', 'disk.find', 'disk.use', 'mail.find'];
  await catalog.installSnapshot(testPackage({ actions }));
  // web.save keeps its level and the new web.read asks. On profile everything the app had was off,
  // so the new actions start off as well. The app is new to disk: read asks, find is off because
  // it has no 'ask', and use gets its default 'allow'.
  assert.deepEqual(
    actions.map((id) => `${id} ${access.check('notes', `${id.split('.')[0]}:me`, id)}`),
    [
      ...['web.save allow', 'web.read ask', 'profile.save off', 'profile.read off', 'profile.find off'],
      ...['disk.read ask', 'disk.find off', 'disk.use allow', 'mail.find off'],
    ],
  );
});

test('an app that loads apps can replace only itself, and gets nothing by it that the user has not allowed', async () => {
  const { catalog, access } = start();
  const actions = [
    { id: 'ai.use', label: 'Use AI', kind: 'write', defaultLevel: 'allow', levels: ['off', 'allow'], tools: [] },
    { id: 'ai.list', label: 'List', kind: 'read', tools: [] },
  ] as const;
  const ai = { id: 'ai', name: 'AI', description: '', icon: '', group: 'account', multiple: true, actions } as const;
  access.register({ connectors: [ai] });
  const connect = (ref: string) =>
    access.addConnection({ id: `ai:${ref}`, connectorId: 'ai', name: ref, owner: 'user', ref, isDefault: false });
  const levels = (id: string, ref: string) => actions.map((action) => access.check(id, `ai:${ref}`, action.id));
  // Asks for one action that is allowed by default and one that is not, to show what becomes of
  // the default for a loaded app.
  const asking = (id: string) => testPackage({ id, actions: ['ai.use', 'ai.list'] });
  await catalog.installSnapshot(NOTES);
  await catalog.installSnapshot(testPackage({ id: 'loader' }));

  const refused = { userMessage: 'Only the user can replace another app. Preview it to have it installed.' };
  const loadedBy = 'loader';
  await assert.rejects(catalog.installSnapshot(NEW_NOTES, { loadedBy }), refused);
  const expectedRevision = NOTES.revision;
  await assert.rejects(catalog.updateSnapshot('notes', NEW_NOTES, { expectedRevision, loadedBy }), refused);
  assert.equal(catalog.installedRevision('notes'), NOTES.revision);

  // Installed before any account is connected, so its level for the account is settled only when
  // that arrives.
  await catalog.installSnapshot(asking('early'), { loadedBy });
  connect('one');
  assert.equal(levels('early', 'one')[0], 'off', 'an account that came later');
  // 'loader' replaces itself, which is permitted, and 'late' is new. Both get 'off' for ai.use in
  // spite of its default 'allow', while ai.list still asks.
  for (const id of ['loader', 'late']) {
    assert.equal((await catalog.installSnapshot(asking(id), { loadedBy })).state, 'ready');
    assert.deepEqual(levels(id, 'one'), ['off', 'ask']);
  }
});

/**
 * fails names a step that throws once, canceledIn a step during which the cancel arrives. With
 * neither, the cancel is sent before the install starts and must still take effect.
 */
const failedUpdates: { name: string; fails?: Step; canceledIn?: Step; error: string }[] = [
  { name: 'does not start', fails: 'register', error: 'The update failed. The previous app version is saved.' },
  { name: 'cannot be saved', fails: 'schedules', error: 'The update failed. The previous app version is saved.' },
  { name: 'is canceled', error: 'Installation canceled.' },
  { name: 'is canceled while the app ends', canceledIn: 'stop', error: 'Installation canceled.' },
];

for (const { name, fails, canceledIn, error } of failedUpdates) {
  test(`an update that ${name} leaves the app as it was, its schedules on`, async () => {
    const { catalog, steps, switchOn, isOn, revisions } = start();
    await catalog.installSnapshot(NOTES);
    switchOn();
    const operationId = randomUUID();
    const cancel = () => catalog.cancelInstall(operationId);
    if (canceledIn) steps.set(canceledIn, cancel);
    else if (!fails) cancel();
    else {
      steps.set(fails, () => {
        steps.clear(); // the old revision starts again
        throw new EntryError('denied');
      });
    }
    await assert.rejects(catalog.installSnapshot(NEW_NOTES, { operationId }), { userMessage: error });
    assert.deepEqual(catalog.get('notes').state, 'ready');
    // The new package must be gone from the store and the schedule still on, although a save may
    // already have switched it off before it failed.
    assert.deepEqual(
      [catalog.installedRevision('notes'), revisions(), isOn()],
      [NOTES.revision, [NOTES.revision], true],
    );
  });
}

test('an update whose app cannot be ended says so, and the old revision starts on request', async () => {
  const { catalog, fail, steps } = start();
  await catalog.installSnapshot(NOTES);
  // Stays in force, so the old app cannot be ended and the catalog cannot bring it back by itself.
  fail('stop');
  await assert.rejects(catalog.installSnapshot(NEW_NOTES), {
    userMessage: 'Update cleanup failed. The previous version is saved.',
  });
  assert.deepEqual(catalog.list().apps.map(brief), [
    [
      'notes',
      'Notes',
      'enabled',
      'unavailable',
      'Update cleanup failed. The previous version is saved. Retry to enable it.',
    ],
  ]);
  steps.clear();
  assert.equal((await catalog.enable('notes')).state, 'ready');
});

test('a disabled app stays so through an update and a restart, and its schedules stay off', async () => {
  const { catalog, access, db, fail, steps, switchOn, isOn } = start();
  await catalog.installSnapshot(NOTES);
  switchOn();
  fail('stop');
  // A failed stop does not reject here; the error shows in the returned summary, and the same
  // action can be repeated.
  assert.equal((await catalog.disable('notes')).error, 'Cleanup failed. Retry this action.');
  steps.clear();
  assert.equal((await catalog.disable('notes')).state, 'disabled');
  assert.deepEqual([access.available('notes'), isOn()], [false, false]);

  // Registering would fail now, so the result 'disabled' shows that an update does not start a
  // disabled app.
  fail('register');
  assert.equal((await catalog.installSnapshot(NEW_NOTES)).state, 'disabled');
  const { catalog: next } = start({ db });
  await next.start();
  assert.equal(next.get('notes').state, 'disabled');
  // Enabling the app does not switch its schedule back on.
  assert.deepEqual([(await next.enable('notes')).state, isOn()], ['ready', false]);
});

test('a removal that fails shows, and is finished after the next start', async () => {
  const { catalog, db, fail, revisions } = start();
  await catalog.installSnapshot(NOTES);
  fail('purge');
  await assert.rejects(catalog.remove('notes'), { userMessage: 'Deletion failed. Retry this action.' });
  assert.deepEqual(catalog.list().apps.map(brief), [
    ['notes', 'Notes', 'removed', 'unavailable', 'Deletion failed. Retry this action.'],
  ]);
  await assert.rejects(catalog.enable('notes'), { userMessage: 'This app is being deleted.' });
  await assert.rejects(catalog.installSnapshot(NEW_NOTES), { userMessage: 'This app is being deleted.' });

  const { catalog: next, steps } = start({ db });
  // This deletion never ends, so start would hang if it waited for it.
  steps.set('purge', () => new Promise(() => {}));
  await next.start(); // whatever time the deletion takes
  steps.clear();
  // With the hook gone the pending deletion runs to its end, and the app and its package
  // disappear.
  await next.finishRemovals();
  assert.deepEqual([next.list().apps, revisions()], [[], []]);
});

test('a second change of an app is refused while one is under way', async () => {
  const { catalog, steps } = start();
  await catalog.installSnapshot(NOTES);
  // Keeps the disabling unfinished until the test resolves it.
  const stopped = Promise.withResolvers<void>();
  steps.set('stop', () => stopped.promise);
  const disabling = catalog.disable('notes');
  await assert.rejects(catalog.remove('notes'), { code: 'unavailable' });
  // The refusal concerns the one app only; another can be installed in the meantime.
  assert.equal((await catalog.installSnapshot(testPackage({ id: 'tasks' }))).state, 'ready');
  stopped.resolve();
  assert.equal((await disabling).state, 'disabled');
});

test('the apps of the program come with it, in its revision, and can only be disabled', async () => {
  const { catalog, db } = start({ builtins: [builtin()] });
  await catalog.start();
  assert.deepEqual(catalog.get('profile').views, [{ name: 'main', runtime: 'trusted-ui' }]);
  await assert.rejects(catalog.remove('profile'), { userMessage: 'Built-in apps can be disabled, not removed.' });
  await catalog.disable('profile');

  // The same id with another name gives another revision, as a newer build of the program would
  // bring.
  const newer = builtin(testPackage({ id: 'profile', name: 'My profile', views: [] }));
  const next = start({ db, builtins: [newer] });
  await next.catalog.start();
  // The new revision is taken over, but the user's choice to disable the app is kept.
  assert.deepEqual(next.catalog.list().apps.map(brief), [['profile', 'My profile', 'disabled', 'disabled', null]]);
  assert.deepEqual(next.revisions(), [newer.snapshot.revision]);

  // A build without this app: its saved entry remains, but there is nothing to start, so enable
  // reports an error in the summary.
  const { catalog: without } = start({ db });
  await without.start();
  const { state, error } = await without.enable('profile');
  assert.deepEqual([state, error], ['unavailable', 'The app could not start. Retry to enable it.']);
});

test('a start that has nothing to change writes nothing, so that it succeeds on a full disk', async () => {
  const { catalog, db } = start({ builtins: [builtin()] });
  await catalog.start();
  // total_changes counts the rows changed through this connection since it was opened. Both
  // catalogs share the connection, so an equal number means that no row was inserted, updated or
  // deleted.
  const written = () => db.prepare('SELECT total_changes()').pluck().get();
  const before = written();
  const { catalog: next } = start({ db, builtins: [builtin()] });
  await next.start();
  assert.deepEqual([next.get('profile').state, written()], ['ready', before]);
});

test('an app that the user installed does not become one of the program', async () => {
  const { catalog, db } = start();
  // Possible because this first catalog has no built-in app named 'profile'; the next one has.
  await catalog.installSnapshot(testPackage({ id: 'profile' }));
  const { catalog: next } = start({ db, builtins: [builtin()] });
  await next.start();
  assert.equal(next.get('profile').error, 'The saved app source does not match this build.');
});

test('a closed catalog has ended every app, also after a failure, and can start again', async () => {
  const { catalog, access, steps } = start();
  await catalog.installSnapshot(NOTES);
  await catalog.installSnapshot(testPackage({ id: 'tasks' }));
  let stops = 0;
  steps.set('stop', () => {
    stops += 1;
    // Only the first stop fails; the count of 2 below shows that the second app was stopped all
    // the same.
    if (stops === 1) throw new Error('stuck');
  });
  const install = catalog.installSnapshot(testPackage({ id: 'lists' }), { operationId: randomUUID() });
  // The inner check takes up the rejection of the install that was under way, so the rejection
  // seen outside is that of close.
  await assert.rejects(Promise.all([catalog.close(), assert.rejects(install, { code: 'unavailable' })]), {
    userMessage: 'App cleanup failed.',
  });
  assert.deepEqual([stops, access.available('notes'), access.available('tasks')], [2, false, false]);
  // Two entries, so the interrupted install of 'lists' has left none.
  assert.deepEqual(
    catalog.list().apps.map(({ state }) => state),
    ['loading', 'loading'],
  );
  await assert.rejects(catalog.enable('notes'), { code: 'unavailable' });
  await catalog.start();
  assert.deepEqual(
    catalog.list().apps.map(({ state }) => state),
    ['ready', 'ready'],
  );
});

test('whoever listens hears of each change, also when another listener fails', async () => {
  const { catalog } = start();
  const states: string[] = [];
  // Registered first, so its failure would keep the second listener from being called if errors
  // were passed on.
  catalog.onChange(() => assert.fail());
  const stop = catalog.onChange(() => states.push(...catalog.list().apps.map(({ state }) => state)));
  await catalog.installSnapshot(NOTES);
  stop();
  await catalog.disable('notes');
  // The install reports three changes. Nothing is added for the disabling, because the listener
  // was taken off before it.
  assert.deepEqual(states, ['loading', 'ready', 'ready']);
});

type Catalog = ReturnType<typeof start>['catalog'];

/**
 * Has the form of the texts that the test below builds for each app, joined by commas.
 */
const ON = 'Notes is ready, its schedule on';
const changes: { name: string; change: (catalog: Catalog) => Promise<unknown>; before: string; after: string }[] = [
  {
    name: 'an install',
    // The package keeps the default name, so the second app is called Notes too.
    change: (catalog) => catalog.installSnapshot(testPackage({ id: 'tasks' })),
    before: ON,
    after: `${ON},Notes is ready, its schedule off`,
  },
  {
    name: 'an update',
    change: (catalog) => catalog.installSnapshot(NEW_NOTES),
    before: ON,
    after: 'New notes is ready, its schedule off',
  },
  {
    name: 'switching off',
    change: (catalog) => catalog.disable('notes'),
    before: ON,
    after: 'Notes is disabled, its schedule off',
  },
  { name: 'a removal', change: (catalog) => catalog.remove('notes'), before: ON, after: '' },
];

for (const { name, change, before, after } of changes) {
  test(`a kill at any moment of ${name} leaves each app as it was or as it was to be`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'zivra-catalog-'));
    // Registered at once, so the folder is also removed when the test fails.
    t.after(() => rmSync(folder, { recursive: true }));
    const file = join(folder, 'apps.db');
    const db = openFile(file);
    // In this mode commits are appended to a log beside the file, so each cut through the log is a
    // state that the disk once had.
    db.pragma('journal_mode = WAL');
    const { catalog, switchOn } = start({ db });
    await catalog.installSnapshot(NOTES);
    switchOn();
    // Moves the installed app into the main file and empties the log. From here the log holds the
    // commits of the change alone, with no older frames behind them.
    db.pragma('wal_checkpoint(TRUNCATE)');
    await change(catalog);

    const outcomes = new Set<string>();
    // The log is read while db is open, since closing the last connection would fold it into the
    // main file and delete it.
    for (const log of commitsOf(readFileSync(`${file}-wal`))) {
      // Each piece of the log has its own length, so the copies get different names.
      const copy = join(folder, `${log.length}.db`);
      copyFileSync(file, copy);
      // SQLite looks for the log under the name of the database with -wal added, and replays it
      // when the copy is opened.
      writeFileSync(`${copy}-wal`, log);
      const killed = openConnection(copy, null);
      const next = start({ db: killed });
      await next.catalog.start();
      // A removal that was cut off is completed only here, so both calls are needed to reach the
      // final state.
      await next.catalog.finishRemovals();
      const apps = next.catalog.list().apps;
      outcomes.add(
        apps.map((it) => `${it.name} is ${it.state}, its schedule ${next.isOn(it.id) ? 'on' : 'off'}`).join(),
      );
      // A finished removal must not leave the package behind.
      if (apps.length === 0) assert.deepEqual(next.revisions(), []);
      killed.close();
    }
    // Closed after the loop, because closing could write the log into the file that the loop
    // copies from.
    db.close();
    // A set keeps the order of first appearance, so this demands exactly two outcomes, the old
    // state first and no mixture of both.
    assert.deepEqual([...outcomes], [before, after]);
  });
}

/** The write-ahead log as it was after each commit, and before the first: all that a kill can leave. */
function commitsOf(log: Buffer): Buffer[] {
  // With pages of 4096 bytes the first frame starts at 32 and the next at 32 + 24 + 4096 = 4152.
  const [headerSize, frameHeaderSize, pageSize] = [32, 24, log.readUInt32BE(8)];
  // The empty log is the state before the change, where only the main file counts.
  const commits = [log.subarray(0, 0)];
  for (let start = headerSize; start < log.length; start += frameHeaderSize + pageSize) {
    // The second field of a frame header is zero except in the last frame of a transaction. If
    // that is the second frame, at 4096 bytes a page, the piece kept is 32 + 2 × 4120 = 8272 bytes
    // long.
    const isCommit = log.readUInt32BE(start + 4) > 0;
    if (isCommit) commits.push(log.subarray(0, start + frameHeaderSize + pageSize));
  }
  return commits;
}
