import { type RefObject, useEffect } from 'react';

/** The second half of a double click that opened a screen would press whatever that screen has in the same place. */
export function useSingleClicks(page: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = page.current!;
    let path = '';
    const onClick = (event: MouseEvent) => {
      if (event.detail > 1 && location.pathname !== path) {
        event.preventDefault();
        event.stopPropagation();
      }
      path = location.pathname;
    };
    element.addEventListener('click', onClick, true);
    return () => element.removeEventListener('click', onClick, true);
  }, [page]);
}
