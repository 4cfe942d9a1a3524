interface PooledCapture {
  tabId: string;
  users: number;
  ready: Promise<void>;
}

interface CaptureHost {
  /** Settles once the capture has begun. */
  capture(tabId: string): Promise<void>;
  release(tabId: string): void;
}

/** One capture a tab, however many phones see it. */
export class CapturePool {
  readonly #host: CaptureHost;
  readonly #captures = new Map<string, PooledCapture>();

  constructor(host: CaptureHost) {
    this.#host = host;
  }

  /** Gives what lets it go again. Rejects when the tab cannot be captured. */
  async acquire(tabId: string): Promise<() => void> {
    let capture = this.#captures.get(tabId);
    if (!capture) {
      capture = { tabId, users: 0, ready: this.#host.capture(tabId) };
      this.#captures.set(tabId, capture);
    }
    capture.users++;
    try {
      await capture.ready;
    } catch (error) {
      if (this.#captures.get(tabId) === capture) this.#captures.delete(tabId);
      throw error;
    }
    return () => this.#release(capture);
  }

  #release(capture: PooledCapture): void {
    if (--capture.users > 0) return;
    if (this.#captures.get(capture.tabId) !== capture) return; // the host has crashed, and another one captures
    this.#captures.delete(capture.tabId);
    this.#host.release(capture.tabId);
  }
}
