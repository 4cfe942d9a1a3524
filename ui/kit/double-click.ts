import type { MouseEvent } from 'react';

/**
 * The `onClickCapture` of a box whose buttons may give their place to others at once: the second click of a double click
 * must not press those.
 */
export function ignoreDoubleClick(event: MouseEvent): void {
  if (event.detail <= 1) return;
  event.preventDefault(); // a form would be sent all the same
  event.stopPropagation();
}
