import Database from 'better-sqlite3-multiple-ciphers';
import type { Connection } from '../db/index.ts';
import { VirtualFileSystem } from './internal/virtual-file-system.ts';
import { VFS_SCHEMA } from './schema.ts';

/** An empty disk without mounts, over a database in memory. */
export function createTestDisk(): { disk: VirtualFileSystem; db: Connection } {
  const db: Connection = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  db.exec(VFS_SCHEMA);
  return { disk: new VirtualFileSystem(() => db), db };
}
