import { type RefObject, type UIEvent, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';

/** For what scrolls the screens: a new one begins at its top, and the one that the user goes back to stands as it was left. */
export function usePageScroll(page: RefObject<HTMLElement | null>) {
  const { key, pathname } = useLocation();
  const places = useRef(new Map<string, number>());
  // biome-ignore lint/correctness/useExhaustiveDependencies: within a screen, as when it filters its list, all stays in place
  useLayoutEffect(() => {
    page.current!.scrollTop = places.current.get(key) ?? 0;
  }, [pathname]);
  return ({ currentTarget }: UIEvent) => void places.current.set(key, currentTarget.scrollTop);
}
