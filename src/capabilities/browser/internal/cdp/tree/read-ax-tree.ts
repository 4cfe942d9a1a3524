/*
 * Fetches the accessibility trees of a page's frames as raw JSON bytes, and turns them into nodes
 * in a separate step. fetchAXTrees talks to the browser and puts the root frame's text first;
 * readAXTrees parses and joins the texts and needs no page, so it can run wherever the bytes are.
 * The root's tree is required, while a child frame that fails is left out and shows up just in the
 * logged counts.
 */
import { createLogger } from '../../../../../platform/logging/index.ts';
import type { AXNode } from '../../../../../shared/web/ax-tree.ts';
import { drawWhole } from '../../draw-whole.page.js';
import type { ActivePage } from '../active-page.ts';
import { framesOf } from '../sessions.ts';

/** A JSON text in pieces, as the engine gives it. That of a large page has many megabytes. */
type Text = Uint8Array<ArrayBuffer>[];

export interface AXTrees {
  /** That of the outermost frame first. */
  texts: Text[];
  /**
   * Counts the child frames asked for, also those that failed: with four asked and one lost it is
   * 4, and texts holds the root and three children.
   */
  childFrames: number;
}

const ALMOST_EMPTY = { nodes: 2, bytes: 10_000 };

const log = createLogger('browser');

/** The trees of the active session's frames. */
export async function fetchAXTrees(page: ActivePage): Promise<AXTrees> {
  const fetch = async (frameId?: string): Promise<Text> => {
    const command = frameId === undefined ? {} : { frameId };
    const { text } = await page.transport.relay('Accessibility.getFullAXTree', command, page.sessions.active, true);
    return text;
  };
  await page.active('Runtime.evaluate', { expression: `(${drawWhole})()` }).catch(() => {}); // the page has gone elsewhere
  const main = await fetch();
  const tree = await page.active('Page.getFrameTree').catch(() => null);
  if (!tree) {
    log.debug('getAXTree: Page.getFrameTree unavailable, using main-frame-only tree');
    return { texts: [main], childFrames: 0 };
  }
  const [rootId, ...childIds] = framesOf(tree.frameTree).map(({ frameId }) => frameId);
  const root = isAlmostEmpty(main) ? await fetchRootAgain(main, () => fetch(rootId)) : main;
  // Asks for the child frames at once and keeps the order of childIds, whichever answers first.
  // Each failure becomes null, as one rejection would otherwise lose the trees of the others.
  const children = await Promise.all(
    childIds.map((frameId) =>
      fetch(frameId).catch(() => {
        log.trace(`getAXTree: child frame unreachable on this session (frameId=${frameId})`);
        return null;
      }),
    ),
  );
  return { texts: [root, ...children.filter((it) => it !== null)], childFrames: childIds.length };
}

export function readAXTrees({ texts, childFrames }: AXTrees): AXNode[] {
  const all = texts.flatMap(nodesIn);
  log.debug(`getAXTree: ${all.length} AX nodes (merged ${texts.length - 1}/${childFrames} child frames)`);
  return all;
}

function nodesIn(text: Text): AXNode[] {
  return JSON.parse(Buffer.concat(text).toString()).result.nodes;
}

function isAlmostEmpty(text: Text): boolean {
  // The size goes first because it is cheap: a piece of 10,000 bytes or more settles the answer
  // without parsing the text to count its nodes.
  return text.every(({ length }) => length < ALMOST_EMPTY.bytes) && nodesIn(text).length <= ALMOST_EMPTY.nodes;
}

/** Some engines answer with an almost empty tree unless the frame is named. */
async function fetchRootAgain(text: Text, fetch: () => Promise<Text>): Promise<Text> {
  const again = await fetch().catch(() => text);
  // A failed second fetch leaves the first text in `again`, which this returns. After a first
  // answer of 2 nodes, a small one of 1 or 2 is dropped and one of 3 is taken.
  if (isAlmostEmpty(again) && nodesIn(again).length <= nodesIn(text).length) return text;
  log.debug('getAXTree: main frame re-fetched frame-scoped (Chrome 148 behavior)');
  return again;
}
