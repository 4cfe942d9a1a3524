/*
 * Draws one label of the rail as a button and reports to its owner when the pointer is on it and
 * when it is chosen. Entering and moving both count as being on it.
 */
import { useRef } from 'react';
import type { RailOverlayLabel } from '../../src/shared/interface/rail-overlay.ts';
import { RAIL_ICONS } from '../shell/rail-icons.ts';

const BORDER = 1;

export function RailLabel({
  label: { label, icon, iconInset, active },
  onEnter,
  onActivate,
}: {
  label: RailOverlayLabel;
  onEnter(): void;
  onActivate(): void;
}) {
  const Icon = RAIL_ICONS[icon];
  // A press that began here is left to onClick, which also serves the keyboard, so onActivate does
  // not run twice.
  const isPressed = useRef(false);
  return (
    <button
      type="button"
      className="rail-flyout"
      style={{ paddingLeft: iconInset - BORDER }}
      aria-current={active ? 'page' : undefined}
      onPointerEnter={onEnter}
      onPointerMove={onEnter}
      onMouseDown={(event) => event.preventDefault()} // the focus stays where it is
      onPointerDown={() => {
        isPressed.current = true;
      }}
      onPointerUp={() => {
        if (!isPressed.current) onActivate(); // the label came under the pointer while it was pressed
        isPressed.current = false;
      }}
      onClick={onActivate}
    >
      <Icon aria-hidden />
      {label}
    </button>
  );
}
