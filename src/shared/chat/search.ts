import Type, { type Static } from 'typebox';
import { PII_PREFIX } from '../pii-token.ts';
import { closed, oneOf } from '../sdk/schemas.ts';
import { parseUrl } from '../web/parse-url.ts';
import { chatText } from './chat-text.ts';

const MAX_TEXT = 4096;

export const webSearchResultSchema = closed({
  provider: Type.Literal('Bing'),
  query: chatText(0, MAX_TEXT),
  state: oneOf('ok', 'empty', 'incomplete', 'source_changed', 'login_required'),
  searchUrl: chatText(0, MAX_TEXT),
  checkedAt: chatText(0, 100), // when the results page was read
  issues: Type.Optional(Type.Array(chatText(0, 256), { maxItems: 32 })),
  results: Type.Array(
    closed({ title: chatText(0, MAX_TEXT), url: chatText(0, MAX_TEXT), snippet: chatText(0, MAX_TEXT) }),
    { maxItems: 10 },
  ),
});
export type WebSearchResult = Static<typeof webSearchResultSchema>;

/** The address in its normal form if it may become a link, else null. Local hosts may. */
export function sourceUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_TEXT) return null;
  if (value.toUpperCase().includes(PII_PREFIX)) return null; // the placeholder of a private value
  const url = parseUrl(value);
  if (!url || !['http:', 'https:'].includes(url.protocol) || url.username || url.password) return null;
  return url.href;
}
