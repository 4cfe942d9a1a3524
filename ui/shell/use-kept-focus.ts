import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { catchLostFocus } from '../kit/index.ts';

/**
 * Keeps the focus in the screens that stand in the page. Each takes the followed link with it: the focus goes on at the
 * link that leads back, as to the card of an app, or at the same link in the screen's navigation.
 */
export function useKeptFocus(page: RefObject<HTMLElement | null>, isOn: boolean): void {
  const { pathname } = useLocation();
  const last = useRef(pathname);
  useEffect(() => (isOn ? catchLostFocus(page.current!) : undefined), [page, isOn]);
  // At once: a key that came before the next frame would find the focus nowhere.
  useLayoutEffect(() => {
    const before = last.current;
    last.current = pathname;
    const hasLost = [document.body, page.current].includes(document.activeElement as HTMLElement);
    if (!isOn || !document.hasFocus() || !hasLost) return;
    const find = (selector: string) => page.current!.querySelector<HTMLElement>(selector);
    const back = find(`a[href="${CSS.escape(before)}"]:not(nav a)`);
    (back ?? find(`nav a[href="${CSS.escape(pathname)}"]`) ?? page.current!).focus();
  }, [page, isOn, pathname]);
}
