/*
 * Runs `startEngine` with Chromium, or with shell scripts in its place, and checks its error
 * messages, how it recovers a lost or outdated host page, and that closed views leave nothing
 * behind. Most tests copy a ready profile into a temporary folder, change one thing in it and
 * start through `startIn`. The note `host-page.json` says which host page the program expects,
 * while the engine keeps its own record; several tests make the two disagree.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { StartError } from '../../../shared/start-error.ts';
import { copyReadyProfile, startTestEngine, until } from '../testing/engine.ts';
import { WindowPlace } from '../window/places.ts';
import { type Engine, type EngineOptions, startEngine } from './engine.ts';
import { HOST_VERSION, START_HOST } from './host-server.ts';

/**
 * The variable lets the tests run with another Chromium than the one on the path.
 */
const chromium = process.env.ZIVRA_CHROMIUM ?? 'chromium';

/**
 * The scripts take the engine's place. The last one writes its answer to descriptor 4 unasked,
 * ended by a zero byte as the protocol wants it. Its id 2 fits only while the version is asked for
 * by the second command, so another order of the first commands in `startEngine` breaks this case.
 */
const broken: { name: string; program: string; message: RegExp }[] = [
  { name: 'one that ends at once', program: 'exit 3', message: /does not start\. Try whether it opens by itself/ },
  { name: 'one that never answers', program: 'exec sleep 60', message: /not ready within 0\.5 seconds\. Close other/ },
  {
    name: 'one that is too old',
    program: `printf '{"id":2,"result":{"product":"Chrome/90.1"}}\\0' >&4; exec sleep 60`,
    message: /Chromium 90 is too old\. Update it/,
  },
];

for (const { name, program, message } of broken) {
  test(`an engine that does not do: ${name}`, async () => {
    const folder = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
    const executable = join(folder, 'chromium');
    await writeFile(executable, `#!/bin/sh\n${program}\n`);
    await chmod(executable, 0o755);
    // The limit of 500 ms is what the second message gives as 0.5 seconds.
    const options = { executable, profile: join(folder, 'profile'), name: 'Test', headless: true, startLimitMs: 500 };
    await assert.rejects(startEngine(options), (error) => error instanceof StartError && message.test(error.message));
    await rm(folder, { recursive: true });
  });
}

test('a profile that cannot be written is named', async () => {
  // /dev/null is no folder, so nothing can be created below it, whoever runs the test. The
  // executable is not reached.
  const options = { executable: 'true', profile: '/dev/null/profile', name: 'Test', headless: true };
  await assert.rejects(startEngine(options), /The folder \/dev\/null\/profile cannot be written\. Make it writable/);
});

test('a full disk is named', async (t) => {
  const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  t.after(() => rm(profile, { recursive: true }));
  // Leaves 100 blocks of 4096 bytes, about 0.4 MB.
  const { mock } = t.mock.method(fs, 'statfsSync', () => ({ bavail: 100, bsize: 4096 }));
  // Modules that import `statfsSync` by name see the mock only after this call, and the real
  // function again only after the second one.
  syncBuiltinESMExports();
  // The space is checked before `startEngine` first waits, so the mock can be taken back while the
  // promise is still open.
  const start = startEngine({ executable: 'true', profile, name: 'Test', headless: true });
  mock.restore();
  syncBuiltinESMExports();
  await assert.rejects(start, /The disk that holds .+ is full\. Free some space/);
});

/** In a profile that outlives it, on a machine that may be busy. */
async function startIn(profile: string, options: Partial<EngineOptions> = {}): Promise<Engine> {
  return startEngine({
    executable: chromium,
    profile,
    name: 'Test',
    headless: true,
    startLimitMs: 110_000,
    // A window that closes unexpectedly fails the test. Tests in which it has to go pass their own
    // function.
    onClosed: () => assert.fail('nobody has closed the window'),
    ...options,
  });
}

/**
 * The first case spoils only the note, so the engine still has the page and its data. The second
 * keeps the note and takes the engine's record away, and the stored data counts as lost.
 */
const losses: { name: string; damage: (profile: string) => Promise<void>; hasLostData: boolean }[] = [
  {
    name: 'the profile names another one',
    damage: (profile) => {
      // It has the current version, so the wrong identity is what is tested and not an outdated
      // page.
      const other = { origin: 'isolated-app://other/', appId: 'a'.repeat(32), version: HOST_VERSION };
      return writeFile(join(profile, 'host-page.json'), JSON.stringify(other));
    },
    hasLostData: false,
  },
  {
    name: 'the engine has lost it',
    // Without this folder the engine no longer knows the installed page, though the note still
    // names it.
    damage: (profile) => rm(join(profile, 'Default', 'Sync Data'), { recursive: true }),
    hasLostData: true,
  },
];

for (const { name, damage, hasLostData } of losses) {
  test(`the host page is there again after ${name}`, async (t) => {
    const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
    // Processes of an ending engine may still write here, and the retries get past that.
    t.after(() => rm(profile, { recursive: true, force: true, maxRetries: 10 }));
    await copyReadyProfile(profile);
    await damage(profile);
    const engine = await startIn(profile);
    t.after(() => engine.close());
    assert.equal(engine.hasLostData, hasLostData);
  });
}

for (const [name, value] of [
  ['LANG', 'C'],
  ['LC_ALL', 'de_XX.UTF-8'], // not installed anywhere
] as const) {
  test(`the profile's folder may have any letter with ${name}=${value}`, async (t) => {
    const folder = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
    t.after(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
    // All three are taken out, so that the one variable under test decides the locale; LC_ALL
    // would otherwise override LANG.
    const { LANG: _, LC_ALL: __, LC_CTYPE: ___, ...env } = process.env;
    t.mock.property(process, 'env', { ...env, [name]: value });
    // The ë lies outside ASCII, so the path depends on the locale's encoding.
    const profile = join(folder, 'Zoë');
    await copyReadyProfile(profile);
    // There is nothing to compare: the test passes when the start does not reject.
    await (await startIn(profile)).close();
  });
}

test('a host page that the user has uninstalled is installed again without waiting for it', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  t.after(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  const profile = join(folder, 'profile');
  await copyReadyProfile(profile);
  const first = await startIn(profile, { onClosed() {} }); // the window goes with its page
  const { origin, appId } = JSON.parse(await readFile(join(profile, 'host-page.json'), 'utf8'));
  // This goes past the program, so the note keeps naming an app that the engine no longer has.
  await first.protocol.send('PWA.uninstall', { manifestId: origin });
  await first.close();
  const executable = join(folder, 'chromium');
  // With the old app id the script ends at once, and a start that tried it would be rejected. The
  // test therefore passes only if the loss is noticed without that attempt. All other runs go to
  // the real engine.
  await writeFile(executable, `#!/bin/sh\ncase "$*" in *--app-id=${appId}*) ;; *) exec '${chromium}' "$@";; esac\n`);
  await chmod(executable, 0o755);

  const engine = await startIn(profile, { executable });
  t.after(() => engine.close());
  assert.equal(engine.hasLostData, true);
});

test('an older host page is brought up to date and keeps what its views have stored', async (t) => {
  const profile = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  t.after(() => rm(profile, { recursive: true, force: true, maxRetries: 10 }));

  /** In a view, after whatever the script has stored in it. */
  async function readStored({ protocol, ...engine }: Engine, script = ''): Promise<unknown> {
    const place = new WindowPlace(
      { protocol, ...engine },
      { partition: 'persist:a', startPage: `http://${START_HOST}/` },
    );
    const { sessionId } = await place.open();
    // Without a script this begins with an empty statement, which is valid. The value is that of
    // the last expression.
    const expression = `${script}; document.cookie + localStorage.b`;
    return (await protocol.send('Runtime.evaluate', { expression }, sessionId)).result.value;
  }
  const old = await startIn(profile, { hostVersion: '1.0.0' });
  // Only a cookie with an age outlives the engine; one without it would be gone after the restart
  // in any case.
  await readStored(old, 'document.cookie = "a=1; max-age=9999"; localStorage.b = 2');
  await old.close();
  const note = join(profile, 'host-page.json');
  const { origin, appId } = JSON.parse(await readFile(note, 'utf8'));
  await writeFile(note, JSON.stringify({ origin, appId })); // as it was when the page had no versions

  const engine = await startIn(profile);
  t.after(() => engine.close());
  // The cookie "a=1" followed by the stored "2".
  assert.equal(await readStored(engine), 'a=12');
  const { protocol } = engine;
  // The engine's own page is asked for the installed version, since the note only tells what the
  // program has written down.
  const { targetId } = await protocol.send('Target.createTarget', { url: 'chrome://iwa-dev/' });
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  const expression = `import('chrome://iwa-dev/iwa_dev.mojom-webui.js')
    .then(({ browserProxyFactory }) => browserProxyFactory.getInstance().handler.getInstalledAppsInfo())
    .then(({ apps }) => apps[0].installedVersion)`;
  const command = { expression, awaitPromise: true };
  assert.equal((await protocol.send('Runtime.evaluate', command, sessionId)).result.value, HOST_VERSION);
});

test('an engine that ends while it updates the host page goes on with the old one', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-engine-'));
  t.after(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  const profile = join(folder, 'profile');
  await copyReadyProfile(profile);
  const note = join(profile, 'host-page.json');
  // Only the note is made older, which is enough for the start to begin an update.
  const old = JSON.stringify({ ...JSON.parse(await readFile(note, 'utf8')), version: '1.0.0' });
  await writeFile(note, old);
  const executable = join(folder, 'chromium');
  // Runs without an app id end at once, among them the one that would update the page. Opening the
  // window still reaches the real engine.
  await writeFile(executable, `#!/bin/sh\ncase "$*" in *--app-id=*) exec '${chromium}' "$@";; esac\n`);
  await chmod(executable, 0o755);

  const engine = await startIn(profile, { executable });
  t.after(() => engine.close());
  assert.equal(engine.hasLostData, false);
  assert.equal(await readFile(note, 'utf8'), old); // so the next start tries again
});

test('20 views come and go, and nothing of them stays', async (t) => {
  const { protocol, openPlace, close } = await startTestEngine();
  t.after(close);
  await openPlace('memory').open(); // the others share its process
  // The empty filter entry matches targets of every type, also those that the engine leaves out by
  // default.
  const targets = async () => (await protocol.send('Target.getTargets', { filter: [{}] })).targetInfos.length;
  const before = await targets();
  // The second ten begin when the first ten are closed, so what a view leaves behind would add up
  // over both rounds.
  for (let round = 0; round < 2; round++) {
    const places = Array.from({ length: 10 }, () => openPlace('memory'));
    await Promise.all(places.map((place) => place.open()));
    // Proves that the count sees views at all; without it, the comparison at the end could pass
    // for nothing.
    if (round === 0) assert.ok((await targets()) >= before + 10);
    await Promise.all(places.map((place) => place.close()));
  }
  // The engine may drop targets a little after `close` has resolved, so the count is polled until
  // it is exactly the old one.
  await until(async () => (await targets()) === before);
});
