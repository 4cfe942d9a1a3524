/*
 * Runs one app view or script in its own page, from the constructor, which starts loading at once,
 * to close. Once the page has loaded it gets a port, and what it says there goes through the inbox
 * to #hear and #takes, which pass it to the requests, the dispatcher or the owner's callbacks.
 * Stopping has three stages that build on each other: quiesce refuses new calls, abort also
 * signals the running ones, and #end also closes port and page. Failures meet in #fail, which acts
 * once; a view then closes itself, while a failed script stays until its owner closes it.
 */
import { randomUUID } from 'node:crypto';
import { SCROLLBAR_CSS } from '../../../shared/interface/scrollbar-style.ts';
import type { Port, Session, Shell, View } from '../../../shell/types.ts';
import type { PackageSnapshot } from '../../app-host/index.ts';
import type { DesktopDispatcher } from '../../ingress/ipc/index.ts';
import { type EntryCaller, EntryError } from '../../registry/index.ts';
import type { SandboxFailure, SandboxHandle, SandboxOptions } from './contract.ts';
import { documentUrl, serveDocuments } from './documents.ts';
import { GuestRequests } from './guest-requests.ts';
import { Inbox } from './inbox.ts';
import { type GuestMessage, type Handover, type HostMessage, PORT_CHANNEL, readMessage } from './messages.ts';
import type { Partitions } from './partitions.ts';

const MAX_PROGRESS_REPORTS = 10_000;
/** A native view shows over the shell's cards, which cannot cut it to their own corners. */
const CORNER_RADIUS = 16;

/** The code of ours that runs in a sandbox around the app's. */
export interface GuestCode {
  bridgeScript: string;
  /** The loader's module. */
  bootstrap: string;
}

export interface SandboxParts {
  appId: string;
  snapshot: PackageSnapshot;
  options: SandboxOptions;
  shell: Pick<Shell, 'createView' | 'createChannel'>;
  partitions: Partitions;
  dispatcher: Pick<DesktopDispatcher, 'call' | 'watch' | 'acknowledge' | 'unwatch' | 'closeOwner'>;
  guest: GuestCode;
  /**
   * Counts from the constructor until the page says it is ready, so it covers the app's own start
   * and not just the page load.
   */
  loadLimitMs: number;
  /** The requests of all sandboxes that main works on. */
  allRequests: Set<Promise<void>>;
  isAvailable(): boolean;
  /** Its end has begun, and it may be forgotten. */
  ended(): void;
}

/** One app view or script run in a page of its own, which reaches main by one port. */
export class Sandbox implements SandboxHandle {
  readonly id = randomUUID();
  readonly view: View;
  readonly #parts: SandboxParts;
  readonly #ready = Promise.withResolvers<void>();
  readonly ready = this.#ready.promise;
  readonly #aborting = new AbortController();
  readonly #requests: GuestRequests;
  readonly #inbox = new Inbox({ hear: (text) => this.#hear(text), overflow: () => this.#fail('runtime_failed') });
  readonly #session: Session;
  readonly #stopServing: () => void;
  readonly #loadTimer: NodeJS.Timeout;
  #port: Port | null = null;
  #closing: Promise<void> | null = null;
  /**
   * None of these flags ever goes back, so a sandbox that stopped, failed or ended can't be
   * revived.
   */
  #isAlive = true;
  #isAccepting = true;
  #isReady = false;
  #hasFailed = false;
  #hasNavigated = false;
  #reports = 0;

  constructor(parts: SandboxParts) {
    const { snapshot, options, shell, partitions, dispatcher, guest, loadLimitMs } = parts;
    this.#parts = parts;
    this.ready.catch(() => {}); // a script may fail before its owner waits for it
    // The session comes first: the view is created in its partition, and the scheme must be served
    // before #load asks for the document.
    this.#session = partitions.take();
    this.#stopServing = this.#session.handleScheme('zivra-app', serveDocuments(this.id, snapshot, guest.bootstrap));
    const { partition } = this.#session;
    this.view = shell.createView({ partition, bridgeScript: guest.bridgeScript, hasOnlyPorts: true });
    this.view.page.setThrottling(false);
    this.#requests = new GuestRequests({
      dispatcher,
      all: parts.allRequests,
      caller: this.#callerOf(parts),
      owner: this.view.page.id,
      confirm: options.confirm,
      signal: this.#aborting.signal,
      say: (message) => this.#say(message),
    });
    // The listeners must be in place before #load, or the first navigation would go unseen and a
    // later one would pass for it.
    this.#watchPage();
    this.#loadTimer = setTimeout(() => this.#fail('load_failed'), loadLimitMs).unref();
    void this.#load();
  }

  /**
   * The port stays open and the signal is not raised, so work already taken can still finish and
   * be waited for with drain.
   */
  quiesce(): void {
    this.#isAccepting = false;
    this.#parts.dispatcher.closeOwner(this.view.page.id);
  }

  abort(): void {
    if (this.#aborting.signal.aborted) return;
    this.quiesce();
    this.#aborting.abort();
    this.#say({ abort: true });
  }

  drain(): Promise<void> {
    return this.#requests.drain();
  }

  /**
   * Repeated calls get the same promise, and #end runs once.
   */
  close(): Promise<void> {
    if (!this.#closing) {
      const closing = Promise.withResolvers<void>();
      this.#closing = closing.promise; // known first: what ends with it may close it again
      closing.resolve(this.#end());
    }
    return this.#closing;
  }

  /**
   * Asked anew for each message and by whoever holds the caller, so an app that loses its access
   * is stopped in the middle of its work.
   */
  #isLive(): boolean {
    const { options, isAvailable } = this.#parts;
    return this.#isAlive && options.isLive() && isAvailable();
  }

  #callerOf({ appId, snapshot, options }: SandboxParts): EntryCaller {
    const caller = { appId, definitionRevision: snapshot.revision, isLive: () => this.#isLive() };
    if (options.kind === 'view') return { kind: 'app-view', ...caller };
    return { kind: 'app-script', runId: options.runId ?? '', ...caller };
  }

  // ---- The page

  #watchPage(): void {
    const { page } = this.view;
    const hasView = this.#parts.options.kind === 'view';
    if (hasView) this.view.setCornerRadius(CORNER_RADIUS);
    page.on('documentReady', () => {
      if (hasView) page.insertCss(SCROLLBAR_CSS).catch(() => {}); // not worth a view
    });
    page.on('navigationStarted', ({ url, isMainFrame }) => {
      // Frames inside the page may navigate; only the main frame is held to its one document. Even
      // a reload of the same address counts as a second navigation and ends the sandbox.
      if (!isMainFrame) return;
      // The page is refused every other one, so it has got around that.
      if (this.#hasNavigated || url !== documentUrl(this.id)) this.#failAndClose();
      this.#hasNavigated = true;
    });
    page.on('rendererGone', () => this.#fail(this.#isReady ? 'runtime_failed' : 'load_failed'));
    page.on('destroyed', () => this.#failAndClose());
  }

  async #load(): Promise<void> {
    try {
      await this.view.page.load(documentUrl(this.id));
      this.#openPort();
    } catch {
      this.#fail('load_failed');
    }
  }

  #openPort(): void {
    // The load can finish after the time limit has struck or the sandbox was closed, and then no
    // port may be opened.
    if (!this.#isAlive || this.#hasFailed) return;
    const { shell, options } = this.#parts;
    const { kind, entry, input, runId } = options;
    const [port, guestPort] = shell.createChannel();
    this.#port = port;
    port.on('message', (text) => this.#inbox.take(text));
    port.on('close', () => this.#fail('runtime_failed'));
    port.start();
    // The entry becomes an absolute path: main.js is sent as /main.js.
    const handover: Handover = { binding: this.id, initialization: { kind, entry: `/${entry}`, input, runId } };
    this.view.page.postPort(PORT_CHANNEL, guestPort, handover);
  }

  // ---- What the page says

  #hear(text: unknown): void {
    // Losing access is not the page's fault, so this aborts without reporting a failure. The
    // message is dropped unread.
    if (!this.#isLive()) {
      this.abort();
      return;
    }
    const message = readMessage(text, this.id);
    if (!message || !this.#takes(message)) this.#fail('runtime_failed');
  }

  /** False for what the bridge script or the loader would never say. */
  #takes(message: GuestMessage): boolean {
    const { dispatcher, options } = this.#parts;
    const owner = this.view.page.id;
    if (message.kind === 'ack') {
      dispatcher.acknowledge(owner, message.watchId, message.sequence, message.generation);
      return true;
    }
    if (message.kind === 'unwatch') {
      dispatcher.unwatch(owner, message.watchId);
      return true;
    }
    if (message.kind === 'call' || message.kind === 'watch') {
      // Refused calls still get a reply, so the page is not left waiting for one.
      if (this.#isAccepting) return this.#requests.take(message);
      this.#say({ id: message.id, reply: { ok: false, code: 'unavailable' } });
      return true;
    }
    // After quiesce the rest is ignored, not treated as a fault: a second finish, or progress sent
    // after it, has no effect.
    if (!this.#isAccepting) return true;
    if (message.kind === 'ready') this.#becomeReady();
    if (message.kind === 'failed') this.#fail(this.#isReady ? 'runtime_failed' : 'load_failed', message.reason);
    if (message.kind !== 'finish' && message.kind !== 'progress') return true;

    if (options.kind !== 'script' || !this.#isReady) return false;
    if (message.kind === 'finish') {
      // Stops accepting before the result goes out, so the owner gets at most one.
      this.quiesce();
      options.result?.(message.result);
      return true;
    }
    // Report 10,000 still passes; the next one returns false, and #hear makes the run fail.
    if (++this.#reports > MAX_PROGRESS_REPORTS) return false;
    try {
      options.progress?.(message.progress);
      return true;
    } catch {
      return false;
    }
  }

  #becomeReady(): void {
    if (this.#isReady) return;
    this.#isReady = true;
    clearTimeout(this.#loadTimer);
    this.#parts.options.ready?.();
    this.#ready.resolve();
  }

  #say(message: HostMessage): void {
    if (this.#isAlive) this.#port?.post(JSON.stringify({ binding: this.id, ...message }));
  }

  // ---- Its end

  /** The reason is the app's own, for who writes it. */
  #fail(code: SandboxFailure, reason?: string): void {
    if (this.#hasFailed || !this.#isAlive) return;
    // Set before anything is torn down, because closing the port or a late timer may lead back
    // here.
    this.#hasFailed = true;
    // Must precede #closePort, since the abort message still needs the open port.
    this.abort();
    this.#closePort();
    // Has no effect once the sandbox was ready; from then on the owner learns of a failure only
    // through the failed callback.
    this.#ready.reject(new EntryError('unavailable', reason && `The app could not start: ${reason}`));
    const { options } = this.#parts;
    options.failed?.(code);
    if (options.kind === 'view') void this.close();
  }

  #failAndClose(): void {
    this.#fail('runtime_failed');
    void this.close();
  }

  #end(): void {
    // Comes before the alive flag drops, because #say is silent afterwards and the page would not
    // hear of the abort.
    this.abort();
    this.#isAlive = false;
    clearTimeout(this.#loadTimer);
    this.#ready.reject(new EntryError('unavailable'));
    this.#closePort();
    this.#stopServing();
    // The owner lets go of the view while its page still exists; the page closes after that.
    this.#parts.ended();
    this.view.page.close();
    // Nobody gets it before it is clean. A busy computer can need longer for that than the run of a script has to end.
    void this.#parts.partitions.giveBack(this.#session);
  }

  #closePort(): void {
    // Runs again when a failed script is closed, and also when no port was ever opened. With the
    // port null, #say drops its messages.
    this.#inbox.close();
    this.#port?.close();
    this.#port = null;
  }
}
