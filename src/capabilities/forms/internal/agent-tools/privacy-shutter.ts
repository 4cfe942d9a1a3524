import { auditCapture, redactionAuditEnabled } from '../../../../platform/tool-base/index.ts';
import { applyPiiMaskInPage, removePiiMaskInPage } from './privacy-shutter.page.js';
import type { MaskEntry } from './result-scrubber.ts';

/** What the shutter needs of a page's bridge. */
export interface ShutterPage {
  // biome-ignore lint/suspicious/noExplicitAny: a page function takes what its caller hands over
  evaluate(fn: (arg: any) => unknown, arg?: unknown): Promise<unknown>;
  /** Out of reach of the page's own scripts. */
  // biome-ignore lint/suspicious/noExplicitAny: as above
  evaluateIsolated?(fn: (arg: any) => unknown, arg?: unknown): Promise<unknown>;
  screenshot(options: { fullPage: boolean }): Promise<Buffer>;
}

const CAPTURE_TIMEOUT_MS = 15_000;
/** A page that did not answer before is not waited for as long again. */
const CLEAN_UP_MS = 1_000;

/** Takes pictures of a page in which boxes lie over everything private. One that cannot be masked is not returned. */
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
    const png = await this.#captureMasked();
    if ((await this.#run(removePiiMaskInPage)) !== true) {
      throw new Error('The page changed during the screenshot. Take it again.');
    }
    auditCapture('masked', png);
    return png;
  }

  async #captureMasked(): Promise<Buffer> {
    try {
      await this.#run(applyPiiMaskInPage, [...this.#entries]);
      return await this.#screenshotWithin();
    } catch (error) {
      // Or the next snapshot, click or fill would meet a masked page.
      await within(CLEAN_UP_MS, 'unmasking', this.#run(removePiiMaskInPage)).catch(() => {});
      throw error;
    }
  }

  #screenshotWithin(): Promise<Buffer> {
    return within(this.#captureTimeoutMs, 'screenshot', this.#page.screenshot({ fullPage: false }));
  }

  #run(fn: (entries: MaskEntry[]) => unknown, ...args: [entries?: MaskEntry[]]): Promise<unknown> {
    const page = this.#page;
    const answer = page.evaluateIsolated ? page.evaluateIsolated(fn, ...args) : page.evaluate(fn, ...args);
    return within(this.#captureTimeoutMs, 'masking', answer);
  }
}

/** What comes later is discarded. */
async function within<T>(limitMs: number, step: string, work: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(`${step} timed out after ${limitMs}ms`)), limitMs);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
