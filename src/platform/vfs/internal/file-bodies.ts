/*
 * Keeps a file body as a first row in vfs_files and further rows in vfs_pieces, each under the
 * offset where it starts. Reading joins the parts that overlap the range. Writing reads the pieces
 * it touches, lays the new bytes over them and stores them again. A first row may also hold a
 * whole body longer than one piece, and the first write to it splits it up.
 */
import { type Connection, keptStatement } from '../../db/index.ts';

const PIECE = 65_536;

/** Of a node `id`, joined with `vfs_files`. The length of a body is known without reading the body. */
export const FILE_SIZE = `coalesce(
  (SELECT start + length(body) FROM vfs_pieces WHERE node_id = id ORDER BY start DESC LIMIT 1), length(body), 0)`;

/** What the files hold, in pieces, so that a change stores only those anew that it touches. */
export class FileBodies {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  read(id: string, offset: number, length: number): Buffer {
    const first = keptStatement<[number, number, string, number], { bytes: Buffer }>(
      this.#db,
      'SELECT substr(body, ? + 1, ?) AS bytes FROM vfs_files WHERE node_id = ? AND length(body) > ?',
    ).get(offset, length, id, offset);
    // A piece that starts a full PIECE or more before the offset ends before it, so the lower
    // bound leaves it out.
    const others = keptStatement<[string, number, number], { start: number; body: Buffer }>(
      this.#db,
      'SELECT start, body FROM vfs_pieces WHERE node_id = ? AND start > ? AND start < ? ORDER BY start',
    ).all(id, offset - PIECE, offset + length);
    const rest = others.map(({ start, body }) => body.subarray(Math.max(0, offset - start), offset + length - start));
    return Buffer.concat(first ? [first.bytes, ...rest] : rest);
  }

  replace(id: string, bytes: Buffer): void {
    for (const table of ['vfs_files', 'vfs_pieces']) {
      keptStatement(this.#db, `DELETE FROM ${table} WHERE node_id = ?`).run(id);
    }
    this.#store(id, 0, bytes);
  }

  /** A gap after the old end is filled with zeros. */
  write(id: string, oldSize: number, offset: number, bytes: Buffer): void {
    const end = offset + bytes.length;
    const isWhole = this.#firstLength(id) > PIECE;
    // Starting no later than the old end brings a gap into the range. For 4 old bytes and a write
    // at 70,000 it starts at 0, not at 65,536.
    const from = isWhole ? 0 : Math.floor(Math.min(offset, oldSize) / PIECE) * PIECE;
    // Ten bytes at 70,000 in a file of 200,000 store 65,536 to 131,072 anew, so the rest of that
    // piece survives.
    const to = Math.max(end, Math.min(oldSize, isWhole ? oldSize : Math.ceil(end / PIECE) * PIECE));
    // The buffer starts as zeros, and the read below yields nothing past the old end, so a gap
    // stays zero.
    const changed = Buffer.alloc(to - from);
    this.read(id, from, to - from).copy(changed);
    bytes.copy(changed, offset - from);
    this.#store(id, from, changed);
  }

  usedBytes(): number {
    const row = keptStatement<[], { bytes: number }>(
      this.#db,
      `SELECT (SELECT coalesce(sum(length(body)), 0) FROM vfs_files)
        + (SELECT coalesce(sum(length(body)), 0) FROM vfs_pieces) AS bytes`,
    ).get();
    return row?.bytes ?? 0;
  }

  #firstLength(id: string): number {
    const row = keptStatement<[string], { length: number }>(
      this.#db,
      'SELECT length(body) AS length FROM vfs_files WHERE node_id = ?',
    ).get(id);
    return row?.length ?? 0;
  }

  /** `from` is where a piece begins. */
  #store(id: string, from: number, bytes: Buffer): void {
    // Empty bytes store no row, and FILE_SIZE then comes to 0.
    for (let at = 0; at < bytes.length; at += PIECE) {
      const piece = bytes.subarray(at, at + PIECE);
      if (from + at === 0) {
        keptStatement(this.#db, 'INSERT OR REPLACE INTO vfs_files (node_id, body) VALUES (?, ?)').run(id, piece);
      } else {
        keptStatement(this.#db, 'INSERT OR REPLACE INTO vfs_pieces (node_id, start, body) VALUES (?, ?, ?)').run(
          id,
          from + at,
          piece,
        );
      }
    }
  }
}
