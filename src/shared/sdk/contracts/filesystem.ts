/*
 * Sets the shapes of the calls on the virtual disk. Lookups return a `VfsEntry`, and its
 * `revision` is what a caller hands back as `expectedRevision` when it writes, renames or removes.
 * Those changes, like `fs.mkdir`, share one outcome, in which a conflict is an ordinary answer and
 * not an error.
 */
import Type, { type Static } from 'typebox';
import { FILE_CALL_LIMIT_BYTES, FILE_CALL_LIMIT_LENGTH } from '../../size-limits.ts';
import { mutate, read } from '../contract.ts';
import { closed, IdText, integer, NextCursor, oneOf, orNull, PageLimit, text } from '../schemas.ts';

const VfsPath = text(1, 4_096);
const VfsRevision = text(1, 128);
/**
 * Serves for sizes as well as offsets. The bound is inclusive, so an offset can point just past
 * the last byte of a file of the full 4,194,304 bytes.
 */
const VfsOffset = integer(0, 4_194_304);
const VfsEncoding = oneOf('utf8', 'base64');

/** What the virtual disk knows of one path. */
export const VfsEntry = closed({
  path: VfsPath,
  kind: oneOf('file', 'directory'),
  revision: VfsRevision,
  size: VfsOffset,
  createdAt: Type.Integer({ minimum: 0 }),
  updatedAt: Type.Integer({ minimum: 0 }),
  readOnly: Type.Boolean(),
});
export type VfsEntry = Static<typeof VfsEntry>;

/**
 * Callers must check `state`: a call that returns normally may still have met a conflict. `entry`
 * can be null and needs its own check.
 */
const FsOutcome = closed({ state: oneOf('ok', 'conflict'), entry: orNull(VfsEntry) });

/**
 * To read a file in parts, pass `nextOffset` back as `offset` until it is null, with the first
 * answer's revision as `expectedRevision` so that the parts belong to one version. `fs.rename` and
 * `fs.remove` take no null revision, as they need something that exists. A search query holds no
 * line breaks, which fits matches that are given by line and column, both counted from 1.
 */
export const filesystemContracts = {
  'fs.search': read(
    closed({
      path: VfsPath,
      query: text(1, 200, '^[^\\r\\n\\0]+$'),
      limit: Type.Optional(PageLimit),
      caseSensitive: Type.Optional(Type.Boolean()),
    }),
    closed({
      directory: VfsEntry,
      matches: Type.Array(
        closed({
          path: VfsPath,
          revision: VfsRevision,
          line: Type.Integer({ minimum: 1 }),
          column: Type.Integer({ minimum: 1 }),
          snippet: text(0, 300),
        }),
        { maxItems: 100 },
      ),
      scannedFiles: integer(0, 256),
      scannedBytes: integer(0, 1_048_576),
      skippedFiles: integer(0, 2_000),
      complete: Type.Boolean(),
    }),
  ),
  'fs.stat': read(closed({ path: VfsPath }), closed({ entry: orNull(VfsEntry) })),
  'fs.list': read(
    closed({ path: VfsPath, limit: Type.Optional(PageLimit), cursor: Type.Optional(text(1, 16_384)) }),
    closed({ directory: VfsEntry, entries: Type.Array(VfsEntry), nextCursor: NextCursor }),
  ),
  'fs.read': read(
    closed({
      path: VfsPath,
      encoding: Type.Optional(VfsEncoding),
      offset: Type.Optional(VfsOffset),
      length: Type.Optional(integer(1, FILE_CALL_LIMIT_BYTES)),
      expectedRevision: Type.Optional(VfsRevision),
    }),
    closed({ entry: VfsEntry, encoding: VfsEncoding, content: Type.String(), nextOffset: orNull(VfsOffset) }),
  ),
  'fs.write': mutate(
    closed({
      path: VfsPath,
      content: text(0, FILE_CALL_LIMIT_LENGTH),
      encoding: Type.Optional(VfsEncoding),
      offset: Type.Optional(VfsOffset),
      truncate: Type.Optional(Type.Boolean()),
      expectedRevision: orNull(VfsRevision), // null: the file must not exist yet
      requestKey: IdText,
    }),
    FsOutcome,
  ),
  'fs.mkdir': mutate(closed({ path: VfsPath, parents: Type.Optional(Type.Boolean()), requestKey: IdText }), FsOutcome),
  'fs.rename': mutate(
    closed({ path: VfsPath, to: VfsPath, expectedRevision: VfsRevision, requestKey: IdText }),
    FsOutcome,
  ),
  'fs.remove': mutate(
    closed({
      path: VfsPath,
      recursive: Type.Optional(Type.Boolean()),
      expectedRevision: VfsRevision,
      requestKey: IdText,
    }),
    FsOutcome,
  ),
};
