/** A condition that holds where one of the columns contains the text, and the values that it binds. */
export function containsText(columns: readonly string[], text: string): { condition: string; values: string[] } {
  const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`;
  return {
    condition: columns.map((column) => `${column} LIKE ? ESCAPE '\\'`).join(' OR '),
    values: columns.map(() => pattern),
  };
}
