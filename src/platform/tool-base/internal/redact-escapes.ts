import { PII_TOKENS } from '../../../shared/pii-token.ts';
import type { Steps } from './steps.ts';

/** Of HTML and of JSON. All backslashes in a row are taken at once, or a million of them would be read over and over. */
const ESCAPE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,6}));|\\+(?:u([\da-f]{4})|\/)?/gi;
const NAMED: Record<string, string> = { amp: '&', apos: "'", nbsp: ' ', commat: '@', szlig: 'ß', oslash: 'ø' };
/** The names of letters end with that of their accent. */
const ACCENTS: Record<string, string> = {
  uml: '\u0308',
  acute: '\u0301',
  grave: '\u0300',
  circ: '\u0302',
  tilde: '\u0303',
  cedil: '\u0327',
  ring: '\u030a',
  caron: '\u030c',
};
const ACCENTED = RegExp(`^([a-z])(${Object.keys(ACCENTS).join('|')})$`, 'i');
/** Without its escape, such a character would end or change the text that it stands in. */
const NEEDS_ESCAPE = /[\p{Cc}"<>\\]/u;
/** What lies between them is read on its own, so that all else in a text stays as it is. */
const BORDERS = '<>"\n';
/** Between pieces, so that one call does for all. */
const END = '\0';

interface Piece {
  start: number;
  end: number;
  /** With characters in the place of their escapes. */
  plain: string;
}

/** Redacts only the values that are written with escapes, as "O&#39;Neill" or "M\u00fcller" in half a JSON text. */
export function* redactEscapes(text: string, redact: (text: string) => string): Steps<string> {
  const pieces = escapedPieces(text);
  const plain = pieces.map((it) => it.plain).join(END);
  yield;
  const redacted = redact(plain);
  yield;
  if (redacted === plain) return text;
  const written = pieces.map(({ start, end }) => text.slice(start, end).replaceAll(END, ' '));
  const asWritten = redact(written.join(END)).split(END);
  yield;
  let result = '';
  let copied = 0;
  for (const [index, piece] of redacted.split(END).entries()) {
    const { start, end, plain: before } = pieces[index]!;
    const hidden = visibleLength(before) - visibleLength(piece);
    if (hidden <= visibleLength(written[index]!) - visibleLength(asWritten[index]!)) continue;
    result += text.slice(copied, start) + piece;
    copied = end;
  }
  return result + text.slice(copied);
}

function escapedPieces(text: string): Piece[] {
  const pieces: Piece[] = [];
  const characters = new Map<string, string>(); // a page has thousands of the same few
  const read = (written: string, ...groups: (string | undefined)[]) => {
    const known = characters.get(written) ?? character(written, ...groups);
    characters.set(written, known);
    return known;
  };
  const escapes = new RegExp(ESCAPE);
  for (let end = 0, found = escapes.exec(text); found; found = escapes.exec(text)) {
    let start = found.index;
    while (start > end && !BORDERS.includes(text[start - 1]!)) start--;
    end = escapes.lastIndex;
    while (end < text.length && !BORDERS.includes(text[end]!)) end++;
    escapes.lastIndex = end;
    const piece = text.slice(start, end);
    const plain = piece.replace(ESCAPE, read);
    if (plain !== piece) pieces.push({ start, end, plain: plain.replaceAll(END, ' ') });
  }
  return pieces;
}

function character(written: string, decimal?: string, hex?: string, name?: string, unit?: string): string {
  const code = decimal ? Number(decimal) : Number.parseInt(hex ?? unit ?? '', 16);
  const [, letter, accent] = ACCENTED.exec(name ?? '') ?? [];
  if (letter) return (letter + ACCENTS[accent!.toLowerCase()]).normalize();
  if (name) return NAMED[name.toLowerCase()] ?? written;
  if (Number.isNaN(code)) return written.endsWith('/') ? '/' : written;
  const plain = code <= 0x10ffff ? String.fromCodePoint(code) : written;
  return NEEDS_ESCAPE.test(plain) ? written : plain;
}

function visibleLength(text: string): number {
  return text.replace(PII_TOKENS, '').length;
}
