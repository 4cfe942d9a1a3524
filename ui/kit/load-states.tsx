import type { ComponentProps } from 'react';
import { Button } from './button.tsx';
import { classNames } from './classes.ts';
import { Spinner } from './spinner.tsx';

/** Holds the place of what is still to come. */
export function Loading({ className, children, ...attributes }: ComponentProps<'p'>) {
  return (
    <p {...attributes} className={classNames('loading', className)}>
      <Spinner aria-hidden />
      {children}
    </p>
  );
}

/** Says what did not work, and how to try it again where that may help. */
export function Failure({
  onRetry,
  retryLabel = 'Try again',
  className,
  children,
  ...attributes
}: ComponentProps<'p'> & { onRetry?: () => void; retryLabel?: string }) {
  return (
    <p {...attributes} role="alert" className={classNames('failure', className)}>
      {children}
      {onRetry && (
        <Button size="sm" onClick={onRetry}>
          {retryLabel}
        </Button>
      )}
    </p>
  );
}
