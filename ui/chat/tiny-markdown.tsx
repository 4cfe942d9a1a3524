/*
 * Turns message text into React nodes in two passes. markdownBlocks first splits it into code,
 * list and paragraph blocks, then CitedText splits each list or paragraph line into inline tokens.
 * Both ways end in linked, which cuts the text at its citations and draws a piece as a source link
 * or as PrivateText. Code blocks skip the inline pass.
 */
import { memo, type ReactNode } from 'react';
import type { ChatCitation } from '../../src/shared/chat/citations.ts';
import { inPlace } from './in-place.tsx';
import { markdownBlocks } from './markdown-blocks.ts';
import { PrivateText } from './private-text.tsx';
import { NO_CITATIONS, splitAtCitations, textFragmentLink } from './sources/citations.ts';
import { type InlineToken, inlineMarkdownTokens } from './sources/inline-markdown.ts';
import { SourceLink } from './sources/source-link.tsx';

interface Cited {
  text: string;
  citations?: ChatCitation[];
  workspaceKey: string;
}

/** A message with its light formatting: paragraphs, bullet lists, code and a few marks within a line. */
export function TinyMarkdown({ text, citations = NO_CITATIONS, workspaceKey }: Cited) {
  // The shared NO_CITATIONS default matters here: a new empty array on each render would be a
  // changed prop, and the memo of CitedText would draw every line again.
  const cited = (line: string) => <CitedText text={line} citations={citations} workspaceKey={workspaceKey} />;
  return inPlace(markdownBlocks(text), ({ kind, lines }) => {
    if (kind === 'code') {
      return (
        <pre>
          <code>{linked({ text: lines.join('\n'), citations, workspaceKey })}</code>
        </pre>
      );
    }
    if (kind === 'list') {
      return (
        <ul>
          {inPlace(lines, (line) => (
            <li>{cited(line)}</li>
          ))}
        </ul>
      );
    }
    return (
      <p>
        {inPlace(lines, (line, index) => (
          <>
            {index > 0 && <br />}
            {cited(line)}
          </>
        ))}
      </p>
    );
  });
}

/** One line. Drawn again only when it changes, since an answer grows word by word. */
export const CitedText = memo(function CitedText({ text, citations = NO_CITATIONS, workspaceKey }: Cited) {
  // Citations are looked for within the text of one token, not across the whole line.
  return inPlace(inlineMarkdownTokens(text), (token) =>
    formatted(token.kind, linked({ text: token.text, citations, workspaceKey })),
  );
});

/**
 * A citation for which textFragmentLink gives no URL still shows its words, as PrivateText.
 */
function linked({ text, citations = NO_CITATIONS, workspaceKey }: Cited): ReactNode {
  return inPlace(splitAtCitations(text, citations), ({ text: piece, cite }) => {
    const url = cite && textFragmentLink(cite);
    if (!url) return <PrivateText text={piece} />;
    return <SourceLink url={url} title={piece} workspaceKey={workspaceKey} inline />;
  });
}

function formatted(kind: InlineToken['kind'], text: ReactNode): ReactNode {
  if (kind === 'code') return <code>{text}</code>;
  if (kind === 'bold') return <strong>{text}</strong>;
  if (kind === 'italic') return <em>{text}</em>;
  return text;
}
