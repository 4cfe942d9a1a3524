export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Tells the element's box in the window, at once and after each change, until the returned call. */
export function followBox(element: Element, onChange: (box: Box) => void): () => void {
  let told = '';
  const look = () => {
    const box = boxOf(element);
    const text = JSON.stringify(box);
    if (text === told) return; // most often it is the chat that scrolls
    told = text;
    onChange(box);
  };
  const sizes = new ResizeObserver(look);
  sizes.observe(element);
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('resize', look, { signal });
  window.addEventListener('scroll', look, { signal, capture: true, passive: true }); // whatever scrolls in the page
  look();
  return () => {
    sizes.disconnect();
    listening.abort();
  };
}

export function boxOf(element: Element): Box {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

/** Whether something that scrolls around the element hides part of it. */
export function isCutOff(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflowY === 'visible') continue;
    const frame = around.getBoundingClientRect();
    if (top < frame.top - 1 || bottom > frame.bottom + 1) return true; // halves of pixels don't count
  }
  return false;
}
