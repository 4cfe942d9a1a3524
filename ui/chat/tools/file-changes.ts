import { PII_PREFIX } from '../../../src/shared/pii-token.ts';
import {
  type CapEntries,
  type ChatToolRow,
  filesystemContracts,
  type MessageView,
} from '../../../src/shared/sdk/index.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../../src/shared/size-limits.ts';
import { parseFileReadTool } from './parsers.ts';
import { finishedCall, oncePerRow, parseAs } from './recorded-call.ts';

/** A text file before and after one call that wrote it. */
export interface FileChange {
  path: string;
  /** Of the file after the write. */
  revision: string;
  /** Null when the write created the file. */
  before: string | null;
  after: string;
}

export interface DiffLine {
  kind: 'context' | 'removed' | 'added';
  text: string;
}

interface FileText {
  path: string;
  revision: string;
  text: string;
  /** The revision that a write replaced, null for a new file. A read has none. */
  replaced?: string | null;
}

type FsWrite = CapEntries['fs.write'];
type FsRemove = CapEntries['fs.remove'];

export interface UndoOperations {
  write(args: FsWrite['args']): Promise<FsWrite['result']>;
  remove(args: FsRemove['args']): Promise<FsRemove['result']>;
}

const CONTEXT_LINES = 2;

export function fileChangeKey(path: string, revision: string): string {
  return JSON.stringify([path, revision]);
}

/**
 * The changes of which the calls recorded both texts, by message id, ":" and row id. The text before a write is known
 * from an earlier call that read the whole file or wrote it.
 */
export function fileChangesFromTools(messages: Pick<MessageView, 'id' | 'tools'>[]): Map<string, FileChange> {
  const changes = new Map<string, FileChange>();
  const texts = new Map<string, string>(); // by `fileChangeKey`
  for (const message of messages) {
    for (const row of message.tools) {
      const file = wholeFileText(row);
      if (!file) continue;
      const { path, revision, text, replaced } = file;
      if (replaced !== undefined) {
        const before = replaced === null ? null : texts.get(fileChangeKey(path, replaced));
        if (before === undefined) continue;
        changes.set(`${message.id}:${row.id}`, { path, revision, before, after: text });
      }
      texts.set(fileChangeKey(path, revision), text);
    }
  }
  return changes;
}

/** The lines that differ, with two lines around them. */
export function lineDiff({ before, after }: FileChange): DiffLine[] {
  const old = before?.split('\n') ?? [];
  const now = after.split('\n');
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old[start] === now[start]) start += 1;
  let same = 0; // lines at the end
  while (same < shorter - start && old.at(-1 - same) === now.at(-1 - same)) same += 1;

  const end = old.length - same;
  const lines = (kind: DiffLine['kind'], texts: string[]) => texts.map((text) => ({ kind, text }));
  return [
    ...lines('context', old.slice(Math.max(0, start - CONTEXT_LINES), start)),
    ...lines('removed', old.slice(start, end)),
    ...lines('added', now.slice(start, now.length - same)),
    ...lines('context', old.slice(end, end + CONTEXT_LINES)),
  ];
}

/** Brings the text before the change back, unless the file has changed since. */
export function undoFileChange(change: FileChange, { write, remove }: UndoOperations, requestKey: string) {
  const { path, revision: expectedRevision, before: content } = change;
  if (content === null) return remove({ path, expectedRevision, requestKey });
  return write({ path, expectedRevision, requestKey, content, encoding: 'utf8', truncate: true });
}

/** What a call read from a text file or wrote into it, if that is the whole text. */
const wholeFileText = oncePerRow((row): FileText | null => {
  const isPrivate = [row.details?.input, row.details?.output].some((text) => text?.includes(PII_PREFIX));
  return isPrivate ? null : (textRead(row) ?? textWritten(row)); // placeholders are not what the file holds
});

function textRead(row: ChatToolRow): FileText | null {
  const read = parseFileReadTool(row);
  if (!read?.whole || read.encoding !== 'utf8' || byteLength(read.content) !== read.size) return null;
  return { path: read.path, revision: read.revision, text: read.content };
}

function textWritten(row: ChatToolRow): FileText | null {
  const call = finishedCall(row, 'fs_write');
  const { args, result } = filesystemContracts['fs.write'];
  const input = parseAs(args, call?.input);
  const output = parseAs(result, call?.output);
  if (!input || output?.state !== 'ok' || !output.entry) return null;
  const { path, content, encoding = 'utf8', offset = 0, truncate = true, expectedRevision } = input;
  const { kind, revision, readOnly, size } = output.entry;
  if (output.entry.path !== path || kind !== 'file' || readOnly) return null;
  const isWhole = encoding === 'utf8' && offset === 0 && truncate && byteLength(content) === size;
  return isWhole && size <= FILE_CALL_LIMIT_BYTES
    ? { path, revision, text: content, replaced: expectedRevision }
    : null;
}

function byteLength(text: string): number {
  return new TextEncoder().encode(text).length;
}
