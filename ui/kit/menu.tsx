import { type ComponentProps, type KeyboardEvent, useEffect, useEffectEvent, useRef } from 'react';
import { hideBrowserViewsUnder } from './browser-views-hidden.ts';
import { classNames } from './classes.ts';
import { onPressOutside } from './press-outside.ts';

/** Items beside the button that opened them, over everything. Both have to stand in an element of their own. */
export function Menu({
  onClose,
  onCancel,
  className,
  ...attributes
}: ComponentProps<'div'> & {
  'aria-label': string;
  /** The focus moves on by itself. */
  onClose(): void;
  /** The focus goes back to where the menu was opened. */
  onCancel(): void;
}) {
  const menu = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  const cancel = useEffectEvent(onCancel);
  useEffect(() => {
    menu.current!.showPopover(); // no list or dialog around it can cut it off
    const showViews = hideBrowserViewsUnder(menu.current!);
    itemsOf(menu.current!)[0]?.focus();
    const onEscape = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation(); // what lies below also closes with Escape, and stays
      cancel();
    };
    const stopListening = onPressOutside(menu.current!.parentElement!, () => close());
    document.addEventListener('keydown', onEscape, true);
    return () => {
      stopListening();
      document.removeEventListener('keydown', onEscape, true);
      showViews();
    };
  }, []);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key === 'Tab') onClose();
    const items = itemsOf(event.currentTarget);
    const current = items.indexOf(document.activeElement as HTMLElement);
    const targets: Record<string, number> = {
      ArrowDown: current + 1,
      ArrowUp: Math.max(current, 0) - 1,
      Home: 0,
      End: -1,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    items.at(target % items.length)?.focus();
  }

  return (
    <div
      {...attributes}
      ref={menu}
      popover="manual"
      role="menu"
      tabIndex={-1} // a press between the items must not take the arrow keys from them
      className={classNames('menu', className)}
      onKeyDown={onKeyDown}
    />
  );
}

function itemsOf(menu: HTMLElement): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')];
}
