import type { Page } from '../../../../shell/types.ts';
import { DebuggerInput } from '../cdp/input.ts';
import { acquireDebugger } from '../cdp/transport.ts';

/** Stands for the whole width or height of the picture. */
const POINT_SCALE = 10_000;
const MAX_DELTA = 2_000;
const MAX_TEXT = 256;
/** A page that hangs must not hold up what comes after. */
const INPUT_MS = 5_000;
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

export interface LiveInputRequest {
  /** Of the tab that the phone showed. */
  epoch: number;
  /** Grows with each input. One that was taken already is not taken again. */
  seq: number;
  event: LiveEvent;
}

export interface LiveInputDeps {
  tabSize(tabId: string): Size | null;
  /** Null when the tab has no page. */
  input(tabId: string): Promise<LiveInputPort> | null;
  setTimer(ms: number, run: () => void): () => void;
}

interface InputTarget {
  readonly tabId: string | null;
  readonly epoch: number;
  input: Promise<LiveInputPort> | null;
}

/** Stale: the page is not, or no longer, the one that the phone showed. */
export async function applyInput(
  watch: InputTarget,
  { epoch, event }: LiveInputRequest,
  deps: LiveInputDeps,
): Promise<'ok' | 'stale' | 'timeout'> {
  const { tabId } = watch;
  const size = tabId === null || epoch !== watch.epoch ? null : deps.tabSize(tabId);
  const action = size && toCdp(event, size);
  if (tabId === null || !action) return 'stale';
  watch.input ??= deps.input(tabId);
  const port = watch.input;
  if (!port) return 'stale';
  const send = async () => {
    const opened = await port;
    if (watch.input !== port) return 'stale'; // it took too long, or the page is another's by now
    await opened.apply(action);
    return 'ok';
  };
  const { promise: late, resolve } = Promise.withResolvers<'timeout'>();
  const cancel = deps.setTimer(INPUT_MS, () => resolve('timeout'));
  const outcome = await Promise.race([send(), late]).catch(() => 'stale' as const); // the tab has closed
  cancel();
  if (outcome !== 'ok') dropInput(watch);
  return outcome;
}

export function dropInput(watch: InputTarget): void {
  watch.input?.then(
    (port) => port.release(),
    () => {}, // there was none to release
  );
  watch.input = null;
}

/** In the page's own pixels. Null for what is out of bounds. */
export function toCdp(event: LiveEvent, { width, height }: Size): LiveEvent | null {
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
  const undo = page.askNobody();
  return {
    async apply(event) {
      if (event.type === 'tap') await input.mouseClick(event.x, event.y);
      else if (event.type === 'scroll') await input.mouseWheel(event.x, event.y, event.dx, event.dy);
      else if (event.type === 'text') await input.insertText(event.text);
      else await input.press(event.key);
    },
    release() {
      undo();
      transport.release();
    },
  };
}
