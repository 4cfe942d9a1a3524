/** A line end at the end begins no line of its own. */
export function countTextLines(text: string): number {
  if (text === '') return 0;
  return text.replace(/(?:\r\n|\r|\n)$/, '').split(/\r\n|\r|\n/).length;
}
