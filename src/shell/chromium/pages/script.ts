import type { Send } from '../contract.ts';
import { DocumentGoneError } from '../engine/protocol.ts';

/** Runs a script in the page's main frame, in a world of the program's own, and gives its value. */
export async function runScript(
  send: Send,
  frameId: string,
  expression: string,
  { userGesture }: { userGesture: boolean },
): Promise<unknown> {
  for (;;) {
    const world = await send('Page.createIsolatedWorld', { frameId, worldName: 'program' });
    try {
      const { result, exceptionDetails } = await send('Runtime.evaluate', {
        expression,
        contextId: world.executionContextId,
        returnByValue: true,
        awaitPromise: true,
        userGesture,
      });
      if (!exceptionDetails) return result.value;
      throw new Error(`script failed: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
    } catch (error) {
      if (!(error instanceof DocumentGoneError)) throw error; // else another one came in between, and nothing has run
    }
  }
}
