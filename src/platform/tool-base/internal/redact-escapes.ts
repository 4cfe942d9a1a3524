import { PII_TOKENS } from '../../../shared/pii-token.ts';

/** Of HTML and of JSON. */
const ESCAPE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,6}));|(?<!\\)\\+(?:u([\da-f]{4})|\/)/gi;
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
const BORDERS = /([<>"\n]+)/;
/** Between pieces, so that one call does for all. */
const END = '\0';

/** Redacts only the values that are written with escapes, as "O&#39;Neill" or "M\u00fcller" in half a JSON text. */
export function redactEscapes(text: string, redact: (text: string) => string): string {
  if (text.search(ESCAPE) < 0) return text;
  const pieces = text.split(BORDERS);
  const escaped = pieces.flatMap((piece, index) => {
    const plain = piece.replace(ESCAPE, character);
    return plain === piece ? [] : [{ index, plain: plain.replaceAll(END, ' ') }];
  });
  const plain = escaped.map((it) => it.plain).join(END);
  const redacted = redact(plain);
  if (redacted === plain) return text;
  const asWritten = redact(escaped.map(({ index }) => pieces[index]!.replaceAll(END, ' ')).join(END)).split(END);
  for (const [at, piece] of redacted.split(END).entries()) {
    const { index, plain: before } = escaped[at]!;
    const hidden = visibleLength(before) - visibleLength(piece);
    if (hidden > visibleLength(pieces[index]!) - visibleLength(asWritten[at]!)) pieces[index] = piece;
  }
  return pieces.join('');
}

function character(written: string, decimal?: string, hex?: string, name?: string, unit?: string): string {
  const code = decimal ? Number(decimal) : Number.parseInt(hex ?? unit ?? '', 16);
  const [, letter, accent] = ACCENTED.exec(name ?? '') ?? [];
  if (letter) return (letter + ACCENTS[accent!.toLowerCase()]).normalize();
  if (name) return NAMED[name.toLowerCase()] ?? written;
  if (Number.isNaN(code)) return '/';
  const plain = code <= 0x10ffff ? String.fromCodePoint(code) : written;
  return NEEDS_ESCAPE.test(plain) ? written : plain;
}

function visibleLength(text: string): number {
  return text.replace(PII_TOKENS, '').length;
}
