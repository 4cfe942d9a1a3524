/*
 * Runs the form adapters on a worker thread while the browser connection stays on the main one.
 * One port of a message channel answers the worker's questions about the page here, the other
 * travels with the job. Schemas that come back with the result go into the caller's map, so a
 * later scan of the same address need not prepare them again.
 */
import { join } from 'node:path';
import { MessageChannel } from 'node:worker_threads';
import { WorkThread } from '../../../../platform/thread/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { answerOver } from './ask.ts';
import type { FormAdapter, PageFetch } from './form-adapter.ts';
import type { PageSource } from './page-reader.ts';
import type { AdapterId, PageScan, scanJobs } from './scan-thread.ts';

const FETCH_LIMIT_MS = 8_000;

const thread = new WorkThread<typeof scanJobs>('form scan', join(import.meta.dirname, 'scan-thread.ts'));

export interface PageScanOptions {
  bridge: BrowserBridge;
  chain: readonly FormAdapter[];
  /** What adapters have prepared, by adapter and address, for this scan and later ones. */
  schemas: Map<string, unknown>;
  fetcher: PageFetch;
  signal: AbortSignal;
}

/** Lets the adapters read the page, of which only the engine's own texts pass through the main thread. */
export async function scanPage({ bridge, chain, schemas, fetcher, signal }: PageScanOptions): Promise<PageScan> {
  const url = await bridge.url();
  thread.prepare(); // while the engine answers
  const { port1: port, port2: source } = new MessageChannel();
  answerOver(port, { ...pageSource(bridge), fetch: fetcher });
  const adapters = chain.map(({ id }) => id);
  // Only truthy schemas go along: an adapter whose earlier prepare gave undefined is missing here
  // and prepares again.
  const known = adapters.map((id) => [id, schemas.get(`${id}@${url}`)] as const).filter(([, schema]) => schema);
  try {
    const work = { url, adapters, schemas: new Map<AdapterId, unknown>(known), source };
    // A port cannot be copied to a thread, so it is also listed for transfer.
    const scan = await thread.run('scan', work, signal, [source]);
    for (const [id, schema] of scan.prepared) schemas.set(`${id}@${url}`, schema);
    return scan;
  } finally {
    port.close();
  }
}

function pageSource(bridge: BrowserBridge): Omit<PageSource, 'fetch'> {
  const text = async (method: string, params: Record<string, unknown>) => {
    return (await bridge.cdpSend(method, params, true)).text;
  };
  return {
    url: () => bridge.url(),
    axTrees: () => bridge.getAXTreeTexts(),
    html: () => text('Runtime.evaluate', { expression: 'document.documentElement.outerHTML', returnByValue: true }),
    async nodes() {
      // Without returnByValue the answer is a handle, which describeNode needs; depth -1 asks for
      // the whole tree.
      const { result } = await bridge.cdpSend('Runtime.evaluate', { expression: 'document' });
      return text('DOM.describeNode', { objectId: result.objectId, depth: -1 });
    },
    snapshot: (interactiveOnly) => bridge.snapshot(interactiveOnly),
  };
}

/** Without the cookies of any page. */
export function fetchFor(signal: AbortSignal): PageFetch {
  return async (url, options) => {
    // The signal stands after the spread, so options cannot replace it. The given signal or 8
    // seconds, whichever comes first, ends the request, even while the body is read.
    const response = await fetch(url, {
      ...options,
      signal: AbortSignal.any([signal, AbortSignal.timeout(FETCH_LIMIT_MS)]),
    });
    return { status: response.status, body: await response.text() };
  };
}
