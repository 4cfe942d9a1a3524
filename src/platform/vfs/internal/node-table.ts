import { createHash, randomUUID } from 'node:crypto';
import { FILE_CALL_LIMIT_BYTES } from '../../../shared/size-limits.ts';
import { type Connection, keptStatement } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { FILE_SIZE, FileBodies } from './file-bodies.ts';
import { joinPath } from './paths.ts';
import type { VfsEntry, VfsMount } from './types.ts';

export interface Node {
  id: string;
  mount_path: string;
  parent_id: string | null;
  name: string;
  kind: 'file' | 'directory';
  revision: string;
  created_at: number;
  updated_at: number;
  read_only: 0 | 1;
  size: number;
}

const SELECT_NODE = `SELECT vfs_nodes.*, read_only, ${FILE_SIZE} AS size FROM vfs_nodes
  JOIN vfs_mounts ON path = mount_path LEFT JOIN vfs_files ON node_id = id`;

/** Between the beginning of a copy and its end. */
const COPY_MS = 60_000;

/** The rows of the disk. Its users run it inside a transaction. */
export class NodeTable {
  readonly bodies: FileBodies;
  readonly #db: Connection;
  readonly #now: number;

  constructor(db: Connection, now: number) {
    this.#db = db;
    this.bodies = new FileBodies(db);
    this.#now = now;
  }

  mounts(): VfsMount[] {
    return keptStatement<[], { path: string; read_only: 0 | 1 }>(this.#db, 'SELECT * FROM vfs_mounts ORDER BY path')
      .all()
      .map((row) => ({ path: row.path, readOnly: row.read_only === 1 }));
  }

  addMount({ path, readOnly }: VfsMount): void {
    keptStatement(this.#db, 'INSERT INTO vfs_mounts (path, read_only) VALUES (?, ?)').run(path, Number(readOnly));
    this.create('directory', { mount_path: path, id: null }, '');
  }

  mountRoots(after = '', limit = -1): Node[] {
    return keptStatement<[string, number], Node>(
      this.#db,
      `${SELECT_NODE} WHERE parent_id IS NULL AND mount_path > ? ORDER BY mount_path LIMIT ?`,
    ).all(after, limit);
  }

  children(parentId: string, after = '', limit = -1): Node[] {
    return keptStatement<[string, string, number], Node>(
      this.#db,
      `${SELECT_NODE} WHERE parent_id = ? AND name > ? ORDER BY name LIMIT ?`,
    ).all(parentId, after, limit);
  }

  child(parentId: string, name: string): Node | undefined {
    return keptStatement<[string, string], Node>(this.#db, `${SELECT_NODE} WHERE parent_id = ? AND name = ?`).get(
      parentId,
      name,
    );
  }

  /**
   * The oldest copy in a directory that nobody has changed. Each copy is a directory of its own, and unchanged if its
   * last change came within a minute of its creation. `renew` and `keep` move that date: for a copy that takes longer,
   * and for one that is changed sooner. A copy with a small file in it counts as changed: somebody may have added that.
   */
  oldestCopy(parentId: string, exceptName = ''): Pick<Node, 'id'> | undefined {
    return keptStatement<[string, string], Pick<Node, 'id'>>(
      this.#db,
      `SELECT id FROM vfs_nodes AS copy
        WHERE parent_id = ? AND kind = 'directory' AND name <> ? AND updated_at <= created_at + ${COPY_MS}
          AND (SELECT min(${FILE_SIZE}) FROM vfs_nodes LEFT JOIN vfs_files ON node_id = id WHERE parent_id = copy.id)
            > ${FILE_CALL_LIMIT_BYTES}
        ORDER BY updated_at, rowid LIMIT 1`,
    ).get(parentId, exceptName);
  }

  find(segments: readonly string[]): Node | undefined {
    const [mount, ...names] = segments;
    if (mount === undefined) throw new EntryError('invalid_args', 'Use a path within a mount.');
    let node = keptStatement<[string], Node>(this.#db, `${SELECT_NODE} WHERE parent_id IS NULL AND mount_path = ?`).get(
      `/${mount}`,
    );
    for (const name of names) {
      if (!node) return undefined;
      if (node.kind === 'file') throw new EntryError('invalid_args', 'Parent is not a directory.');
      node = this.child(node.id, name);
    }
    return node;
  }

  required(segments: readonly string[]): Node {
    const node = this.find(segments);
    if (!node) throw new EntryError('not_found');
    return node;
  }

  entry(segments: readonly string[]): VfsEntry | null {
    if (segments.length === 0) return this.#rootEntry();
    const node = this.find(segments);
    return node ? entryOf(node, joinPath(segments)) : null;
  }

  create(kind: Node['kind'], parent: { mount_path: string; id: string | null }, name: string): string {
    const id = randomUUID();
    keptStatement(
      this.#db,
      `INSERT INTO vfs_nodes (id, mount_path, parent_id, name, kind, revision, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(id, parent.mount_path, parent.id, name, kind, randomUUID(), this.#now, this.#now);
    return id;
  }

  /** Gives a node and everything above it new revisions. */
  touch(id: string | null): void {
    const update = keptStatement<[string, number, string], Pick<Node, 'parent_id'>>(
      this.#db,
      'UPDATE vfs_nodes SET revision = ?, updated_at = ? WHERE id = ? RETURNING parent_id',
    );
    for (let at = id; at !== null; ) at = update.get(randomUUID(), this.#now, at)?.parent_id ?? null;
  }

  /** Lets a directory count as created with its last change. */
  renew(id: string): void {
    keptStatement(this.#db, 'UPDATE vfs_nodes SET created_at = updated_at WHERE id = ?').run(id);
  }

  /** Lets a directory count as changed after it was copied: as created longer ago than a copy takes. */
  keep(id: string): void {
    keptStatement(
      this.#db,
      `UPDATE vfs_nodes SET created_at = min(created_at, updated_at - ${COPY_MS} - 1) WHERE id = ?`,
    ).run(id);
  }

  move(id: string, parentId: string, name: string): void {
    keptStatement(this.#db, 'UPDATE vfs_nodes SET parent_id = ?, name = ? WHERE id = ?').run(parentId, name, id);
  }

  /** Removes a node with everything below it. */
  remove(id: string): void {
    keptStatement(this.#db, 'DELETE FROM vfs_nodes WHERE id = ?').run(id);
  }

  /** The nodes below a directory, at most `limit` of them, each by its path from there. */
  below(id: string, limit: number): { id: string; key: string; kind: Node['kind']; size: number }[] {
    return keptStatement<[string, number], { id: string; key: string; kind: Node['kind']; size: number }>(
      this.#db,
      `WITH RECURSIVE below (id, key, kind) AS (
          SELECT id, name, kind FROM vfs_nodes WHERE parent_id = ?
          UNION ALL
          SELECT child.id, key || '/' || name, child.kind FROM below JOIN vfs_nodes AS child ON parent_id = below.id
          LIMIT ?)
        SELECT id, key, kind, ${FILE_SIZE} AS size FROM below LEFT JOIN vfs_files ON node_id = id`,
    ).all(id, limit);
  }

  /** How much the nodes below one add to its own path: the most segments, and the most bytes. */
  reach(id: string): { depth: number; bytes: number } {
    const row = keptStatement<[string], { depth: number; bytes: number }>(
      this.#db,
      `WITH RECURSIVE below (id, depth, bytes) AS (
          SELECT ?, 0, 0
          UNION ALL
          SELECT child.id, depth + 1, bytes + 1 + octet_length(name)
            FROM below JOIN vfs_nodes AS child ON parent_id = below.id)
        SELECT max(depth) AS depth, max(bytes) AS bytes FROM below`,
    ).get(id);
    return row ?? { depth: 0, bytes: 0 };
  }

  #rootEntry(): VfsEntry {
    const roots = this.mountRoots();
    return {
      path: '/',
      kind: 'directory',
      revision: fingerprint(roots.map(({ id, revision }) => [id, revision])),
      size: 0,
      createdAt: 0,
      updatedAt: Math.max(0, ...roots.map((root) => root.updated_at)),
      readOnly: true,
    };
  }
}

export function entryOf(node: Node, path: string): VfsEntry {
  return {
    path,
    kind: node.kind,
    revision: node.revision,
    size: node.size,
    createdAt: node.created_at,
    updatedAt: node.updated_at,
    readOnly: node.read_only === 1,
  };
}

export function fingerprint(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
