/** What can hold the focus, unless it is not rendered. */
export const FOCUSABLE_SELECTOR =
  'button:enabled, input:enabled, textarea:enabled, select:enabled, a[href], [tabindex="0"]';

/** Holds the focus in the panel, and gives the function that puts it back. */
export function moveFocusInto(panel: HTMLElement): () => void {
  const before = document.activeElement;
  const around = before?.parentElement?.closest('[tabindex="-1"]');
  focusFirstIn(panel);
  const letGo = catchLostFocus(panel);
  return () => {
    letGo();
    const places = [before, around]; // what opened the panel may be gone by now
    places.find((it): it is HTMLElement => it instanceof HTMLElement && isRendered(it))?.focus();
    const isLost = document.activeElement === document.body; // what opened the panel is disabled by now
    if (isLost) topDialog()?.querySelector<HTMLElement>('[tabindex="-1"]')?.focus();
  };
}

/** Focuses the first thing in the panel, or the panel itself. */
export function focusFirstIn(panel: HTMLElement): void {
  (focusableIn(panel)[0] ?? panel).focus();
}

/** The panel that last took a lost focus. */
let taker: HTMLElement | null = null;

/** Focuses the panel whenever a control in it is removed or disabled that had the focus. Otherwise no key reaches it. */
export function catchLostFocus(panel: HTMLElement): () => void {
  const takeLost = () => {
    const { activeElement } = document;
    const isAround = activeElement === taker && taker !== panel && taker?.contains(panel); // it only heard of it first
    const isOff = panel.contains(activeElement) && activeElement!.matches(':disabled'); // a busy page lets go of it later
    const hasNone = activeElement === document.body || isOff || isAround;
    const isLost = document.hasFocus() && hasNone; // not in a web page beside this one
    if (!isLost || isBehindDialog(panel)) return;
    taker = panel;
    panel.focus({ preventScroll: true });
  };
  // A disabled control loses the focus only when the next frame is drawn.
  const changes = new MutationObserver(() => requestAnimationFrame(() => requestAnimationFrame(takeLost)));
  changes.observe(panel, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  return () => changes.disconnect();
}

/** The dialog takes the focus itself. */
function isBehindDialog(panel: HTMLElement): boolean {
  const dialog = topDialog();
  return dialog !== undefined && !dialog.contains(panel);
}

function topDialog(): Element | undefined {
  return [...document.querySelectorAll('[aria-modal="true"]:not([inert])')].at(-1);
}

/** In the order of Tab. */
export function focusableIn(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(isRendered).filter(isTabStop);
}

/** Of a group of radio buttons Tab reaches only the chosen one. */
function isTabStop(element: HTMLElement, _position: number, all: HTMLElement[]): boolean {
  if (element.tabIndex < 0) return false;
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
