import { setImmediate } from 'node:timers/promises';
import { FILE_CALL_LIMIT_BYTES } from '../../../shared/size-limits.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { makeDirectory, move, remove, writeFile } from './changes.ts';
import { decodeFileContent, encodeFileContent } from './file-content.ts';
import { decodeCursor, encodeCursor } from './list-cursor.ts';
import { entryOf, type Node, NodeTable } from './node-table.ts';
import { joinPath, mountPath, pathParts } from './paths.ts';
import { once, type Request } from './receipts.ts';
import {
  MAX_FILE,
  type VfsEntry,
  type VfsFileSnapshot,
  type VfsListArgs,
  type VfsListPage,
  type VfsMkdirArgs,
  type VfsMount,
  type VfsMutationResult,
  type VfsReadArgs,
  type VfsReadResult,
  type VfsRemoveArgs,
  type VfsRenameArgs,
  type VfsTree,
  type VfsWriteArgs,
} from './types.ts';

const MAX_PAGE = 100;
const TREE_LIMITS = { nodes: 1_024, files: 257, fileBytes: 1_048_576, bytes: 16_777_216 };

/**
 * A tree of files and directories that lies in a database alone. Each operation is one transaction; a change that
 * is asked for again under its request key is answered with its first result.
 */
export class VirtualFileSystem {
  readonly #db: () => Connection;
  readonly #expendable: string[] | null;
  readonly #now: () => number;

  /** On a full disk, the copies in `expendable`, each a directory, make room: the oldest first, none that was changed. */
  constructor(db: () => Connection, expendable: string | null = null, now: () => number = Date.now) {
    this.#db = db;
    this.#expendable = expendable === null ? null : pathParts(expendable);
    this.#now = now;
  }

  mounts(): VfsMount[] {
    return this.#run((nodes) => nodes.mounts());
  }

  mount(path: string, readOnly = false): VfsMount {
    const mount = { path: mountPath(path), readOnly };
    return this.#run((nodes) => {
      const existing = nodes.mounts().find((it) => it.path === mount.path);
      if (!existing) nodes.addMount(mount);
      else if (existing.readOnly !== readOnly) throw invalid('Mount policy already exists.');
      return mount;
    });
  }

  stat(path: string): VfsEntry | null {
    const segments = pathParts(path);
    return this.#run((nodes) => nodes.entry(segments));
  }

  list({ path, limit = MAX_PAGE, cursor }: VfsListArgs): VfsListPage {
    const segments = pathParts(path);
    return this.#run((nodes) => {
      const directory = nodes.entry(segments);
      if (!directory) throw new EntryError('not_found');
      if (directory.kind !== 'directory') throw invalid('Not a directory.');
      if (!isIntegerIn(limit, 1, MAX_PAGE)) throw invalid('Invalid page size.');

      const after = cursor ? decodeCursor(cursor, directory) : '';
      const isRoot = segments.length === 0;
      const found = isRoot
        ? nodes.mountRoots(after, limit + 1)
        : nodes.children(nodes.required(segments).id, after, limit + 1);
      const page = found.slice(0, limit);
      const last = page.at(-1);
      return {
        directory,
        entries: page.map((node) => entryOf(node, isRoot ? node.mount_path : `${directory.path}/${node.name}`)),
        nextCursor: last && found.length > limit ? encodeCursor(directory, isRoot ? last.mount_path : last.name) : null,
      };
    });
  }

  read({
    path,
    encoding = 'utf8',
    offset = 0,
    length = FILE_CALL_LIMIT_BYTES,
    expectedRevision,
  }: VfsReadArgs): VfsReadResult {
    const segments = pathParts(path);
    return this.#run((nodes) => {
      const file = nodes.required(segments);
      if (file.kind !== 'file') throw invalid('Not a file.');
      if (expectedRevision && expectedRevision !== file.revision) {
        throw invalid('File changed. Read its current revision.');
      }
      if (!isIntegerIn(offset, 0, file.size) || !isIntegerIn(length, 1, FILE_CALL_LIMIT_BYTES)) {
        throw invalid('Invalid byte range.');
      }
      const end = Math.min(file.size, offset + length);
      return {
        entry: entryOf(file, joinPath(segments)),
        encoding,
        content: encodeFileContent(nodes.bodies.read(file.id, offset, length), encoding),
        nextOffset: end < file.size ? end : null,
      };
    });
  }

  /** The whole file. For callers in main that access has been given to. */
  snapshotFile(path: string, expectedRevision: string, maxBytes: number): VfsFileSnapshot {
    const segments = pathParts(path);
    return this.#run((nodes) => {
      const file = fileOf(nodes, segments, expectedRevision);
      if (file.size > maxBytes) throw new EntryError('rate_limited');
      return { entry: entryOf(file, joinPath(segments)), bytes: nodes.bodies.read(file.id, 0, file.size) };
    });
  }

  /** The same piece by piece, since main has to go on while it reads a large file. */
  async *pieces(path: string, expectedRevision: string): AsyncGenerator<Buffer> {
    const segments = pathParts(path);
    for (let offset = 0, size = 1; offset < size; offset += FILE_CALL_LIMIT_BYTES) {
      yield this.#run((nodes) => {
        const file = fileOf(nodes, segments, expectedRevision);
        size = file.size;
        return nodes.bodies.read(file.id, offset, FILE_CALL_LIMIT_BYTES);
      });
      await setImmediate();
    }
  }

  /** All files of an app's source directory. For callers in main that access has been given to. */
  readTree(path: string, expectedRevision: string): VfsTree {
    const segments = pathParts(path);
    return this.#run((nodes) => {
      const directory = nodes.required(segments);
      if (directory.kind !== 'directory' || segments.length < 2) {
        throw invalid('Select an app directory within a mount.');
      }
      if (directory.revision !== expectedRevision) {
        throw invalid('Source changed. Read its current directory revision.');
      }
      const below = nodes.below(directory.id, TREE_LIMITS.nodes + 1);
      const files = below.filter((node) => node.kind === 'file');
      if (
        below.length > TREE_LIMITS.nodes ||
        files.length > TREE_LIMITS.files ||
        files.some((file) => file.size > TREE_LIMITS.fileBytes) ||
        files.reduce((bytes, file) => bytes + file.size, 0) > TREE_LIMITS.bytes
      ) {
        throw new EntryError('rate_limited', 'App source exceeds package limits.');
      }
      return {
        directory: entryOf(directory, joinPath(segments)),
        files: files.map(({ id, key, size }) => ({ key, body: nodes.bodies.read(id, 0, size) })),
      };
    });
  }

  /** A piece of a copy, however late it comes, does not count as a change to the copy. */
  write(caller: string, args: VfsWriteArgs, isCopy = false): VfsMutationResult {
    const { content, encoding = 'utf8', offset = 0, truncate = true, expectedRevision, requestKey: key } = args;
    const segments = pathParts(args.path);
    const bytes = decodeFileContent(content, encoding);
    if (!isIntegerIn(offset, 0, truncate ? 0 : MAX_FILE)) throw invalid('Invalid write offset.');
    const operation = ['write', joinPath(segments), expectedRevision, encoding, content, offset, truncate];
    return this.#change({ caller, key, operation }, (nodes) =>
      writeFile(nodes, segments, { bytes, offset, truncate, expectedRevision, expendable: this.#expendable, isCopy }),
    );
  }

  mkdir(caller: string, { path, parents = false, requestKey: key }: VfsMkdirArgs): VfsMutationResult {
    const segments = pathParts(path);
    return this.#change({ caller, key, operation: ['mkdir', joinPath(segments), parents] }, (nodes) =>
      makeDirectory(nodes, segments, parents),
    );
  }

  rename(caller: string, { path, to, expectedRevision, requestKey: key }: VfsRenameArgs): VfsMutationResult {
    const source = pathParts(path);
    const destination = pathParts(to);
    const operation = ['rename', joinPath(source), joinPath(destination), expectedRevision];
    return this.#change({ caller, key, operation }, (nodes) => move(nodes, source, destination, expectedRevision));
  }

  remove(caller: string, args: VfsRemoveArgs): VfsMutationResult {
    const { recursive = false, expectedRevision, requestKey: key } = args;
    const segments = pathParts(args.path);
    const operation = ['remove', joinPath(segments), expectedRevision, recursive];
    return this.#change({ caller, key, operation }, (nodes) =>
      remove(nodes, segments, { recursive, expectedRevision }),
    );
  }

  /** Empties the disk, mounts and receipts included. */
  reset(): void {
    const db = this.#db();
    transaction(db, () =>
      db.exec(`DELETE FROM vfs_receipts; DELETE FROM vfs_pieces; DELETE FROM vfs_files;
        DELETE FROM vfs_nodes; DELETE FROM vfs_mounts`),
    );
  }

  #change(request: Request, change: (nodes: NodeTable) => VfsMutationResult): VfsMutationResult {
    return this.#run((nodes, db) => once(db, request, () => change(nodes)));
  }

  #run<Result>(operation: (nodes: NodeTable, db: Connection) => Result): Result {
    const db = this.#db();
    return transaction(db, () => operation(new NodeTable(db, this.#now()), db));
  }
}

function fileOf(nodes: NodeTable, segments: string[], expectedRevision: string): Node {
  const file = nodes.required(segments);
  if (file.kind === 'file' && file.revision === expectedRevision) return file;
  throw invalid('Source changed. Select its current file revision.');
}

function isIntegerIn(value: number, min: number, max: number): boolean {
  return Number.isInteger(value) && value >= min && value <= max;
}

function invalid(message: string): EntryError {
  return new EntryError('invalid_args', message);
}
