import { type MouseEvent, useLayoutEffect, useRef } from 'react';

const REACTION_MS = 500;

/**
 * Gives the `onClickCapture` of a box that appears by itself: a click that was on its way to what stood there before
 * must not press what is in the box. Where the box can also move by itself, each `place` of it is another value.
 */
export function useIgnoreEarlyClick(place?: string | number): (event: MouseEvent) => void {
  const shownAt = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another place it has just appeared
  useLayoutEffect(() => {
    shownAt.current = performance.now();
  }, [place]);
  return (event) => {
    const isByPointer = event.detail > 0;
    if (!isByPointer || event.timeStamp - shownAt.current > REACTION_MS) return;
    event.preventDefault(); // a link would be followed all the same
    event.stopPropagation();
  };
}
