import { openConnection } from '../db/index.ts';
import { VirtualFileSystem } from './index.ts';
import { VFS_SCHEMA } from './schema.ts';

/** A virtual disk with the mount /apps, and the database under it. */
export function createTestDisk(file = ':memory:') {
  const db = openConnection(file, null);
  db.pragma('journal_mode = WAL');
  db.exec(VFS_SCHEMA);
  const disk = new VirtualFileSystem(() => db);
  disk.mount('/apps');
  return { db, disk };
}
