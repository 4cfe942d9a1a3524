import type { Rectangle } from '../../../shell/types.ts';

/**
 * Where a rectangle of the user interface's page lies in the window. The page measures in its own
 * pixels, which its zoom enlarges. The result is moved, then cut, to fit into the window.
 */
export function scaledBounds(bounds: Rectangle, zoom: number, content: { width: number; height: number }): Rectangle {
  const width = Math.min(content.width, Math.ceil(bounds.width * zoom));
  const height = Math.min(content.height, Math.ceil(bounds.height * zoom));
  return {
    x: Math.max(0, Math.min(content.width - width, Math.round(bounds.x * zoom))),
    y: Math.max(0, Math.min(content.height - height, Math.round(bounds.y * zoom))),
    width,
    height,
  };
}
