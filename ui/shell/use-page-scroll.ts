import { type UIEvent, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';

/** For what scrolls the screens: a new one begins at its top, and the one that the user goes back to stands as it was left. */
export function usePageScroll() {
  const { key, pathname } = useLocation();
  const element = useRef<HTMLElement>(null);
  const places = useRef(new Map<string, number>());
  // biome-ignore lint/correctness/useExhaustiveDependencies: within a screen, as when it filters its list, all stays in place
  useLayoutEffect(() => {
    element.current!.scrollTop = places.current.get(key) ?? 0;
  }, [pathname]);
  const onScroll = ({ currentTarget }: UIEvent<HTMLElement>) => void places.current.set(key, currentTarget.scrollTop);
  return { ref: element, onScroll };
}
