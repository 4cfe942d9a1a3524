/** The lines of a list are its items without their signs. */
export interface MarkdownBlock {
  kind: 'list' | 'paragraph';
  lines: string[];
}

const BULLET = /^\s*[-*]\s+(\S.*)$/s;

/** The bullet lists and paragraphs of a message. */
export function markdownBlocks(text: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let open: MarkdownBlock | undefined;
  for (const line of text.split(/\r\n|\r|\n/)) {
    if (line.trim() === '') {
      open = undefined;
      continue;
    }
    const item = BULLET.exec(line)?.[1];
    const kind = item === undefined ? 'paragraph' : 'list';
    if (open?.kind !== kind) {
      open = { kind, lines: [] };
      blocks.push(open);
    }
    open.lines.push(item ?? line);
  }
  return blocks;
}
