/** Calls back at once and whenever the element may have another box in the window, until the returned call. */
export function followBox(element: Element, onChange: () => void): () => void {
  const sizes = new ResizeObserver(onChange);
  sizes.observe(element);
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('resize', onChange, { signal });
  window.addEventListener('scroll', onChange, { signal, capture: true }); // whatever scrolls inside the page
  onChange();
  return () => {
    sizes.disconnect();
    listening.abort();
  };
}

export function boxOf(element: Element): { x: number; y: number; width: number; height: number } {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
