/** One private detail of a line: neighbouring words that detection replaced. */
export interface Change {
  /** Their places in the line. */
  words: number[];
  /** What stands there now. */
  replaced: string[];
}

const NAME_TOKEN = /__PII_(?:FULL_|FIRST_|LAST_)?NAME__/;

/** Each line with its private values replaced. One call does for all, unless a value reached over a line's end. */
export async function redactLines(
  lines: readonly string[],
  detect: (text: string) => string | Promise<string>,
): Promise<string[]> {
  if (lines.length === 0) return [];
  const redacted = (await detect(lines.join('\n'))).split('\n');
  return redacted.length === lines.length ? redacted : Promise.all(lines.map(async (line) => detect(line)));
}

/** Which words are gone from the redacted line. A value inside a word counts as the whole word. */
export function privateChanges(words: readonly string[], redacted: string): Change[] {
  const tokens = redacted.split(/\s+/).filter(Boolean);
  const common = commonLengths(words, tokens);
  const changes: Change[] = [{ words: [], replaced: [] }];
  let i = 0;
  let j = 0;
  while (i < words.length) {
    const hasToken = j < tokens.length;
    if (hasToken && words[i] === tokens[j]) {
      changes.push({ words: [], replaced: [] });
      i++;
      j++;
    } else if (hasToken && common[i]![j + 1]! >= common[i + 1]![j]!) {
      changes.at(-1)!.replaced.push(tokens[j++]!);
    } else {
      changes.at(-1)!.words.push(i++);
    }
  }
  changes.at(-1)!.replaced.push(...tokens.slice(j));
  return changes.filter((change) => change.words.length > 0);
}

/** The letters that an avatar shows for a detected name, or null. */
export function nameInitials(change: Change, words: readonly string[]): string | null {
  if (!change.replaced.some((token) => NAME_TOKEN.test(token))) return null;
  const initials = change.words
    .map((index) => words[index]!.match(/\p{L}/u)?.[0] ?? '')
    .join('')
    .toUpperCase();
  return /^[A-Z]{2,3}$/.test(initials) && initials.length === change.words.length ? initials : null;
}

/** At [i][j]: how many words from i on and tokens from j on can be paired in order. */
function commonLengths(words: readonly string[], tokens: readonly string[]): Uint32Array[] {
  const lengths = Array.from({ length: words.length + 1 }, () => new Uint32Array(tokens.length + 1));
  for (let i = words.length - 1; i >= 0; i--) {
    const below = lengths[i + 1]!;
    const row = lengths[i]!;
    for (let j = tokens.length - 1; j >= 0; j--) {
      row[j] = words[i] === tokens[j] ? below[j + 1]! + 1 : Math.max(below[j]!, row[j + 1]!);
    }
  }
  return lengths;
}
