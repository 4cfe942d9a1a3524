import { type DOMAttributes, useRef } from 'react';
import { usePathState } from './path-state.ts';
import type { RailLabelControl } from './rail-flyout-label.tsx';

/** Which item of the collapsed sidebar shows its name, as the pointer and the focus go over them. */
export function useRailLabels(pathname: string) {
  const [openId, setOpenId] = usePathState<string>(pathname);
  const control = useRef<RailLabelControl>(null);
  /** The pointer still lies on it: its label would be in the way. */
  const clickedId = useRef<string | null>(null);

  const showOrOpen = (id: string) => (openId === id ? control.current?.show() : setOpenId(id));

  const closeFor = (id: string) => {
    clickedId.current = id;
    setOpenId(null);
  };

  const handlersOf = (id: string): DOMAttributes<HTMLAnchorElement> => ({
    onPointerEnter: () => clickedId.current !== id && showOrOpen(id),
    onPointerMove: () => clickedId.current !== id && openId !== id && setOpenId(id),
    onPointerLeave() {
      if (clickedId.current === id) clickedId.current = null;
      control.current?.leave();
    },
    onFocus: () => clickedId.current !== id && showOrOpen(id),
    onBlur: () => control.current?.leave(),
    onPointerDown: () => closeFor(id), // or the label could come between the press and its release
    onClick: () => closeFor(id),
  });

  return { openId, control, close: () => setOpenId(null), handlersOf };
}
