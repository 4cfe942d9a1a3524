import { redactEscaped, redactJsonText } from './redact-json-text.ts';

/** No private value is longer. */
const VALUE_LIMIT = 64 * 1024;

/**
 * Of a long text, enough to show `limit` characters of it: to look for private values in all of it would hold up the
 * program. Nothing for a text that is short enough to be redacted whole.
 */
export function redactedBeginning(text: string, limit: number, redact: (text: string) => string): string | undefined {
  const readLimit = 2 * limit + VALUE_LIMIT;
  if (text.length <= readLimit) return undefined;
  const read = redactEscaped(closedText(text.slice(0, readLimit)), redact);
  return redactJsonText(read, redact).slice(0, -VALUE_LIMIT); // at the end may stand the first half of a private value
}

/** In JSON, the text in which it was cut has to end, or nobody could read what is escaped in it. */
function closedText(beginning: string): string {
  return `${beginning.replace(/\\+(u[\da-f]{0,3})?$/i, '')}"`;
}
