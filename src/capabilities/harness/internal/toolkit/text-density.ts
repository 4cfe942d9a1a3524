const WIDE = /[\u2e80-\u9fff\uac00-\ud7ff\uf900-\ufaff]+/g;
/** Where messages and summaries of the toolkit hold what was said. */
const TEXT = /^(?:text|thinking|content|summary)$/;

/** Roughly: a token has four characters, but about one in Japanese, Chinese and Korean. */
export function charactersPerToken(text: string): number {
  return text.replace(WIDE, '').length < text.length * 0.75 ? 1 : 4;
}

/** All that was said in entries or messages of the toolkit. */
export function textsIn(value: unknown): string[] {
  if (value === null || typeof value !== 'object') return [];
  return Object.entries(value).flatMap(([name, it]) => (typeof it === 'string' && TEXT.test(name) ? it : textsIn(it)));
}
