const WIDE = /[\u2e80-\u9fff\uac00-\ud7ff\uf900-\ufaff]/g;
/** Enough to know the language. */
const SAMPLE = 20_000;

/** Roughly: a token has four characters, but about one in Japanese, Chinese and Korean. */
export function charactersPerToken(text: string): number {
  const sample = text.slice(0, SAMPLE);
  return (sample.match(WIDE)?.length ?? 0) > sample.length / 4 ? 1 : 4;
}
