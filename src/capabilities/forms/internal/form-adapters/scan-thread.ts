/*
 * Does the scan job inside the worker thread. Adapters are tried in turn: one that accepts the
 * page gets its schema, known or newly prepared, and reads the fields. A detect or scan that
 * fails, or a scan without fields, leads on to the next. What they ask of the page goes through
 * the port that came with the job.
 */
import type { MessagePort } from 'node:worker_threads';
import { createLogger } from '../../../../platform/logging/index.ts';
import { doJobs } from '../../../../platform/thread/index.ts';
import { errorKind, errorMessage } from '../../../../shared/error-message.ts';
import { askOver } from './ask.ts';
import type { AdapterScanResult, FormAdapter, PageReader } from './form-adapter.ts';
import { createPageReader, type PageSource } from './page-reader.ts';
import { FORM_ADAPTERS } from './registry.ts';

export type AdapterId = FormAdapter['id'];

interface ScanWork {
  url: string;
  adapters: AdapterId[];
  /** What adapters have prepared for this page before. */
  schemas: Map<AdapterId, unknown>;
  /** Answers as a `PageSource`. */
  source: MessagePort;
}

export interface PageScan extends AdapterScanResult {
  adapter: AdapterId;
  /** What adapters have prepared now. */
  prepared: Map<AdapterId, unknown>;
}

const log = createLogger('fill-tools');

export const scanJobs = {
  /** The first adapter that knows the page and finds a field reads it. */
  async scan({ url, adapters, schemas, source }: ScanWork, signal: AbortSignal): Promise<PageScan> {
    const engine = askOver(source) as unknown as PageSource;
    const page = createPageReader(url, engine);
    const prepared = new Map<AdapterId, unknown>();
    const schemaOf = async (adapter: FormAdapter) => {
      if (!adapter.prepare || schemas.has(adapter.id)) return schemas.get(adapter.id);
      const schema = await adapter.prepare(page);
      // Kept before the address is checked: the caller files it under this scan's address, so a
      // later scan can use it even if this one goes without.
      prepared.set(adapter.id, schema);
      return (await engine.url()) === url ? schema : undefined; // the user may have gone on meanwhile
    };
    // The registry sets the order, not the request: asked for c and a, a registry of a, b, c tries
    // a, then c.
    const chain = FORM_ADAPTERS.filter(({ id }) => adapters.includes(id));
    for (const adapter of chain) {
      signal.throwIfAborted();
      if (!(await accepts(adapter, page))) continue;
      // If prepare fails, the schema is undefined and the adapter still scans without it.
      const schema = await schemaOf(adapter).catch((error: unknown) => {
        log.warn(`${adapter.id} prepare failed: ${errorKind(error)}`); // its message can hold the address
      });
      try {
        const result = await adapter.scan(page, schema);
        if (result.fields.length > 0) return { ...result, adapter: adapter.id, prepared };
        log.info(`${adapter.id} scan recognised no fields — trying the next adapter`);
      } catch (error) {
        signal.throwIfAborted(); // nobody answers the adapter any more
        log.warn(`${adapter.id} scan failed: ${errorMessage(error)} — trying the next adapter`);
      }
    }
    // Names the last adapter even if it did not accept the page, so the chain must hold at least
    // one.
    return { fields: [], targets: new Map(), adapter: chain.at(-1)!.id, prepared };
  },
};
doJobs(scanJobs);

async function accepts(adapter: FormAdapter, page: PageReader): Promise<boolean> {
  try {
    // The await keeps a rejection inside this try; without it the catch would not see it.
    return await adapter.detect(page);
  } catch (error) {
    log.warn(`${adapter.id} detect failed: ${errorMessage(error)}`);
    return false;
  }
}
