export interface InlineToken {
  kind: 'text' | 'code' | 'bold' | 'italic';
  /** Without the marks around it. */
  text: string;
}

const KINDS = ['code', 'bold', 'italic', 'italic'] as const; // of the pattern's groups
const INLINE_MARKDOWN_PATTERN = new RegExp(
  [
    /`([^`\n]+)`/u,
    // Behind a letter or a number stands a sign of a formula: 3**2 + 4**2. No \w, since texts in Chinese have no spaces.
    /(?<![a-zA-Z0-9)*])\*\*(\S(?:[^\n]*?\S)??)\*\*/u,
    /(?<![a-zA-Z0-9)*])\*([^\s*][^*\n]*?[^\s*])\*/u,
    /(?<![\p{L}\p{N}_])_(\S[^_\n]*?\S)_(?![\p{L}\p{N}_])/u,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gu',
);

/** The light formatting within a line. It does not nest. */
export function inlineMarkdownTokens(line: string): InlineToken[] {
  const tokens: InlineToken[] = [];
  const addText = (text: string) => text && tokens.push({ kind: 'text', text });
  let end = 0;
  for (const match of line.matchAll(INLINE_MARKDOWN_PATTERN)) {
    addText(line.slice(end, match.index));
    const texts = match.slice(1);
    const group = texts.findIndex((text) => text !== undefined);
    tokens.push({ kind: KINDS[group]!, text: texts[group]! });
    end = match.index + match[0].length;
  }
  addText(line.slice(end));
  return tokens;
}
