/** No link and no email address holds them. */
const OUTSIDE_ADDRESSES = new Set(' \t\r\n"\'<>(){}[]|\\,;');
const MAX_ADDRESS = 300;

/** Whether the place belongs to a link or an email address. */
export function isInAddress(text: string, start: number): boolean {
  let [from, to] = [start, start];
  while (from > Math.max(0, start - MAX_ADDRESS) && !OUTSIDE_ADDRESSES.has(text[from - 1]!)) from--;
  while (to < Math.min(text.length, start + MAX_ADDRESS) && !OUTSIDE_ADDRESSES.has(text[to]!)) to++;
  const word = text.slice(from, to);
  return word.includes('@') || word.includes('://') || word.startsWith('www.');
}
