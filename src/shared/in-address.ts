const MAX_ADDRESS = 300;
/** Letters of all scripts, but of other signs only those of addresses. */
const ADDRESS_CHARACTER = /[\p{L}\p{M}\p{N}!#$%&*+\-./:=?@^_`~]/u;
/** Up to the question mark: the query is not part of the path. */
const LINK_PATH = /(?:\/\/|www\.)[!#-&*+\--:=@-Z^-z~]*$/;

/** Whether the place belongs to a link or an email address. */
export function isInAddress(text: string, start: number): boolean {
  let [from, to] = [start, start];
  while (from > Math.max(0, start - MAX_ADDRESS) && ADDRESS_CHARACTER.test(text[from - 1]!)) from--;
  while (to < Math.min(text.length, start + MAX_ADDRESS) && ADDRESS_CHARACTER.test(text[to]!)) to++;
  const word = text.slice(from, to);
  return word.includes('@') || word.includes('://') || word.startsWith('www.');
}

/** Whether a mailbox is named there, such as "grace.hill" in a mail address. */
export function isInMailbox(text: string, start: number): boolean {
  return /^[\w.+-]{1,64}@/.test(text.slice(start, start + 65));
}

/** Whether the place belongs to the host or the path of a link. */
export function isInLinkPath(text: string, start: number): boolean {
  return LINK_PATH.test(text.slice(Math.max(0, start - MAX_ADDRESS), start));
}
