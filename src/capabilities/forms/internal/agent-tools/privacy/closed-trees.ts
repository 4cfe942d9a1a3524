import { join } from 'node:path';
import { WorkThread } from '../../../../../platform/thread/index.ts';
import type { BrowserBridge, PageFunction } from '../../browser-bridge.port.ts';
import type { closedTreeJobs } from './closed-trees-thread.ts';

type Protocol = Pick<BrowserBridge, 'cdpSend'>;

const thread = new WorkThread<typeof closedTreeJobs>(
  'closed trees',
  join(import.meta.dirname, 'closed-trees-thread.ts'),
);

/** The closed shadow trees of a page, which none of its scripts can find. */
export async function findClosedTrees(page: Protocol): Promise<number[]> {
  const { result } = await page.cdpSend('Runtime.evaluate', { expression: 'document' });
  const whole = { objectId: result.objectId, depth: -1, pierce: true };
  const answer = await page.cdpSend('DOM.describeNode', whole, true);
  const text: Uint8Array<ArrayBuffer>[] = answer.text;
  if (!Buffer.concat(text).includes('"shadowRootType":"closed"')) return []; // like most pages
  const taken = text.map(({ buffer }) => buffer);
  return thread.run('find', text, undefined, taken);
}

/** Calls a function with a value and with trees, out of reach of the page's own scripts. */
export async function callWithTrees(page: Protocol, fn: PageFunction, value: unknown, trees: number[]): Promise<void> {
  const { frameTree } = await page.cdpSend('Page.getFrameTree');
  const { executionContextId } = await page.cdpSend('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: 'closed-trees', // without a name it would be a new one each time, and the engine keeps them
  });
  const resolved = trees.map((backendNodeId) => page.cdpSend('DOM.resolveNode', { backendNodeId, executionContextId }));
  const { exceptionDetails } = await page.cdpSend('Runtime.callFunctionOn', {
    functionDeclaration: String(fn),
    executionContextId,
    arguments: [{ value }, ...(await Promise.all(resolved)).map(({ object }) => ({ objectId: object.objectId }))],
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
}
