/*
 * Starts the whole program on an in-memory shell with a fresh user folder for each test, and talks
 * to it as its page would, through the registry channel. A restart is played by quitting, putting
 * a new shell on the same folders and starting again. The helpers read the shared shell variable
 * at each call, so they follow such a swap. The later tests break files, channels or windows and
 * check the exit code, the error box and what is left on disk.
 */
import assert from 'node:assert/strict';
import { existsSync, lstatSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { profileRepo } from '../capabilities/profile/index.ts';
import { testDefinition, testZip } from '../platform/app-host/testing.ts';
import type { AppSummary, InstallPreview, ViewDescriptor } from '../shared/platform-contracts/apps.ts';
import { StartError } from '../shared/start-error.ts';
import { createMemoryShell, type MemoryShell } from '../shell/memory/index.ts';
import { compose } from './compose.ts';
import { openDatabases } from './schema/testing.ts';

let userData: string;
let shell: MemoryShell;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'zivra-compose-'));
  shell = createMemoryShell({
    isPackaged: true,
    version: '1.2.3',
    folders: { userData, temp: tmpdir(), crashes: join(userData, 'crashes') },
  });
});
// Quits only the shell in use now, so a test that swaps shells has to quit the earlier one itself.
// The folder goes last, once the program has let go of its files.
afterEach(async () => {
  await quit();
  rmSync(userData, { recursive: true });
});

async function quit(): Promise<void> {
  shell.app.quit();
  // A quit only asks for the end; the exit code stays null until closing is done. After an end
  // that has already come, the loop does not wait at all.
  while (shell.app.exitCode === null) await new Promise((resolve) => setTimeout(resolve, 5));
}

const start = () => compose({ shell, testMode: false, isDev: false, appRoot: process.cwd() });
/**
 * A function, not a constant, since both the shell and its first page change with a restart.
 */
const ui = () => shell.pages[0]!;
/**
 * What is in rest is spread last and so replaces the defaults: with bridge 'cap' and an appId, the
 * call goes to the other registry on behalf of that app.
 */
const call = (name: string, args?: object, rest: object = {}) =>
  ui().invoke('registry:call', { bridge: 'platform', name, ...(args && { args }), ...rest });

test('the whole program starts, serves its page and closes', async () => {
  await start();
  assert.deepEqual(ui().loads, ['app://local/']);
  await new Promise(setImmediate);
  assert.deepEqual(await call('settings.get'), { ok: true, result: { theme: 'light', keepAwake: true } });
  // Both values differ from the defaults, so reading the defaults again at the end proves that the
  // settings were deleted.
  assert.deepEqual(await call('settings.update', { settings: { theme: 'dark', keepAwake: false } }), {
    ok: true,
    result: {},
  });
  assert.deepEqual(await call('accounts.list'), { ok: true, result: { accounts: [], storageAvailable: true } });
  assert.deepEqual(await call('chat.models'), { ok: true, result: { default: null, connections: [] } });
  const chat = { bridge: 'cap', appId: 'chat' };
  assert.partialDeepStrictEqual(await call('clock.now', { timeZone: 'UTC' }, chat), { ok: true });
  const log = () => readFileSync(join(userData, 'logs', 'app.log'), 'utf8');
  const begin = /window created, IPC handlers registered/;
  assert.match(log(), begin);
  assert.deepEqual(await call('data.deleteAll'), { ok: true, result: {} });
  // The log is read anew at each call; the line from the start is gone because the deletion covers
  // the logs too.
  assert.doesNotMatch(log(), begin);
  assert.equal(shell.session('persist:browse').renewals, 1, 'the user is signed out of all sites');
  assert.deepEqual(await call('settings.get'), { ok: true, result: { theme: 'light', keepAwake: true } });

  await quit();
  assert.equal(shell.windows[0]?.isDestroyed, true);
  assert.doesNotMatch(log(), /"level":"error"/);
});

test('an app from an archive stays until everything is deleted, those of the program longer', async () => {
  const archive = join(userData, 'notes.zip');
  const manifest = { name: 'manifest.json', body: JSON.stringify(testDefinition()) };
  writeFileSync(archive, testZip([manifest, { name: 'view.js' }]));
  const result = async (name: string, args?: object) => ((await call(name, args)) as { result: unknown }).result;
  const apps = async () => {
    const list = (await result('app.list')) as { apps: AppSummary[] };
    return list.apps.map(({ id, state, views }) => `${id} is ${state} with ${views[0]?.runtime}`);
  };
  const ofProgram = ['profile is ready with trusted-ui', 'schedules is ready with trusted-ui'];
  shell.secrets.state = 'unavailable';
  shell.boxes.chooseFiles = () => [archive];
  await start();
  assert.deepEqual(await apps(), ofProgram);
  const { preview } = (await result('app.preview')) as { preview: InstallPreview };
  // The token ties the installation to the archive that was just previewed.
  await result('app.install', { token: preview.token });

  await quit();
  // The same folders let the new shell find the data of the first. The state of its secrets is its
  // own and has to be set again.
  shell = createMemoryShell({ isPackaged: true, folders: shell.app.folders });
  shell.secrets.state = 'unavailable';
  await start();
  assert.deepEqual(await apps(), [...ofProgram, 'notes is ready with sandbox']);
  const { viewId } = (await result('app.open', { appId: 'schedules', view: 'main' })) as ViewDescriptor;
  const schedules = { ok: true, result: { schedules: [], nextCursor: null } };
  assert.deepEqual(await call('scheduleAdmin.list', {}, { viewId }), schedules);

  await result('data.deleteAll');
  assert.deepEqual(await apps(), ofProgram);
  // The view was open before the deletion, but its id no longer gives any rights after it.
  assert.deepEqual(await call('scheduleAdmin.list', {}, { viewId }), { ok: false, code: 'unauthorized' });
});

test('a deletion of all data that the end of the program cuts off is finished at the next start', async () => {
  shell.secrets.state = 'unavailable';
  await start();
  await call('settings.update', { settings: { theme: 'dark', keepAwake: false } });
  // Deliberately not awaited, so that the quit comes while the deletion is under way.
  void call('data.deleteAll');
  await quit();
  shell = createMemoryShell({ isPackaged: true, folders: shell.app.folders });
  shell.secrets.state = 'unavailable';
  await start();
  assert.deepEqual(await call('settings.get'), { ok: true, result: { theme: 'light', keepAwake: true } });
});

test('an error of a page is logged without the values of the profile', async () => {
  // The block closes the databases before the program opens the same files.
  {
    using files = openDatabases(userData);
    const db = files.zivra.get();
    const profile = profileRepo.ensureProfileExists(db);
    const fields = profile.fields.map((it) => (it.label === 'First Name' ? { ...it, value: 'Ada' } : it));
    const edit = { profile: { ...profile, fields }, expectedVersion: 0, requestKey: 'a' };
    profileRepo.updateProfile(db, edit, new Date());
  }
  await start();
  await ui().say('renderer:error', { message: 'no room for Ada' });
  await quit();
  // Read after the quit, when the log has been closed and holds all its lines.
  const log = readFileSync(join(userData, 'logs', 'app.log'), 'utf8');
  assert.match(log, /no room for __PII_FIRST_NAME__/);
  assert.doesNotMatch(log, /Ada/);
});

/**
 * One case for each failure that compose has its own words for: damaged, protected and newer. Each
 * harms the file of a program that has quit, and names the advice that the box must give.
 */
const lastingFailures: { name: string; harm: (path: string) => void; says: RegExp }[] = [
  { name: 'is damaged', harm: (path) => writeFileSync(path, 'x'.repeat(5_000)), says: /is damaged .* from a backup/ },
  {
    name: 'cannot be opened',
    harm(path) {
      // A link into a folder that does not exist can be neither opened nor created.
      rmSync(path);
      symlinkSync('/nowhere/chat.db', path);
    },
    says: /cannot be written\. Make the folder .* writable/,
  },
  {
    name: 'a newer version has written',
    // SQLite keeps this number in the file itself, and exec returns the database, so close can
    // follow in the chain.
    harm: (path) => void new Database(path).exec('PRAGMA user_version = 999').close(),
    says: /comes from a newer version/,
  },
];
for (const { name, harm, says } of lastingFailures) {
  test(`a file that ${name} ends the start with a box that tells what to do`, async () => {
    shell.secrets.state = 'unavailable';
    await start();
    const path = join(userData, 'data', 'chat.db');
    await quit();
    harm(path);
    // Looks at the link itself, because following the one that leads nowhere would throw. The size
    // is compared again at the end, to show that the failed start has not replaced the file.
    const { size } = lstatSync(path);

    const { folders } = shell.app;
    shell = createMemoryShell({ isPackaged: true, folders });
    shell.secrets.state = 'unavailable';
    await start();
    assert.equal(shell.app.exitCode, 1);
    assert.deepEqual(
      shell.boxes.errors.map(({ title }) => title),
      ['Zivra could not start'],
    );
    assert.match(shell.boxes.errors[0]!.text, says);
    // The databases open before the modules are installed, so no window was ever made.
    assert.equal(shell.windows.length, 0);
    assert.equal(lstatSync(path).size, size);
  });
}

test('a start that fails late waits with its window gone until the user has read why', async () => {
  // Destroying the last window would quit the program through this listener and take the error box
  // with it, unless the failing start holds the quit back.
  shell.app.on('allWindowsClosed', () => shell.app.quit());
  const handle = shell.ipc.handle.bind(shell.ipc);
  // Only this channel fails, and it is registered when the window already exists, which makes the
  // failure a late one.
  shell.ipc.handle = (channel, handler) => {
    if (channel === 'registry:call') throw new StartError('Something is missing. Bring it.');
    return handle(channel, handler);
  };
  const shown = Promise.withResolvers<string>();
  const read = Promise.withResolvers<void>();
  // The box stays open until the test resolves its promise, as it would for a user who is still
  // reading.
  shell.boxes.error = (_title, text) => {
    shown.resolve(text);
    return read.promise;
  };
  const started = start();
  assert.equal(await shown.promise, 'Something is missing. Bring it.');
  assert.equal(shell.windows[0]?.isDestroyed, true);
  // Leaves time for a premature quit to show itself.
  await new Promise((resolve) => setTimeout(resolve, 20));
  assert.equal(shell.app.exitCode, null);
  read.resolve();
  await started;
  assert.equal(shell.app.exitCode, 1);
});

test('a quit during the start is no failure', async () => {
  const started = start();
  // Calling start has already run compose up to its first wait, so the quit guard is in place.
  // What fails from here on joins the quit that is under way: no box, and exit code 0.
  shell.app.quit();
  shell.createWindow = () => {
    throw new Error('the engine is gone');
  };
  await started;
  assert.deepEqual(shell.boxes.errors, []);
  assert.equal(shell.app.exitCode, 0);
});

test('the self-test of the connector builds nothing', async () => {
  process.env.ZIVRA_CONNECTOR_SELFTEST = '1';
  try {
    await start();
  } finally {
    // The variable belongs to the whole process, and any later start would take the same short
    // way.
    delete process.env.ZIVRA_CONNECTOR_SELFTEST;
  }
  assert.equal(existsSync(join(userData, 'data')), false);
});
