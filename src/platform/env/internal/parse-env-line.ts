const ASSIGNMENT = /^\s*(?:export\s+)?(\w+)\s*=\s*(.*)$/;
const LINE_TERMINATOR = /[\r\n\u2028\u2029]/;

/** One line without its line feed. Null when it assigns nothing. */
export function parseEnvLine(rawLine: string): { key: string; value: string } | null {
  const line = rawLine.endsWith('\r') ? rawLine.slice(0, -1) : rawLine;
  const [, key, rest] = (!LINE_TERMINATOR.test(line) && ASSIGNMENT.exec(line)) || [];
  if (key === undefined || rest === undefined) return null;
  return { key, value: withoutQuotes(rest.trimEnd()) };
}

function withoutQuotes(value: string): string {
  const quote = value[0];
  const isQuoted = value.length >= 2 && (quote === '"' || quote === "'") && value.endsWith(quote);
  return isQuoted ? value.slice(1, -1) : value;
}
