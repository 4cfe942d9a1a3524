import type { Page } from '../../../../shell/types.ts';
import { DebuggerInput } from '../cdp/input.ts';
import { acquireDebugger } from '../cdp/transport.ts';

/** Stands for the whole width or height of the picture. */
const POINT_SCALE = 10_000;
const MAX_DELTA = 2_000;
const MAX_TEXT = 256;
const LIVE_KEYS = ['Enter', 'Backspace', 'Tab', 'Escape', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'];

/** What the user of a phone does in the picture of a page. */
export type LiveEvent =
  | { type: 'tap'; x: number; y: number }
  | { type: 'scroll'; x: number; y: number; dx: number; dy: number }
  | { type: 'text'; text: string }
  | { type: 'key'; key: string };

interface Size {
  width: number;
  height: number;
}

/** One page, as a phone uses it. */
export interface LiveInputPort {
  apply(event: LiveEvent): Promise<void>;
  release(): void;
}

/** In the page's own pixels. Null for what is out of bounds. */
export function toPage(event: LiveEvent, { width, height }: Size): LiveEvent | null {
  if (width <= 0 || height <= 0) return null;
  if (event.type === 'text') return event.text !== '' && [...event.text].length <= MAX_TEXT ? event : null;
  if (event.type === 'key') return LIVE_KEYS.includes(event.key) ? event : null;
  const isWithin = (value: number, least: number, most: number) =>
    Number.isInteger(value) && value >= least && value <= most;
  const isInPicture = isWithin(event.x, 0, POINT_SCALE) && isWithin(event.y, 0, POINT_SCALE);
  const isScroll = event.type === 'scroll';
  const hasDeltas = !isScroll || [event.dx, event.dy].every((delta) => isWithin(delta, -MAX_DELTA, MAX_DELTA));
  const toPixel = (value: number, size: number) => Math.min(size - 1, Math.round((value / POINT_SCALE) * size));
  return isInPicture && hasDeltas ? { ...event, x: toPixel(event.x, width), y: toPixel(event.y, height) } : null;
}

export async function debuggerLiveInput(page: Page): Promise<LiveInputPort> {
  const transport = await acquireDebugger(page);
  const input = new DebuggerInput(transport);
  return {
    async apply(event) {
      if (event.type === 'tap') await input.mouseClick(event.x, event.y);
      else if (event.type === 'scroll') await input.mouseWheel(event.x, event.y, event.dx, event.dy);
      else if (event.type === 'text') await input.insertText(event.text);
      else await input.press(event.key);
    },
    release: () => transport.release(),
  };
}
