/*
 * Lets a second process change one file over and over, kills it and opens its database again. The
 * stored receipts, the file and the changes it told of must then agree.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestDisk } from '../testing.ts';

test('a kill during a change leaves the state before or after it', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-disk-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'apps.db');
  const writer = spawn(process.execPath, [join(import.meta.dirname, 'killed-writer.ts'), file], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let told = '';
  for await (const text of writer.stdout.setEncoding('utf8')) {
    told += text;
    // The first ten lines have two characters and later ones three, so the kill comes after 24
    // changes at the earliest.
    if (told.length > 60) writer.kill('SIGKILL');
  }
  // If the process has already ended, its exit event will not come again and waiting would hang.
  if (writer.exitCode === null && writer.signalCode === null) await once(writer, 'exit');
  const lastTold = Number(told.slice(0, told.lastIndexOf('\n')).split('\n').at(-1));

  const { db, disk } = createTestDisk(file);
  const receipts = db.prepare("SELECT result_json FROM vfs_receipts WHERE request_key <> 'mkdir' ORDER BY rowid");
  const results = receipts.pluck().all() as string[];
  const { entry, content } = disk.read({ path: '/apps/a/file' });
  // Changes count from 0, so a last told 23 needs at least 24 results. One stored but not yet told
  // of may add to them.
  assert.ok(results.length > lastTold, `${results.length} changes are stored, ${lastTold + 1} were told of`);
  assert.deepEqual(JSON.parse(results.at(-1) ?? '').entry, entry);
  assert.equal(content, String((results.length - 1) % 10).repeat(60_000));
  assert.equal(db.pragma('integrity_check', { simple: true }), 'ok');
  db.close();
});
