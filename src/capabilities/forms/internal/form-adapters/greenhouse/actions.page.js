// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** It runs in a page with nothing of the program beside it. */
export function presentNode(selectors) {
  return selectors.map((css) => document.querySelector(css) !== null);
}
