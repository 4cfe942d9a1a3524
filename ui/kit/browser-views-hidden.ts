import { createStore } from 'zustand/vanilla';

/**
 * The dialogs, menus and popovers that are open. Native views lie above the page, so one gives way while any of these
 * lies over its place.
 */
const FloatingStore = createStore<readonly Element[]>(() => []);

export const isAnythingFloating = () => FloatingStore.getState().length > 0;

/** For as long as the element is open, until the returned call. */
export function hideBrowserViewsUnder(element: Element): () => void {
  FloatingStore.setState((open) => [...open, element], true);
  return () => FloatingStore.setState((open) => open.filter((it) => it !== element), true);
}

export function isCovered(place: Element): boolean {
  const box = place.getBoundingClientRect();
  return FloatingStore.getState().some((it) => overlaps(it.getBoundingClientRect(), box));
}

/** Tells each time that the place gets covered or free, until the returned call. */
export function followCover(place: Element, onChange: () => void): () => void {
  let wasCovered = isCovered(place);
  let frame = 0;
  const look = () => {
    cancelAnimationFrame(frame);
    if (isAnythingFloating()) frame = requestAnimationFrame(look); // both may move, and nothing else tells of that
    if (isCovered(place) === wasCovered) return;
    wasCovered = !wasCovered;
    onChange();
  };
  const unsubscribe = FloatingStore.subscribe(look);
  look();
  return () => {
    unsubscribe();
    cancelAnimationFrame(frame);
  };
}

function overlaps(one: DOMRect, other: DOMRect): boolean {
  const [left, right] = [Math.max(one.left, other.left), Math.min(one.right, other.right)];
  const [top, bottom] = [Math.max(one.top, other.top), Math.min(one.bottom, other.bottom)];
  return left < right && top < bottom;
}
