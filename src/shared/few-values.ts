/**
 * Whether a JSON text has at most so many values, looked up before it is read: a million of them take a second.
 * Counts what may begin a value, and there are at most two such signs for each.
 */
export function hasFewValues(text: string, limit: number): boolean {
  let left = 2 * limit;
  if (text.length < left) return true;
  for (let at = 0; at < text.length && left > 0; at++) {
    const sign = text.charCodeAt(at);
    if (sign === QUOTE) at = endOfQuotation(text, at);
    else if (sign === COMMA || sign === BRACKET || sign === BRACE) left--;
  }
  return left > 0;
}

/** Searches instead of looking at each sign: a file of many megabytes is one quotation. */
function endOfQuotation(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let before = end - 1;
    while (text.charCodeAt(before) === BACKSLASH) before--;
    const isEscaped = (end - before) % 2 === 0;
    if (!isEscaped) return end;
  }
  return text.length;
}

const [BACKSLASH, QUOTE, COMMA, BRACKET, BRACE] = [...'\\",[{'].map((it) => it.charCodeAt(0));
