/*
 * Runs the deletion and the export of all data on real database files in temporary folders. open()
 * and filled() supply the databases and the key, which a test spreads into the steps of
 * deleteAllData, adding those steps that it wants to record, fail or hang. The files must be on
 * disk, because the deletion clears two of them by path, over another connection. The checks then
 * read the tables, the decrypted pages and the raw files.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { answer, scriptedModel } from '../../capabilities/harness/testing.ts';
import type { Connection } from '../../platform/db/index.ts';
import { formatModelRef } from '../../shared/models/model-ref.ts';
import { runAll } from '../../shared/run-all.ts';
import { openHarness, TEST_APP } from '../agents/testing-harness.ts';
import { openDatabases } from '../schema/testing.ts';
import { deleteAllData, exportAllData, finishDeletion } from './delete-all-data.ts';

function open(t: TestContext, hasKeyring = true) {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-delete-'));
  const files = openDatabases(folder, { hasKeyring });
  // Closes the files before removing their folder, since some systems refuse to remove a file that
  // is open.
  t.after(() => {
    files[Symbol.dispose]();
    rmSync(folder, { recursive: true });
  });
  const databases = { zivra: files.zivra.get(), chat: files.chat.get(), apps: files.apps.get() };
  return { folder, databases, resolveDbKeyHex: files.resolveDbKeyHex };
}

/**
 * Fills the databases with what a simple clearing would trip over: a table with a quote in its
 * name, a table whose CHECK needs a registered function, and a key that has to stay.
 */
function filled(t: TestContext) {
  const steps = open(t);
  const { zivra, chat, apps } = steps.databases;
  zivra.exec(`INSERT INTO settings VALUES ('theme', 'dark');
    INSERT INTO user_profiles (id, created_at, updated_at) VALUES ('p', '', '');
    INSERT INTO profile_fields (id, profile_id, label, field_type, value, sort_order, created_at, updated_at)
      VALUES ('f', 'p', 'Name', 'text', 'Ann', 0, '', '');
    INSERT INTO connections (id, connector_id, name, owner, ref, created_at) VALUES ('c', 'x', 'c', 'user', 'c', '')`);
  chat.exec(`INSERT INTO workload_image_key VALUES (1, 'key');
    CREATE TABLE "a ""b" (value BLOB); INSERT INTO "a ""b" VALUES (x'0102')`);
  apps.exec(`CREATE TABLE app__a__b (value TEXT CHECK (zivra_string_valid(CAST(value AS BLOB), 0, 1) = 1));
    INSERT INTO app__a__b VALUES ('x')`);
  return steps;
}

/**
 * Puts the name between quotes as it is, so the caller doubles any quote in it: 'a ""b' counts the
 * rows of the table a "b.
 */
const count = (db: Connection, table: string) => db.prepare(`SELECT count(*) FROM "${table}"`).pluck().get();

test('everything goes in its order, and a session that cannot be ended does not hold it up', async (t) => {
  const steps = filled(t);
  const { databases } = steps;
  const order: string[] = [];
  // Notes with each step how many settings are left at that moment, which shows on which side of
  // the wipe it ran.
  const step = (name: string) => () => void order.push(`${name} ${count(databases.zivra, 'settings')}`);
  await deleteAllData({
    ...steps,
    resetRemoteAccess: step('phones'),
    clearAgentSessions: () =>
      runAll([
        step('apps'),
        () => {
          // Must stop neither 'runs', which follows it, nor the rest of the deletion, which only
          // logs the failure.
          throw new Error('stuck');
        },
        step('runs'),
      ]),
    closeWorkspaces: step('workspaces'),
    resetAccess: step('access'),
    clearLocalSecrets: step('secrets'),
    restartApps: step('new apps'),
  });
  // The count falls from 1 to 0 between 'workspaces' and 'access', so the wipe lies between these
  // two.
  assert.deepEqual(order, ['phones 1', 'apps 1', 'runs 1', 'workspaces 1', 'access 0', 'secrets 0', 'new apps 0']);
  assert.equal(count(databases.zivra, 'profile_fields'), 0);
  assert.equal(count(databases.zivra, 'connections'), 1, 'access resets its own tables');
  assert.equal(count(databases.chat, 'a ""b'), 0);
  assert.equal(count(databases.chat, 'workload_image_key'), 1);
  assert.equal(count(databases.apps, 'app__a__b'), 0);
});

test('while a phone could still be authorized, nothing is deleted', async (t) => {
  const steps = filled(t);
  // This step is awaited before any local data is touched and outside the catch that rewords
  // errors, so its own text reaches the caller.
  const resetRemoteAccess = async () => {
    throw new Error('a secret survives');
  };
  await assert.rejects(deleteAllData({ ...steps, resetRemoteAccess }), /a secret survives/);
  assert.equal(count(steps.databases.zivra, 'settings'), 1);
});

test('everything goes also where the disk has no room for the mark of a deletion', async (t) => {
  const steps = filled(t);
  // A folder with something in it takes the place of the mark. Writing the mark fails and is only
  // logged; removing it fails at the very end, when the data is already gone, which is why the
  // next line ignores the error.
  mkdirSync(join(dirname(steps.databases.zivra.name), 'deleting', 'x'), { recursive: true }); // it cannot be written
  await deleteAllData(steps).catch(() => {}); // nor removed
  assert.equal(count(steps.databases.zivra, 'settings'), 0);
});

test('a failure that comes later tells the user that something is gone', async (t) => {
  const steps = filled(t);
  // Runs after the wipe, so the user gets the text about lost data while 'stuck' goes to the log.
  const resetAccess = () => assert.fail('stuck');
  await assert.rejects(deleteAllData({ ...steps, resetAccess }), { userMessage: /some data is already gone/ });
  assert.equal(count(steps.databases.zivra, 'settings'), 0);
});

// The first two steps come before the wipe and the last two after it, so the next start finds the
// data once whole and once already gone.
for (const step of ['resetRemoteAccess', 'clearAgentSessions', 'resetAccess', 'restartApps']) {
  test(`the next start finishes what an end of the program cuts off at ${step}`, async (t) => {
    const steps = filled(t);
    const { promise: cutOff, resolve } = Promise.withResolvers<void>();
    // A promise that never settles plays the end of the process: deleteAllData gets no further, so
    // its mark stays on the disk.
    const hang = () => {
      resolve();
      return new Promise(() => {});
    };
    // Not awaited, since it never ends; cutOff tells when the chosen step has been reached.
    void deleteAllData({ ...steps, [step]: hang });
    await cutOff;
    const done: string[] = [];
    const start = () => finishDeletion({ ...steps, [step]: () => void done.push(step) });
    await start();
    assert.deepEqual([count(steps.databases.apps, 'app__a__b'), done], [0, [step]]);
    // The first start has removed the mark, so this one returns without running a step.
    await start();
    assert.deepEqual(done, [step], 'what came later stays');
  });
}

const MARKER = 'a text that the user deletes';

for (const hasKeyring of [true, false]) {
  test(`no deleted text is left in ${hasKeyring ? 'encrypted' : 'plain'} files`, async (t) => {
    const { folder, ...steps } = open(t, hasKeyring);
    const { databases } = steps;
    for (const database of Object.values(databases)) {
      database.pragma('secure_delete = OFF'); // earlier versions left free pages as they were
      database.exec('CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT)');
      const insert = database.prepare('INSERT INTO settings VALUES (?, ?)');
      // The values grow from nothing to 199 copies of the 28 characters, which is 5,572.
      for (let row = 0; row < 200; row++) insert.run(row, MARKER.repeat(row));
      // Moves the rows into the main file, so that their text lies there too and not just in the
      // write-ahead log.
      database.pragma('wal_checkpoint(TRUNCATE)');
      // Deletes the 100 odd keys and cuts the other values down to one copy, which leaves old text
      // behind in freed space.
      database.exec(`DELETE FROM settings WHERE key % 2; UPDATE settings SET value = '${MARKER}'`);
    }
    databases.zivra.exec(`INSERT INTO connections (id, connector_id, name, owner, ref, created_at)
      VALUES ('c', 'x', '${MARKER}', 'user', 'c', '')`);
    // Every page of a file as it is before encryption, in use or free.
    const filesWithText = () => Object.values(databases).filter((database) => database.serialize().includes(MARKER));
    // Without this, finding no text after the deletion would prove nothing.
    assert.equal(filesWithText().length, 3);

    await deleteAllData({
      ...steps,
      // The wipe leaves connections to this step, so the test has to empty them itself. The purge
      // comes later and covers this too.
      resetAccess: () => databases.zivra.exec('DELETE FROM connections'),
    });
    assert.equal(filesWithText().length, 0);
    for (const name of readdirSync(join(folder, 'data'))) {
      const content = readFileSync(join(folder, 'data', name));
      // The log must be empty, not just without the text, since an encrypted one would hide what
      // it holds.
      assert.ok(name.endsWith('-wal') ? content.length === 0 : !content.includes(MARKER), name);
    }
  });
}

for (const isStuck of [false, true]) {
  test(`agents forget all${isStuck ? ', even when their runs cannot be ended,' : ''} and work on`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'zivra-delete-'));
    t.after(() => rmSync(folder, { recursive: true }));
    const model = scriptedModel({ tokensPerSecond: 100 });
    await using opened = await openHarness(folder, model);
    const { harness, databases: files } = opened;
    const databases = { zivra: files.zivra.get(), chat: files.chat.get(), apps: files.apps.get() };
    const profile = { systemPrompt: '', tools: [], activeToolNames: [], piiPolicy: 'redact' } as const;
    const request = {
      profile: { ...profile, id: `${TEST_APP.id}:main`, appId: TEST_APP.id },
      message: MARKER,
      model: formatModelRef(model),
    };
    // The second answer is twenty times as long, so that it is still streaming when the deletion
    // begins.
    model.answers(answer(MARKER), answer(MARKER.repeat(20)));
    // Leaves a finished conversation behind, so there is stored text to forget beside that of the
    // open run.
    await (await harness.start(request)).done;
    const streams = Promise.withResolvers<void>();
    const onEvent = ({ event }: { event: { type: string } }) => {
      if (event.type === 'message_update') streams.resolve();
    };
    const open = await harness.start({ ...request, onEvent });
    await streams.promise;

    await deleteAllData({
      databases,
      resolveDbKeyHex: opened.resolveDbKeyHex,
      // When stuck, the run is still going while its tables are emptied under it.
      clearAgentSessions: () => (isStuck ? assert.fail('stuck') : harness.discardAll()),
    });
    assert.ok(!databases.chat.serialize().includes(MARKER));
    // The interrupted run has to settle without an error in both cases.
    await open.done;

    model.answers(answer('A new start'));
    assert.equal((await (await harness.start({ ...request, message: 'Hi' })).done).outputText, 'A new start');
    // Looks again after a new run, because a late write of the old one would have brought the text
    // back.
    assert.ok(!databases.chat.serialize().includes(MARKER));
  });
}

test('the export holds every row, bytes in Base64, and no key', (t) => {
  const archive = JSON.parse(exportAllData(filled(t).databases));
  assert.equal(archive.profile.fields[0].value, 'Ann');
  // The quote is single here, as the name is no longer SQL, and the bytes 01 02 give AQI= in
  // Base64.
  assert.deepEqual(archive.archivedStores.chat['a "b'], [{ value: { $base64: 'AQI=' } }]);
  assert.ok(!('workload_image_key' in archive.archivedStores.chat));
});
