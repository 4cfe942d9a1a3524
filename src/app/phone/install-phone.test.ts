/*
 * Composes the whole program on an in-memory shell, pairs a played phone with it through test-only
 * calls, and lets that phone ask once for each listed stream and read. An answer must have the
 * outcome ok before the next question goes out. The order counts: sign-in, pairing, approval,
 * connection, then requests. Waiting is done by polling, so a step that never succeeds leaves the
 * test hanging instead of failing it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { REGISTRY_CHANNELS } from '../../shared/bridge/channels.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { compose } from '../compose.ts';

type Message = { type: string; requestId: string; outcome: string; data: Record<string, unknown>; error?: object };

const STREAMS = [
  ...['status.watch', 'app.watch', 'activity.watch', 'interactions.pending', 'access.state'],
  ...['conversations.watch', 'scheduleAdmin.watch'],
];
const READS = ['status.read', 'app.list', 'activity.list', 'chat.models'];

test('a paired phone is served by the services of the whole program', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-phone-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const shell = createMemoryShell({ folders: { userData, temp: tmpdir(), crashes: userData } });
  await compose({ shell, testMode: true, isDev: true, appRoot: process.cwd() });
  const page = shell.pages[0]!;
  const call = (name: string, args = {}) => page.invoke(REGISTRY_CHANNELS.call, { bridge: 'platform', name, args });
  /** Tries until it can be done. */
  const eventually = async <Value>(run: () => Promise<Value>): Promise<Value> => {
    // Any failure is swallowed and tried again after 5 ms, so this suits only steps that fail for
    // a while.
    for (;;) {
      try {
        return await run();
      } catch {
        await sleep(5);
      }
    }
  };
  await page.invoke('set_native_ui_response', 'remoteAccessEnable', 'enable');
  await page.invoke('set_native_ui_response', 'remoteAccessPairing', 'approve');
  await call('remote.signIn', { email: 'ada@example.com' });
  // Both calls are repeated together: if the second fails, the next try starts the pairing anew.
  await eventually(async () => {
    await call('remote.startPairing');
    await page.invoke('test_remote_access_pair_phone');
  });
  const sent = () => page.invoke('test_remote_access_sent') as Promise<string[]>;
  while (!(await sent()).includes('pair.approved')) await sleep(5);
  await page.invoke('test_remote_access_connect_phone');

  const answers = new Map<string, Message>();
  for (const action of [...STREAMS, ...READS]) {
    const type = STREAMS.includes(action) ? 'subscribe' : 'request';
    const id = await page.invoke('test_remote_access_phone_request', { type, action, args: {} });
    let answer: Message | undefined;
    while (!answer) {
      await sleep(1);
      const inbox = (await page.invoke('test_remote_access_phone_inbox')) as Message[];
      // The inbox holds messages for earlier requests too, so the answer is found by its request
      // id and not by its place.
      answer = inbox.find(({ requestId }) => requestId === id);
    }
    assert.equal(answer.outcome, 'ok', `${action}: ${JSON.stringify(answer.error)}`);
    answers.set(action, answer);
  }
  const { apps } = answers.get('app.list')!.data as { apps: { id: string; icon: string }[] };
  assert.deepEqual(
    apps.map(({ id, icon }) => [id, icon]),
    [['schedules', 'clock']], // the profile is the desktop's alone
  );
  shell.app.quit();
  // Quitting is only asked for above. Waiting for the exit code keeps the temporary folder from
  // being removed under a program that still runs.
  while (shell.app.exitCode === null) await sleep(5);
});
