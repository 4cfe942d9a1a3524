import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { openConnection } from './connection.ts';
import { clearAllTables } from './tables.ts';

test('every table is emptied whatever refers to it, except those to keep', () => {
  const connection = new Database(':memory:').exec(`
    CREATE TABLE parent (id INTEGER PRIMARY KEY AUTOINCREMENT);
    CREATE TABLE "a ""child""" (id REFERENCES parent(id));
    CREATE TABLE key (id);
    INSERT INTO parent VALUES (1);
    INSERT INTO "a ""child""" VALUES (1);
    INSERT INTO key VALUES (1);
  `);
  clearAllTables(connection, ['key']);
  const count = (table: string) => connection.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  assert.deepEqual(['parent', '"a ""child"""', 'key'].map(count), [0, 0, 1]);
});

test('many rows are deleted without a visit to each, and nothing of them stays in the file', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tables-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'apps.db');
  const connection = openConnection(file, null);
  t.after(() => connection.close());
  connection.pragma('journal_mode = WAL');
  connection.exec(`
    CREATE TABLE parent (id INTEGER PRIMARY KEY);
    CREATE TABLE child (parent REFERENCES parent(id), text);
    INSERT INTO parent VALUES (1);
    WITH RECURSIVE number(it) AS (SELECT 1 UNION ALL SELECT it + 1 FROM number WHERE it < 20000)
      INSERT INTO child SELECT 1, 'secret ' || it || hex(zeroblob(50)) FROM number;
    PRAGMA wal_checkpoint(TRUNCATE);
  `);
  const size = statSync(file).size;
  clearAllTables(connection);
  assert.ok(statSync(`${file}-wal`).size < size / 10); // no row was written, not even to overwrite it
  connection.pragma('wal_checkpoint(TRUNCATE)');
  assert.ok(!readFileSync(file).includes('secret'));
  assert.deepEqual(
    ['foreign_keys', 'secure_delete'].map((it) => connection.pragma(it, { simple: true })),
    [1, 1],
  );
});
