/*
 * Packs the place where a listing stopped into text that the caller hands back for the next page.
 * The directory's path and revision travel with it, and decoding takes it only if both still
 * match.
 */
import Type, { type Static } from 'typebox';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { VfsEntry } from './types.ts';

const ListCursor = Type.Object({ path: Type.String(), revision: Type.String(), after: Type.String() });
type ListCursor = Static<typeof ListCursor>;

export function encodeCursor({ path, revision }: VfsEntry, after: string): string {
  const cursor: ListCursor = { path, revision, after };
  return Buffer.from(JSON.stringify(cursor)).toString('base64url');
}

/** After what the next page begins. A cursor counts only while nothing in its directory has changed. */
export function decodeCursor(text: string, directory: VfsEntry): string {
  const cursor = parse(text);
  // Text that does not parse arrives as undefined and fails the schema, so a broken cursor and a
  // stale one get the same answer.
  if (!matchesSchema(ListCursor, cursor) || cursor.path !== directory.path || cursor.revision !== directory.revision) {
    throw new EntryError('invalid_args', 'Directory changed or cursor is invalid. Restart listing.');
  }
  return cursor.after;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(Buffer.from(text, 'base64url').toString());
  } catch {
    return undefined;
  }
}
