/*
 * Installs, updates, fires and removes one app in a running program, and copies the data folder
 * before each of these steps and after each commit within it. Then it starts a new program on
 * every copy, as if a kill had come at that moment. Each such start must show the app ready or not
 * at all, leave no rows behind when it is gone, and have exactly one run for each firing that was
 * not skipped.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import { testDefinition, testZip } from '../platform/app-host/testing.ts';
import { readAllTables } from '../platform/db/index.ts';
import type { AppSummary, InstallPreview } from '../shared/platform-contracts/apps.ts';
import type { ScriptRunSummary } from '../shared/sdk/index.ts';
import { createMemoryShell } from '../shell/memory/index.ts';
import { compose } from './compose.ts';
import { openDatabases } from './schema/testing.ts';

/**
 * Serves as schema for the collection, the input and the result alike, so an empty object is valid
 * for each of them.
 */
const RECORD = { type: 'object' as const, properties: {}, required: [], additionalProperties: false as const };
const DEFINITION = testDefinition({
  actions: ['database.read'],
  collections: [{ name: 'items', schema: RECORD }],
  scripts: [{ name: 'main', entry: 'script.js', inputSchema: RECORD, resultSchema: RECORD }],
  schedules: [{ name: 'often', script: 'main', cron: '* * * * *', timeZone: 'UTC', input: {} }],
});
/** More firings than are deleted at once. */
const HISTORY = `
  WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 120)
  INSERT INTO schedule_occurrences (id, schedule_id, at, local_key, request_key, state, reason, schedule_version,
    definition_revision, target_kind, script, cron, time_zone)
  SELECT n, id, n, n, n, 'skipped', 'missed', version, definition_revision, target_kind, script, cron, time_zone
  FROM app_schedules, number`;

const root = mkdtempSync(join(tmpdir(), 'zivra-killed-'));
after(() => rmSync(root, { recursive: true }));

test('wherever a kill meets an app, the next start has it whole or not at all, and no firing starts twice', async () => {
  const folder = join(root, 'program');
  const program = await start(folder);
  // The row counts without the app, which every finished removal has to reach again.
  const empty = tableSizes(folder);

  // The first moment lies before the installation, so it is the one copy here in which the app
  // must be missing.
  const [before, ...installs] = await momentsOf(folder, () => program.install(1));
  const updates = await momentsOf(folder, () => program.install(2));
  // Rounds the time down to the full minute, as 125,000 becomes 120,000, so the schedule is due at
  // once.
  edit(folder, `UPDATE app_schedules SET enabled = 1, next_at = ${Date.now() - (Date.now() % 60_000)}`);
  const firings = await momentsOf(folder, async () => {
    const hasEnded = ({ state }: ScriptRunSummary) => state === 'failed' || state === 'completed';
    const runs = () => program.call<{ runs: ScriptRunSummary[] }>('scriptRuns.list', { appId: 'notes' });
    while (!(await runs()).runs.some(hasEnded)) await sleep(5);
  });
  edit(folder, HISTORY);
  // The first moment still has the whole app; from the first commit of the removal on, it must be
  // gone.
  const [last, ...removals] = await momentsOf(folder, () => program.call('app.remove', { appId: 'notes' }));
  await program.quit();
  assert.deepEqual(tableSizes(folder), empty);

  for (const moment of [before!, ...installs, ...updates, ...firings, last!, ...removals]) {
    const next = await start(moment);
    const { apps } = await next.call<{ apps: AppSummary[] }>('app.list');
    const app = apps.find(({ id }) => id === 'notes');
    assert.equal(app === undefined, moment === before || removals.includes(moment));
    // A removal that was cut off goes on after the start, so this waits until its installation row
    // has disappeared.
    if (app) assert.partialDeepStrictEqual(app, { desiredState: 'enabled', state: 'ready' });
    else while (tables(moment).app_installations!.some(({ app_id: id }) => id === 'notes')) await sleep(5);
    await next.quit();
    if (!app) assert.deepEqual(tableSizes(moment), empty);
    const { schedule_occurrences: occurrences = [], app_script_runs: runs = [] } = tables(moment);
    // Comparing the sorted ids finds a second run of one firing as well as a firing whose run is
    // missing.
    const started = occurrences.filter(({ state }) => state !== 'skipped').map((it) => it.run_id);
    assert.deepEqual(started.sort(), runs.map(({ id }) => id).sort());
  }
});

/** Does this, and gives the files as a kill at each moment would have left them: before it and after each commit. */
async function momentsOf(folder: string, run: () => Promise<unknown>): Promise<string[]> {
  const moments: string[] = [];
  // The copy is synchronous, so no statement of this process can run while it is made.
  const keep = () => {
    const copy = mkdtempSync(join(root, 'moment-'));
    cpSync(join(folder, 'data'), join(copy, 'data'), { recursive: true });
    moments.push(copy);
  };
  keep();
  // All prepared statements in the process share this prototype, so one replacement catches those
  // of the program too.
  const statement = Object.getPrototypeOf(new Database(':memory:').prepare('SELECT 1'));
  const { run: original } = statement;
  statement.run = function (...values: unknown[]) {
    const result = original.apply(this, values);
    // With a transaction still open a kill would undo its changes, so only the state after its
    // commit counts.
    if (!this.database.inTransaction) keep();
    return result;
  };
  try {
    await run();
  } finally {
    // Put back even after a failure, or later statements would go on making copies.
    statement.run = original;
  }
  return moments;
}

/** Each script that it runs ends at once. */
async function start(userData: string) {
  const shell = createMemoryShell({ isPackaged: true, folders: { userData, temp: root, crashes: root } });
  shell.secrets.state = 'unavailable';
  await compose({ shell, testMode: false, isDev: false, appRoot: process.cwd() });
  const scripts = setInterval(() => {
    // Splicing empties the list, so each port gets its two messages once. The binding it was
    // handed is sent back with both.
    for (const { port, values } of shell.pages.flatMap(({ ports }) => ports.splice(0))) {
      const { binding } = values[0] as { binding: string };
      for (const said of [{ kind: 'ready' }, { kind: 'finish', result: {} }]) {
        port.post(JSON.stringify({ binding, ...said }));
      }
    }
  }, 1);
  const call = async <Result>(name: string, args: object = {}) => {
    const reply = await shell.pages[0]!.invoke('registry:call', { bridge: 'platform', name, args });
    assert.partialDeepStrictEqual(reply, { ok: true });
    return (reply as { result: Result }).result;
  };
  return {
    call,
    async install(version: number) {
      const archive = join(root, 'notes.zip');
      const manifest = { name: 'manifest.json', body: JSON.stringify(DEFINITION) };
      // The number only changes the text of the view, so the second archive differs from the first
      // under the same manifest.
      writeFileSync(archive, testZip([manifest, { name: 'view.js', body: `// ${version}` }, { name: 'script.js' }]));
      shell.boxes.chooseFiles = () => [archive];
      const { preview } = await call<{ preview: InstallPreview }>('app.preview');
      await call('app.install', { token: preview.token });
    },
    async quit() {
      shell.app.quit();
      while (shell.app.exitCode === null) await sleep(2);
      // Scripts are answered until the program has ended; a timer left running would keep the test
      // process alive.
      clearInterval(scripts);
    },
  };
}

/** Of all three files. */
function tables(folder: string): Record<string, Record<string, unknown>[]> {
  // Without a keyring, to match the programs here, whose secrets are unavailable.
  using files = openDatabases(folder, { hasKeyring: false });
  return Object.assign({}, ...[files.zivra, files.chat, files.apps].map((file) => readAllTables(file.get())));
}

function tableSizes(folder: string): Record<string, number> {
  return Object.fromEntries(Object.entries(tables(folder)).map(([name, rows]) => [name, rows.length]));
}

/**
 * Uses a connection of its own beside the running program's, and reaches only the database of the
 * apps.
 */
function edit(folder: string, sql: string): void {
  using files = openDatabases(folder, { hasKeyring: false });
  files.apps.get().exec(sql);
}
