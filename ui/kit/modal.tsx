import { type HTMLMotionProps, motion, useIsPresent } from 'motion/react';
import { type CSSProperties, type KeyboardEvent, type MouseEvent, use, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { hideBrowserViewsUnder } from './browser-views-hidden.ts';
import { classNames } from './classes.ts';
import { focusableIn, moveFocusInto } from './focus.ts';
import { fade, itemMotion, useReducedMotion } from './motion.tsx';
import { ViewActiveContext } from './view-active.ts';

/** A dialog over everything. It closes only through its owner; inside an `AnimatePresence` it also leaves softly. */
export function Modal({
  onClose,
  panelClassName,
  panelStyle,
  className = 'backdrop',
  children,
  ...attributes
}: HTMLMotionProps<'div'> & { onClose(): void; panelClassName?: string; panelStyle?: CSSProperties }) {
  useReducedMotion(); // a change redraws the dialog, with the motion that holds then
  const panel = useRef<HTMLDivElement>(null);
  const isViewActive = use(ViewActiveContext);
  const isPresent = useIsPresent();
  const isOpen = isViewActive && isPresent;

  useEffect(() => (isOpen ? hideBrowserViewsUnder(panel.current!.parentElement!) : undefined), [isOpen]);
  useEffect(() => (isOpen ? moveFocusInto(panel.current!) : undefined), [isOpen]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (!event.currentTarget.contains(event.target as Node)) return; // it belongs to a dialog opened from this one
    if (event.key === 'Escape') {
      event.stopPropagation();
      onClose();
    } else if (event.key === 'Tab') {
      const next = wrapFocus(panel.current!, event.shiftKey);
      if (next === 'browser') return;
      event.preventDefault();
      next?.focus();
    }
  }

  /** A press beside the panel would take the focus out of it. */
  function onMouseDown(event: MouseEvent) {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    event.stopPropagation();
  }

  return createPortal(
    <motion.div
      {...attributes}
      {...fade(0.16)}
      role="dialog"
      aria-modal="true"
      className={classNames('modal', className)}
      hidden={!isViewActive}
      inert={!isOpen}
      onKeyDown={onKeyDown}
      onMouseDown={onMouseDown}
    >
      <motion.section {...itemMotion()} ref={panel} tabIndex={-1} className={panelClassName} style={panelStyle}>
        {children}
      </motion.section>
    </motion.div>,
    document.body,
  );
}

/** Where Tab leads from the ends of the panel; between them the browser's own order holds. */
function wrapFocus(panel: HTMLElement, isBackwards: boolean): HTMLElement | 'browser' | undefined {
  const stops = focusableIn(panel);
  const { activeElement } = document; // also a heading, which is no stop itself
  const ahead = isBackwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const hasMore = stops.some((it) => activeElement!.compareDocumentPosition(it) & ahead);
  return hasMore ? 'browser' : stops.at(isBackwards ? -1 : 0);
}
