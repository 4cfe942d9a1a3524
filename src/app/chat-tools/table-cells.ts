/** A cell in quotes stays whole. */
const QUOTED_OR_SEPARATOR = /("[^"]*"|[,;\t]|\r?\n|\r)/;

/** The cells of a table in CSV. Every second part is a separator, or a cell in quotes. */
export function cellsOf(table: string): string[] {
  return table.split(QUOTED_OR_SEPARATOR);
}

/**
 * Joins what `cellsOf` has split. Only a private value can have brought a separator into a cell since then, or a quote
 * into one in quotes.
 */
export function tableOf(parts: string[]): string {
  const isQuoted = (part = '') => part.length > 1 && part.startsWith('"');
  const inQuotes = (text: string) => `"${text.replaceAll('"', '""')}"`;
  const cells = parts.map((part, index) => {
    if (index % 2 === 1) return isQuoted(part) ? inQuotes(part.slice(1, -1)) : part;
    const isWhole = !part.startsWith('"') && !isQuoted(parts[index - 1]) && !isQuoted(parts[index + 1]);
    return isWhole && /[,;\r\n]/.test(part) ? inQuotes(part) : part;
  });
  return cells.join('');
}
