const LINE_END = /\r\n|\r|\n/g;

/**
 * A text field turns every line end into a line feed, with the first change. This gives the edited text the ends of the
 * original back: each unchanged line at the start and at the end its own, new lines in between the one that the
 * original begins with.
 */
export function withLineEndsOf(original: string, edited: string): string {
  const lines = edited.split(LINE_END);
  const ends = original.match(LINE_END) ?? [];
  const usual = ends[0] ?? '\n';
  if (ends.every((end) => end === usual)) return lines.join(usual);

  const before = original.split(LINE_END);
  const shorter = Math.min(before.length, lines.length);
  let head = 0;
  while (head < shorter && before[head] === lines[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === lines.at(-1 - tail)) tail++;
  return lines
    .map((line, index) => {
      if (index === lines.length - 1) return line;
      if (index < head) return line + (ends[index] ?? usual);
      const fromEnd = lines.length - index;
      return line + (fromEnd <= tail ? (ends[before.length - fromEnd] ?? usual) : usual);
    })
    .join('');
}
