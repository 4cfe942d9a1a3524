/** What the virtual disk adds to storing the same bodies in the same encrypted database without it. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
const { openDatabases } = await import('../../src/app/schema/testing.ts');
const { VirtualFileSystem } = await import('../../src/platform/vfs/index.ts');

const FILES = 10_000;
const PIECE = 65_536;
/**
 * 64 pieces of 65,536 bytes make 4,194,304, the 4 MB in the names below.
 */
const PIECES = 64;

const userData = mkdtempSync(join(tmpdir(), 'zivra-bench-'));
try {
  // Closed at the end of the try block, before the finally block removes the folder.
  using databases = openDatabases(userData);
  const db = databases.apps.get();
  // The bare table lies in the same database that the disk is given, so both sides pay the same
  // for encryption and storage.
  db.exec('CREATE TABLE bare (id TEXT PRIMARY KEY, body BLOB NOT NULL)');
  const insert = db.prepare('INSERT OR REPLACE INTO bare VALUES (?, ?)');
  const select = db.prepare('SELECT body FROM bare WHERE id = ?');
  const disk = new VirtualFileSystem(() => db);
  disk.mount('/bench');
  disk.mount('/elsewhere');

  const small = 'x'.repeat(5_000);
  compare(
    'write a file of 5 KB',
    FILES,
    (file) => write(`/bench/${file}`, small, 0, null),
    (file) => insert.run(`${file}`, Buffer.from(small)),
  );
  compare(
    'read a file of 5 KB',
    FILES,
    (file) => disk.read({ path: `/bench/${file}` }),
    (file) => select.get(`${file}`),
  );

  let cursor: string | undefined;
  // Counts on 100 entries a page, so 10,000 files take 100 turns.
  const pages = FILES / 100;
  let listing = 0;
  for (let page = 0; page < pages; page++) {
    listing += time(() => {
      // The cursor outlives each turn, so every call goes on where the last one ended. A null at
      // the end becomes undefined, the value the first call starts with.
      cursor = disk.list({ path: '/bench', cursor }).nextCursor ?? undefined;
    });
    // Stands outside time(), so the write is not counted, yet it changes the other mount between
    // any two pages.
    write(`/elsewhere/${page}`, small, 0, null);
  }
  console.log(`list ${FILES} files while others are written elsewhere: ${(listing / pages).toFixed(2)} ms a page`);

  const piece = 'y'.repeat(PIECE);
  let revision: string | null = null;
  compare(
    'append 64 KB to a file that grows to 4 MB',
    PIECES,
    (index) => {
      // Each append hands over the revision that the last one returned, so the pieces must go in
      // order. The third has index 2 and starts at 131,072.
      revision = write('/bench/large', piece, index * PIECE, revision);
    },
    (index) => insert.run('large', Buffer.alloc((index + 1) * PIECE, 'y')),
  );
  // The disk reads one piece at its offset, while the bare table gives back the full row left by
  // the last insert above.
  compare(
    'read 64 KB of a file of 4 MB',
    PIECES,
    (index) => disk.read({ path: '/bench/large', offset: index * PIECE }),
    () => select.get('large'),
  );

  function write(path: string, content: string, offset: number, expectedRevision: string | null): string | null {
    const requestKey = randomUUID();
    // Only a write at offset 0 truncates; later offsets keep what is there. The fresh key makes
    // every call a request of its own.
    const args = { path, content, offset, truncate: offset === 0, expectedRevision, requestKey };
    return disk.write('bench', args).entry?.revision ?? null;
  }
} finally {
  rmSync(userData, { recursive: true });
}

/** Takes turns, so that a busy moment of the machine meets both. */
function compare(name: string, times: number, onDisk: (index: number) => void, bare: (index: number) => void): void {
  const taken = { onDisk: 0, bare: 0 };
  for (let index = 0; index < times; index++) {
    taken.onDisk += time(() => onDisk(index));
    taken.bare += time(() => bare(index));
  }
  const [mean, floor] = [taken.onDisk / times, taken.bare / times];
  console.log(
    `${name}: ${mean.toFixed(2)} ms, ${(mean / floor).toFixed(1)} times the bare table's ${floor.toFixed(2)} ms`,
  );
}

/**
 * Fit for synchronous work only: a promise from run would not be awaited, and its time would be
 * missing.
 */
function time(run: () => void): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}
