import { setTimeout as sleep } from 'node:timers/promises';
import type { HostPage, Protocol, Target } from '../contract.ts';

/** Waits for the engine to open the host page. It never settles when the engine does not know the page. */
export async function findHostPage(protocol: Protocol, origin: string): Promise<Target> {
  const { promise: found, resolve } = Promise.withResolvers<string>();
  const stop = protocol.listen(undefined, (method, params) => {
    if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
    const { type, url, targetId } = params.targetInfo;
    if (['page', 'app'].includes(type) && url.startsWith(origin)) resolve(targetId);
  });
  await protocol.send('Target.setDiscoverTargets', { discover: true, filter: [{}] });
  const targetId = await found;
  stop();
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  return { targetId, sessionId };
}

/** With the sizes that the window had at that moment. */
export interface ConnectedHostPage extends HostPage {
  readonly contentSize: Size;
  readonly outerSize: Size;
}

export interface Size {
  width: number;
  height: number;
}

export async function connectHostPage(protocol: Protocol, sessionId: string): Promise<ConnectedHostPage> {
  const listeners = new Map<string, Set<{ call: (...values: never[]) => void }>>();
  protocol.listen(sessionId, (method, params) => {
    if (method !== 'Runtime.bindingCalled' || params.name !== 'sendReport') return;
    const [event, ...values] = JSON.parse(params.payload);
    for (const listener of [...(listeners.get(event) ?? [])]) listener.call(...(values as never[]));
  });

  async function evaluate(expression: string) {
    const command = { expression, returnByValue: true, awaitPromise: true, userGesture: true };
    const { result, exceptionDetails } = await protocol.send('Runtime.evaluate', command, sessionId);
    if (!exceptionDetails) return result.value;
    throw new Error(`host page: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
  }

  await Promise.all([
    protocol.send('Page.enable', {}, sessionId),
    protocol.send('Runtime.enable', {}, sessionId),
    protocol.send('Runtime.addBinding', { name: 'sendReport' }, sessionId),
  ]);
  // The page is swapped once while it starts, and a call to the first one fails.
  while ((await evaluate('globalThis.host?.isReady').catch(() => false)) !== true) {
    if (protocol.isClosed) throw new Error('the engine is gone');
    await sleep(5);
  }
  const [contentSize, outerSize] = await evaluate('host.connect()');
  return {
    contentSize,
    outerSize,
    call: (name, ...values) => {
      return evaluate(`host.${name}(${values.map((value) => JSON.stringify(value) ?? 'undefined').join()})`);
    },
    on(event, listener) {
      const own = { call: listener };
      const known = listeners.get(event) ?? new Set();
      listeners.set(event, known.add(own));
      return () => void known.delete(own);
    },
  };
}
