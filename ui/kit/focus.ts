/** What can hold the focus, unless it is not rendered. */
export const FOCUSABLE_SELECTOR =
  'button:enabled, input:enabled, textarea:enabled, select:enabled, a[href], [tabindex="0"]';

/** Focuses the first thing in the panel, or the panel itself, and gives the function that puts the focus back. */
export function moveFocusInto(panel: HTMLElement): () => void {
  const before = document.activeElement;
  (focusableIn(panel)[0] ?? panel).focus();
  return () => {
    if (before instanceof HTMLElement && isRendered(before)) before.focus();
  };
}

/** In the order of Tab. */
export function focusableIn(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(isRendered).filter(isTabStop);
}

/** Of a group of radio buttons Tab reaches only the chosen one. */
function isTabStop(element: HTMLElement, _position: number, all: HTMLElement[]): boolean {
  if (!isRadio(element)) return true;
  const group = all.filter(isRadio).filter(({ name }) => name === element.name);
  return element === (group.find((it) => it.checked || it === document.activeElement) ?? group[0]);
}

function isRadio(element: HTMLElement): element is HTMLInputElement {
  return element instanceof HTMLInputElement && element.type === 'radio';
}

function isRendered(element: HTMLElement): boolean {
  return element.getClientRects().length > 0;
}
