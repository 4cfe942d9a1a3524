import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { hideBrowserViewsUnder } from '../../kit/browser-views-hidden.ts';
import { classNames, focusFirstIn, onPressOutside } from '../../kit/index.ts';

/**
 * Opens above the control that it shares its parent with, and gives it the focus back. A press outside that parent and
 * Escape close it.
 */
export function ComposerPopover({
  label,
  className,
  onClose,
  children,
}: {
  label: string;
  className?: string;
  onClose(): void;
  children: ReactNode;
}) {
  const panel = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  useEffect(() => hideBrowserViewsUnder(panel.current!), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another label is another page, and took the focus with it
  useEffect(() => {
    if (!panel.current!.contains(document.activeElement)) focusFirstIn(panel.current!);
  }, [label]);
  useEffect(() => {
    const anchor = panel.current!.parentElement!;
    const control = anchor.querySelector('button');
    const stopListening = onPressOutside(anchor, () => close());
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      close();
      control?.focus();
    };
    document.addEventListener('keydown', onKeyDown, true);
    return () => {
      stopListening();
      document.removeEventListener('keydown', onKeyDown, true);
      if (document.activeElement === document.body) control?.focus(); // it was in the panel
    };
  }, []);
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className={classNames('popover', 'composer-popover', className)}
    >
      {children}
    </div>
  );
}
