import { randomUUID } from 'node:crypto';
import { auditCapture, redactionAuditEnabled } from '../../../../../platform/tool-base/index.ts';
import { endsWithin } from '../../../../../shared/ends-within.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { callWithTrees, findClosedTrees } from './closed-trees.ts';
import { applyPiiMaskInPage, removePiiMaskInPage } from './privacy-shutter.page.js';
import type { MaskEntry } from './result-scrubber.ts';

/** What the shutter needs of a page's bridge. */
export type ShutterPage = Pick<BrowserBridge, 'evaluateIsolated' | 'cdpSend' | 'screenshot'>;

const CAPTURE_TIMEOUT_MS = 15_000;
/** A page that failed once is not waited for as long again. */
const CLEAN_UP_MS = 1_000;

/** The picture may show something that is not masked. */
export class PageChangedError extends Error {
  override readonly name = 'PageChangedError';

  constructor(changed: 'The page' | 'The current page') {
    super(`${changed} changed during the screenshot. Take it again.`);
  }
}

/** Takes pictures of a page with boxes over everything private. One that cannot be masked is not returned. */
export class PrivacyShutter {
  readonly #page: ShutterPage;
  readonly #entries: readonly MaskEntry[];
  readonly #captureTimeoutMs: number;

  constructor(
    page: ShutterPage,
    entries: readonly MaskEntry[],
    { captureTimeoutMs = CAPTURE_TIMEOUT_MS }: { captureTimeoutMs?: number } = {},
  ) {
    this.#page = page;
    this.#entries = entries;
    this.#captureTimeoutMs = captureTimeoutMs;
  }

  /** A PNG of what the viewport shows. */
  async capture(): Promise<Buffer> {
    if (process.env.ZIVRA_UNMASKED_SCREENSHOTS) {
      throw new Error('Unmasked screenshots cannot cross the workload privacy boundary');
    }
    if (redactionAuditEnabled()) auditCapture('unmasked', await this.#screenshotWithin());
    const id = randomUUID();
    const png = await this.#captureMasked(id);
    const hasStood = await within(this.#captureTimeoutMs, 'unmasking', this.#unmask(id));
    if (hasStood !== true) {
      throw new PageChangedError('The page');
    }
    auditCapture('masked', png);
    return png;
  }

  async #captureMasked(id: string): Promise<Buffer> {
    const masking = this.#mask(id);
    try {
      await within(this.#captureTimeoutMs, 'masking', masking);
      return await this.#screenshotWithin();
    } catch (error) {
      // Or the next snapshot, click or fill would meet a masked page. One that is stuck may still be masked later.
      const unmasking = masking.catch(() => {}).then(() => this.#unmask(id));
      await within(CLEAN_UP_MS, 'unmasking', unmasking).catch(() => {});
      throw error;
    }
  }

  /** The page's own scripts learn nothing of the values. */
  async #mask(id: string): Promise<void> {
    const plan = { id, entries: this.#entries };
    const trees = await findClosedTrees(this.#page);
    if (trees.length > 0) await callWithTrees(this.#page, applyPiiMaskInPage, plan, trees);
    else await this.#page.evaluateIsolated(applyPiiMaskInPage, plan);
  }

  #unmask(id: string): Promise<unknown> {
    return this.#page.evaluateIsolated(removePiiMaskInPage, id);
  }

  #screenshotWithin(): Promise<Buffer> {
    return within(this.#captureTimeoutMs, 'screenshot', this.#page.screenshot({ fullPage: false }));
  }
}

/** What comes later is discarded. */
async function within<T>(limitMs: number, step: string, work: Promise<T>): Promise<T> {
  if (!(await endsWithin(limitMs, work))) throw new Error(`${step} timed out after ${limitMs}ms`);
  return work;
}
