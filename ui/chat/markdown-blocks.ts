/** The lines of a list are its items without their signs. Those of code keep all but the indentation of the whole. */
export interface MarkdownBlock {
  kind: 'code' | 'list' | 'paragraph';
  lines: string[];
}

const BULLET = /^\s*[-*]\s+(\S.*)$/s;
/** The line before code, which may name its language. The one behind it is the fence alone. */
const FENCED = /^(\s*)(`{3,})[^`]*$/;

/** The code, bullet lists and paragraphs of a message. In an answer that still grows, the end of code may be missing. */
export function markdownBlocks(text: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let open: MarkdownBlock | undefined;
  let code: { indent: number; fence: string } | undefined;
  for (const line of text.split(/\r\n|\r|\n/)) {
    if (code) {
      if (line.trim() === code.fence) code = open = undefined;
      else open?.lines.push(line.slice(Math.min(code.indent, line.search(/\S|$/))));
      continue;
    }
    const [, indent, fence] = FENCED.exec(line) ?? [];
    if (line.trim() === '') {
      open = undefined;
      continue;
    }
    const item = BULLET.exec(line)?.[1];
    const kind = fence ? 'code' : item === undefined ? 'paragraph' : 'list';
    if (open?.kind !== kind) {
      open = { kind, lines: [] };
      blocks.push(open);
    }
    if (fence) code = { indent: indent!.length, fence };
    else open.lines.push(item ?? line);
  }
  return blocks;
}
