/**
 * Tells when the user presses outside of the element, also in a web page that lies above the interface: the window then
 * loses the focus.
 */
export function onPressOutside(element: Element, listener: () => void): () => void {
  const listening = new AbortController();
  const onPointerDown = ({ target }: PointerEvent) => {
    if (!element.contains(target as Node)) listener();
  };
  document.addEventListener('pointerdown', onPointerDown, listening);
  window.addEventListener('blur', listener, listening);
  return () => listening.abort();
}
