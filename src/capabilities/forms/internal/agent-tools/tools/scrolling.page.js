// @ts-nocheck: runs in pages, which have what the type checker does not know here

/** On pages that stand still, such as a list of results beside a map, keys scroll nothing until something has the focus. */
export function focusScrolledPart() {
  const page = document.scrollingElement;
  if (document.activeElement !== document.body || page.scrollHeight > page.clientHeight + 1) return;
  const isScrolled = (it) =>
    it.scrollHeight > it.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(it).overflowY) && it.checkVisibility();
  const areaOf = ({ clientWidth, clientHeight }) => clientWidth * clientHeight;
  const [largest] = [...document.querySelectorAll('body *')].filter(isScrolled).sort((a, b) => areaOf(b) - areaOf(a));
  if (!largest) return;
  if (!largest.hasAttribute('tabindex')) largest.tabIndex = -1;
  largest.focus({ preventScroll: true });
}
