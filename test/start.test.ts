import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { runApp, startApp } from './driver/index.ts';

const ways = [
  { mode: 'start', page: 'app://local/' },
  { mode: 'dev', page: 'http://localhost:' },
  { mode: 'demo', page: 'http://localhost:' },
] as const;

for (const { mode, page } of ways) {
  test(`${mode} shows the first page and leaves nothing behind`, async () => {
    // The environment of a plain start must not make a test of it.
    await using app = await startApp({ mode, env: mode === 'start' ? { ZIVRA_TEST_MODE: '1' } : {} });
    const view = await app.view(page);
    assert.equal(await view.waitFor('document.querySelector("h1")?.textContent'), 'Zivra');
    assert.equal(await app.stop(), 0);
  });
}

test('a killed program takes its engine along, and the next start has its data', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  await using first = await startApp({ mode: 'start', userData });
  await (await first.view('app://local/')).evaluate('localStorage.setItem("kept", "yes")');
  await first.stop('SIGKILL');

  await using second = await startApp({ mode: 'start', userData });
  assert.equal(await (await second.view('app://local/')).waitFor('localStorage.getItem("kept")'), 'yes');

  const third = await runApp({ mode: 'start', userData });
  assert.equal(third.code, 0);
  assert.match(third.output, /running already/);
  assert.equal(await second.stop(), 0);
  await rm(userData, { recursive: true });
});

test('ending npm ends the program', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-'));
  const socket = join(userData, 'driver.sock');
  const env = { ...process.env, DISPLAY: undefined, WAYLAND_DISPLAY: undefined, XDG_CONFIG_HOME: userData };
  const npm = spawn('npm', ['start', '--', `--driver=${socket}`], { env, stdio: 'ignore' });
  while (!existsSync(socket)) await sleep(50);
  npm.kill();
  while (existsSync(socket)) await sleep(50); // the program takes it along
  await rm(userData, { recursive: true, maxRetries: 5 });
});

test('a killed engine ends the program, which says so', async () => {
  await using app = await startApp({ mode: 'start' });
  await app.view('app://local/');
  const { processInfo } = await app.engine('SystemInfo.getProcessInfo');
  process.kill(processInfo.find(({ type }: { type: string }) => type === 'browser').id, 'SIGKILL');
  assert.notEqual(await app.exited, 0);
  assert.match(app.output, /Chromium .* has ended unexpectedly/);
  await app.stop();
});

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
    assert.doesNotMatch(output, /^ +at /m);
  });
}
