import { type RefObject, useEffect } from 'react';

/**
 * The second half of a double click that opened a screen would press whatever that screen has in the same place, and take
 * the keyboard from where the screen has put it.
 */
export function useSingleClicks(page: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = page.current!;
    let path = '';
    const isSecondHalf = ({ detail }: MouseEvent) => detail > 1 && location.pathname !== path;
    const onPress = (event: MouseEvent) => {
      if (isSecondHalf(event)) event.preventDefault();
    };
    const onClick = (event: MouseEvent) => {
      if (isSecondHalf(event)) {
        event.preventDefault();
        event.stopPropagation();
      }
      path = location.pathname;
    };
    element.addEventListener('mousedown', onPress, true);
    element.addEventListener('click', onClick, true);
    return () => {
      element.removeEventListener('mousedown', onPress, true);
      element.removeEventListener('click', onClick, true);
    };
  }, [page]);
}
