import { type ActivePage, pageValue } from './active-page.ts';

/** A function as text, or one that uses only its arguments and what a page has. */
export type PageFunction = string | ((...args: never[]) => unknown);

/** A text is an expression already. */
export function toExpression(fn: PageFunction, args: unknown[]): string {
  return typeof fn === 'string' ? fn : `(${fn})(${args.map((arg) => JSON.stringify(arg)).join(', ')})`;
}

export async function evaluateIsolated(page: ActivePage, fn: PageFunction, arg?: unknown): Promise<unknown> {
  const { frameTree } = await page.active('Page.getFrameTree');
  const { executionContextId } = await page.active('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: 'zivra-isolated', // always the same one: the engine keeps every world until the tab leaves the site
  });
  const answer = await page.active('Runtime.callFunctionOn', {
    functionDeclaration: String(fn),
    executionContextId,
    arguments: arg === undefined ? [] : [{ value: arg }],
    returnByValue: true,
    awaitPromise: true,
  });
  return pageValue(answer, 'isolated eval failed');
}

export async function evaluateInAllFrames({ sessions, transport }: ActivePage, expression: string): Promise<unknown[]> {
  const values: unknown[] = [];
  for (const { frameId, sessionId, parentFrameId } of await sessions.frames()) {
    const contextId = sessions.contextFor(frameId, sessionId);
    const isInner = sessionId === undefined && parentFrameId !== undefined;
    if (isInner && contextId === undefined) continue; // it would run in the main frame
    const command = { expression, returnByValue: true, awaitPromise: true, contextId };
    const answer = await transport.send('Runtime.evaluate', command, sessionId).catch(() => null);
    if (answer && !answer.exceptionDetails) values.push(answer.result.value);
  }
  return values;
}
