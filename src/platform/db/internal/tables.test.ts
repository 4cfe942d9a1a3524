import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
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
