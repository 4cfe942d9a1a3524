/*
 * Runs the real `install` against an in-memory shell and database and looks at it from outside,
 * through the slot and the registered platform entries. `prepare` returns `start` without calling
 * it, so a test can use the slot or change the database first. The tests cover the time before the
 * start, a shutdown that comes earlier than the start, removal of a phone, a failing database and
 * the desktop's name.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import type { RemoteAccessConfig } from '../../../config/index.ts';
import { createTestContext } from '../../../context/testing.ts';
import { diskState, openConnection } from '../../../db/index.ts';
import type { EntryCaller } from '../../../registry/index.ts';
import { NativeUi } from '../../../window/index.ts';
import { REMOTE_ACCESS_GRANTS_SCHEMA, REMOTE_ACCESS_SCHEMA } from '../schema.ts';
import { desktopName, install } from './install.ts';
import type { RemoteHandlers } from './policy/handlers.ts';
import { RemoteAccessSlot } from './remote-access-slot.ts';

const UI: EntryCaller = { kind: 'ui', appId: null };

/** A desktop that was left on. */
function prepare(t: TestContext) {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-install-remote-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const shell = createMemoryShell({ folders: { userData, temp: tmpdir(), crashes: userData } });
  const db = openConnection(':memory:', null).exec(REMOTE_ACCESS_SCHEMA + REMOTE_ACCESS_GRANTS_SCHEMA);
  db.exec(`INSERT INTO remote_access_state VALUES ('production', 'a', 'd', 'd', 1, 'c', 0, 'now', 'now')`);
  const slot = new RemoteAccessSlot();
  // Counts how often the database is asked for, which lets a test show that a step did not touch
  // it.
  let reads = 0;
  const ctx = createTestContext<RemoteAccessConfig>('ingress-remote', {
    config: { environment: 'production', accessApiUrl: null, iceHosts: null, autoApprovePairing: false },
    db() {
      reads++;
      return db;
    },
  });
  const start = () =>
    install(ctx, {
      ...{ slot, shell, handlers: {} as RemoteHandlers, nativeUi: new NativeUi(shell.boxes, { autoConfirm: false }) },
      // Fails loudly if a test reaches the sign-in, which none of them intends.
      issuer: () => Promise.reject(new Error('nobody signs in')),
      dbEncrypted: () => true,
      window: () => null,
    });
  return { ctx, db, slot, start, reads: () => reads };
}

test('before remote access runs, nothing is deleted and nothing is promised', async (t) => {
  const { slot, start, ctx, db, reads } = prepare(t);
  await assert.rejects(slot.resetAllData(), { message: 'remote access is not ready; no data was deleted' });
  await assert.rejects(slot.turnCredentials(), { message: 'remote access is not ready' });
  assert.deepEqual(slot.fileTargets(), { ready: false, phones: [] });

  let changes = 0;
  // Registered before the start, and still expected to hear of changes once the service is
  // installed.
  slot.onChange(() => changes++);
  const { close } = await start();
  assert.ok(changes > 0);
  assert.ok(slot.ready());
  await slot.resetAllData();
  assert.equal(db.prepare('SELECT count(*) FROM remote_access_state').pluck().get(), 0);
  close();
  // Closing twice must do no harm.
  close();
  // Taken after closing, so the commands below have to finish without a single further read.
  const before = reads();
  for (const name of ['remote.retry', 'remote.turnOff', 'remote.cancelPairing', 'remote.turnOn']) {
    const entry = ctx.entries.platform.get(name);
    assert.ok(entry?.kind === 'mutate');
    assert.deepEqual(await entry.run({}, UI, ''), {});
  }
  assert.equal(slot.ready(), false);
  assert.equal(reads(), before);
});

test('a program that is quit while it starts does not start to serve phones', async (t) => {
  const { slot, start, reads } = prepare(t);
  // The shutdown comes first on purpose: the later start has to respect it, leave the database
  // alone and stay not ready.
  slot.shutdown();
  await start();
  assert.equal(reads(), 0);
  assert.equal(slot.ready(), false);
});

test('a phone that is removed is no longer paired when others hear of it', async (t) => {
  const { slot, start, ctx, db } = prepare(t);
  const phone = 'f'.repeat(64);
  const row = [phone, 'a', 'p', 'key', '[]', 'active', 1, 'now'];
  // The array of question marks turns into text joined by commas: eight placeholders between the
  // environment and the final NULL, ten values in all.
  db.prepare(`INSERT INTO remote_paired_phones VALUES ('production', ${row.map(() => '?')}, NULL)`).run(...row);
  assert.ok(!slot.isRemoved(phone));
  const { close } = await start();
  t.after(close);
  assert.ok(slot.isPaired(phone) && !slot.isRemoved(phone));
  const heard: boolean[] = [];
  // Notes true if, at the moment of the notice, the slot still calls the phone paired or not yet
  // removed. One true means that listeners were told too early.
  slot.onChange(() => heard.push(slot.isPaired(phone) || !slot.isRemoved(phone)));
  const entry = ctx.entries.platform.get('remote.removePhone');
  assert.ok(entry?.kind === 'mutate');
  await entry.run({ id: phone }, UI, '');
  // The length check matters: without any notice the second condition would hold by itself.
  assert.ok(heard.length > 0 && !heard.includes(true));
});

test('a command that fails says no more than that, and the user hears of a full disk', async (t) => {
  const { ctx, db, start } = prepare(t);
  await start();
  // Replaced after the start, so the command is what meets the full disk.
  t.mock.method(db, 'prepare', () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  });
  const { lost } = diskState();
  const entry = ctx.entries.platform.get('remote.turnOff');
  assert.ok(entry?.kind === 'mutate');
  // The async wrapper turns an error thrown synchronously by `run` into a rejection.
  await assert.rejects(async () => entry.run({}, UI, ''), { code: 'unavailable', userMessage: undefined });
  assert.equal(diskState().lost, lost + 1);
});

/**
 * The curly apostrophe is outside printable ASCII and drops out; a name with nothing left gets the
 * fallback; 80 characters are cut to 64.
 */
const names: [host: string, name: string][] = [
  ['Ada’s Mac', 'Adas Mac'],
  ['ゼブラ', 'Zivra desktop'],
  ['a'.repeat(80), 'a'.repeat(64)],
];

for (const [host, name] of names) {
  test(`the computer ${host.slice(0, 10)} is called ${name.slice(0, 15)}`, () => assert.equal(desktopName(host), name));
}
