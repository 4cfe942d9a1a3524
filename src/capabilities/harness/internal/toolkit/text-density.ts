/** All but Latin and Cyrillic letters. */
const WIDE =
  /[\u0370-\u03ff\u0530-\u1cff\u1f00-\u1fff\u2e80-\u9fff\uac00-\ud7ff\uf900-\ufaff\ufb13-\ufdff\ufe70-\ufeff]+/g;
/** Where messages and summaries of the toolkit hold what was said. */
const TEXT = /^(?:text|thinking|content|summary)$/;

/** From Bengali to Thai, Burmese and Khmer, whose letters take two tokens each. */
const WIDEST = /[\u0980-\u109f\u1780-\u17ff]+/g;

/** Roughly: a token has four characters, but about one in most other scripts, such as Japanese or Arabic. */
export function charactersPerToken(text: string): number {
  const isMostly = (letters: RegExp) => text.replace(letters, '').length < text.length * 0.75;
  if (!isMostly(WIDE)) return 4;
  return isMostly(WIDEST) ? 0.5 : 1;
}

/** At least so many tokens has a text: one for up to three digits, for each row of signs and for five letters. */
export function tokensOfFigures(text: string): number {
  const pieces = text.match(/\p{N}{1,3}|[^\s\p{L}\p{N}]+/gu)?.length ?? 0;
  return pieces + text.replace(/\P{L}+/gu, '').length / 5;
}

/** All that was said in entries or messages of the toolkit. */
export function textsIn(value: unknown): string[] {
  if (value === null || typeof value !== 'object') return [];
  return Object.entries(value).flatMap(([name, it]) => (typeof it === 'string' && TEXT.test(name) ? it : textsIn(it)));
}
