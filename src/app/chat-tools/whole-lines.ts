import { cut } from '../../shared/cut.ts';
import type { CapEntries } from '../../shared/sdk/index.ts';

export type InspectedPage = CapEntries['browser.inspect']['result'];

const TEXT_LENGTH = 300; // more is no valid result, and would prove no source
const CUT_MARK = ' … [cut: browser_extract reads the rest]';

/**
 * Ends the texts of a page that were cut behind their last whole line, or word if they have only one: half a private value
 * would pass unseen, and half a price as the whole. Says so, since what is missing may be what was asked for.
 */
export function withWholeLines(page: InspectedPage): InspectedPage {
  const elements = page.elements.map((element) => {
    const isCut = element.text.length >= TEXT_LENGTH - 1; // half a character is left out, too
    return isCut ? { ...element, text: wholeLines(element.text) + CUT_MARK } : element;
  });
  return { ...page, elements };
}

function wholeLines(text: string): string {
  return cut(text, TEXT_LENGTH - CUT_MARK.length).replace(/\s*(\n.*|\s\S*)$/, '');
}
