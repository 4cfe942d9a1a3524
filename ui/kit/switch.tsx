/*
 * Draws a checkbox that is announced as a switch, either alone or at the end of a clickable row
 * with its label and description.
 */
import { type ComponentProps, type ReactNode, useId } from 'react';
import { classNames } from './classes.ts';

/**
 * Spread after the caller's attributes, which therefore cannot replace the type or the role.
 */
const SWITCH = { type: 'checkbox', role: 'switch' } as const;

/** With a `label`, a row that toggles wherever it is clicked; `className` is then the row's. */
export function Switch({
  label,
  description,
  className,
  ...attributes
}: Omit<ComponentProps<'input'>, 'type'> & { label?: ReactNode; description?: ReactNode }) {
  // Comes before the early return, because hooks must run in the same order on each render, also
  // when a label appears later.
  const id = useId();
  if (!label) return <input {...attributes} {...SWITCH} className={classNames('switch', className)} />;
  return (
    <label className={classNames('line', 'switch-row', className)}>
      <span>
        <span id={id}>{label}</span>
        {description && <small id={`${id}-more`}>{description}</small>}
      </span>
      <input
        aria-labelledby={id}
        aria-describedby={description ? `${id}-more` : undefined}
        {...attributes}
        {...SWITCH}
        className="switch"
      />
    </label>
  );
}
