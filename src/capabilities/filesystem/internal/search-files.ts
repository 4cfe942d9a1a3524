import { setImmediate } from 'node:timers/promises';
import { EntryError } from '../../../platform/registry/index.ts';
import { mountForPath, type VirtualFileSystem } from '../../../platform/vfs/index.ts';
import type { CapEntries, VfsEntry } from '../../../shared/sdk/index.ts';

export type VfsSearchArgs = CapEntries['fs.search']['args'];
export type VfsSearchResult = CapEntries['fs.search']['result'];
export type VfsSearchMatch = VfsSearchResult['matches'][number];

const MAX_LISTED = 2_000;
const MAX_DIRECTORIES = 512;
const MAX_FILES = 256;
const MAX_FILE_BYTES = 262_144;
const MAX_BYTES = 1_048_576;
const MAX_MATCHES = 100;
const MAX_QUERY_LENGTH = 200;
const SNIPPET_LENGTH = 300;
const SNIPPET_LEAD = 50;
const SLICE_MS = 5;

type Disk = Pick<VirtualFileSystem, 'stat' | 'list' | 'read'>;

/**
 * Finds a literal text in the text files below a directory. Other work runs in between, and a change below the
 * directory meanwhile refuses the search, so the answer never mixes two states of the disk.
 */
export async function searchFiles(disk: Disk, args: VfsSearchArgs): Promise<VfsSearchResult> {
  const { path, query, limit = 20, caseSensitive = false } = args;
  mountForPath(path);
  const directory = disk.stat(path);
  if (!directory) throw new EntryError('not_found');
  if (directory.kind !== 'directory') throw new EntryError('invalid_args', 'Search a virtual directory.');
  if (!isQuery(query) || !Number.isInteger(limit) || limit < 1 || limit > MAX_MATCHES) {
    throw new EntryError('invalid_args', 'Use a single-line query and a limit from 1 to 100.');
  }

  const result = { directory, matches: [], scannedFiles: 0, scannedBytes: 0, skippedFiles: 0, complete: true };
  const pattern = new RegExp(RegExp.escape(query), caseSensitive ? 'gu' : 'giu');
  try {
    result.complete = await searchTree(disk, result, pattern, limit);
  } catch (error) {
    if (error instanceof EntryError && error.code === 'not_found') throw sourceChanged(); // removed since it was listed
    throw error;
  }
  if (disk.stat(path)?.revision !== directory.revision) throw sourceChanged();
  return result;
}

function sourceChanged(): EntryError {
  return new EntryError('invalid_args', 'Search source changed. Repeat the search.');
}

function isQuery(query: string): boolean {
  return query.length <= MAX_QUERY_LENGTH && /^[^\r\n\0]+$/.test(query);
}

/** Whether nothing was left out. */
async function searchTree(disk: Disk, result: VfsSearchResult, pattern: RegExp, limit: number): Promise<boolean> {
  const directories = [result.directory.path]; // grows while it is walked
  const pause = pauses();
  let isWhole = true;
  let listed = 0;
  for (const path of directories) {
    for (const entry of entriesOf(disk, path)) {
      await pause();
      if (++listed > MAX_LISTED) return false;
      if (entry.kind === 'directory') {
        if (directories.length < MAX_DIRECTORIES) directories.push(entry.path);
        else isWhole = false;
        continue;
      }
      if (result.scannedFiles === MAX_FILES) return false;
      const text = scan(disk, entry, result);
      if (text === null) {
        result.skippedFiles++;
        isWhole = false;
        continue;
      }
      for (const found of firstMatches(text, pattern)) {
        if (result.matches.length === limit) return false;
        result.matches.push({ path: entry.path, revision: entry.revision, ...found });
      }
    }
  }
  return isWhole;
}

/** Lets other work run whenever the search has held the event loop for a moment. */
function pauses(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < SLICE_MS) return;
    await setImmediate();
    since = performance.now();
  };
}

function* entriesOf(disk: Disk, path: string): Generator<VfsEntry> {
  let cursor: string | null | undefined;
  do {
    const page = disk.list({ path, limit: 100, ...(cursor && { cursor }) });
    yield* page.entries;
    cursor = page.nextCursor;
  } while (cursor);
}

/** Null for a file that is too large or no text. */
function scan(disk: Disk, file: VfsEntry, result: VfsSearchResult): string | null {
  if (file.size > MAX_FILE_BYTES || result.scannedBytes + file.size > MAX_BYTES) return null;
  const bytes = readWhole(disk, file);
  result.scannedFiles++;
  result.scannedBytes += bytes.length;
  if (bytes.includes(0)) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

function readWhole(disk: Disk, { path, revision }: VfsEntry): Buffer {
  const pieces: Buffer[] = [];
  let offset: number | null = 0;
  while (offset !== null) {
    const piece = disk.read({ path, encoding: 'base64', offset, expectedRevision: revision });
    pieces.push(Buffer.from(piece.content, 'base64'));
    offset = piece.nextOffset;
  }
  return Buffer.concat(pieces);
}

/** The first match of each line. The pattern is global and matches no line break. */
function* firstMatches(text: string, pattern: RegExp): Generator<Omit<VfsSearchMatch, 'path' | 'revision'>> {
  let line = 1;
  let counted = 0; // the line breaks before this place are in `line`
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const start = text.lastIndexOf('\n', match.index) + 1;
    const lineBreak = text.indexOf('\n', match.index);
    const end = lineBreak < 0 ? text.length : text[lineBreak - 1] === '\r' ? lineBreak - 1 : lineBreak;
    line += text.slice(counted, start).split('\n').length - 1;
    counted = start;
    const column = match.index - start;
    yield { line, column: column + 1, snippet: snippet(text.slice(start, end), column) };
    pattern.lastIndex = end;
  }
}

function snippet(line: string, column: number): string {
  const start = wholeCharacter(line, Math.max(0, column - SNIPPET_LEAD));
  return line.slice(start, wholeCharacter(line, start + SNIPPET_LENGTH));
}

/** The same place, or the one before it where it would split a surrogate pair. */
function wholeCharacter(text: string, index: number): number {
  const isSplit = (text.codePointAt(index - 1) ?? 0) > 0xffff;
  return isSplit ? index - 1 : index;
}
