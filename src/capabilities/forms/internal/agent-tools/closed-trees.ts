import type { BrowserBridge, PageFunction } from '../browser-bridge.port.ts';

type Protocol = Pick<BrowserBridge, 'cdpSend'>;

/** As the engine describes it. */
interface DomNode {
  backendNodeId: number;
  children?: DomNode[];
  shadowRoots?: DomNode[];
  contentDocument?: DomNode;
  shadowRootType?: 'user-agent' | 'open' | 'closed';
}

/** The closed shadow trees of a page, which none of its scripts can find. */
export async function findClosedTrees(page: Protocol): Promise<number[]> {
  const { result } = await page.cdpSend('Runtime.evaluate', { expression: 'document' });
  const { node } = await page.cdpSend('DOM.describeNode', { objectId: result.objectId, depth: -1, pierce: true });
  const nodes: DomNode[] = [node]; // grows
  for (const { children = [], shadowRoots = [], contentDocument } of nodes) {
    nodes.push(...children, ...shadowRoots, ...(contentDocument ? [contentDocument] : []));
  }
  return nodes.filter((it) => it.shadowRootType === 'closed').map((it) => it.backendNodeId);
}

/** Calls a function with a value and with trees, out of reach of the page's own scripts. */
export async function callWithTrees(page: Protocol, fn: PageFunction, value: unknown, trees: number[]): Promise<void> {
  const { frameTree } = await page.cdpSend('Page.getFrameTree');
  const { executionContextId } = await page.cdpSend('Page.createIsolatedWorld', { frameId: frameTree.frame.id });
  const resolved = trees.map((backendNodeId) => page.cdpSend('DOM.resolveNode', { backendNodeId, executionContextId }));
  const { exceptionDetails } = await page.cdpSend('Runtime.callFunctionOn', {
    functionDeclaration: String(fn),
    executionContextId,
    arguments: [{ value }, ...(await Promise.all(resolved)).map(({ object }) => ({ objectId: object.objectId }))],
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
}
