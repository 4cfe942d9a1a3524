import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import { endsWithin } from '../../../shared/ends-within.ts';
import type { Emitter } from '../../emitter.ts';
import { LoadError, type PageEvents } from '../../types.ts';
import type { PagePlace, Protocol, ProtocolEvent, Send, Target } from '../contract.ts';
import { sessionSender } from '../engine/protocol.ts';
import { AWAY_URL, fromEngine, toEngine } from './schemes.ts';

/** A page that gives no answer for so long hangs. One that is only busy must get to it. */
const HANG_LIMIT_MS = 3_000;
const END_TIMERS = 'for (let id = setTimeout(() => {}); id > 0; id--) clearTimeout(id)';

interface Load {
  url: string;
  loaderId: string;
  hasCommitted: boolean;
  resolve: () => void;
  reject: (error: LoadError) => void;
}

/** What one frame is about to do. */
interface Going {
  url: string;
  loaderId?: string;
  hasStarted: boolean;
  isRefused?: boolean;
}

/**
 * Where a page is and where it wants to go. The engine holds every request for a document until `mayGo` has answered,
 * so a refused navigation never begins.
 */
export class Navigation {
  url = 'about:blank';
  title = '';
  isLoading = false;
  canGoBack = false;
  canGoForward = false;
  readonly #protocol: Protocol;
  readonly #send: Send;
  readonly #events: Emitter<PageEvents>;
  readonly #target: Target;
  readonly #place: PagePlace;
  /** Frames on their way, by id. */
  readonly #going = new Map<string, Going>();
  readonly #loads = new Set<Load>();
  /** Settles once the engine has taken what came before. A command that goes by the host page would else come late. */
  #taken: Promise<unknown> = Promise.resolve();
  /** The address to which the program sends the page. Only the page's own wishes are asked about. */
  #ownGoal: { url: string; isReload?: boolean; isStep?: boolean } | null = null;
  /** The page itself has asked for its next document. */
  #isOwnWish = false;
  #loader = { id: '', hasEnded: true };
  #earlierLoaders: string[] = [];
  #hasArrived = false;
  #isClosed = false;
  /** It has crashed or waits for the answer to a dialog, and does not hang. */
  #isMute = false;
  /** Why loads of the program have failed whose error page is still to come. */
  readonly #failures = new Map<string, string>();
  /** Events are told one after the other, though some need an answer of the engine first. */
  #order: Promise<unknown> = Promise.resolve();

  constructor(protocol: Protocol, events: Emitter<PageEvents>, target: Target, place: PagePlace) {
    this.#protocol = protocol;
    this.#send = sessionSender(protocol, target.sessionId);
    this.#events = events;
    this.#target = target;
    this.#place = place;
  }

  async load(url: string): Promise<void> {
    await this.#command(() => this.makeWay(url));
    const goal = { url: toEngine(url) };
    this.#ownGoal = goal;
    const { loaderId, errorText } = await this.#send('Page.navigate', goal).catch((error: Error) => {
      throw new LoadError(url, error.message, this.#isClosed || this.#protocol.isClosed);
    });
    if (this.#ownGoal === goal) this.#ownGoal = null; // it asked for no document
    if (errorText) {
      const aborted = errorText === 'net::ERR_ABORTED';
      if (!aborted && loaderId) this.#failures.set(loaderId, errorText);
      throw new LoadError(url, errorText, aborted);
    }
    if (!loaderId) return; // it stayed within the document
    await this.#inOrder(() => {});
    if (this.#isClosed) throw new LoadError(url, 'the page is closed', true);
    if (this.#loader.id === loaderId && this.#loader.hasEnded) return;
    if (this.#earlierLoaders.includes(loaderId)) throw new LoadError(url, 'net::ERR_ABORTED', true);
    await new Promise<void>((resolve, reject) => {
      const hasCommitted = this.#loader.id === loaderId;
      this.#loads.add({ url, loaderId, hasCommitted, resolve, reject });
    });
  }

  go(steps: -1 | 1): Promise<void> {
    return this.#command(async () => {
      const { currentIndex, entries } = await this.#send('Page.getNavigationHistory');
      const entry = entries[currentIndex + steps];
      if (!entry) return;
      await this.makeWay(fromEngine(entry.url));
      this.#ownGoal = { url: entry.url, isStep: true };
      await this.#send('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  reload(): Promise<void> {
    return this.#command(async () => {
      await this.makeWay(this.url);
      this.#ownGoal = { url: toEngine(this.url), isReload: true };
      await this.#place.reload();
    });
  }

  /** A new window is let go to where the page that has opened it sends it. */
  begin(engineUrl: string): Promise<void> {
    return this.#command(() => {
      this.#ownGoal = { url: engineUrl };
      return this.#place.reload();
    });
  }

  stop(): Promise<void> {
    return this.#command(() => this.#place.stop());
  }

  /** Whether a frame may load this document. Asks the program, unless the program itself wants it. */
  mayGo(frameId: string, engineUrl: string, isRedirect: boolean): Promise<boolean> {
    return this.#inOrder(() => {
      const isMainFrame = frameId === this.#target.targetId;
      const url = fromEngine(engineUrl);
      const going = this.#going.get(frameId) ?? { url, hasStarted: false };
      this.#going.set(frameId, { ...going, url });
      const isOwn = isMainFrame && !isRedirect && this.#takeOwnGoal(engineUrl);
      if (!isOwn && this.#events.ask('navigationRequested', { url, isMainFrame, isRedirect })) {
        this.#going.delete(frameId);
        return false;
      }
      this.#start(frameId);
      return true;
    });
  }

  /** Whether the program wants this document next. */
  isOwnGoal(engineUrl: string): boolean {
    return this.#ownGoal !== null && withoutFragment(this.#ownGoal.url) === withoutFragment(engineUrl);
  }

  /** Whether the program wants this document, which is shown already, once more. */
  isReload(engineUrl: string): boolean {
    return this.isOwnGoal(engineUrl) && Boolean(this.#ownGoal?.isReload);
  }

  /** The user keeps a frame where it is, though the program may want it elsewhere. */
  stay(frameId: string, loaderId: string | undefined): Promise<void> {
    return this.#inOrder(() => {
      if (this.#going.get(frameId)?.loaderId !== loaderId) return; // the next is on its way
      this.#going.delete(frameId);
      if (frameId === this.#target.targetId) this.#ownGoal = null;
    });
  }

  /** The page wants to go where no request leads. */
  leaveFor(engineUrl: string): void {
    void this.#inOrder(() => {
      const url = fromEngine(engineUrl);
      const isRefused = this.#events.ask('navigationRequested', { url, isMainFrame: true, isRedirect: false });
      if (!isRefused) this.load(url).catch(() => {}); // the events tell
    });
  }

  /** An event of the page's session or of that of one of its frames. */
  handle({ method, params }: ProtocolEvent): void {
    if (method === 'Page.frameStartedNavigating') {
      // Of a step back or forward, nothing else tells that the page itself has taken it.
      if (params.frameId === this.#target.targetId && /^history/i.test(params.navigationType)) this.#isOwnWish = true;
      void this.#inOrder(() => this.#prepare(params));
    }
    if (method === 'Page.frameNavigated') void this.#inOrder(() => this.#commit(params.frame));
    if (method === 'Page.navigatedWithinDocument') void this.#inOrder(() => this.#moveWithin(params));
    if (method === 'Page.javascriptDialogOpening') this.#isMute = params.type !== 'beforeunload';
    if (method === 'Page.javascriptDialogClosed') this.#isMute = false;
    if (method === 'Page.frameDetached') this.#going.delete(params.frameId);
    if (method === 'Page.frameRequestedNavigation' && params.frameId === this.#target.targetId) this.#isOwnWish = true;
    if (method === 'Network.requestWillBeSent') this.#noteRequest(params);
    if (method === 'Page.frameStartedLoading' || method === 'Page.frameStoppedLoading') {
      const isLoading = method === 'Page.frameStartedLoading';
      if (params.frameId === this.#target.targetId) void this.#inOrder(() => this.#setLoading(isLoading));
    }
  }

  documentReady(): void {
    void this.#inOrder(() => this.#events.emit('documentReady', undefined));
  }

  retitle(title: string): void {
    void this.#inOrder(() => {
      if (title === this.title) return;
      this.title = title;
      this.#events.emit('titleChanged', title);
    });
  }

  /** What ran in the page is gone, and with `isClosed` the page too. */
  fail(reason: string, isClosed = false): void {
    this.#isClosed ||= isClosed;
    this.#isMute = true;
    void this.#inOrder(() => {
      this.#rejectLoads(() => true, reason, isClosed);
      this.#setLoading(false);
    });
  }

  /**
   * The next document of a site comes to the process of the page, and would wait there for ever if that hangs. Once the
   * engine has turned to the next one, nothing reaches the page any more.
   */
  async makeWay(url: string): Promise<void> {
    // While the next document is on its way, the engine asks the page nothing.
    const isLeaving = this.#ownGoal !== null || (this.isLoading && this.#going.has(this.#target.targetId));
    if (this.#isMute || isLeaving || siteOf(url) !== siteOf(this.url)) return;
    const run = (expression: string) => this.#send('Runtime.evaluate', { expression }).catch(() => {}); // it is gone
    if (await endsWithin(HANG_LIMIT_MS, run('0'))) return;
    const allowScripts = (isAllowed: boolean) =>
      this.#send('Emulation.setScriptExecutionDisabled', { value: !isAllowed }).catch(() => {}); // as above
    void allowScripts(false); // or the next timer hangs before it can be ended
    this.#send('Runtime.terminateExecution').catch(() => {}); // as above
    await endsWithin(HANG_LIMIT_MS, run(END_TIMERS));
    void allowScripts(true);
  }

  #noteRequest(event: Devtools.Network.RequestWillBeSentEvent): void {
    const { type, frameId, request, redirectResponse, hasUserGesture } = event;
    const isMain = type === 'Document' && frameId === this.#target.targetId;
    if (!isMain || redirectResponse || request.url === AWAY_URL) return;
    // If a page of another site sends it, the engine tells no touch. But then that page reports the wish, not this one.
    const isSent = hasUserGesture || !(this.#isOwnWish || this.#ownGoal);
    this.#isOwnWish = false;
    if (isSent) void this.#inOrder(() => this.#events.emit('sentOn', undefined));
  }

  #prepare({ frameId, url, loaderId, navigationType }: Devtools.Page.FrameStartedNavigatingEvent): void {
    if (/sameDocument/i.test(navigationType)) return;
    this.#going.set(frameId, { url: fromEngine(url), loaderId, hasStarted: false });
    if (/^https?:/.test(url)) return; // the engine holds the request and asks
    const isOwn = frameId !== this.#target.targetId || this.#takeOwnGoal(url);
    if (isOwn || !this.#events.ask('navigationRequested', { url, isMainFrame: true, isRedirect: false })) {
      this.#start(frameId);
    } else {
      // What needs no request can only be stopped. Where that comes too late, the page is sent back.
      this.#going.get(frameId)!.isRefused = true;
      this.stop().catch(() => {});
    }
  }

  #start(frameId: string): void {
    const going = this.#going.get(frameId);
    if (!going || going.hasStarted) return;
    going.hasStarted = true;
    const isMainFrame = frameId === this.#target.targetId;
    this.#events.emit('navigationStarted', { url: going.url, isMainFrame });
  }

  async #commit(frame: Devtools.Page.Frame): Promise<void> {
    const isMainFrame = frame.id === this.#target.targetId;
    const url = fromEngine(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    const going = this.#going.get(frame.id);
    const isOvertaken = going?.loaderId !== undefined && going.loaderId !== frame.loaderId; // the next is on its way
    if (isMainFrame) {
      this.#endStep(frame.url);
      await this.#arrive(url, frame.loaderId);
    }
    if (frame.unreachableUrl) {
      const error = this.#failures.get(frame.loaderId) ?? 'net::ERR_FAILED';
      this.#failures.delete(frame.loaderId);
      this.#events.emit('loadFailed', { url, error, isMainFrame });
    } else {
      if (!isOvertaken) this.#start(frame.id); // a page restored from memory has made no request
      this.#events.emit('navigationCommitted', { url, isMainFrame });
    }
    if (!isOvertaken) this.#going.delete(frame.id);
    if (!isOvertaken && going?.isRefused) this.go(-1).catch(() => {});
  }

  async #arrive(url: string, loaderId: string): Promise<void> {
    this.#rejectLoads((load) => load.hasCommitted, 'net::ERR_ABORTED', true);
    for (const load of this.#loads) load.hasCommitted = load.loaderId === loaderId;
    this.#earlierLoaders = [this.#loader.id, ...this.#earlierLoaders.slice(0, 20)];
    this.#loader = { id: loaderId, hasEnded: false };
    this.#isMute = false;
    this.url = url;
    this.title = '';
    await this.#readHistory();
  }

  async #moveWithin({ frameId, url }: Devtools.Page.NavigatedWithinDocumentEvent): Promise<void> {
    const isMainFrame = frameId === this.#target.targetId;
    if (isMainFrame) {
      this.#endStep(url);
      this.url = fromEngine(url);
      await this.#readHistory();
    }
    this.#events.emit('navigatedWithinDocument', { url: fromEngine(url), isMainFrame });
  }

  #setLoading(isLoading: boolean): void {
    if (!isLoading) {
      this.#loader.hasEnded = true;
      for (const load of this.#take((load) => load.hasCommitted)) load.resolve();
    }
    if (isLoading === this.isLoading) return;
    this.isLoading = isLoading;
    this.#events.emit(isLoading ? 'loadingStarted' : 'loadingStopped', undefined);
  }

  async #readHistory(): Promise<void> {
    // The empty page in which a view is made is no place to go back to.
    if (!this.#hasArrived) await this.#insist(() => this.#send('Page.resetNavigationHistory'));
    this.#hasArrived = true;
    const history = await this.#insist(() => this.#send('Page.getNavigationHistory'));
    if (!history) return;
    this.canGoBack = history.currentIndex > 0;
    this.canGoForward = history.currentIndex < history.entries.length - 1;
  }

  /** The engine tells that a page has arrived shortly before it knows so itself, and refuses some commands until then. */
  async #insist<Result>(command: () => Promise<Result>): Promise<Result | null> {
    for (let tries = 0; tries < 20 && !this.#isClosed; tries++) {
      try {
        return await command();
      } catch {
        await sleep(2);
      }
    }
    return null;
  }

  /** Within a document, or to one that the engine has kept, a step of the history makes no request. */
  #endStep(engineUrl: string): void {
    if (this.#ownGoal?.isStep) this.#takeOwnGoal(engineUrl);
  }

  #takeOwnGoal(engineUrl: string): boolean {
    const isOwn = this.isOwnGoal(engineUrl);
    if (isOwn) this.#ownGoal = null;
    return isOwn;
  }

  #rejectLoads(which: (load: Load) => boolean, reason: string, aborted: boolean): void {
    for (const load of this.#take(which)) load.reject(new LoadError(load.url, reason, aborted));
  }

  #take(which: (load: Load) => boolean): Load[] {
    const taken = [...this.#loads].filter(which);
    for (const load of taken) this.#loads.delete(load);
    return taken;
  }

  #command(command: () => Promise<void>): Promise<void> {
    const taken = this.#taken.then(command);
    this.#taken = taken.catch(() => {});
    return taken;
  }

  #inOrder<Result>(step: () => Result | Promise<Result>): Promise<Result> {
    const done = this.#order.then(step);
    this.#order = done.catch(() => {});
    return done;
  }
}

function withoutFragment(url: string): string {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*/s, '') : url;
}

/** As far as an address tells: some that are the same here are two to the engine. */
function siteOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname.split('.').slice(-2).join('.') : '';
}
