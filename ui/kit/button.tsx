import type { ComponentProps, ReactNode } from 'react';
import { type ButtonSize, type ButtonVariant, buttonClass } from './classes.ts';

/** While it is `aria-disabled` it does nothing, yet keeps the focus that `disabled` would lose. */
export function Button({
  variant,
  size,
  icon,
  className,
  type = 'button',
  onClick,
  children,
  ...attributes
}: ComponentProps<'button'> & { variant?: ButtonVariant; size?: ButtonSize; icon?: ReactNode }) {
  return (
    <button
      {...attributes}
      type={type}
      className={buttonClass(variant, size, className)}
      onClick={attributes['aria-disabled'] === true ? undefined : onClick}
    >
      {icon}
      {children}
    </button>
  );
}
