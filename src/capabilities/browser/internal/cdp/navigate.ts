import { addAbortListener } from 'node:events';
import { createLogger } from '../../../../platform/logging/index.ts';
import { isHttpUrl } from '../../../../shared/web/web-url.ts';
import { loggedHost } from '../logged-host.ts';
import { BridgeDetachedError, type DebuggerTransport } from './transport.ts';

const NAVIGATE_TIMEOUT_MS = 30_000;

const log = createLogger('browser');

interface Navigation {
  /** Called once it is certain that the page leaves for the address. */
  onStarted(): void;
  /** Makes the next page tell its events, where the one that is left could not be asked for them. */
  init: (() => Promise<void>) | null;
  closed: AbortSignal;
}

/** Settles when the page has loaded, or somebody has stopped that, or a file comes instead. */
export async function navigate(
  transport: DebuggerTransport,
  url: string,
  { onStarted, init, closed }: Navigation,
): Promise<void> {
  if (!isHttpUrl(url)) throw new Error('unsupported-url: the page is not http or https');
  const host = loggedHost(url);
  log.info(`navigating to ${host}`);

  const { promise: loaded, resolve, reject } = Promise.withResolvers<void>();
  using listening = new DisposableStack();
  listening.defer(transport.onDetach((reason) => reject(new BridgeDetachedError(reason))));
  listening.use(addAbortListener(closed, () => reject(new BridgeDetachedError('released'))));
  const limit = setTimeout(() => {
    reject(new Error(`navigation to ${host} timed out after ${NAVIGATE_TIMEOUT_MS}ms`));
    // Nothing can be read from a page that is about to leave.
    if (!hasStarted) transport.send('Page.stopLoading').catch(() => {});
  }, NAVIGATE_TIMEOUT_MS);
  listening.defer(() => clearTimeout(limit));

  // The page that is left may still load, and the events of the new one may overtake the command's answer.
  const arrived = new Set<string>();
  const finished = new Set<string>();
  let mainFrameId: string | undefined;
  let hasStarted = false;
  let goal: string | undefined;
  listening.defer(
    transport.on(({ method, params }, sessionId) => {
      if (sessionId !== undefined) return;
      if (method === 'Inspector.targetCrashed' && hasStarted) {
        reject(new Error(`navigation to ${host} failed: the page crashed`));
      }
      if (method === 'Page.frameNavigated' && !params.frame.parentId) {
        mainFrameId = params.frame.id;
        arrived.add(params.frame.loaderId);
      }
      const isStopped = method === 'Page.frameStoppedLoading' && params.frameId === mainFrameId;
      if (method !== 'Page.loadEventFired' && !isStopped) return;
      for (const loaderId of arrived) finished.add(loaderId);
      if (goal !== undefined && finished.has(goal)) resolve();
    }),
  );

  const start = async () => {
    const { errorText, loaderId, isDownload } = await transport.send('Page.navigate', { url });
    if (isDownload) return resolve(); // the page stays
    if (errorText) throw new Error(`navigation to ${host} failed: ${errorText}`);
    hasStarted = true;
    onStarted();
    goal = loaderId;
    if (goal === undefined || finished.has(goal)) return resolve(); // without a loader it stayed within the document
    if (!init) return;
    await init();
    const { frameTree } = await transport.send('Page.getFrameTree');
    if (frameTree.frame.loaderId !== goal) return; // it is still to come, and tells
    arrived.add(goal);
    const { result } = await transport.send('Runtime.evaluate', { expression: 'document.readyState' });
    if (result.value === 'complete') resolve();
  };
  start().catch(reject);
  await loaded;
}
