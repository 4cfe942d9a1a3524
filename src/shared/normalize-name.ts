const IGNORED_AT_END = ' *✱＊∗:';

/** The one fold under which accessible names and labels are compared. Shown texts keep their own form. */
export function normalizeName(name: string): string {
  const text = name.replaceAll('-', ' ').trim().replace(/\s+/g, ' ');
  // Names come from web pages: a pattern anchored at the end would take quadratic time on a long run of marks.
  let end = text.length;
  while (end > 0 && IGNORED_AT_END.includes(text[end - 1]!)) end--;
  return text.slice(0, end).toLowerCase();
}
