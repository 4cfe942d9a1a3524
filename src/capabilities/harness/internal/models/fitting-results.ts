import type { ImageContent, Message, TextContent } from '@earendil-works/pi-ai';
import { truncated } from '../../../../shared/truncated.ts';
import { tokensOfFigures } from '../toolkit/text-density.ts';

/** The rest is for what was said. */
const SHARE = 0.75;
/** The beginning of a result tells what became of the call. */
const BEGINNING = 2_000;

/**
 * The history with only the beginnings of its oldest results, where all of them would not fit. The toolkit takes four
 * characters for a token, but a table of numbers has little more than one, and its chat could not go on.
 */
export function withFittingResults(history: readonly Message[], contextWindow: number): Message[] {
  const limit = contextWindow * SHARE;
  const lengths = history.flatMap((it) => (it.role === 'toolResult' ? it.content.map(lengthOf) : []));
  if (lengths.reduce((sum, length) => sum + length, 0) <= limit) return [...history]; // so need not be read at each request

  let tokens = 0;
  const fitting = history.toReversed().map((message) => {
    if (message.role !== 'toolResult') return message;
    for (const part of message.content) if (part.type === 'text') tokens += tokensOfFigures(part.text);
    if (tokens <= limit) return message;
    const content = message.content.map((part) =>
      part.type === 'text' ? { ...part, text: truncated(part.text, BEGINNING) } : part,
    );
    return { ...message, content };
  });
  return fitting.toReversed();
}

function lengthOf(part: TextContent | ImageContent): number {
  return part.type === 'text' ? part.text.length : 0;
}
