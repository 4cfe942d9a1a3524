import { isUtf8 } from 'node:buffer';
import type { HostTool } from '../../capabilities/harness/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';
import { FILE_CALL_LIMIT_BYTES } from '../../shared/size-limits.ts';
import { jsonResult } from './json-result.ts';

type Read = EntryTypes<typeof filesystemContracts>['fs.read'];
type Files = Pick<VirtualFileSystem, 'read'>;
type Utf16 = 'utf-16le' | 'utf-16be';
export type TextEncoding = Utf16 | 'utf-8' | 'windows-1252';

/** The bytes of a character that a piece of a file can end with, and leave to the next one. */
const MAX_CUT_BYTES = 3;
/** What a piece keeps, for half a private value would pass unseen: all whole lines, or of a single one all up to a quote. */
const WHOLE_PART = /^(?:.*\n|.*")/s;
/** The last two bytes of such a part. In one encoding the second is zero. */
const WHOLE_PART_END = /[\n"]\0?$/;

/** By names that Node has, for the length of a text. */
const SIZED_AS = { 'utf-8': 'utf8', 'utf-16le': 'utf16le', 'utf-16be': 'utf16le', 'windows-1252': 'latin1' } as const;
/** What most files in UTF-16 begin with, in hex. */
const MARKS: ReadonlyMap<string, Utf16> = new Map([
  ['fffe', 'utf-16le'],
  ['feff', 'utf-16be'],
]);

/**
 * Gives a model every text as text, whatever its encoding and wherever a piece of it ends. As bytes, the private values in
 * it would pass unseen.
 */
export function withTextReads(tools: Map<string, HostTool>, files: Files): Map<string, HostTool> {
  const read = tools.get('fs_read');
  if (!read) return tools;
  const execute: typeof read.tool.execute = async (callId, args: Read['args'], onUpdate, context, ...rest) => {
    const asBytes = { ...args, encoding: 'base64' };
    const { content } = await read.tool.execute(callId, asBytes, onUpdate, asking(context, args), ...rest);
    const answer: Read['result'] = JSON.parse((content[0] as { text: string }).text);
    const bytes = Buffer.from(answer.content, 'base64');
    const start = files.read({ path: answer.entry.path, encoding: 'base64', length: 2 }).content;
    const place = { offset: args.offset ?? 0, isEnd: answer.nextOffset === null };
    const found = textIn(bytes, { ...place, marked: markOf(Buffer.from(start, 'base64')) });
    if (!found && isText(bytes)) {
      throw new Error('This text is in an encoding that you cannot read. Ask the user to save it as UTF-8.');
    }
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

/** In which encoding a model is shown a whole file, or null for one that it reads as bytes. */
export function encodingOf(file: Buffer): TextEncoding | null {
  return decodedPiece(file, { offset: 0, isEnd: true, marked: markOf(file) })?.encoding ?? null;
}

/** The user reads the call as the model made it. */
export function asking({ interactions, ...context }: ToolContext, args: object): ToolContext {
  if (!interactions) return context;
  const approve: typeof interactions.approve = (request, signal) => interactions.approve({ ...request, args }, signal);
  return { ...context, interactions: { ...interactions, approve } };
}

interface Place {
  offset: number;
  isEnd: boolean;
  /** What the file says of its encoding. */
  marked: Utf16 | undefined;
}

interface Piece {
  text: string;
  /** The bytes that are left to the next piece. */
  cut: number;
  encoding: TextEncoding;
}

function textIn(bytes: Buffer, place: Place): Piece | null {
  const piece = decodedPiece(bytes, place);
  if (!piece || place.isEnd) return piece;
  const [text] = WHOLE_PART.exec(piece.text) ?? [piece.text];
  const rest = piece.text.slice(text.length);
  return { ...piece, text, cut: piece.cut + Buffer.byteLength(rest, SIZED_AS[piece.encoding]) };
}

function decodedPiece(bytes: Buffer, { offset, isEnd, marked }: Place): Piece | null {
  if (marked) return decoded(bytes.subarray(offset % 2), marked); // without the rest of a character
  const wide = unmarkedUtf16(bytes);
  if (wide) return decoded(bytes, wide);
  const first = bytes.findIndex((byte) => (byte & 0xc0) !== 0x80); // before it, the rest of a character
  const start = offset === 0 ? 0 : Math.max(0, first);
  for (let cut = 0; cut <= (isEnd ? 0 : MAX_CUT_BYTES); cut++) {
    const whole = bytes.subarray(start, bytes.length - cut);
    if (isUtf8(whole) && (whole.length > 0 || cut === 0)) return { text: whole.toString(), cut, encoding: 'utf-8' };
  }
  // Words of such letters alone are in one of the encodings of Russian, Chinese and others, which cannot be told apart.
  const text = bytes.toString('latin1').replace(/([\x80-\x9f])\1+/g, '$1'); // a row of dashes is no word
  return /[\x80-\xff]{4}/.test(text) ? null : decoded(bytes, 'windows-1252');
}

/** Whether it can only be a text, be it in an unknown encoding. */
function isText(bytes: Buffer): boolean {
  return bytes.length > 0 && !bytes.some((byte) => byte < 0x20 && ![0x09, 0x0a, 0x0c, 0x0d].includes(byte));
}

function markOf(file: Buffer): Utf16 | undefined {
  return MARKS.get(file.toString('hex', 0, 2));
}

/** Where a file has no mark, every second byte of most texts in UTF-16 is zero. */
function unmarkedUtf16(bytes: Buffer): Utf16 | null {
  const zeros = [0, 1].map((side) => bytes.filter((byte, at) => byte === 0 && at % 2 === side).length);
  const [isHigh, isLow] = zeros.map((count) => count > bytes.length / 4);
  if (isHigh === isLow) return null;
  return isHigh ? 'utf-16be' : 'utf-16le';
}

/** Null for what no text has. */
function decoded(bytes: Buffer, encoding: TextEncoding): Piece | null {
  const text = new TextDecoder(encoding).decode(bytes);
  return /[^\P{Cc}\s]/u.test(text) ? null : { text, cut: 0, encoding };
}
