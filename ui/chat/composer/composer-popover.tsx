import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { classNames, moveFocusInto } from '../../kit/index.ts';
import { hideBrowserViewsWhileOpen } from '../../shell/browser-views-hidden.ts';

/**
 * Opens above the control that it shares its parent with. A press outside that parent and Escape close it; Escape gives
 * the focus back to the control.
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
  useEffect(hideBrowserViewsWhileOpen, []);
  useEffect(() => {
    const anchor = panel.current!.parentElement!;
    moveFocusInto(panel.current!);
    const onPointerDown = (event: PointerEvent) => {
      if (!anchor.contains(event.target as Node)) close();
    };
    document.addEventListener('pointerdown', onPointerDown);
    return () => document.removeEventListener('pointerdown', onPointerDown);
  }, []);
  return (
    <div
      ref={panel}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className={classNames('popover', 'composer-popover', className)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        onClose();
        panel.current?.parentElement?.querySelector('button')?.focus();
      }}
    >
      {children}
    </div>
  );
}
