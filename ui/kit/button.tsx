import type { ComponentProps, ReactNode } from 'react';
import { type ButtonSize, type ButtonVariant, buttonClass } from './classes.ts';

export function Button({
  variant,
  size,
  icon,
  className,
  type = 'button',
  children,
  ...attributes
}: ComponentProps<'button'> & { variant?: ButtonVariant; size?: ButtonSize; icon?: ReactNode }) {
  return (
    <button {...attributes} type={type} className={buttonClass(variant, size, className)}>
      {icon}
      {children}
    </button>
  );
}
