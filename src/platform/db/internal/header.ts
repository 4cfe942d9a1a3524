import { closeSync, openSync, readSync } from 'node:fs';
import type { Connection } from './connection.ts';

const PLAIN_HEADER = Buffer.from('SQLite format 3\0');

export function hasPlainHeader(path: string): boolean {
  return readHeader(path)?.equals(PLAIN_HEADER) ?? false;
}

/** Whether the file behind an open connection starts with something other than the plain SQLite header. */
export function isEncryptedOnDisk(connection: Connection): boolean {
  connection.pragma('wal_checkpoint(PASSIVE)'); // the first page of a new file may still wait in the WAL
  const header = readHeader(connection.name);
  return header !== null && !header.equals(PLAIN_HEADER) && header.some((byte) => byte !== 0);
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
