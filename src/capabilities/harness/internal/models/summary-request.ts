import type { Message } from '@earendil-works/pi-ai';
import { cutStart } from '../../../../shared/cut.ts';
import { charactersPerToken, tokensOfFigures } from '../toolkit/text-density.ts';

/** The rest is for the prompt and the summary. */
const SHARE = 0.6;

/**
 * The toolkit asks for a summary of all that is old in a single text, whose end holds the newest, the last summary and
 * the question. What an earlier model with a larger window has read may not fit.
 */
export function fittingSummaryRequest(messages: readonly Message[], contextWindow: number): Message[] {
  const cut = (text: string) => {
    const perToken = Math.min(charactersPerToken(text), text.length / (tokensOfFigures(text) || 1));
    return cutStart(text, Math.floor(contextWindow * SHARE * perToken));
  };
  return messages.map((message) => {
    if (message.role !== 'user') return message;
    const { content } = message;
    if (typeof content === 'string') return { ...message, content: cut(content) };
    return { ...message, content: content.map((it) => (it.type === 'text' ? { ...it, text: cut(it.text) } : it)) };
  });
}
