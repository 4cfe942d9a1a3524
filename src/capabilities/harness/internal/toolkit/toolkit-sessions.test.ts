/*
 * Runs the session store against real database files in a temporary directory, with the toolkit
 * itself behind it. `open` pairs a store with a second connection to the same path, and `await
 * using` closes both when a test's scope ends. The tests follow a session through creation,
 * release, reopening and deletion, and then look at what stays in the file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { clearAllTables, createDbConnection, purgeDeleted } from '../../../../platform/db/index.ts';
import { loadToolkit, type ToolkitSession } from './toolkit.ts';
import { openPiChatDatabase, ZivraSqliteFactory } from './toolkit-database.ts';
import { PiSqliteSessionStore } from './toolkit-sessions.ts';

const { BACKGROUND_CONTEXT: context } = await loadToolkit();
const root = mkdtempSync(join(tmpdir(), 'zivra-toolkit-'));
after(() => rmSync(root, { recursive: true }));

const newPath = () => join(mkdtempSync(join(root, 'f-')), 'chat.db');

/**
 * Both connections get the same path and key. The store loads its repository at its first use,
 * well after `file.get()`.
 */
function open(keyHex: string | null, path = newPath()) {
  const file = createDbConnection({ path: () => path, resolveKeyHex: () => keyHex, migrate() {} });
  const db = file.get();
  const sqlite = new ZivraSqliteFactory((path, options) => openPiChatDatabase(path, options, () => keyHex));
  const store = new PiSqliteSessionStore({ databasePath: path, sqlite });
  return {
    db,
    file,
    store,
    // The store goes first, with the sessions that it still holds, and then the other connection.
    async [Symbol.asyncDispose]() {
      await store.close();
      file.close();
    },
  };
}

const name = (session: ToolkitSession) => session.getName(context);

// 64 hex digits make a key of 32 bytes; null leaves the file plain.
for (const keyHex of ['ab'.repeat(32), null]) {
  test(`sessions are kept in ${keyHex ? 'an encrypted' : 'a plain'} file`, async () => {
    await using opened = open(keyHex);
    const { file, store } = opened;
    const created = await store.create('pi-1');
    assert.equal(await store.open('pi-1'), created);
    await created.setName('first', context);
    await store.release('pi-1');
    // The second release finds nothing held under the id and returns at once.
    await store.release('pi-1');
    const reopened = await store.open('pi-1');
    // A new object proves that the name below comes from the database and not from the held
    // session.
    assert.notEqual(reopened, created);
    assert.equal(await name(reopened), 'first');
    assert.equal(file.isEncrypted(), keyHex !== null);
  });
}

test('a session that never came to exist is made when it is opened, and cannot be deleted before', async () => {
  await using opened = open(null);
  const { store } = opened;
  await assert.rejects(store.delete('pi-1'), { message: "Unknown Pi session 'pi-1'" });
  await (await store.open('pi-1')).setName('late', context);
  await store.release('pi-1');
  assert.equal(await name(await store.open('pi-1')), 'late');
  await store.delete('pi-1'); // also while it is open
  // Opening makes a new session under the same id, so the old name must be gone.
  assert.equal(await name(await store.open('pi-1')), undefined);
});

test('what is deleted is overwritten', async () => {
  const path = newPath();
  const isOnDisk = () => readFileSync(path).includes('a name to forget'); // read while closed: it drops SQLite's locks
  // The block ends the connections before the file is read.
  {
    await using opened = open(null, path);
    await (await opened.store.create('pi-1')).setName('a name to forget', context);
  }
  // Without this check, the false below could also mean that the name never stood readable in the
  // file.
  assert.equal(isOnDisk(), true);
  {
    await using opened = open(null, path);
    await opened.store.deleteAll();
  }
  assert.equal(isOnDisk(), false);
});

test('the store works on after all data was deleted under it', async () => {
  await using opened = open('ab'.repeat(32));
  const { db, store } = opened;
  await (await store.create('pi-1')).setName('old', context);
  clearAllTables(db);
  purgeDeleted(db);
  // Otherwise `open` would hand back the held session, whose rows are gone.
  await store.release('pi-1');
  for (const session of [await store.open('pi-1'), await store.create('pi-2')]) {
    assert.equal(await name(session), undefined);
    await session.setName('new', context);
    assert.equal(await name(session), 'new');
  }
});
