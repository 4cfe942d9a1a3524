/*
 * Runs the app twice on the same data folder and cuts off a phone that is in the middle of its
 * requests, first by quitting and then by deleting everything. The first run signs in through a
 * printed link, opened in a headless browser, and pairs the phone. The second needs neither, since
 * it finds what the first has stored. Both times the phone must learn of the end and the program
 * must exit with code 0.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { findChromium } from '../src/shell/chromium/engine/find-chromium.mjs';
import { TestKeyring } from '../src/shell/chromium/testing/keyring.ts';
import { startApp } from './driver/index.ts';
import { Phone, type StreamMessage } from './phone-link/phone.ts';
import { Relay } from './phone-link/relay.ts';

test('a user signs in by a link, and a busy phone is served until the program quits or everything is deleted', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-'));
  // Runs after the test function has ended, when the relay and the keyring are already disposed
  // of. The retries are for files still in use.
  t.after(() => rm(folder, { recursive: true, maxRetries: 5 }));
  await using keyring = new TestKeyring();
  await using relay = await Relay.start();
  const options = {
    mode: 'dev',
    userData: join(folder, 'program'),
    env: {
      DBUS_SESSION_BUS_ADDRESS: await keyring.start('unlocked'),
      ...{ ZIVRA_AUTO_CONFIRM: '1', ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url },
    },
  } as const;
  // The watch belongs to the page, so each start has to set it up anew before `isConnected` can
  // see a state.
  const start = async () => {
    const app = await startApp(options);
    const page = await app.view('http://localhost:');
    const call = (entry: string, args = {}) =>
      page.evaluate(`platform.call(${JSON.stringify(entry)}, ${JSON.stringify(args)})`);
    await page.evaluate(`platform.watch('remote.status', {}, (it) => { globalThis.remote = it; }, () => {})`);
    const isConnected = () => page.waitFor(`globalThis.remote?.state === 'connected'`);
    return { app, page, call, isConnected };
  };

  const first = await start();
  await first.call('remote.signIn', { email: 'ada@example.com' });
  const link = await printedLink(first.app);
  // Opens the link in a profile of its own inside the test folder. `--dump-dom` prints the loaded
  // page, so its text can be checked; a failing browser rejects.
  const { stdout } = await promisify(execFile)(findChromium()!, [
    ...['--headless', '--no-sandbox', `--user-data-dir=${join(folder, 'browser')}`, '--dump-dom', link],
  ]);
  assert.match(stdout, /You can close this tab and return to Zivra\./);
  await first.isConnected();
  const phone = new Phone();
  await first.call('remote.startPairing');
  const code: string = await first.page.evaluate('remote.pairing.code');
  assert.equal(await phone.pair(code, relay.url), 'approved');
  await keepBusy(phone);
  assert.equal(await first.app.stop(), 0);
  assert.match(await phone.ended(), /./);
  const log = first.app.log();
  assert.match(log, /pairing: approved/);
  // The pairing code is JSON, and its secret part must stay out of the log, as must the address
  // and the link.
  for (const secret of ['ada@example.com', link, JSON.parse(code).secret]) assert.ok(!log.includes(secret));
  // A request served after the database has closed would show here, as an attempt to open it or as
  // a warning. If the closing was never logged, there is no second part and the check fails.
  const [, afterClosing] = log.split('zivra.db closed');
  assert.doesNotMatch(afterClosing!, /opening|"level":"(?:warn|error)"/);

  const second = await start();
  await second.isConnected();
  await keepBusy(phone);
  // The deletion comes while requests are under way. The phone is then cut off and cannot open a
  // session again, though the program is still running.
  assert.deepEqual(await second.call('data.deleteAll'), { ok: true, result: {} });
  assert.match(await phone.ended(), /./);
  await assert.rejects(phone.open());
  assert.ok(!(await readdir(join(folder, 'program', 'ZIVRA Dev'))).includes('remote-access'));
  assert.equal(await second.app.stop(), 0);
});

/** Opens streams, and asks on and on until the desktop is gone. */
async function keepBusy(phone: Phone): Promise<void> {
  assert.equal((await phone.open()).type, 'session.ready');
  const opened = ['status.watch', 'activity.watch', 'access.state', 'conversations.watch'].map(async (name) => {
    const first = Promise.withResolvers<StreamMessage>();
    await phone.subscribe(name, {}, first.resolve);
    assert.partialDeepStrictEqual(await first.promise, { outcome: 'ok' }, name);
  });
  await Promise.all(opened);
  // Each answer leads to the next request, so a chain ends only when a request fails.
  const ask = async (): Promise<void> => {
    await phone.request('activity.list', {});
    return ask();
  };
  // Four chains keep up to four requests under way. Nobody waits for them, so the caller can go
  // on, and the failure that ends them must be caught here or it would count as an unhandled
  // rejection.
  for (let call = 0; call < 4; call++) ask().catch(() => {});
}

/**
 * Has no time limit of its own: it reads the output again every 10 ms until the link is there.
 */
async function printedLink(app: { output: string }): Promise<string> {
  for (;;) {
    const [, link] = app.output.match(/To turn on remote access, open (\S+)/) ?? [];
    if (link) return link;
    await sleep(10);
  }
}
