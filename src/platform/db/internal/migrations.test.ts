import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { runMigrations } from './migrations.ts';

test('a failed migration leaves the file at the last version that worked', () => {
  const connection = new Database(':memory:');
  const baseline = () => connection.exec('CREATE TABLE IF NOT EXISTS t (a)');
  const addB = { version: 2, sql: 'ALTER TABLE t ADD COLUMN b; INSERT INTO t VALUES (1, 2)' };
  const version = () => connection.pragma('user_version', { simple: true });

  const broken = { version: 3, sql: 'DELETE FROM t; ALTER TABLE t ADD COLUMN b' };
  assert.throws(() => runMigrations(connection, { baseline, migrations: [addB, broken] }), /duplicate column/);
  assert.equal(version(), 2);
  assert.equal(connection.inTransaction, false);
  assert.deepEqual(connection.prepare('SELECT * FROM t').all(), [{ a: 1, b: 2 }]);

  const mended = { version: 3, sql: () => connection.exec('DELETE FROM t') };
  runMigrations(connection, { baseline, migrations: [addB, mended] });
  assert.equal(version(), 3);
  assert.deepEqual(connection.prepare('SELECT * FROM t').all(), []);
});
