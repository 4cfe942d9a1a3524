import { isUtf8 } from 'node:buffer';

type Utf16 = 'utf-16le' | 'utf-16be';
type WindowsEncoding = 'windows-1250' | 'windows-1252' | 'windows-1254';
type TextEncoding = Utf16 | 'utf-8' | WindowsEncoding;

/** The bytes of a character that a piece of a file can end with, and leave to the next one. */
export const MAX_CUT_BYTES = 3;
/** What most files in UTF-16 begin with, in hex. */
const MARKS: ReadonlyMap<string, Utf16> = new Map([
  ['fffe', 'utf-16le'],
  ['feff', 'utf-16be'],
]);

/**
 * What a word has only when it is read in the wrong encoding: the letters of a Mac, and of Windows in other countries,
 * stand where the encodings of Windows have these signs. Portuguese and Spanish have "nºs".
 */
const WRONG_LETTERS = /(?!(?<!\p{L})[Nn]ºs(?!\p{L}))\p{L}[‚ƒ„‡ˆ‰Š‹Ž˜›Ÿ§³¹º¾¿]\p{Ll}|\p{Ll}[ŠŽŸ]/u;

export interface Place {
  offset: number;
  isEnd: boolean;
  /** What the file says of its encoding. */
  marked: Utf16 | undefined;
}

export interface Piece {
  text: string;
  /** The bytes that are left to the next piece. */
  cut: number;
  encoding: TextEncoding;
}

/** In which encoding a model is shown a whole file, or null for one that it reads as bytes. */
export function encodingOf(file: Buffer): TextEncoding | null {
  return decodedPiece(file, { offset: 0, isEnd: true, marked: markOf(file) })?.encoding ?? null;
}

/** Null for what is no text, or one in an encoding that cannot be told. `language`: the user's. */
export function decodedPiece(bytes: Buffer, place: Place, language = systemLanguage()): Piece | null {
  const { offset, isEnd, marked } = place;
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
  const piece = /[\x80-\xff]{4}/.test(text) ? null : decoded(bytes, windowsEncoding(language));
  return piece && WRONG_LETTERS.test(piece.text) ? null : piece;
}

/** Whether it can only be a text, be it in an unknown encoding. */
export function isText(bytes: Buffer): boolean {
  return bytes.length > 0 && !bytes.some((byte) => byte < 0x20 && ![0x09, 0x0a, 0x0c, 0x0d].includes(byte));
}

export function markOf(file: Buffer): Utf16 | undefined {
  return MARKS.get(file.toString('hex', 0, 2));
}

function systemLanguage(): string {
  return new Intl.DateTimeFormat().resolvedOptions().locale;
}

/** Programs that do not write UTF-8 write the encoding that Windows has for the language. */
function windowsEncoding(language: string): WindowsEncoding {
  if (/^(?:pl|cs|sk|hu|sl|hr|ro)\b/.test(language)) return 'windows-1250';
  return /^tr\b/.test(language) ? 'windows-1254' : 'windows-1252';
}

/** Where a file has no mark, every second byte of most texts in UTF-16 is zero. */
function unmarkedUtf16(bytes: Buffer): Utf16 | null {
  const zeros = [0, 0];
  for (let at = 0; at < bytes.length; at++) if (bytes[at] === 0) zeros[at % 2]!++; // a whole mail takes no time
  const [isHigh, isLow] = zeros.map((count) => count > bytes.length / 4);
  if (isHigh === isLow) return null;
  return isHigh ? 'utf-16be' : 'utf-16le';
}

/** Null for what no text has. */
function decoded(bytes: Buffer, encoding: TextEncoding): Piece | null {
  const text = new TextDecoder(encoding).decode(bytes);
  return /[^\P{Cc}\s]/u.test(text) ? null : { text, cut: 0, encoding };
}
