/*
 * Reads the accessibility nodes of the active session and joins those of its child frames into one
 * flat list. The root is read first, then the frame tree names the other frames, which are read
 * together. A failure of the first read reaches the caller, while later ones only make the list
 * shorter.
 */
import { createLogger } from '../../../../platform/logging/index.ts';
import type { AXNode } from '../shared/ax-tree.ts';
import type { ActivePage } from './active-page.ts';
import { framesOf } from './sessions.ts';

const log = createLogger('browser');

/** The nodes of the active session's frames, the outermost first. */
export async function readAXTree(page: ActivePage): Promise<AXNode[]> {
  const read = async (frameId?: string): Promise<AXNode[]> => {
    const { nodes } = await page.active('Accessibility.getFullAXTree', frameId === undefined ? {} : { frameId });
    return nodes;
  };
  const nodes = await read();
  const tree = await page.active('Page.getFrameTree').catch(() => null);
  if (!tree) {
    log.debug('getAXTree: Page.getFrameTree unavailable, using main-frame-only tree');
    return nodes;
  }
  // Relies on `framesOf` giving the root first, since the rest are read as children.
  const [rootId, ...childIds] = framesOf(tree.frameTree).map(({ frameId }) => frameId);
  // More than 2 nodes pass as a real tree and save the second request.
  const root = nodes.length > 2 ? nodes : await readRootAgain(nodes, () => read(rootId));
  // The reads run at once, yet the results keep the order of `childIds`. Each read catches its own
  // failure, because a single rejection would lose the whole tree.
  const children = await Promise.all(
    childIds.map((frameId) =>
      read(frameId).catch(() => {
        log.trace(`getAXTree: child frame unreachable on this session (frameId=${frameId})`);
        return null;
      }),
    ),
  );
  const merged = children.filter((it) => it !== null);
  const all = [root, ...merged].flat();
  log.debug(`getAXTree: ${all.length} AX nodes (merged ${merged.length}/${childIds.length} child frames)`);
  return all;
}

/** Some engines answer with an almost empty tree unless the frame is named. */
async function readRootAgain(nodes: AXNode[], read: () => Promise<AXNode[]>): Promise<AXNode[]> {
  const again = await read().catch(() => []);
  // A failed read counts as 0 nodes, so the first answer stands unless the second has more.
  if (again.length <= nodes.length) return nodes;
  log.debug('getAXTree: main frame re-fetched frame-scoped (Chrome 148 behavior)');
  return again;
}
