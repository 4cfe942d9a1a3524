/*
 * Turns the markup of a page into a document that can be searched with selectors, without a
 * browser. The interfaces narrow what linkedom returns to members for reading.
 */
import { parseHTML } from 'linkedom';

/** What this program uses of an element in a page's markup, which neither runs nor is drawn. */
export interface PageElement {
  readonly localName: string;
  readonly id: string;
  readonly textContent: string;
  readonly parentElement: PageElement | null;
  readonly previousElementSibling: PageElement | null;
  readonly children: ArrayLike<PageElement> & Iterable<PageElement>;
  /**
   * `nodeType` tells the two apart: a check for 3 narrows to a piece of text, 1 to an element.
   */
  readonly childNodes: Iterable<PageElement | { readonly nodeType: 3; readonly textContent: string }>;
  readonly classList: Iterable<string> & { contains(name: string): boolean };
  readonly nodeType: 1;
  getAttribute(name: string): string | null;
  hasAttribute(name: string): boolean;
  matches(css: string): boolean;
  closest(css: string): PageElement | null;
  contains(other: PageElement): boolean;
  querySelector(css: string): PageElement | null;
  querySelectorAll(css: string): ArrayLike<PageElement> & Iterable<PageElement>;
}

export interface PageDocument extends Pick<PageElement, 'querySelector' | 'querySelectorAll'> {
  readonly body: PageElement;
}

export function parsePage(html: string): PageDocument {
  // The cast goes through `unknown`, so the compiler does not notice a member declared above that
  // linkedom lacks.
  return parseHTML(html).document as unknown as PageDocument;
}
