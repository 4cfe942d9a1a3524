/*
 * Keeps one hidden page that makes videos for peers, and talks to it through a message channel.
 * The first call opens the page, and each call waits under its own number until a reply, a timeout
 * or the teardown settles it. Captures, peers and work in progress keep the page open; when none
 * is left it is torn down. A page that hangs or loses its renderer is torn down too, and `crashed`
 * tells the listeners.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createLogger } from '../../../../platform/logging/index.ts';
import { endsWithin } from '../../../../shared/ends-within.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import {
  CAPTURE_LIMITS,
  type FromHost,
  type HostCall,
  type IceServer,
  type PeerPath,
  type ToHost,
} from '../../../../shared/live-view-host.ts';
import type { Page, Port, Shell, Undo } from '../../../../shell/types.ts';

/**
 * Counts once for the start of the page and again for the reply, so a first call can take up to 30
 * seconds before it fails.
 */
const CALL_TIMEOUT_MS = 15_000;
/** How often the page is asked whether it is awake, and how long it may take to answer. */
const LOOK_MS = 2_000;
/**
 * A page that hangs right after a good answer is given up after about 12 seconds: 2 until the next
 * look and 10 of waiting.
 */
const STUCK_MS = 10_000;
const PARTITION = 'live-view';
/**
 * Read once, when the module loads, so a file that cannot be read makes the import fail.
 */
const BRIDGE = readFileSync(join(import.meta.dirname, 'host-bridge.page.js'), 'utf8');

const log = createLogger('live-view');

interface StreamHostDeps {
  shell: Pick<Shell, 'createHiddenPage' | 'createChannel'>;
  /** Of the page that makes the videos. */
  url: string;
  /** Runs while the tab draws. */
  surface<Result>(tabId: string, run: (page: Page) => Promise<Result>): Promise<Result>;
  timeoutMs?: number;
}

/** The pictures of a tab. */
interface Capture {
  stop: Undo;
  /** One for each picture that the page has not taken yet. */
  taken: (() => void)[];
}

/**
 * A call without its reply. Whoever takes it out of the map also settles it, and its timer must
 * not outlive it.
 */
interface Waiter {
  resolve(answerSdp: string | undefined): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

export interface PeerReport {
  peerId: string;
  state: string;
  path: PeerPath | null;
}

/**
 * Hands the pictures of tabs to a page that nobody sees, which sends them to phones as videos. The page is there only as
 * long as somebody watches.
 */
export class StreamHost {
  readonly peerChanged = new Listeners<PeerReport>();
  readonly crashed = new Listeners();
  readonly #deps: StreamHostDeps;
  /**
   * Null while there is no page. Handlers compare against this object, so that late events of an
   * earlier page do not touch its successor.
   */
  #running: { page: Page; port: Port; ready: Promise<void>; fail(error: Error): void } | null = null;
  readonly #waiting = new Map<number, Waiter>();
  #lastId = 0;
  /**
   * Work that runs in `#hold`. It keeps the page open while a capture is being set up and has no
   * entry yet.
   */
  #inFlight = 0;
  readonly #captures = new Map<string, Capture>();
  readonly #peers = new Set<string>();

  constructor(deps: StreamHostDeps) {
    this.#deps = deps;
  }

  capture(tabId: string): Promise<void> {
    return this.#hold(async () => {
      // The page hears of the capture before the first picture of it can arrive.
      await this.#call({ type: 'capture', captureId: tabId });
      await this.#deps.surface(tabId, async (page) => {
        const { maxWidth: width, maxHeight: height, maxFrameRate } = CAPTURE_LIMITS;
        const capture: Capture = { stop: () => {}, taken: [] };
        // Entered before the filming starts, because `#show` drops pictures of a tab without an
        // entry. Until `film` returns, `stop` does nothing.
        this.#captures.set(tabId, capture);
        capture.stop = page.film((picture) => this.#show(tabId, picture), { width, height, maxFrameRate });
      });
    });
  }

  release(tabId: string): void {
    const capture = this.#captures.get(tabId);
    if (!capture) return;
    // Without its entry, a picture that still comes in is dropped.
    this.#captures.delete(tabId);
    end(capture);
    this.#callLater({ type: 'release', captureId: tabId });
    this.#closeWhenIdle();
  }

  /** `tabId`: what a new peer shows. A known one goes on with what it has. */
  answer(peerId: string, tabId: string | null, offerSdp: string, iceServers: readonly IceServer[]): Promise<string> {
    return this.#hold(async () => {
      // Added before the call, so that the page stays open once `#hold` is done. The peer remains
      // here until `closePeer` or a teardown, even if the call fails.
      this.#peers.add(peerId);
      const answerSdp = await this.#call({
        ...{ type: 'answer', peerId, captureId: tabId, offerSdp },
        iceServers: structuredClone([...iceServers]),
      });
      // A reply may come without an answer, which is fine for other calls but not for this one.
      if (answerSdp === undefined) throw new Error('live view host: unexpected answer reply');
      return answerSdp;
    });
  }

  async switchTab(peerId: string, tabId: string | null): Promise<void> {
    // Without this check `#call` would open a new page, which would not know the peer.
    if (this.#running && this.#peers.has(peerId)) await this.#call({ type: 'switch', peerId, captureId: tabId });
  }

  closePeer(peerId: string): void {
    // Closing an unknown peer, or the same one twice, does nothing.
    if (!this.#peers.delete(peerId)) return;
    this.#callLater({ type: 'close', peerId });
    this.#closeWhenIdle();
  }

  /** Settles once the page has taken the picture. */
  #show(captureId: string, picture: string): Promise<void> | void {
    const capture = this.#captures.get(captureId);
    if (!capture || !this.#running) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    // Settled by the `taken` message for this picture, or by `end` if the page never takes it.
    capture.taken.push(resolve);
    this.#post({ captureId, picture });
    return promise;
  }

  #open(): Promise<void> {
    // Calls that come during the start share one promise. Nothing is awaited before `#running` is
    // set, so two calls cannot open two pages.
    if (this.#running) return this.#running.ready;
    const { shell, url, timeoutMs = CALL_TIMEOUT_MS } = this.#deps;
    const page = shell.createHiddenPage({ partition: PARTITION, bridgeScript: BRIDGE, hasOnlyPorts: true });
    const [port, theirs] = shell.createChannel();
    const ready = Promise.withResolvers<void>();
    const running = { page, port, ready: ready.promise, fail: ready.reject };
    this.#running = running;
    const isCurrent = () => this.#running === running;
    const timer = setTimeout(() => ready.reject(new Error('live view host did not start')), timeoutMs);
    port.on('message', (message) => {
      if ((message as FromHost).kind === 'ready') ready.resolve();
      else if (isCurrent()) this.#receive(message as FromHost);
    });
    page.on('rendererGone', () => isCurrent() && this.#crash('renderer is gone'));
    port.start();
    page.setThrottling(false);
    // The port is handed over only after loading, when the page can receive it. A failed load
    // rejects `ready` without waiting for the timeout.
    page.load(url).then(() => page.postPort('live-view-port', theirs), ready.reject);
    // A failed start clears the way for the next call to try a new page. After a teardown
    // `isCurrent` is false, so this does not run it twice.
    ready.promise.catch(() => isCurrent() && this.#tearDown()).finally(() => clearTimeout(timer));
    ready.promise.then(
      () => this.#watchOver(page),
      () => {}, // there is nothing to watch over
    );
    return ready.promise;
  }

  /** A page that hangs keeps its connections, and the phones would see its last pictures for ever. */
  #watchOver(page: Page): void {
    const look = async () => {
      if (this.#running?.page !== page) return;
      // A message would not do: while a question to the user blocks the program, none is heard.
      const answer = page.runScript('0', { isOnlyLook: true }).catch(() => {}); // it is gone
      const isAwake = await endsWithin(STUCK_MS, answer);
      // Asked again after the wait: the page may have been closed or replaced meanwhile, and its
      // silence must not bring down another one.
      if (this.#running?.page !== page) return;
      if (isAwake) this.#watchOver(page);
      else this.#crash('hangs');
    };
    // The timer alone does not keep the process running.
    setTimeout(look, LOOK_MS).unref();
  }

  async #call(request: HostCall): Promise<string | undefined> {
    await this.#open();
    const id = ++this.#lastId;
    const { promise, resolve, reject } = Promise.withResolvers<string | undefined>();
    const timer = setTimeout(() => {
      // A reply that comes after this finds no waiter and is ignored.
      this.#waiting.delete(id);
      reject(new Error(`live view host call timed out (${request.type})`));
    }, this.#deps.timeoutMs ?? CALL_TIMEOUT_MS);
    this.#waiting.set(id, { resolve, reject, timer });
    this.#post({ id, request });
    return promise;
  }

  /** What comes of it makes no difference. */
  #callLater(request: HostCall): void {
    // Without a page there is nothing to undo, and `#call` would open one just for that.
    if (this.#running) this.#call(request).catch(() => {});
  }

  #post(message: ToHost): void {
    this.#running?.port.post(message);
  }

  #receive(message: FromHost): void {
    // The message names the tab but not the picture, so the oldest one counts as taken. This
    // relies on the page taking pictures in the order they were posted.
    if (message.kind === 'taken') this.#captures.get(message.captureId)?.taken.shift()?.();
    else if (message.kind === 'peer') {
      const { peerId, state, path } = message;
      log.info(
        state === 'connected' ? `live view peer connected (path=${path ?? 'unknown'})` : `live view peer ${state}`,
      );
      this.peerChanged.emit({ peerId, state, path });
    } else if (message.kind === 'reply') {
      const waiter = this.#waiting.get(message.id);
      if (!waiter) return;
      this.#waiting.delete(message.id);
      clearTimeout(waiter.timer);
      if (message.ok) waiter.resolve(message.answerSdp);
      else waiter.reject(new Error(`live view host: ${message.error}`));
    }
  }

  async #hold<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#inFlight++;
    try {
      return await work();
    } finally {
      // Also after a failure, so that a first capture that fails does not leave an unused page
      // open.
      this.#inFlight--;
      this.#closeWhenIdle();
    }
  }

  #closeWhenIdle(): void {
    if (this.#captures.size === 0 && this.#peers.size === 0 && this.#inFlight === 0) this.#tearDown();
  }

  #tearDown(): void {
    const running = this.#running;
    if (!running) return;
    // Cleared before anything is rejected or closed, so that handlers set off by it see the page
    // as gone and a second teardown returns at once.
    this.#running = null;
    const gone = new Error('live view host closed');
    // Rejects the calls that still wait for the start. Once the page was ready, this changes
    // nothing.
    running.fail(gone);
    for (const { timer, reject } of this.#waiting.values()) {
      clearTimeout(timer);
      reject(gone);
    }
    this.#waiting.clear();
    for (const capture of this.#captures.values()) end(capture);
    this.#captures.clear();
    this.#peers.clear();
    running.port.close();
    running.page.close();
  }

  #crash(what: string): void {
    log.warn(`live view host ${what}`);
    // The old page is gone before listeners hear of it, so they can ask for a new one right away.
    this.#tearDown();
    this.crashed.emit();
  }
}

/**
 * Ends the filming first, then settles the pictures that the page never took, so that nothing
 * waits for them for ever.
 */
function end({ stop, taken }: Capture): void {
  stop();
  for (const settle of taken) settle();
}
