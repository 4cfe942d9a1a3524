import { errorMessage } from '../../src/shared/error-message.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform } from '../bridge/calls.ts';
import type { Box } from '../shell/follow-box.ts';

const log = UiLogger('browser-host');

/**
 * Tells main where a pane shows which web page. Main listens to the newest publisher only, and to each of its messages
 * only if none after it has arrived.
 */
export class BrowserHostPublisher {
  readonly #owner: string;
  readonly #call: typeof callPlatform;
  #token: Promise<string> | null = null;
  #seq = 0;
  #isReleased = false;

  constructor(owner: string, call = callPlatform) {
    this.#owner = owner;
    this.#call = call;
  }

  /** Without bounds, main hides the page. */
  async publish(
    bounds: Box | null,
    { resourceId, tabId = null }: { resourceId: string | null; tabId?: string | null },
  ): Promise<void> {
    if (this.#isReleased) return;
    const seq = ++this.#seq;
    this.#token ??= this.#call('browser.hostAcquire', { owner: this.#owner }).then(({ hostToken }) => hostToken);
    try {
      const hostToken = await this.#token;
      if (this.#isReleased || seq < this.#seq) return;
      await this.#call('browser.hostUpdate', {
        hostToken,
        seq,
        bounds: wholePixels(bounds ?? { x: 0, y: 0, width: 0, height: 0 }),
        visibleResourceId: resourceId,
        visibleTabId: tabId,
      });
    } catch (error) {
      log.warn('host update failed:', errorMessage(error));
    }
  }

  release(): void {
    this.#isReleased = true;
    this.#token?.then((hostToken) => this.#call('browser.hostRelease', { hostToken })).catch(() => {});
  }
}

function wholePixels({ x, y, width, height }: Box): Box {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
