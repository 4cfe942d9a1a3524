import type { Protocol as Devtools } from 'devtools-protocol';
import type { Undo } from '../../types.ts';
import type { HostPage, NewWindow, Protocol, Target } from '../contract.ts';

/** An empty window that nobody has sent anywhere by then is closed. The user does not see it, but may be printing it. */
const EMPTY_LIMIT_MS = 600_000;

const EMPTY = 'about:blank';
const EMPTY_PAGE = {
  responseCode: 200,
  responseHeaders: [{ name: 'content-type', value: 'text/html' }],
  body: btoa('<!doctype html><link rel="icon" href="data:,">'), // or the engine would ask the site for one
};

const DISPOSITIONS: Record<string, NewWindow['disposition']> = {
  new_background_tab: 'background',
  new_window: 'window',
  new_popup: 'window',
};

interface Offer {
  id: number;
  url: string;
  disposition: NewWindow['disposition'];
}

/**
 * The windows that pages open. The engine makes a target for each and offers it to the host page. One without an opener
 * makes its request at once, before anybody can have a session with it, so the engine's own session holds it there.
 */
export class NewWindows {
  readonly #protocol: Protocol;
  readonly #listeners = new Map<string, (offer: Offer) => void>();
  /** Those whose page is not prepared yet, by id. */
  readonly #targets = new Map<string, WindowTarget>();
  /** Targets without opener and address: views on their way, and windows that the user opens with a key held down. */
  readonly #nameless = new Set<string>();
  readonly #sought = new Set<{ url: string; found: (target: WindowTarget) => void }>();

  constructor(protocol: Protocol, host: HostPage) {
    this.#protocol = protocol;
    host.on('windowOffered', (id: number, viewId: string, url: string, kind: string) => {
      const listener = this.#listeners.get(viewId);
      if (listener) listener({ id, url: url || EMPTY, disposition: DISPOSITIONS[kind] ?? 'foreground' });
      else host.call('refuseWindow', id).catch(() => {}); // it is gone
    });
    protocol.listen(undefined, ({ method, params }) => {
      if (method === 'Target.targetCreated') this.#add(params.targetInfo);
      else if (method === 'Target.targetDestroyed') this.#remove(params.targetId);
      else if (method === 'Target.targetInfoChanged') this.#look(params.targetInfo);
      else if (method === 'Fetch.requestPaused') this.#hold(params);
    });
  }

  /** From now on, the engine asks for every document once more. That takes a fraction of a millisecond. */
  async watch(): Promise<void> {
    await this.#protocol.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  }

  /** What the page of this view opens. */
  listen(viewId: string, listener: (offer: Offer) => void): Undo {
    this.#listeners.set(viewId, listener);
    return () => this.#listeners.delete(viewId);
  }

  /** Of the window that was offered last. Windows of one opener are offered in the order in which they were made. */
  take(openerId: string): WindowTarget | null {
    const target = [...this.#targets.values()].find((it) => it.openerId === openerId && !it.isTaken);
    if (target) target.isTaken = true;
    return target ?? null;
  }

  /** For a window without a known target: it is the new one that asks for this address first. */
  seek(url: string, found: (target: WindowTarget) => void): Undo {
    const sought = { url: withoutFragment(url), found };
    this.#sought.add(sought);
    return () => this.#sought.delete(sought);
  }

  /** Its own session holds its requests from now on. */
  release(target: WindowTarget): void {
    this.#targets.delete(target.targetId);
    target.end();
  }

  #add({ targetId, type, url, openerId }: Devtools.Target.TargetInfo): void {
    if (type === 'tab') return;
    if (openerId) this.#targets.set(targetId, new WindowTarget(this.#protocol, targetId, openerId));
    else if (!url) this.#nameless.add(targetId);
  }

  #look({ targetId, url }: Devtools.Target.TargetInfo): void {
    if (url) this.#nameless.delete(targetId);
    if (url.startsWith('blob:')) this.#targets.get(targetId)?.go(url); // there is no request for it
    if (!url.startsWith('chrome://print')) return;
    // An empty window can be printed before anybody could keep it from that, and its opener waits until that is over.
    for (const target of this.#targets.values()) if (target.url === EMPTY && !target.mayPrint) target.end();
  }

  #remove(targetId: string): void {
    this.#nameless.delete(targetId);
    this.#targets.get(targetId)?.end();
    this.#targets.delete(targetId);
  }

  #hold({ requestId, frameId, request }: Devtools.Fetch.RequestPausedEvent): void {
    const target = this.#targets.get(frameId) ?? this.#find(frameId, request.url);
    if (target) target.hold(requestId, request.url);
    else this.#protocol.send('Fetch.continueRequest', { requestId }).catch(() => {}); // given up by the page
  }

  #find(targetId: string, url: string): WindowTarget | null {
    const sought = this.#nameless.has(targetId) && [...this.#sought].find((it) => it.url === url);
    if (!sought) return null;
    this.#sought.delete(sought);
    const target = new WindowTarget(this.#protocol, targetId);
    this.#targets.set(targetId, target);
    sought.found(target);
    return target;
  }
}

/** The page of a new window until it is prepared. */
class WindowTarget {
  readonly targetId: string;
  readonly openerId: string | undefined;
  readonly sessionId: Promise<string>;
  /** Settles with its first request, or with null when it is closed before. */
  readonly wanted: Promise<string | null>;
  /** Where it wants to go by now. */
  url = EMPTY;
  isTaken = false;
  mayPrint = true;
  readonly #protocol: Protocol;
  #tell: (url: string | null) => void = () => {};
  #held: string | null = null;
  #isAnswered = false;

  constructor(protocol: Protocol, targetId: string, openerId?: string) {
    this.#protocol = protocol;
    this.targetId = targetId;
    this.openerId = openerId;
    this.wanted = new Promise((resolve) => {
      this.#tell = resolve;
    });
    this.sessionId = this.#attach();
    this.sessionId.catch(() => this.end());
  }

  go(url: string): void {
    this.url = url;
    this.#tell(url);
  }

  hold(requestId: string, url: string): void {
    this.#held = requestId;
    this.go(url);
    if (this.#isAnswered) this.answer();
  }

  /** Only a window with a document can be prepared, so it gets an empty one wherever it wants to go. */
  answer(): void {
    this.#isAnswered = true;
    const requestId = this.#held;
    this.#held = null;
    if (requestId) this.#protocol.send('Fetch.fulfillRequest', { requestId, ...EMPTY_PAGE }).catch(() => {}); // as above
  }

  end(): void {
    this.#tell(null);
  }

  async #attach(): Promise<string> {
    const { targetId } = this;
    return (await this.#protocol.send('Target.attachToTarget', { targetId, flatten: true })).sessionId;
  }
}

/** A window that a page wants to open, in a view that is not made yet. */
export class OpenedWindow {
  readonly url: string;
  readonly disposition: NewWindow['disposition'];
  readonly viewId: string;
  readonly #windows: NewWindows;
  readonly #host: HostPage;
  readonly #partition: string;
  readonly #id: number;
  readonly #closed = Promise.withResolvers<null>();
  readonly #undo = new DisposableStack();
  #target: WindowTarget | null;
  #isAttached = false;

  constructor(
    { windows, host }: { windows: NewWindows; host: HostPage },
    offer: Offer,
    view: { id: string; partition: string; openerId: string },
  ) {
    this.#windows = windows;
    this.#host = host;
    this.#id = offer.id;
    this.url = offer.url;
    this.disposition = offer.disposition;
    this.viewId = view.id;
    this.#partition = view.partition;
    this.#target = windows.take(view.openerId);
    this.#undo.defer(host.on('closing', (viewId: string) => viewId === view.id && this.#closed.resolve(null)));
  }

  /** Where it wants to go by now. */
  get firstUrl(): string {
    return this.#target?.url ?? this.url;
  }

  /** Settles when it is closed before `release`. */
  get closed(): Promise<unknown> {
    return this.#closed.promise;
  }

  async address(mayPrint: boolean): Promise<string | null> {
    if (this.url !== EMPTY) return this.url;
    if (!this.#target) return null;
    this.#target.mayPrint = mayPrint;
    await this.#attach(); // before, it goes nowhere
    const timer = setTimeout(this.#closed.resolve, EMPTY_LIMIT_MS, null).unref();
    const url = await Promise.race([this.#target.wanted, this.#closed.promise]);
    clearTimeout(timer);
    return url;
  }

  /** Its page waits in an empty document until `release`. Rejects when it is closed before. */
  async open(): Promise<Target> {
    const target = await Promise.race([this.#prepare(), this.#closed.promise]);
    if (!target) throw new Error('the window is closed');
    return target;
  }

  async #prepare(): Promise<Target | null> {
    const { promise: found, resolve } = Promise.withResolvers<WindowTarget>();
    if (this.#target) resolve(this.#target);
    else this.#undo.defer(this.#windows.seek(this.url, resolve));
    await this.#attach();
    const target = await found;
    this.#target = target;
    if (!(await target.wanted)) return null;
    const sessionId = await target.sessionId;
    const settled = this.#host.call('settleWindow', this.viewId);
    target.answer();
    await settled;
    return { targetId: target.targetId, sessionId };
  }

  /** False when it was called before. */
  release(): boolean {
    if (this.#undo.disposed) return false;
    if (this.#target) this.#windows.release(this.#target);
    this.#undo.dispose();
    return true;
  }

  async refuse(): Promise<void> {
    this.#undo.dispose();
    if (!this.#isAttached) await this.#host.call('refuseWindow', this.#id);
  }

  async #attach(): Promise<void> {
    if (this.#isAttached) return;
    this.#isAttached = true;
    await this.#host.call('attachWindow', this.#id, this.viewId, { partition: this.#partition });
  }
}

function withoutFragment(url: string): string {
  return url.replace(/#.*/s, '');
}
