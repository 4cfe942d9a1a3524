/*
 * Carries out the changes of the disk on the node table. The checks come first: the mount must be
 * writable, the revision that the caller saw must still hold where one is given, and the tree must
 * allow the change. A stale revision is answered with a conflict and the present entry, while a
 * broken rule throws. After a change, touch gives new revisions up to the mount root, which
 * callers and list cursors rely on to notice it.
 */
import { EntryError } from '../../registry/index.ts';
import { entryOf, type Node, type NodeTable } from './node-table.ts';
import { fitsPath, joinPath } from './paths.ts';
import { MAX_DISK, MAX_FILE, type VfsMutationResult } from './types.ts';

export interface FileWrite {
  bytes: Buffer;
  offset: number;
  truncate: boolean;
  /**
   * Null says that nothing may stand at the path yet.
   */
  expectedRevision: string | null;
  /** The directory whose unchanged copies make room on a full disk. */
  expendable: string[] | null;
  isCopy: boolean;
}

export function writeFile(nodes: NodeTable, segments: string[], write: FileWrite): VfsMutationResult {
  requireWritable(nodes, segments);
  const file = nodes.find(segments);
  // This comes before the check of the kind, so a directory met with a stale or null revision is a
  // conflict and not an error.
  if ((file?.revision ?? null) !== write.expectedRevision) return conflict(file, segments);
  if (file?.kind === 'directory') throw new EntryError('invalid_args', 'Not a file.');

  const oldSize = file?.size ?? 0;
  const end = write.offset + write.bytes.length;
  // Two bytes at offset 6 of a 4-byte file make 8 bytes. One byte at offset 1 then leaves it at 8,
  // unless truncate cuts it to 2.
  const size = write.truncate ? end : Math.max(oldSize, end);
  if (size > MAX_FILE) throw new EntryError('rate_limited', 'File size limit reached.');
  // The old size is taken off because the new one replaces it. Usage is measured anew after each
  // removed copy, until the file fits or no copy is left.
  while (nodes.bodies.usedBytes() - oldSize + size > MAX_DISK) {
    if (!makeRoom(nodes, segments, write.expendable)) throw new EntryError('rate_limited', 'Virtual disk is full.');
  }

  const id = file?.id ?? nodes.create('file', parentOf(nodes, segments), nameOf(segments));
  if (write.truncate) nodes.bodies.replace(id, write.bytes);
  else nodes.bodies.write(id, oldSize, write.offset, write.bytes);
  nodes.touch(id);
  // This must follow touch, since renew and keep both reckon from the updated_at that touch has
  // just set on the copy.
  if (isWithin(write.expendable, segments)) {
    const { id: copy } = parentOf(nodes, segments);
    if (write.isCopy) nodes.renew(copy);
    else if (file) nodes.keep(copy);
  }
  return done(nodes, segments);
}

export function makeDirectory(nodes: NodeTable, segments: string[], parents: boolean): VfsMutationResult {
  requireWritable(nodes, segments);
  const [mount = '', ...names] = segments;
  let { id, mount_path } = nodes.required([mount]);
  // Ends as the parent of the deepest new directory. If only /apps/a exists, making /apps/a/b/c
  // leaves b here, and touching b also reaches a and the mount. If nothing is new it stays null
  // and no revision changes.
  let parentOfNew: string | null = null;
  for (const [index, name] of names.entries()) {
    const child = nodes.child(id, name);
    if (child?.kind === 'file') throw new EntryError('invalid_args', 'Not a directory.');
    if (!child) {
      if (!parents && index < names.length - 1) throw new EntryError('not_found');
      parentOfNew = id;
    }
    id = child?.id ?? nodes.create('directory', { mount_path, id }, name);
  }
  nodes.touch(parentOfNew);
  return done(nodes, segments);
}

export function move(nodes: NodeTable, from: string[], to: string[], expectedRevision: string): VfsMutationResult {
  requireWritable(nodes, from);
  requireWritable(nodes, to);
  if (from[0] !== to[0]) throw new EntryError('invalid_args', 'Rename must stay within one mount.');
  const node = nodes.find(from);
  if (node?.revision !== expectedRevision) return conflict(node, from);
  // Must come before the next check, which would take a path for a directory inside itself.
  if (joinPath(from) === joinPath(to)) return done(nodes, from);

  if (from.every((segment, index) => segment === to[index])) {
    throw new EntryError('invalid_args', 'Cannot move a directory into itself.');
  }
  if (nodes.find(to)) throw new EntryError('invalid_args', 'Destination exists.');
  const parent = parentOf(nodes, to);
  const { depth, bytes } = nodes.reach(node.id);
  // A directory with 61 levels below it, moved to a path of 4 segments, would reach 65 segments
  // and is refused.
  if (!fitsPath(to.length + depth, Buffer.byteLength(joinPath(to)) + bytes)) {
    throw new EntryError('invalid_args', 'Maximum path length or directory depth reached.');
  }

  nodes.move(node.id, parent.id, nameOf(to));
  // The node was read before the move, so this is its old parent. The next touch climbs from the
  // node through its new one.
  nodes.touch(node.parent_id);
  nodes.touch(node.id);
  return done(nodes, to);
}

export function remove(
  nodes: NodeTable,
  segments: string[],
  { recursive, expectedRevision }: { recursive: boolean; expectedRevision: string },
): VfsMutationResult {
  requireWritable(nodes, segments);
  const node = nodes.find(segments);
  if (node?.revision !== expectedRevision) return conflict(node, segments);
  if (!recursive && nodes.children(node.id, '', 1).length > 0) {
    throw new EntryError('invalid_args', 'Directory is not empty.');
  }
  nodes.remove(node.id);
  nodes.touch(node.parent_id);
  return { state: 'ok', entry: null };
}

/** Removes the oldest copy that nobody has changed, but never the one being written. False when there is none. */
function makeRoom(nodes: NodeTable, written: string[], expendable: string[] | null): boolean {
  const parent = expendable && nodes.find(expendable);
  if (!parent) return false;
  // With /apps/copies as the directory and /apps/copies/x/file being written, the segment at index
  // 2, x, is the copy to spare.
  const oldest = nodes.oldestCopy(parent.id, isWithin(expendable, written) ? written[expendable.length] : undefined);
  if (!oldest) return false;
  nodes.remove(oldest.id);
  nodes.touch(parent.id);
  return true;
}

function isWithin(directory: string[] | null, segments: string[]): boolean {
  return directory?.every((segment, index) => segment === segments[index]) ?? false;
}

function requireWritable(nodes: NodeTable, segments: string[]): void {
  const [mount = ''] = segments;
  if (segments.length < 2) throw new EntryError('invalid_args', 'Mount roots cannot be changed.');
  if (nodes.required([mount]).read_only) throw new EntryError('unauthorized', 'Mount is read only.');
}

function parentOf(nodes: NodeTable, segments: string[]): Node {
  const parent = nodes.required(segments.slice(0, -1));
  if (parent.kind === 'file') throw new EntryError('invalid_args', 'Parent is not a directory.');
  return parent;
}

function nameOf(segments: string[]): string {
  return segments.at(-1) ?? '';
}

function done(nodes: NodeTable, segments: string[]): VfsMutationResult {
  return { state: 'ok', entry: nodes.entry(segments) };
}

function conflict(node: Node | undefined, segments: string[]): VfsMutationResult {
  return { state: 'conflict', entry: node ? entryOf(node, joinPath(segments)) : null };
}
