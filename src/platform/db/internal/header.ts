import { closeSync, openSync, readSync } from 'node:fs';
import type { Connection } from './connection.ts';

const PLAIN_HEADER = Buffer.from('SQLite format 3\0');

export type FileContent = 'new' | 'plain' | 'encrypted';

/** What a database file holds by its first bytes. A file that does not exist or is still empty is new. */
export function contentOf(path: string): FileContent {
  const header = readHeader(path);
  if (!header?.some((byte) => byte !== 0)) return 'new';
  return header.equals(PLAIN_HEADER) ? 'plain' : 'encrypted';
}

/** Whether the file behind an open connection starts with something other than the plain SQLite header. */
export function isEncryptedOnDisk(connection: Connection): boolean {
  connection.pragma('wal_checkpoint(PASSIVE)'); // the first page of a new file may still wait in the WAL
  return contentOf(connection.name) === 'encrypted';
}

/** The first 16 bytes; null when the file is shorter or cannot be read. */
function readHeader(path: string): Buffer | null {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch {
    return null;
  }
  try {
    const header = Buffer.alloc(PLAIN_HEADER.length);
    return readSync(file, header, 0, header.length, 0) === header.length ? header : null;
  } finally {
    closeSync(file);
  }
}
