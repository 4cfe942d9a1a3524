import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { ActivePage } from './active-page.ts';
import { ClickRefusedError } from './bridge-types.ts';
import { IS_ANIMATED_EXPR, POINTER_REACHED_FN, SOME_FRAMES_EXPR } from './page-functions.page.js';

/** In CSS pixels. A point of the frame counts from the active session's frame, any other from the page's viewport. */
export interface Point {
  x: number;
  y: number;
}

/** `cover`: what else would get a click there. */
export type CoverablePlace = Point & { cover: string | null };

/** Something may move for good. */
const REST_LIMIT_MS = 2_000;
/** Something else may lie over the frame. */
const REACH_LIMIT_MS = 1_000;
const COVER_LIMIT_MS = 1_000;

const log = createLogger('browser');

/** The middle of the element's content, as a point of the frame. Of a text that wraps, that of its longest line. */
export async function centreInFrame(
  page: ActivePage,
  node: { backendNodeId: number } | { objectId: string },
): Promise<Point> {
  const [{ model }, { quads }] = await Promise.all([
    page.active('DOM.getBoxModel', node),
    page.active('DOM.getContentQuads', node),
  ]);
  const parts: number[][] = quads.length > 1 ? quads : [model.content];
  const boxes = parts.map((quad) => ({
    x: span(quad.filter((_, index) => index % 2 === 0)),
    y: span(quad.filter((_, index) => index % 2 === 1)),
  }));
  const { x, y } = boxes.reduce((longest, box) => (box.x.length > longest.x.length ? box : longest));
  return { x: x.middle, y: y.middle };
}

function span(values: number[]) {
  const [start, end] = [Math.min(...values), Math.max(...values)];
  return { middle: (start + end) / 2, length: end - start };
}

export async function toPage(page: ActivePage, { x, y }: Point): Promise<Point> {
  const offset = await frameOffset(page);
  return { x: x + offset.x, y: y + offset.y };
}

/** Where the active session's frame begins. Frames that left meanwhile count for nothing. */
export async function frameOffset({ sessions, transport }: ActivePage): Promise<Point> {
  const offset = { x: 0, y: 0 };
  let frame = sessions.active ? sessions.ownerOf(sessions.active) : undefined;
  while (frame) {
    const { frameId, parentSessionId } = frame;
    try {
      // The element of the frame belongs to the document around it. Its box counts from the session's outermost frame,
      // which `getBoundingClientRect` does not when there is another frame of the same process in between.
      const { backendNodeId } = await transport.send('DOM.getFrameOwner', { frameId }, parentSessionId);
      const { model } = await transport.send('DOM.getBoxModel', { backendNodeId }, parentSessionId);
      const [x = 0, y = 0] = model.content;
      offset.x += x;
      offset.y += y;
    } catch {
      log.debug('frameOffset: parent lookup failed for one level, using the offset so far');
      break;
    }
    frame = parentSessionId ? sessions.ownerOf(parentSessionId) : undefined;
  }
  return offset;
}

/**
 * Finds a place again until it stays the same: much of what opens on a page unfolds or slides in. `isNew`: it may only
 * be about to.
 */
export async function findAtRest<Place extends Point | null>(
  page: ActivePage,
  find: () => Promise<Place>,
  isNew = false,
): Promise<Place> {
  const deadline = Date.now() + REST_LIMIT_MS;
  let place = await find();
  while (place && Date.now() < deadline && (isNew || (await page.evalActive(IS_ANIMATED_EXPR)))) {
    await page.evalActive(SOME_FRAMES_EXPR);
    const { x, y }: Point = place;
    place = await find();
    if (place?.x === x && place.y === y) break;
  }
  return place;
}

/** Finds a place at rest that a click reaches: what lies over it may be about to close. */
export async function findUncovered<Place extends CoverablePlace | null>(
  page: ActivePage,
  find: () => Promise<Place>,
): Promise<Place> {
  const deadline = Date.now() + COVER_LIMIT_MS;
  let place = await findAtRest(page, find);
  while (place?.cover && Date.now() < deadline) {
    const { x, y } = await toPage(page, place); // many buttons take clicks only once the pointer is there
    await page.input.mouseMove(x, y);
    await sleep(50);
    place = await findAtRest(page, find);
  }
  if (place?.cover) throw new ClickRefusedError(`${place.cover} lies over this control`);
  return place;
}

/** Clicks a point of the frame, as the user would. `objectId`: of the element there, if it is known. */
export async function clickInFrame(page: ActivePage, point: Point, objectId?: string): Promise<void> {
  const { x, y } = await toPage(page, point);
  const hasForeignFrames = page.sessions.oopifFrames().length > 0;
  const target = hasForeignFrames && (objectId ?? (await elementAt(page, point)));
  if (target && !(await untilReached(page, target, { x, y }, objectId !== undefined))) {
    throw new ClickRefusedError("another site's frame lies over this control");
  }
  await page.input.mouseClick(x, y);
}

/**
 * The engine finds the frame of another site under the pointer by the picture that it drew last, which may be older
 * than a scroll. So the pointer moves until it arrives. False when such a frame is sure to get the click.
 */
async function untilReached(page: ActivePage, objectId: string, { x, y }: Point, isWanted: boolean): Promise<boolean> {
  const reached = page.active('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: POINTER_REACHED_FN,
    arguments: [{ value: REACH_LIMIT_MS }, { value: isWanted }],
    awaitPromise: true,
  });
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  reached.then(end, end);
  while (!isOver) {
    await page.input.mouseMove(x, y);
    await Promise.race([reached, sleep(20)]);
  }
  return (await reached).result.value !== false;
}

async function elementAt(page: ActivePage, { x, y }: Point): Promise<string | undefined> {
  const expression = `document.elementFromPoint(${x}, ${y})`;
  const { result } = await page.active('Runtime.evaluate', { expression, contextId: page.activeContextId() });
  return result.objectId;
}
