import { type ChatCitation, chatCitationsSchema } from '../../../src/shared/chat/citations.ts';
import { sourceUrl } from '../../../src/shared/chat/search.ts';
import { PII_PREFIX } from '../../../src/shared/pii-token.ts';
import { browserContracts, type ChatToolRow, type MessageView } from '../../../src/shared/sdk/index.ts';
import { markdownBlocks } from '../markdown-blocks.ts';
import { finishedCall, parseAs } from '../tools/recorded-call.ts';
import { inlineMarkdownTokens } from './inline-markdown.ts';

/** What one complete read of a page showed. */
export interface PageTexts {
  url: string;
  texts: string[];
}

export interface CitationPiece {
  text: string;
  cite?: ChatCitation;
}

/** Always the same, so that the lines of a growing answer are not drawn again for it. */
export const NO_CITATIONS: ChatCitation[] = [];

/** The citations that a page read in the same answer proves, and whose phrase stands in the answer exactly once. */
export function validatedCitations(message: MessageView): ChatCitation[] {
  if (message.role === 'user') return NO_CITATIONS;
  const report = message.tools.findLast((row) => finishedCall(row, 'cite_sources'));
  const citations = parseAs(chatCitationsSchema, report?.details?.output)?.citations ?? NO_CITATIONS;
  if (citations.length === 0) return NO_CITATIONS;
  const pages = message.tools.map(pageTextsFromTools);
  const pieces = visiblePieces(message.redactedText ?? message.text);
  return citations.filter(({ answer, sourceUrl: address, quote }, index) => {
    const url = sourceUrl(address);
    return (
      isQuotableText(answer) &&
      textFragmentLink(citations[index]!) !== null &&
      citations.every((other, at) => at === index || other.answer !== answer) &&
      pieces.reduce((sum, piece) => sum + piece.split(answer).length - 1, 0) === 1 &&
      pages.some((page) => page?.url === url && page.texts.some((text) => text.includes(quote)))
    );
  });
}

export function pageTextsFromTools(row: ChatToolRow): PageTexts | null {
  return inspectedTexts(row) ?? extractedTexts(row, 'extract') ?? extractedTexts(row, 'workflow');
}

/** The text with each cited phrase as a piece of its own. Of phrases that overlap, the first and longest counts. */
export function splitAtCitations(text: string, citations: ChatCitation[]): CitationPiece[] {
  const found = citations
    .map((cite) => ({ cite, start: text.indexOf(cite.answer) }))
    .filter(({ start }) => start >= 0)
    .sort((a, b) => a.start - b.start || b.cite.answer.length - a.cite.answer.length);
  const pieces: CitationPiece[] = [];
  let end = 0;
  for (const { cite, start } of found) {
    if (start < end) continue;
    pieces.push({ text: text.slice(end, start) }, { text: cite.answer, cite });
    end = start + cite.answer.length;
  }
  return [...pieces, { text: text.slice(end) }];
}

/** The address that scrolls the page to the quote. */
export function textFragmentLink({ sourceUrl: address, quote }: ChatCitation): string | null {
  const page = sourceUrl(address);
  if (!page || !isQuotableText(quote)) return null;
  try {
    const url = new URL(page);
    const [fragment] = url.hash.split(':~:');
    url.hash = `${fragment || '#'}:~:text=${encodeURIComponent(quote).replaceAll('-', '%2D')}`;
    return sourceUrl(url.href);
  } catch {
    return null; // half a surrogate pair has no encoding
  }
}

function isQuotableText(text: string): boolean {
  return text.trim() !== '' && !text.toUpperCase().includes(PII_PREFIX);
}

/** What the reader sees of the answer, cut wherever the formatting changes. */
function visiblePieces(answer: string): string[] {
  return markdownBlocks(answer).flatMap(({ kind, lines }) =>
    kind === 'code' ? lines.join('\n') : lines.flatMap(inlineMarkdownTokens).map(({ text }) => text),
  );
}

function inspectedTexts(row: ChatToolRow): PageTexts | null {
  const page = parseAs(browserContracts['browser.inspect'].result, finishedCall(row, 'browser_inspect')?.output);
  const url = sourceUrl(page?.sourceUrl);
  if (!page || !url || page.state !== 'ok' || page.truncated) return null;
  return { url, texts: page.elements.map(({ text }) => text).filter(isQuotableText) };
}

function extractedTexts(row: ChatToolRow, tool: 'extract' | 'workflow'): PageTexts | null {
  const call = finishedCall(row, `browser_${tool}`);
  const { args, result } = browserContracts[`browser.${tool}`];
  const input = parseAs(args, call?.input);
  const page = parseAs(result, call?.output);
  const url = sourceUrl(page?.sourceUrl);
  if (!input || !page || !url || page.state !== 'ok' || !page.complete || page.pages !== 1) return null;
  const fields = input.recipe.fields.filter(({ read }) => read !== 'attribute');
  const texts = page.rows.flatMap((cells) => fields.map(({ name }) => cells[name] ?? ''));
  return { url, texts: texts.filter(isQuotableText) };
}
