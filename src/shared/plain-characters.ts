const LIGATURES: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe', þ: 'th' };
const UMLAUTS: Record<string, string> = { ä: 'ae', ö: 'oe', ü: 'ue', ø: 'oe', å: 'aa' };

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

/**
 * With each accent in its letter. The system would need minutes for a letter with very many of them, which a page could
 * have; they stay as they are.
 */
export function withComposedLetters(text: string): string {
  const parts = text.split(/(\p{M}{31,})/u); // every second one is such a run
  return parts.map((part, index) => (index % 2 === 0 ? part.normalize() : part)).join('');
}

/** With two letters for one, as in "Strasse": once with umlauts as they are, and once with "Zuerich" for "Zürich". */
export function withPartedLetters(text: string): string[] {
  const parted = text.replace(/[ßæœþ]/giu, (it) => LIGATURES[it.toLowerCase()]!);
  return [parted, parted.replace(/[äöüøå]/giu, (it) => UMLAUTS[it.toLowerCase()]!)];
}

/** A name from outside as it can stand among our own words: on one line, and without marks that would turn those around. */
export function onOneLine(name: string): string {
  return name
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();
}
