import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../shared/size-limits.ts';
import { jsonResult } from './json-result.ts';
import { isMail, plainMail } from './mail-text.ts';
import { decodedPiece, isText, MAX_CUT_BYTES, markOf, type Piece, type Place } from './text-encoding.ts';

type Read = EntryTypes<typeof filesystemContracts>['fs.read'];
type Files = Pick<VirtualFileSystem, 'stat' | 'read' | 'snapshotFile'>;

/** What a piece keeps, for half a private value would pass unseen: all whole lines, or of a single one all up to a quote. */
const WHOLE_PART = /^(?:.*\n|.*")/s;
/** The last two bytes of such a part. In one encoding the second is zero. */
const WHOLE_PART_END = /[\n"]\0?$/;

/** By names that Node has, for the length of a text. */
const SIZED_AS = {
  'utf-8': 'utf8',
  'utf-16le': 'utf16le',
  'utf-16be': 'utf16le',
  'windows-1250': 'latin1',
  'windows-1252': 'latin1',
  'windows-1254': 'latin1',
} as const;

/**
 * Gives a model every text as text, whatever its encoding and wherever a piece of it ends. As bytes, the private values in
 * it would pass unseen.
 */
export function withTextReads(tools: Map<string, HostTool>, files: Files): Map<string, HostTool> {
  const read = tools.get('fs_read');
  if (!read) return tools;
  const execute: typeof read.tool.execute = async (callId, args: Read['args'], onUpdate, context, ...rest) => {
    const { offset = 0, length = FILE_CALL_LIMIT_BYTES } = args;
    const isBehindFile = offset > (files.stat(args.path)?.size ?? offset);
    const isInMail = isBehindFile && mailAt(args.path, files) !== null; // whose text can be longer than the file
    const asBytes = { ...args, encoding: 'base64', ...(isInMail && { offset: 0 }) };
    const { content } = await read.tool.execute(callId, asBytes, onUpdate, asking(context, args), ...rest);
    const answer: Read['result'] = JSON.parse((content[0] as { text: string }).text);
    const mail = mailAt(answer.entry.path, files);
    const bytes = mail?.subarray(offset, offset + length) ?? Buffer.from(answer.content, 'base64');
    const isEnd = mail ? offset + length >= mail.length : answer.nextOffset === null;
    const start = files.read({ path: answer.entry.path, encoding: 'base64', length: 2 }).content;
    const found = textIn(bytes, { offset, isEnd, marked: markOf(Buffer.from(start, 'base64')) });
    if (!found && isText(bytes)) {
      throw new Error('This text is in an encoding that you cannot read. Ask the user to save it as UTF-8.');
    }
    if (args.encoding === 'base64') {
      if (found?.text) throw new Error('This is a text. Read it as utf8.');
      return jsonResult(answer);
    }
    if (!found) throw new Error('The byte range is not valid UTF-8. Use base64.');
    const nextOffset = isEnd ? null : offset + bytes.length - found.cut;
    return jsonResult({ ...answer, encoding: 'utf8', content: found.text, nextOffset });
  };
  return new Map([...tools, ['fs_read', { ...read, tool: { ...read.tool, execute } }]]);
}

/** Whether the text before this place can have been the end of a piece. */
export function isPieceStart(path: string, offset: number, files: Files): boolean {
  const pieces = Math.ceil(offset / FILE_CALL_LIMIT_BYTES);
  if (pieces * FILE_CALL_LIMIT_BYTES - offset <= pieces * MAX_CUT_BYTES) return true;
  const file = files.stat(path);
  const mail = file && mailAt(path, files);
  if (offset > (mail?.length ?? file?.size ?? 0)) return false;
  const length = Math.min(offset, 2);
  const read = () => files.read({ path, encoding: 'base64', offset: offset - length, length }).content;
  const before = mail?.subarray(offset - length, offset) ?? Buffer.from(read(), 'base64');
  return WHOLE_PART_END.test(before.toString('latin1'));
}

/** A mail as a model reads it, or null for any other file. */
function mailAt(path: string, files: Files): Buffer | null {
  const { entry, content } = files.read({ path, encoding: 'base64' });
  if (!isMail(Buffer.from(content, 'base64'))) return null;
  return plainMail(files.snapshotFile(path, entry.revision, Number.POSITIVE_INFINITY).bytes);
}

/** The user reads the call as the model made it. */
export function asking({ interactions, ...context }: ToolContext, args: object): ToolContext {
  if (!interactions) return context;
  const approve: typeof interactions.approve = (request, signal) => interactions.approve({ ...request, args }, signal);
  return { ...context, interactions: { ...interactions, approve } };
}

function textIn(bytes: Buffer, place: Place): Piece | null {
  const piece = decodedPiece(bytes, place);
  if (!piece || place.isEnd) return piece;
  const [text] = WHOLE_PART.exec(piece.text) ?? [piece.text];
  const rest = piece.text.slice(text.length);
  return { ...piece, text, cut: piece.cut + Buffer.byteLength(rest, SIZED_AS[piece.encoding]) };
}
