import { type RefObject, useEffectEvent, useLayoutEffect } from 'react';
import { followCover, isCovered } from '../kit/browser-views-hidden.ts';
import { type Box, boxOf, followBox } from './follow-box.ts';

/** Has main place a view. */
export type LayOut = (bounds: Box, visible: boolean) => Promise<unknown>;

/** Keeps a native view over the element, and out of the way when the page needs the room. */
export function useNativePlace(
  place: RefObject<HTMLElement | null>,
  layOut: LayOut | null,
  active: boolean,
  onFailure = () => {},
): void {
  const fail = useEffectEvent(onFailure);
  useLayoutEffect(() => {
    if (!layOut) return;
    const element = place.current!;
    let isStopped = false;
    const tell = () => {
      const box = boxOf(element);
      const isShown = active && box.width > 0 && !isCovered(element); // a view on top hides the others of the window
      layOut(box, isShown).catch(() => isStopped || fail());
    };
    const stopFollowing = followBox(element, tell);
    const stopCover = followCover(element, tell);
    element.addEventListener('pointermove', tell); // which it hears only if nothing lies there: the view may have ended
    return () => {
      isStopped = true;
      stopFollowing();
      stopCover();
      element.removeEventListener('pointermove', tell);
      layOut(boxOf(element), false).catch(() => {}); // then it is closed
    };
  }, [place, layOut, active]);
}
