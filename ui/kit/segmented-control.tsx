import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classes.ts';

export interface SegmentedOption<Value extends string> {
  value: Value;
  label: ReactNode;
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
  value: Value | null | undefined;
  options: readonly SegmentedOption<Value>[];
  onChange(value: Value): void;
  disabled?: boolean;
}) {
  return (
    <div {...attributes} role="radiogroup" className={classNames('segmented', className)}>
      {options.map((option) => (
        <label key={option.value}>
          <input
            type="radio"
            name={name}
            value={option.value}
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
