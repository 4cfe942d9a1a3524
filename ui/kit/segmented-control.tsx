/*
 * Lets the user pick one of several values with native radio inputs that share a name. The choice
 * is held by the caller: a click only reports the option's value, and the checked one changes once
 * the caller passes that value back.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classes.ts';

export interface SegmentedOption<Value extends string> {
  /**
   * Must be unique within the group, as it is also the key of the option.
   */
  value: Value;
  label: ReactNode;
  /** Why it cannot be chosen. */
  unavailable?: string | undefined;
}

export function SegmentedControl<Value extends string>({
  name,
  value,
  options,
  onChange,
  disabled,
  className,
  ...attributes
}: Omit<ComponentProps<'div'>, 'onChange'> & {
  /** Shared by the options; two groups on one page need two names. */
  name: string;
  /**
   * With null, undefined or a value that no option has, nothing is checked.
   */
  value: Value | null | undefined;
  options: readonly SegmentedOption<Value>[];
  onChange(value: Value): void;
  disabled?: boolean;
}) {
  return (
    <div {...attributes} role="radiogroup" className={classNames('segmented', className)}>
      {options.map((option) => (
        <label key={option.value} title={option.unavailable}>
          <input
            type="radio"
            name={name}
            value={option.value}
            checked={option.value === value}
            disabled={disabled || option.unavailable !== undefined}
            title={option.unavailable}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
