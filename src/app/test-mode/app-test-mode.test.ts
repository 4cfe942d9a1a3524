/*
 * Drives the composed program through the channels of a page, and checks what comes back or what
 * the databases then hold. `start` composes the program on a memory shell with a temporary data
 * folder of its own, so the tests share no stored data. Work that goes on after a call has
 * returned is awaited by asking for the state until it fits, with no limit here on the number of
 * tries. The folder is removed once the program has exited.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { testDefinition, testZip } from '../../platform/app-host/testing.ts';
import { openConnection, readAllTables } from '../../platform/db/index.ts';
import type { RemoteAccessStatus } from '../../shared/platform-contracts/remote-access.ts';
import type { ConversationView } from '../../shared/sdk/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { compose } from '../compose.ts';
import { dataFile } from '../start/platform-wiring.ts';

/**
 * Some of the channels that test mode adds, for the test of builds that must not have them.
 */
const CHANNELS = ['reset_test_data', 'emit_test_event', 'test_chat_send', 'test_chat_main', 'test_chat_get'];

async function start(t: { after(run: () => unknown): void }, { testMode = true, isPackaged = false } = {}) {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-test-mode-'));
  const shell = createMemoryShell({ isPackaged, folders: { userData, temp: tmpdir(), crashes: userData } });
  // Quitting is only asked for here; the exit code stays null until the program has ended, so each
  // round gives pending work a turn.
  const quit = async () => {
    shell.app.quit();
    while (shell.app.exitCode === null) await new Promise(setImmediate);
  };
  t.after(async () => {
    await quit();
    rmSync(userData, { recursive: true });
  });
  await compose({ shell, testMode, isDev: !isPackaged, appRoot: process.cwd() });
  const page = shell.pages[0]!;
  const call = (name: string, args: object = {}) => page.invoke('registry:call', { bridge: 'platform', name, args });
  const read = (file: string) => {
    // Reads through a second connection while the program runs, opened and closed per read, so
    // that none is left open when the folder is removed.
    const db = openConnection(dataFile(userData, file), null);
    try {
      return readAllTables(db);
    } finally {
      db.close();
    }
  };
  return { shell, page, call, read };
}

test('a reset brings all data back to the same seed, as often as it runs', async (t) => {
  const { page, call, read } = await start(t);
  // One text per table, such as `notes 3` for a table `notes` with three rows, so one comparison
  // covers the row counts of the whole database.
  const sizes = () => Object.entries(read('apps.db')).map(([table, rows]) => `${table} ${rows.length}`);
  const shipped = sizes();
  // Both values differ from those expected after the reset, so the check cannot pass on settings
  // that were left alone.
  await call('settings.update', { settings: { theme: 'dark', keepAwake: false } });
  await page.invoke('reset_test_data');
  const { settings, profile_fields, user_profiles } = read('zivra.db');
  assert.deepEqual([profile_fields?.length, user_profiles?.length], [31, 1]);
  assert.deepEqual(await call('settings.get'), { ok: true, result: { theme: 'light', keepAwake: true } });

  await page.invoke('reset_test_data');
  const again = read('zivra.db');
  // Compares whole rows, not counts: ids or times made anew at each reset would fail here.
  assert.deepEqual([again.profile_fields, again.user_profiles], [profile_fields, user_profiles]);
  assert.deepEqual(again.settings, settings);
  assert.deepEqual(sizes(), shipped, 'the guides and skills are there again');
});

test('messages are answered offline, and a reset in the middle of an answer leaves nothing of it', async (t) => {
  const { page } = await start(t);
  const send = async (text: string, id?: string) => {
    const sent = (await page.invoke('test_chat_send', text, ...(id ? [id] : []))) as { conversationId: string };
    return sent.conversationId;
  };
  const view = (id: string) => page.invoke('test_chat_get', id) as Promise<ConversationView>;
  const answered = async (id: string) => {
    // The send returns before the answer is complete, so the view is read every 20 ms until the
    // conversation is idle.
    while ((await view(id)).state !== 'idle') await new Promise((resolve) => setTimeout(resolve, 20));
    const { title, messages } = await view(id);
    return { title, texts: messages.map(({ text }) => text) };
  };

  const main = await page.invoke('test_chat_main');
  const first = await send('hello');
  assert.deepEqual(await answered(first), { title: 'hello', texts: ['hello', 'Echo: hello'] });

  // Not awaited to its end: the reset is to come while this answer is still under way.
  await send('again', first);
  await page.invoke('reset_test_data');
  await assert.rejects(view(first));
  assert.notEqual(await page.invoke('test_chat_main'), main);
  assert.deepEqual(await answered(await send('anew')), { title: 'anew', texts: ['anew', 'Echo: anew'] });
});

test('the assistant runs the scripts of an app, if the user lets it', async (t) => {
  const { shell, page, call } = await start(t);
  const archive = join(shell.app.folders.userData, 'app.zip');
  const schema = { type: 'object' as const, properties: {}, required: [], additionalProperties: false as const };
  const script = { name: 'progress', entry: 'progress.js', inputSchema: schema, resultSchema: schema };
  const manifest = testDefinition({ id: 'platform-test', views: [], scripts: [script] });
  writeFileSync(archive, testZip([{ name: 'manifest.json', body: JSON.stringify(manifest) }, { name: script.entry }]));
  shell.boxes.chooseFiles = () => [archive];
  const { result } = (await call('app.preview')) as { result: { preview: { token: string } } };
  await call('app.install', { token: result.preview.token });

  const answerTo = async (text: string) => {
    const { conversationId } = (await page.invoke('test_chat_send', text)) as { conversationId: string };
    for (;;) {
      const { state, messages } = (await page.invoke('test_chat_get', conversationId)) as ConversationView;
      if (state === 'idle') return messages.at(-1)!.text;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  };
  const text = 'Run the mini app progress check.';
  // The same text fails before access is given and succeeds after it, so the level is what makes
  // the difference.
  assert.match(await answerTo(text), /^Failed: /);
  const watch = { bridge: 'platform', name: 'access.state', args: {}, id: 'state' };
  // The version read here goes along as `expectedVersion`, so the level is set on the policy that
  // was just seen.
  const watched = (await page.invoke('registry:watch', watch)) as { result: { policyVersion: number } };
  const level = { appId: 'chat', connectionId: 'scripts:platform-test', level: 'allow' };
  await call('access.setLevel', { ...level, expectedVersion: watched.result.policyVersion, requestKey: randomUUID() });
  assert.equal(await answerTo(text), 'Started the mini app progress check.');
});

test('a played phone pairs and is served until it is removed', async (t) => {
  const { page, call } = await start(t);
  const status = async (isReached: (status: RemoteAccessStatus) => unknown): Promise<RemoteAccessStatus> => {
    for (;;) {
      // A new id for each try makes it a watch of its own, whose first result is the status at
      // that moment.
      const watch = { bridge: 'platform', name: 'remote.status', args: {}, id: randomUUID() };
      const { result } = (await page.invoke('registry:watch', watch)) as { result: RemoteAccessStatus };
      if (isReached(result)) return result;
      await new Promise(setImmediate);
    }
  };
  const inbox = () => page.invoke('test_remote_access_phone_inbox') as Promise<{ type: string; requestId?: string }[]>;
  const ask = () =>
    page.invoke('test_remote_access_phone_request', { type: 'request', action: 'status.read', args: {} });

  await assert.rejects(page.invoke('test_remote_access_pair_phone'));
  await page.invoke('set_native_ui_response', 'remoteAccessEnable', 'enable');
  await page.invoke('set_native_ui_response', 'remoteAccessPairing', 'approve');
  await call('remote.signIn', { email: 'ada@example.com' });
  await status(({ state }) => state === 'connected');
  await call('remote.startPairing');
  const { fingerprint } = (await page.invoke('test_remote_access_pair_phone')) as { fingerprint: string };
  const { phones } = await status((it) => it.phones[0]?.setup === 'complete');
  assert.deepEqual(
    phones.map(({ id }) => id),
    [fingerprint],
  );

  // The phone is paired but not connected yet, so its request is rejected.
  await assert.rejects(ask());
  await page.invoke('test_remote_access_connect_phone');
  const requestId = await ask();
  // The request gives back an id, not the result, which arrives in the inbox under that id.
  while (!(await inbox()).some((it) => it.type === 'result' && it.requestId === requestId));
  await call('remote.removePhone', { id: fingerprint });
  // Counted after the removal: the next request must add nothing to the inbox, even once the phone
  // is gone from the status.
  const { length } = await inbox();
  await ask();
  await status((it) => it.phones.length === 0);
  assert.equal((await inbox()).length, length);

  await page.invoke('test_remote_access_reset');
  assert.deepEqual(await page.invoke('test_remote_access_sent'), []);
  await status(({ state }) => state === 'off');
});

test('only a demo starts with a profile', async (t) => {
  t.after(() => delete process.env.ZIVRA_DEMO);
  const rows = [];
  for (const demo of ['', '1']) {
    // Set before `start`, since the seed depends on it; the value 1 gives the 31 profile fields.
    process.env.ZIVRA_DEMO = demo;
    const { read } = await start(t);
    rows.push(read('zivra.db').profile_fields?.length);
  }
  assert.deepEqual(rows, [0, 31]);
});

// Each case changes one default of `start`. The second leaves `testMode` true, so a packaged build
// has no test channels even when they are asked for.
for (const build of [{ testMode: false }, { isPackaged: true }]) {
  test(`no test channel exists with ${JSON.stringify(build)}`, async (t) => {
    const { page } = await start(t, build);
    for (const channel of CHANNELS) await assert.rejects(page.invoke(channel));
  });
}
