/*
 * Widens the snippets of a file search until neither end cuts through a private value. The wrapped
 * fs_search runs first; then the files it matched are read again, and wholeSnippet moves both ends
 * of a snippet outwards for as long as isWithinValue reports a cut.
 */
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { jsonResult } from './json-result.ts';

type Search = EntryTypes<typeof filesystemContracts>['fs.search'];
type Match = Search['result']['matches'][number];
type Redact = (text: string) => string;

/** No private value within a line is longer. */
const VALUE_LENGTH = 500;

/** Shows of the lines that a search found no half of a private value: it would pass unseen. */
export function withWholeSnippets(
  tools: Map<string, HostTool>,
  files: Pick<VirtualFileSystem, 'snapshotFile'>,
  redact: Redact,
): Map<string, HostTool> {
  const search = tools.get('fs_search');
  if (!search) return tools;
  const execute: typeof search.tool.execute = async (...call) => {
    const { content } = await search.tool.execute(...call);
    const answer: Search['result'] = JSON.parse((content[0] as { text: string }).text);
    const lines = new Map<string, string[]>();
    for (const { path, revision } of answer.matches) {
      if (lines.has(path)) continue;
      // Reads the revision that was searched, so that line numbers and columns fit the text. A
      // file with several matches is read once.
      const { bytes } = files.snapshotFile(path, revision, Number.POSITIVE_INFINITY);
      lines.set(path, new TextDecoder().decode(bytes).split('\n'));
    }
    const matches = answer.matches.map((match) => {
      return { ...match, snippet: wholeSnippet(match, lines.get(match.path)![match.line - 1]!, redact) };
    });
    return jsonResult({ ...answer, matches });
  };
  return new Map([...tools, ['fs_search', { ...search, tool: { ...search.tool, execute } }]]);
}

function wholeSnippet({ snippet, column }: Match, line: string, redact: Redact): string {
  // The column counts from 1. Searching backwards from it finds the occurrence that starts at or
  // before the match, not a like text further on.
  const start = line.lastIndexOf(snippet, column - 1);
  const end = start + snippet.length;
  let [from, to] = [start, end];
  // Either end moves by at most 500 characters and stays within the line.
  while (from > Math.max(0, start - VALUE_LENGTH) && isWithinValue(line, from, redact)) from--;
  while (to < Math.min(line.length, end + VALUE_LENGTH) && isWithinValue(line, to, redact)) to++;
  return line.slice(from, to);
}

/**
 * Redacts the text around a place as a whole and in two halves. If the joined halves differ from
 * the whole, a cut here would change what is hidden, so the place counts as inside a value.
 */
function isWithinValue(line: string, index: number, redact: Redact): boolean {
  const before = line.slice(Math.max(0, index - VALUE_LENGTH), index);
  const after = line.slice(index, index + VALUE_LENGTH);
  const [whole, ...parts] = [before + after, before, after].map((it) => redact(it).normalize());
  return parts.join('') !== whole;
}
