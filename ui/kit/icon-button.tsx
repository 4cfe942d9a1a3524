import type { ComponentProps, ReactNode } from 'react';
import { Button } from './button.tsx';

/** A small button without a text. Its label is read out and stands in the tooltip, unless that has a `title` of its own. */
export function IconButton({
  label,
  icon,
  title = label,
  ...attributes
}: Omit<ComponentProps<'button'>, 'aria-label' | 'className' | 'children'> & { label: string; icon: ReactNode }) {
  return (
    <Button
      {...attributes}
      variant="ghost"
      size="sm"
      className="button-icon"
      aria-label={label}
      title={title}
      icon={icon}
    />
  );
}
