/** The JSON object or array of a stored chat row; null for an older row of plain text. */
export function parsePayload(content: string): object | null {
  try {
    const value: unknown = JSON.parse(content);
    return typeof value === 'object' ? value : null;
  } catch {
    return null;
  }
}
