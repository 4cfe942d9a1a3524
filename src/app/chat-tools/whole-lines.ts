import type { CapEntries } from '../../shared/sdk/index.ts';

export type InspectedPage = CapEntries['browser.inspect']['result'];

/** One less than the limit, since half a character is left out, too. */
const CUT_LENGTH = 299;

/** Ends the texts of a page that were cut behind their last whole line: half a private value would pass unseen. */
export function withWholeLines(page: InspectedPage): InspectedPage {
  const elements = page.elements.map((element) => {
    const isCut = element.text.length >= CUT_LENGTH;
    return isCut ? { ...element, text: element.text.replace(/\s*\n.*$/, '') } : element;
  });
  return { ...page, elements };
}
