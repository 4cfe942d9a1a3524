import type { HostTool } from '../../capabilities/harness/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { isMail, plainMail } from './mail-text.ts';
import { encodingOf } from './text-encoding.ts';
import { asking } from './text-reads.ts';

type WriteArgs = EntryTypes<typeof filesystemContracts>['fs.write']['args'];
type Files = Pick<VirtualFileSystem, 'stat' | 'snapshotFile'>;
type Snapshot = ReturnType<Files['snapshotFile']>;

const EVERY_BYTE = Uint8Array.from({ length: 256 }, (_, code) => code);
const REFUSED = 'This text does not fit into the encoding of the file. Write the file anew as a whole.';

/** Lets a model, which is shown every text as UTF-8, add to a file without mixing two encodings in it. */
export function withTextWrites(tools: Map<string, HostTool>, files: Files): Map<string, HostTool> {
  const write = tools.get('fs_write');
  if (!write) return tools;
  const execute: typeof write.tool.execute = async (callId, args: WriteArgs, onUpdate, context, ...rest) => {
    const file = args.truncate === false && args.encoding !== 'base64' ? snapshot(args.path, files) : null;
    const bytes = file && encodedAs(file, args);
    if (!bytes) return write.tool.execute(callId, args, onUpdate, context, ...rest);
    const asBytes = { ...args, content: bytes.toString('base64'), encoding: 'base64' };
    return write.tool.execute(callId, asBytes, onUpdate, asking(context, args), ...rest);
  };
  return new Map([...tools, ['fs_write', { ...write, tool: { ...write.tool, execute } }]]);
}

function snapshot(path: string, files: Files): Snapshot | null {
  try {
    const file = files.stat(path);
    return file?.kind === 'file' ? files.snapshotFile(path, file.revision, file.size) : null;
  } catch (error) {
    if (error instanceof EntryError) return null; // the tool refuses it in words for the model
    throw error;
  }
}

/** Null where the text can be written as it is. */
function encodedAs({ entry, bytes: file }: Snapshot, args: WriteArgs): Buffer | null {
  const { content, offset = 0, expectedRevision } = args;
  if (isMail(file) && !plainMail(file).equals(file)) throw new Error(REFUSED); // the model has read another text
  const encoding = encodingOf(file);
  if (encoding === 'utf-16le' || encoding === 'utf-16be') {
    // The model counts the bytes before any other place as in UTF-8. A call that is repeated gets its first result.
    if (offset !== entry.size && entry.revision === expectedRevision) throw new Error(REFUSED);
    const bytes = Buffer.from(content, 'utf16le');
    return encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  if (encoding === 'utf-8' || Buffer.byteLength(content) === content.length) return null;
  const characters = encoding === null ? '' : new TextDecoder(encoding).decode(EVERY_BYTE);
  const codes = Array.from(content, (character) => characters.indexOf(character));
  if (codes.includes(-1)) throw new Error(REFUSED);
  return Buffer.from(codes);
}
