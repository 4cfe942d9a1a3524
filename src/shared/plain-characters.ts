/**
 * A text with the quotes, dashes and spaces that a keyboard has: programs and pages often put finer ones in their place.
 * All places in it stay the same.
 */
export function withPlainCharacters(text: string): string {
  return text
    .replace(/[`´ʼ‘’′]/g, "'")
    .replace(/[“”„″]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00a0\u2000-\u200a\u202f\u3000]/g, ' ');
}

/** A name from outside as it can stand among our own words: on one line, and without marks that would turn those around. */
export function onOneLine(name: string): string {
  return name
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();
}
