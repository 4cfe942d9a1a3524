export const PANE_DEFAULT_WIDTH = 520;
export const PANE_MIN_WIDTH = 440;
export const PAGE_MIN_WIDTH = 360;
export const DIVIDER_WIDTH = 8;
export const NARROW_SHELL_WIDTH = PANE_MIN_WIDTH + DIVIDER_WIDTH + PAGE_MIN_WIDTH;
const KEY_STEP = 16;

/** Whether the page and the workspace pane have no room beside each other. */
export function isNarrowShell(width: number): boolean {
  return width < NARROW_SHELL_WIDTH;
}

export function clampPaneWidth(width: number, containerWidth: number): number {
  const widest = Math.max(PANE_MIN_WIDTH, containerWidth - PAGE_MIN_WIDTH - DIVIDER_WIDTH);
  return Math.min(Math.max(Math.round(width), PANE_MIN_WIDTH), widest);
}

/** The width after a key on the divider. The pane is at its right, so it grows as the divider moves left. */
export function resizePaneByKey(width: number, key: string, containerWidth: number): number {
  const wanted: Record<string, number> = {
    Home: PANE_MIN_WIDTH,
    End: Number.MAX_SAFE_INTEGER,
    ArrowLeft: width + KEY_STEP,
    ArrowRight: width - KEY_STEP,
  };
  return clampPaneWidth(wanted[key] ?? width, containerWidth);
}
