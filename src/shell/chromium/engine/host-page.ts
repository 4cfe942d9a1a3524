import { setTimeout as sleep } from 'node:timers/promises';
import type { HostPage, Protocol, Target } from '../contract.ts';
import { type HostIdentity, isInstalled } from './host-identity.ts';
import { sessionSender } from './protocol.ts';

/** As long as there is no host page, an engine without a window is asked now and then whether it knows one. */
const ASK_AGAIN_MS = 3000;

/**
 * Waits for the engine to open the host page. Null when it does not know the page: with a window it then ends. But where
 * the user has uninstalled the page, the next engine neither ends nor opens nor answers, so there is a limit.
 */
export async function findHostPage(
  protocol: Protocol,
  identity: HostIdentity,
  { headless, limitMs, onClosed }: { headless: boolean; limitMs: number | null; onClosed?: () => void },
): Promise<Target | null> {
  const { promise: found, resolve } = Promise.withResolvers<string | null>();
  let foundId = '';
  protocol.listen(undefined, ({ method, params }) => {
    if (method === 'Target.targetDestroyed' && params.targetId === foundId) onClosed?.();
    if (foundId || (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged')) return;
    const { type, url, targetId } = params.targetInfo;
    if (!['page', 'app'].includes(type) || !url.startsWith(identity.origin)) return;
    foundId = targetId;
    resolve(targetId);
  });
  const stopWaiting = protocol.onClose(() => resolve(null));
  await protocol.send('Target.setDiscoverTargets', { discover: true, filter: [{}] });
  const asking = setInterval(async () => {
    if (!headless) return; // the question would open a window of the browser
    const isKnown = await isInstalled(protocol, identity).catch(() => null); // too early to ask
    if (isKnown !== null) clearInterval(asking);
    if (isKnown === false) resolve(null);
  }, ASK_AGAIN_MS);
  const impatient = limitMs && setTimeout(() => resolve(null), limitMs);
  const targetId = await found;
  clearInterval(asking);
  if (impatient) clearTimeout(impatient);
  stopWaiting();
  if (!targetId) return null;
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  return { targetId, sessionId };
}

/** With the sizes that the window had at that moment. */
export interface ConnectedHostPage extends HostPage {
  readonly contentSize: Size;
  readonly outerSize: Size;
  /** Of the screen, without its bars. */
  readonly room: Size;
}

export interface Size {
  width: number;
  height: number;
}

export async function connectHostPage(protocol: Protocol, sessionId: string): Promise<ConnectedHostPage> {
  const send = sessionSender(protocol, sessionId);
  const listeners = new Map<string, Set<{ call: (...values: never[]) => void }>>();
  protocol.listen(sessionId, ({ method, params }) => {
    if (method !== 'Runtime.bindingCalled' || params.name !== 'sendReport') return;
    const [event, ...values] = JSON.parse(params.payload);
    for (const listener of [...(listeners.get(event) ?? [])]) listener.call(...(values as never[]));
  });

  async function evaluate(expression: string) {
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      expression,
      returnByValue: true,
      awaitPromise: true,
      userGesture: true,
    });
    if (!exceptionDetails) return result.value;
    throw new Error(`host page: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
  }

  await Promise.all([send('Page.enable'), send('Runtime.enable'), send('Runtime.addBinding', { name: 'sendReport' })]);
  // The page is swapped once while it starts, and a call to the first one fails.
  while ((await evaluate('globalThis.host?.isReady').catch(() => false)) !== true) {
    if (protocol.isClosed) throw new Error('the engine is gone');
    await sleep(5);
  }
  const [contentSize, outerSize, room] = await evaluate('host.connect()');
  return {
    contentSize,
    outerSize,
    room,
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
