import type { HostTool } from '../../capabilities/harness/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { redactJsonText } from '../../platform/tool-base/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import { PII_PREFIX } from '../../shared/pii-token.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../shared/size-limits.ts';
import { spelledAsIn, withLiterals } from './file-spelling.ts';
import { ReadTexts } from './read-texts.ts';
import { cellsOf, tableOf } from './table-cells.ts';

type Files = Pick<VirtualFileSystem, 'stat' | 'list' | 'snapshotFile'>;
type Redact = (text: string) => string;
type WriteArgs = EntryTypes<typeof filesystemContracts>['fs.write']['args'];

/** Lets the tools for files take paths as `pathOnDisk` does, and write private values as the file has them. */
export function withShownPaths(tools: Map<string, HostTool>, files: Files, redact: Redact): Map<string, HostTool> {
  const readTexts = new ReadTexts(redact);
  return new Map(
    [...tools].map(([name, { tool, ...host }]) => {
      if (!/^(fs|apps|send_file)_/.test(name)) return [name, { tool, ...host }];
      const execute: typeof tool.execute = async (callId, args, ...rest) => {
        const { path, to, content } = args;
        // `restoreArguments` has split a table into its cells.
        const text = Array.isArray(content) ? tableOf(content) : content;
        const onDisk = {
          ...(path && { path: pathOnDisk(path, files, redact) }),
          ...(to && { to: newPathOnDisk(to, files, redact) }),
          ...(content && { content: withLiterals(text) }),
        };
        const result = await tool.execute(callId, { ...args, ...onDisk }, ...rest);
        if (name === 'fs_read') readTexts.note(result);
        return result;
      };
      const restoreArguments = (args: WriteArgs) => {
        if (!args.content.includes(PII_PREFIX)) return args;
        const isForPeople = /\.(md|txt|csv)$/i.test(args.path);
        const known = textBefore(args, files, redact) || readTexts.originalOf(args.content);
        const content = spelledAsIn(known, args.content, redact, isForPeople);
        // Cell by cell: a value would be encoded as a part of the web address in the cell before it.
        return { ...args, content: /\.csv$/i.test(args.path) ? cellsOf(content) : content };
      };
      return [name, { tool: { ...tool, execute, ...(name === 'fs_write' && { restoreArguments }) }, ...host }];
    }),
  );
}

/** What the file that is written holds now, around the place in it. */
function textBefore({ path, offset = 0, expectedRevision }: WriteArgs, files: Files, redact: Redact): string {
  const file = expectedRevision === null ? null : files.stat(pathOnDisk(path, files, redact));
  if (file?.kind !== 'file') return '';
  const { bytes } = files.snapshotFile(file.path, file.revision, file.size);
  return bytes.toString('utf8', Math.max(0, offset - FILE_CALL_LIMIT_BYTES), offset + FILE_CALL_LIMIT_BYTES);
}

/**
 * The path that a model means. It knows a private value in a name only by its placeholder, which comes back as the value
 * stands in the profile: "Avery", where the file is called "avery.txt".
 */
export function pathOnDisk(path: string, files: Files, redact: Redact): string {
  const shown = (name: string) => redactJsonText(`/${name}`, redact);
  try {
    return path.split('/').reduce((directory, name) => {
      const exact = `${directory}/${name}`;
      const wanted = shown(name);
      const isPlain = directory === '' || !wanted.includes(PII_PREFIX);
      if (isPlain || files.stat(exact) || files.stat(directory)?.kind !== 'directory') return exact;
      return pathsIn(directory, files).find((it) => shown(it.slice(directory.length + 1)) === wanted) ?? exact;
    });
  } catch (error) {
    if (error instanceof EntryError) return path; // the tool refuses it in words for the model
    throw error;
  }
}

/** The name itself stays: its spelling may be all that a move is to change. */
function newPathOnDisk(path: string, files: Files, redact: Redact): string {
  const folderEnd = path.lastIndexOf('/');
  return pathOnDisk(path.slice(0, folderEnd), files, redact) + path.slice(folderEnd);
}

function pathsIn(path: string, files: Files): string[] {
  const paths: string[] = [];
  let cursor: string | undefined;
  do {
    const page = files.list({ path, ...(cursor && { cursor }) });
    paths.push(...page.entries.map((it) => it.path));
    cursor = page.nextCursor ?? undefined;
  } while (cursor);
  return paths;
}
