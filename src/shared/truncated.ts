/** At most the beginning of a text, with a note where the rest is missing. */
export function truncated(text: string, limit: number, isTruncated = text.length > limit): string {
  return isTruncated ? `${text.slice(0, limit)}\n[Truncated]` : text;
}
