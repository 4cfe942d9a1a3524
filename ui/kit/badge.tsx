/*
 * Renders a small label with an optional icon before its content; `red` gives the class
 * `tone-red`, while `neutral` adds no tone class.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classes.ts';

export type BadgeTone = 'neutral' | 'accent' | 'green' | 'amber' | 'red' | 'purple';

export function Badge({
  tone = 'neutral',
  icon,
  className,
  children,
  ...attributes
}: ComponentProps<'span'> & { tone?: BadgeTone; icon?: ReactNode }) {
  return (
    <span {...attributes} className={classNames('badge', tone !== 'neutral' && `tone-${tone}`, className)}>
      {icon}
      {children}
    </span>
  );
}
