/*
 * Times saving files through VirtualFileSystem beside inserting the same text into a plain table,
 * once for a small file and once for a large one sent in pieces. Both sides write through the same
 * `db`, so the difference is what the file system adds to the storage.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDatabases } from '../../src/app/schema/testing.ts';
import { VirtualFileSystem } from '../../src/platform/vfs/index.ts';
import { measure, type Wait } from '../measure.ts';

const FILES = 2_000;
const PIECE = 65_536;
const PIECES = 64;

export default async function* (): AsyncGenerator<Wait> {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-bench-'));
  try {
    // Disposed of when the try block ends, so before the finally block deletes the directory that
    // holds the databases.
    using databases = openDatabases(userData);
    const db = databases.apps.get();
    db.exec('CREATE TABLE bare (id TEXT PRIMARY KEY, body BLOB NOT NULL)');
    const insert = db.prepare('INSERT OR REPLACE INTO bare VALUES (?, ?)');
    const disk = new VirtualFileSystem(() => db);
    disk.mount('/bench');
    const write = (path: string, content: string, offset = 0, expectedRevision: string | null = null) => {
      const request = { path, content, offset, truncate: offset === 0, expectedRevision, requestKey: randomUUID() };
      return disk.write('bench', request).entry?.revision ?? null;
    };

    const floorName = 'the same bytes in a bare table';
    const small = 'x'.repeat(5_000);
    yield await measure(
      'a file of 5 KB is saved',
      () => void write(`/bench/${randomUUID()}`, small),
      floorName,
      () => void insert.run(randomUUID(), small),
      FILES,
    );
    const piece = 'y'.repeat(PIECE);
    const sendLarge = () => {
      const path = `/bench/${randomUUID()}`;
      let revision: string | null = null;
      // Each piece has to name the revision that the piece before it returned, starting with null.
      // Offsets run 0, 65,536, 131,072 and so on; 64 pieces make 4,194,304 bytes.
      for (let index = 0; index < PIECES; index++) revision = write(path, piece, index * PIECE, revision);
    };
    const insertLarge = () => {
      const id = randomUUID();
      // The index makes each key different; with the bare id, INSERT OR REPLACE would keep only
      // the last piece.
      for (let index = 0; index < PIECES; index++) insert.run(`${id} ${index}`, piece);
    };
    yield await measure('a file of 4 MB is saved', sendLarge, floorName, insertLarge, 9);
  } finally {
    rmSync(userData, { recursive: true });
  }
}
