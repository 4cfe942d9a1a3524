/*
 * Lets the user set the width of a workspace pane by pointer or by key. A drag runs from `start`
 * through `move` to `end` and keeps its width in a ref, so the store, which writes to
 * `localStorage`, changes only when the drag ends. A key stores its result at once.
 */
import { type PointerEvent, type RefObject, useRef } from 'react';
import { setPaneWidth, usePane } from './layout-store.ts';
import { clampPaneWidth, PANE_MIN_WIDTH, resizePaneByKey } from './pane-geometry.ts';

const KEYS = ['ArrowLeft', 'ArrowRight', 'Home', 'End'];

/** Between the page and the pane. A drag changes only the pane's own style until it ends. */
export function PaneDivider({
  workspaceKey,
  paneElement,
  contentWidth,
}: {
  workspaceKey: string;
  paneElement: RefObject<HTMLElement | null>;
  contentWidth: number;
}) {
  // The stored width may not fit the present content, so the clamped one is what a drag or a key
  // starts from.
  const width = clampPaneWidth(usePane(workspaceKey).width, contentWidth);
  const drag = useRef<{ fromX: number; width: number } | null>(null);

  const start = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return; // a menu would take the release
    drag.current = { fromX: event.clientX, width };
    // Sends further moves and the release here even when the pointer has left the divider.
    event.currentTarget.setPointerCapture(event.pointerId);
  };
  const move = ({ clientX }: PointerEvent) => {
    if (!drag.current) return;
    // Reckoned from where the drag began: from 520, a move of 40 px to the left gives 560, if the
    // content has room.
    drag.current.width = clampPaneWidth(width - (clientX - drag.current.fromX), contentWidth);
    paneElement.current!.style.flexBasis = `${drag.current.width}px`;
  };
  const end = () => {
    if (drag.current) setPaneWidth(workspaceKey, drag.current.width);
    drag.current = null;
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot have the focus
    <div
      className="divider"
      role="separator"
      tabIndex={0}
      title="Workspace width"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={PANE_MIN_WIDTH}
      aria-valuemax={clampPaneWidth(Number.MAX_SAFE_INTEGER, contentWidth)}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={(event) => {
        if (!KEYS.includes(event.key)) return;
        event.preventDefault();
        setPaneWidth(workspaceKey, resizePaneByKey(width, event.key, contentWidth));
      }}
    />
  );
}
