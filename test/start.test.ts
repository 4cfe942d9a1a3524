/*
 * Runs the whole program as a process and checks how it starts, ends and fails. Programs that the
 * tests drive come from startApp, and those that should end by themselves come from runApp, which
 * gives the exit code and the output. Npm and the start on a full disk are spawned directly, since
 * there the surrounding process is part of what is tested. Tests that need a folder make a
 * temporary one, and it may only be removed once no program uses it.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, globSync, readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { packagedNode, program, root } from '../scripts/set-up.mjs';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { type App, runApp, startApp } from './driver/index.ts';

/**
 * The port of the development server is not known beforehand, so its address stops at the colon.
 */
const ways = [
  { mode: 'start', page: 'app://local/' },
  { mode: 'dev', page: 'http://localhost:' },
  { mode: 'demo', page: 'http://localhost:' },
] as const;

for (const { mode, page } of ways) {
  test(`${mode} shows the first page and leaves nothing behind`, async () => {
    // The user's environment must not make a test of a plain start, nor load its pages from a port.
    const env = { ZIVRA_TEST_MODE: '1', NODE_ENV: 'development' };
    await using app = await startApp({ mode, ...(mode === 'start' && { env }) });
    const view = await app.view(page);
    // The development server bundles the packages first.
    assert.ok(await view.waitFor('document.querySelector("#root")?.textContent', 60_000));
    assert.equal(await app.stop(), 0);
  });
}

test('a killed program takes its engine along, and the next start has its data', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  await using first = await startApp({ mode: 'start', userData });
  await (await first.view('app://local/')).evaluate('localStorage.setItem("kept", "yes")');
  // SIGKILL cannot be caught, so the program gets no chance to store or tidy up anything. What the
  // second start finds must already have been on the disk.
  await first.stop('SIGKILL');

  await using second = await startApp({ mode: 'start', userData });
  assert.equal(await (await second.view('app://local/')).waitFor('localStorage.getItem("kept")'), 'yes');

  // The second program still holds this folder, so the third start must step back with a message
  // and without an error code.
  const third = await runApp({ mode: 'start', userData });
  assert.equal(third.code, 0);
  assert.match(third.output, /running already/);
  // The self-test stands beside the running program.
  const selftest = await runApp({ mode: 'start', userData, env: { ZIVRA_CONNECTOR_SELFTEST: '1' } });
  // Compares the whole output, so a single further line, such as a warning, fails the test.
  assert.deepEqual(selftest, { code: 0, output: 'connector-selftest: ok\n' });
  assert.equal(await second.stop(), 0);
  await rm(userData, { recursive: true });
});

test('ending npm ends the program, without an error although it has just started', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  const socket = join(userData, 'driver.sock');
  // Node leaves out variables that are undefined, so the program sees no display of the machine.
  // The configuration folder makes its logs land where they are searched below.
  const env = { ...process.env, DISPLAY: undefined, WAYLAND_DISPLAY: undefined, XDG_CONFIG_HOME: userData };
  const npm = spawn('npm', ['start', '--', `--driver=${socket}`], { env, stdio: 'ignore' });
  // The socket is the first sign of life, so npm is ended at about the earliest moment at which
  // the program runs.
  while (!existsSync(socket)) await sleep(50);
  // Only npm gets the signal. That the program ends as well is what the next wait shows.
  npm.kill();
  while (existsSync(socket)) await sleep(50); // the program takes it along
  for (const log of globSync('*/logs/app.log', { cwd: userData })) {
    assert.doesNotMatch(readFileSync(join(userData, log), 'utf8'), /"level":"error"/);
  }
  // Tries again when the folder is not empty yet, because processes that are just ending may still
  // write to it.
  await rm(userData, { recursive: true, maxRetries: 5 });
});

const lostEngines: { name: string; lose: (app: App) => Promise<void> }[] = [
  {
    name: 'a killed engine',
    async lose(app) {
      // The engine lists its own processes, and the one of type browser is the main one that the
      // others depend on.
      const { processInfo } = await app.engine('SystemInfo.getProcessInfo');
      process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
    },
  },
  {
    name: 'a crash of the page that holds the window',
    lose: async (app) => void (await app.window()).send('Page.crash').catch(() => {}), // nobody is left to answer
  },
];
for (const { name, lose } of lostEngines) {
  test(`${name} ends the program, which says so`, async () => {
    await using app = await startApp({ mode: 'start' });
    await app.view('app://local/');
    await lose(app);
    // Waits for the program to end by itself, before anything here stops it.
    assert.notEqual(await app.exited, 0);
    assert.match(app.output, /Chromium .* has ended unexpectedly/);
    await app.stop();
  });
}

test('a window that is closed as soon as it shows ends the program, without a failure', {
  skip: process.platform !== 'linux',
}, async () => {
  const display = await openTestDisplay();
  let isRunning = true;
  const run = runApp({ mode: 'start', headless: false, env: { DISPLAY: display.name } }).finally(() => {
    isRunning = false;
  });
  // Nobody knows when the window will show, so closing is tried every 10 ms until the program has
  // ended. The flag is also set when the run fails, so the loop cannot go on for ever.
  while (isRunning) {
    await display.closeWindows();
    await sleep(10);
  }
  const { code, output } = await run;
  assert.equal(code, 0, output);
  display.end();
});

test('the user interface comes back when its process has crashed', async () => {
  await using app = await startApp({ mode: 'start' });
  const ui = await app.view('app://local/');
  // The mark lives in the global object of this document. Once it is missing while a heading is
  // there, a new document has taken over.
  await ui.waitFor('globalThis.isOld = Boolean(document.querySelector("h1"))');
  ui.send('Page.crash').catch(() => {}); // nobody is left to answer
  await ui.waitFor('!globalThis.isOld && document.querySelector("h1")');
});

/**
 * Nothing can be created below /dev/null, since it is a device and not a folder. The command true
 * exists but ends at once, without acting as an engine.
 */
const failures: { name: string; env: Record<string, string>; says: RegExp }[] = [
  { name: 'no engine', env: { ZIVRA_CHROMIUM: '/nowhere/chromium' }, says: /ZIVRA_CHROMIUM names \/nowhere\/chromium/ },
  { name: 'something else than an engine', env: { ZIVRA_CHROMIUM: 'true' }, says: /Chromium/ },
  {
    name: 'a folder that cannot be written',
    env: { XDG_CONFIG_HOME: '/dev/null' },
    says: /\/dev\/null\/ZIVRA cannot be written/,
  },
];
for (const { name, env, says } of failures) {
  test(`a start with ${name} ends with one clear sentence`, async () => {
    const { code, output } = await runApp({ mode: 'start', env });
    assert.notEqual(code, 0);
    assert.match(output, says);
    // Lines that begin with spaces and "at" are those of a stack trace, which the user should not
    // get to see.
    assert.doesNotMatch(output, /^ +at /m);
  });
}

/** In a process of its own, which sees a disk of one megabyte in this folder. */
const withSmallDisk = (folder: string, command: string[]) =>
  spawnSync('unshare', ['-rm', 'sh', '-c', 'mount -t tmpfs -o size=1m tmpfs "$0" && exec "$@"', folder, ...command], {
    encoding: 'utf8',
    cwd: root,
    env: { ...process.env, DISPLAY: undefined, WAYLAND_DISPLAY: undefined, XDG_CONFIG_HOME: folder },
  });

test('a start on a full disk says so', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-'));
  t.after(() => rm(folder, { recursive: true }));
  // Tries the mount with a command that does nothing else. If that fails, for want of rights or of
  // unshare itself, the test is skipped instead of blaming the program.
  if (withSmallDisk(folder, ['true']).status !== 0) return t.skip('this machine lets nobody mount a disk');
  // This call mounts a new, empty disk of its own, and the shell gives way to the program through
  // exec, so the status is the program's.
  const { status, stderr } = withSmallDisk(folder, [packagedNode, ...program]);
  assert.equal(status, 1, stderr);
  assert.match(stderr, /The disk that holds \S+ is full\. Free some space/);
});
