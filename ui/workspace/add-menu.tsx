import { Box, File, Globe, ListTodo, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef } from 'react';
import { onPressOutside } from '../kit/index.ts';
import { hideBrowserViewsUnder } from '../shell/browser-views-hidden.ts';

type Addition = 'tasks' | 'app-picker' | 'new-tab' | 'file-picker';

const ITEMS: { addition: Addition; name: string; Icon: LucideIcon }[] = [
  { addition: 'tasks', name: 'Tasks', Icon: ListTodo },
  { addition: 'app-picker', name: 'Open mini app', Icon: Box },
  { addition: 'new-tab', name: 'Web page', Icon: Globe },
  { addition: 'file-picker', name: 'File', Icon: File },
];

/** What else the pane can show, below the button that opened it. */
export function AddMenu({
  hasTasks,
  onAdd,
  onClose,
  onCancel,
}: {
  hasTasks: boolean;
  onAdd(addition: Addition): void;
  /** The focus moves on by itself. */
  onClose(): void;
  /** The focus goes back to where the menu was opened. */
  onCancel(): void;
}) {
  const menu = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  const cancel = useEffectEvent(onCancel);
  useEffect(() => {
    const showViews = hideBrowserViewsUnder(menu.current!);
    itemsOf(menu.current!)[0]?.focus();
    const onEscape = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation(); // the workspace may itself lie over the screen, and stays
      cancel();
    };
    const stopListening = onPressOutside(menu.current!.parentElement!, () => close()); // the pane itself lies under the layer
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
    <>
      <button type="button" className="menu-layer" aria-label="Close workspace menu" tabIndex={-1} onClick={onCancel} />
      <div
        ref={menu}
        role="menu"
        tabIndex={-1} // a press between the items must not take the arrow keys from them
        aria-label="Add to workspace"
        className="menu add-menu"
        onKeyDown={onKeyDown}
      >
        {ITEMS.filter(({ addition }) => hasTasks || addition !== 'tasks').map(({ addition, name, Icon }) => (
          <button key={addition} type="button" role="menuitem" className="menu-item" onClick={() => onAdd(addition)}>
            <Icon />
            {name}
          </button>
        ))}
      </div>
    </>
  );
}

function itemsOf(menu: HTMLElement): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]')];
}
