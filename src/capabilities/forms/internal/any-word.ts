/** Finds one of the words alone. `\b` would see the end of a word at every letter such as "ś". */
export function anyWord(...words: string[]): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])(?:${words.join('|')})(?![\\p{L}\\p{N}_])`, 'iu');
}
