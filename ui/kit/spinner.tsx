import { LoaderCircle } from 'lucide-react';
import type { ComponentProps, CSSProperties } from 'react';
import { classNames } from './classes.ts';

/** As large as the other icons around it (16 px), unless a size in pixels is given. */
export function Spinner({
  size,
  className,
  style,
  ...attributes
}: Omit<ComponentProps<typeof LoaderCircle>, 'size'> & { size?: number }) {
  const sized = size === undefined ? style : ({ '--icon': `${size}px`, ...style } as CSSProperties);
  return <LoaderCircle {...attributes} className={classNames('spinner', className)} style={sized} />;
}
