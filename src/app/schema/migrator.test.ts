/*
 * Proves that new files and files of version 1 both reach the current schema, even when the
 * process that opens them is killed midway. While the module loads, current files are taken back
 * to version 1 in one folder, which the old-file cases copy. Each case has a child process start
 * on its own folder, kills it at a chosen log line, and then opens what is left, once directly and
 * once as a copy that first sees a start without a keyring. assertMigrated judges both results.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, test } from 'node:test';
import type { DbConnection } from '../../platform/db/index.ts';
import { openDatabases } from './testing.ts';

const root = mkdtempSync(join(tmpdir(), 'zivra-schema-'));
after(() => rmSync(root, { recursive: true }));
const newFolder = () => mkdtempSync(join(root, 'f-'));

const version = (file: DbConnection) => file.get().pragma('user_version', { simple: true });
const value = (file: DbConnection, sql: string) => file.get().prepare(sql).pluck().get();

/** Files of the first version, with something in them that each migration has to keep, change or drop. */
const oldFiles = newFolder();
// The end of this block closes the files, so the tests copy a folder that nobody has open.
{
  using files = openDatabases(oldFiles);
  // Of the four access rows only 'fs.read' may survive: version 2 removes the harness connection,
  // its row and 'harness.run', and version 3 removes 'zivra.run_scripts'. The policy version loses
  // its row, so the migration has to start it at 0 and raise it to 1.
  files.zivra.get().exec(`
    INSERT INTO connections (id, connector_id, name, owner, ref, created_at)
      VALUES ('harness:1', 'harness', '', 'user', '*', ''), ('fs:1', 'fs', '', 'user', '*', '');
    INSERT INTO access VALUES
      ('a', 'harness:1', 'x.y', 'allow'), ('a', 'fs:1', 'harness.run', 'allow'),
      ('a', 'fs:1', 'zivra.run_scripts', 'allow'), ('a', 'fs:1', 'fs.read', 'off');
    INSERT INTO access_edit_receipts VALUES ('k', '', 1, '');
    DELETE FROM access_policy_version;
    CREATE TABLE learned_fields (id);
    PRAGMA user_version = 1;
  `);
  // What later versions add is dropped here, so that the migrations have to add it again. The
  // insert into app_interactions names no columns and fits only once execution_kind is gone.
  files.chat.get().exec(`
    ALTER TABLE app_interactions DROP COLUMN execution_kind;
    INSERT INTO app_interactions VALUES ('i', 'a', 'r', 'question', '{}', '', 'pending', 1, 2, NULL, NULL, NULL);
    ALTER TABLE app_script_runs DROP COLUMN initiator_app_id;
    ALTER TABLE app_script_runs DROP COLUMN progress;
    INSERT INTO app_script_runs (id, app_id, script, definition_revision, state, created_at, updated_at, deadline_at)
      VALUES ('s', 'a', 'x', '', 'completed', 1, 1, 1);
    INSERT INTO app_script_receipts VALUES ('a', 'k', '', 's');
    ALTER TABLE chat_messages DROP COLUMN thinking;
    ALTER TABLE chat_messages DROP COLUMN sent_text;
    INSERT INTO chat_conversations VALUES ('c', 'Main', 's', NULL, 1, 1);
    INSERT INTO chat_messages (id, conversation_id, seq, role, text, created_at) VALUES ('m', 'c', 1, 'user', 'hello', 1);
    DROP TABLE chat_file_transfers;
    DROP TABLE chat_file_requests;
    PRAGMA user_version = 1;
  `);
  // The row in applications points at the one in jobs, so the order in which the retired tables
  // are dropped matters. Of the two receipts, only that of 'app:a' may stay.
  files.apps.get().exec(`
    ALTER TABLE app_schedules DROP COLUMN creator_app_id;
    CREATE TABLE jobs (id PRIMARY KEY);
    CREATE TABLE applications (job_id REFERENCES jobs(id));
    INSERT INTO jobs VALUES (1);
    INSERT INTO applications VALUES (1);
    INSERT INTO vfs_receipts VALUES ('host:bundled-content', 'k', '', ''), ('app:a', 'k', '', '');
    PRAGMA user_version = 1;
  `);
}

function assertMigrated({ zivra, chat, apps }: Record<'zivra' | 'chat' | 'apps', DbConnection>, isOld: boolean): void {
  // The last version of each migration list; a new migration has to raise its number here too.
  assert.deepEqual([zivra, chat, apps].map(version), [4, 8, 4]);
  assert.equal(value(zivra, 'SELECT version FROM access_policy_version'), 1);
  if (!isOld) return;
  assert.deepEqual(zivra.get().prepare('SELECT id FROM connections').pluck().all(), ['fs:1']);
  assert.deepEqual(zivra.get().prepare('SELECT action_id FROM access').pluck().all(), ['fs.read']);
  assert.equal(value(zivra, 'SELECT count(*) FROM access_edit_receipts'), 0);
  assert.equal(value(chat, 'SELECT execution_kind FROM app_interactions'), 'harness');
  assert.deepEqual(chat.get().prepare('SELECT id, initiator_app_id, progress FROM app_script_runs').raw().all(), [
    ['s', null, null],
  ]);
  // The run 's' stays while its receipt goes, because version 3 empties the receipts of all
  // scripts.
  assert.equal(value(chat, 'SELECT count(*) FROM app_script_receipts'), 0);
  assert.deepEqual(chat.get().prepare('SELECT text, sent_text, thinking FROM chat_messages').raw().all(), [
    ['hello', null, ''],
  ]);
  for (const table of ['chat_file_transfers', 'chat_file_requests']) {
    assert.equal(value(chat, `SELECT count(*) FROM ${table}`), 0);
  }
  assert.equal(value(apps, 'SELECT caller FROM vfs_receipts'), 'app:a');
  for (const [file, table] of [
    [zivra, 'learned_fields'],
    [apps, 'jobs'],
    [apps, 'applications'],
  ] as const) {
    // Preparing the query already fails when the table is missing, so it needs no rows.
    assert.throws(() => value(file, `SELECT 1 FROM ${table}`), /no such table/);
  }
}

for (const isOld of [false, true]) {
  const name = isOld ? 'the migration of old files' : 'the first start';
  test(`${name} survives a kill at any moment`, async () => {
    await Promise.all(
      // A start logs 22 lines or more, from the making of the key to the third open file.
      [1, 4, 9, 13, 20].map(async (line) => {
        // The five kills run side by side, so each needs a folder of its own.
        const folder = newFolder();
        if (isOld) cpSync(oldFiles, folder, { recursive: true });
        await killAtLine(folder, line);
        // Copied before anything opens the folder again, so that both checks start from exactly
        // what the kill left.
        const copy = newFolder();
        cpSync(folder, copy, { recursive: true });
        {
          using files = openDatabases(folder);
          assertMigrated(files, isOld);
        }
        startWithoutKeyring(copy);
        using files = openDatabases(copy);
        assertMigrated(files, isOld);
      }),
    );
  });
}

test('the first start with a keyring encrypts every file, also with the tables that apps have made', () => {
  const folder = newFolder();
  {
    using files = openDatabases(folder, { hasKeyring: false });
    // The CHECK names a function that SQLite itself does not have. Such a table, and its row, must
    // come through the encryption as well.
    files.apps.get().exec(`
      CREATE TABLE app__a__b (value TEXT CHECK (zivra_string_valid(CAST(value AS BLOB), 0, 5) = 1));
      INSERT INTO app__a__b VALUES ('hello');
    `);
  }
  using files = openDatabases(folder);
  assert.deepEqual(
    [files.zivra, files.chat, files.apps].map((file) => file.isEncrypted()),
    [true, true, true],
  );
  assert.equal(value(files.apps, 'SELECT value FROM app__a__b'), 'hello');
});

/** It may say that it cannot open the files, but not make anything that a later start cannot open. */
function startWithoutKeyring(folder: string): void {
  try {
    openDatabases(folder, { hasKeyring: false })[Symbol.dispose]();
  } catch (error) {
    assert.match(String(error), /the OS secure storage that opens it is missing or locked/);
  }
}

/** Starts the program's databases in another process and kills it once it has logged so many lines. */
async function killAtLine(folder: string, count: number): Promise<void> {
  const script = join(import.meta.dirname, 'testing.ts');
  const env = { ...process.env, LOG_LEVEL: 'debug', LOG_SCOPES: '' };
  // The child's input stays open, so a child that has finished its start waits for the kill
  // instead of ending by itself.
  const child = spawn(process.execPath, [script, folder], { env, stdio: ['pipe', 'pipe', 'inherit'] });
  const exit = once(child, 'exit');
  let lines = 0;
  createInterface(child.stdout).on('line', () => {
    lines += 1;
    // The child runs on while its line travels here, so the kill lands near that line, not exactly
    // on it.
    if (lines === count) child.kill('SIGKILL');
  });
  // A child that ended by itself would give an exit code in place of null and fail here.
  assert.deepEqual(await exit, [null, 'SIGKILL']);
}
