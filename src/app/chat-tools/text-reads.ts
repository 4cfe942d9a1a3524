import { isUtf8 } from 'node:buffer';
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../shared/size-limits.ts';
import { jsonResult } from './json-result.ts';

type Read = EntryTypes<typeof filesystemContracts>['fs.read'];

/** The bytes of a character that a piece of a file can end with, and leave to the next one. */
const MAX_CUT_BYTES = 3;
/** What a piece keeps, for half a private value would pass unseen: all whole lines, or of a single one all up to a quote. */
const WHOLE_PART = /^(?:.*\n|.*")/s;
/** The last two bytes of such a part. In one encoding the second is zero. */
const WHOLE_PART_END = /[\n"]\0?$/;

/**
 * Gives a model every text as text, whatever its encoding and wherever a piece of it ends. As bytes, the private values in
 * it would pass unseen.
 */
export function withTextReads(tools: Map<string, HostTool>): Map<string, HostTool> {
  const read = tools.get('fs_read');
  if (!read) return tools;
  const execute: typeof read.tool.execute = async (callId, args: Read['args'], onUpdate, context, ...rest) => {
    const asBytes = { ...args, encoding: 'base64' };
    const { content } = await read.tool.execute(callId, asBytes, onUpdate, asking(context, args), ...rest);
    const answer: Read['result'] = JSON.parse((content[0] as { text: string }).text);
    const bytes = Buffer.from(answer.content, 'base64');
    const found = textIn(bytes, !args.offset, answer.nextOffset === null);
    if (args.encoding === 'base64') {
      if (found?.text) throw new Error('This is a text. Read it as utf8.');
      return jsonResult(answer);
    }
    if (!found) throw new Error('The byte range is not valid UTF-8. Use base64.');
    const nextOffset = answer.nextOffset && answer.nextOffset - found.cut;
    return jsonResult({ ...answer, encoding: 'utf8', content: found.text, nextOffset });
  };
  return new Map([...tools, ['fs_read', { ...read, tool: { ...read.tool, execute } }]]);
}

/** Whether the text before this place can have been the end of a piece. */
export function isPieceStart(path: string, offset: number, files: Pick<VirtualFileSystem, 'stat' | 'read'>): boolean {
  const pieces = Math.ceil(offset / FILE_CALL_LIMIT_BYTES);
  if (pieces * FILE_CALL_LIMIT_BYTES - offset <= pieces * MAX_CUT_BYTES) return true;
  if (offset > (files.stat(path)?.size ?? 0)) return false;
  const length = Math.min(offset, 2);
  const { content } = files.read({ path, encoding: 'base64', offset: offset - length, length });
  return WHOLE_PART_END.test(Buffer.from(content, 'base64').toString('latin1'));
}

/** The user reads the call as the model made it. */
function asking({ interactions, ...context }: ToolContext, { encoding }: Read['args']): ToolContext {
  if (!interactions) return context;
  const approve: typeof interactions.approve = ({ args, ...request }, signal) => {
    const { encoding: _, ...shown } = args as Read['args'];
    return interactions.approve({ ...request, args: { ...shown, ...(encoding && { encoding }) } }, signal);
  };
  return { ...context, interactions: { ...interactions, approve } };
}

interface Piece {
  text: string;
  /** The bytes that are left to the next piece. */
  cut: number;
  encoding: BufferEncoding;
}

function textIn(bytes: Buffer, isBeginning: boolean, isEnd: boolean): Piece | null {
  const piece = decodedPiece(bytes, isBeginning, isEnd);
  if (!piece || isEnd) return piece;
  const [text] = WHOLE_PART.exec(piece.text) ?? [piece.text];
  return { ...piece, text, cut: piece.cut + Buffer.byteLength(piece.text.slice(text.length), piece.encoding) };
}

function decodedPiece(bytes: Buffer, isBeginning: boolean, isEnd: boolean): Piece | null {
  const wide = utf16Of(bytes, isBeginning);
  if (wide) return decoded(bytes, wide);
  const first = bytes.findIndex((byte) => (byte & 0xc0) !== 0x80); // before it, the rest of a character
  const start = isBeginning ? 0 : Math.max(0, first);
  for (let cut = 0; cut <= (isEnd ? 0 : MAX_CUT_BYTES); cut++) {
    const whole = bytes.subarray(start, bytes.length - cut);
    if (isUtf8(whole) && (whole.length > 0 || cut === 0)) return { text: whole.toString(), cut, encoding: 'utf8' };
  }
  // Words of such letters alone are in one of the encodings of Russian, Chinese and others, which cannot be told apart.
  return /[\x80-\xff]{4}/.test(bytes.toString('latin1')) ? null : decoded(bytes, 'windows-1252');
}

/** The first piece has a mark. In those after it, every second byte of most texts is zero. */
function utf16Of(bytes: Buffer, isBeginning: boolean): 'utf-16le' | 'utf-16be' | null {
  const mark = isBeginning && bytes.length > 1 ? bytes.readUInt16BE() : 0;
  const zeros = [0, 1].map((side) => bytes.filter((byte, at) => byte === 0 && at % 2 === side).length);
  const [isHigh, isLow] = zeros.map((count) => count > bytes.length / 4);
  if (mark === 0xfeff || (isHigh && !isLow)) return 'utf-16be';
  return mark === 0xfffe || (isLow && !isHigh) ? 'utf-16le' : null;
}

/** Null for what no text has. */
function decoded(bytes: Buffer, encoding: string): Piece | null {
  const text = new TextDecoder(encoding).decode(bytes);
  const isWide = encoding.startsWith('utf-16');
  return /[^\P{Cc}\s]/u.test(text) ? null : { text, cut: 0, encoding: isWide ? 'utf16le' : 'latin1' };
}
