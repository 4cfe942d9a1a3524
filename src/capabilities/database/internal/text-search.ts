/**
 * A condition that holds where one of the columns contains the text, and the values that it binds. Letters of the
 * alphabet match in either case. LIKE would do the same, but could take minutes for one text in another.
 */
export function containsText(columns: readonly string[], text: string): { condition: string; values: string[] } {
  return {
    condition: columns.map((column) => `instr(lower(${column}), lower(?)) > 0`).join(' OR '),
    values: columns.map(() => text),
  };
}
