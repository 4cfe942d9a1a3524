/*
 * Gives a component the clientWidth of an element: untilMeasured on the first render, then the
 * measured value, renewed by a ResizeObserver until the component unmounts or the ref object
 * changes.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';

/** The element's width, kept current. */
export function useWidth(element: RefObject<HTMLElement | null>, untilMeasured: number): number {
  const [width, setWidth] = useState(untilMeasured);
  useLayoutEffect(() => {
    const measure = () => setWidth(element.current!.clientWidth);
    measure(); // before the first paint
    const sizes = new ResizeObserver(measure);
    sizes.observe(element.current!);
    return () => sizes.disconnect();
  }, [element]);
  return width;
}
