/*
 * Keeps a watch for each phone view and ties it to a captured tab, a connection on the host and,
 * for one watch per owner, control of the page. Calls from outside change the watch at once, while
 * slow work runs in promise chains on the watch: one for following tabs, one for host calls and
 * one for input. A stop, a timer or a crash can come between two steps of that work, so it looks
 * again after waiting whether the watch has ended or rests. What changes is sent to the listeners
 * as a full snapshot, and an ended watch is removed and sends one last.
 */
import { createLogger } from '../../../../platform/logging/index.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import type { IceServer } from '../../../../shared/live-view-host.ts';
import { CapturePool } from './capture-pool.ts';
import { applyInput, dropInput, type LiveInputDeps, type LiveInputRequest } from './live-input.ts';
import {
  type EndReason,
  isDirect,
  type LiveSnapshot,
  type LiveWatch,
  newWatch,
  samePhone,
  type WatchPhone,
} from './live-watch.ts';
import { validateOffer } from './offer.ts';
import type { PeerReport, StreamHost } from './stream-host.ts';
import { type OwnedTab, snapshotTabs } from './tab-list.ts';

/**
 * Idle watches count too, but one of them gives way when a new phone needs the place.
 */
const MAX_LIVE_WATCHES = 2;
/**
 * For a phone that is away without a direct path.
 */
const GRACE_MS = 15_000;
/**
 * How long a watch may be without a connected peer. After it, an away phone with a direct path
 * rests and any other watch ends.
 */
const NO_PEER_MS = 60_000;
/** A pane that is dragged changes its size all the time. */
const RESIZE_MS = 150;

const log = createLogger('live-view');

export interface LiveViewDeps extends LiveInputDeps {
  host: Pick<StreamHost, 'capture' | 'release' | 'answer' | 'switchTab' | 'closePeer' | 'peerChanged' | 'crashed'>;
  /** Where the agent works, by the key of its workspace. */
  currentTab(owner: string): string | null;
  tabs(owner: string): OwnedTab[];
  isCrashed(tabId: string): boolean;
  /** Keeps the tab at full speed until undone. */
  hold(tabId: string): () => void;
}

/**
 * Held means that another watch of the same owner has control.
 */
export type TakeOutcome = 'ok' | 'held' | 'no-page';
/**
 * Also ok for a repeated input, which is not done again. A timeout is not among these: it is
 * thrown as unavailable.
 */
export type InputOutcome = 'ok' | 'stale' | 'not-controller' | 'paused';
export type OwnerLiveState = 'none' | 'live' | 'controlled';

/**
 * The code doubles as the message. What belongs to another phone gives not_found as well, so a
 * caller cannot tell it from what does not exist.
 */
export class LiveViewError extends Error {
  override readonly name = 'LiveViewError';
  readonly code: 'not_found' | 'invalid_sdp' | 'unavailable';

  constructor(code: LiveViewError['code']) {
    super(code);
    this.code = code;
  }
}

/** Paired phones that see the page of a chat as a video, and the one that may use it. */
export class LiveView {
  /**
   * Carries the owner's key alone. A listener asks ownerState for what holds now.
   */
  readonly ownerChanged = new Listeners<string>();
  readonly #deps: LiveViewDeps;
  readonly #captures: CapturePool;
  /** In the order in which they were opened. */
  readonly #watches = new Map<string, LiveWatch>();
  /** The watch that controls an owner's page. Without one, the agent does. */
  readonly #controllers = new Map<string, string>();

  constructor(deps: LiveViewDeps) {
    this.#deps = deps;
    this.#captures = new CapturePool(deps.host);
    deps.host.peerChanged.listen((report) => this.#peerChanged(report));
    deps.host.crashed.listen(() => this.#endAll('error'));
  }

  /** Also for a phone that comes back to what it has watched. */
  open({ watchId, owner, phone }: { watchId: string; owner: string; phone: WatchPhone }): LiveSnapshot {
    const known = this.#watches.get(watchId);
    if (known) {
      // The id alone is not enough: phone and owner have to match as well.
      if (!samePhone(known.phone, phone) || known.owner !== owner) throw new LiveViewError('not_found');
      // Asked before isAway, because a watch that rests is away too and needs its tab again, not
      // just the end of its absence.
      if (known.isIdle) this.#wake(known);
      else if (known.isAway) this.#comeBack(known);
      return this.#snapshotOf(known);
    }
    // A phone has one watch at a time. The installation alone decides here, so a phone with a new
    // fingerprint replaces its old watch. The loop runs over a copy, as #end deletes from the map.
    for (const watch of [...this.#watches.values()]) {
      if (watch.phone.installationId === phone.installationId) this.#end(watch, 'stopped');
    }
    // Of several idle watches, the one opened first gives way.
    const idle = this.#watches.size >= MAX_LIVE_WATCHES && [...this.#watches.values()].find((it) => it.isIdle);
    if (idle) this.#end(idle, 'stopped');
    if (this.#watches.size >= MAX_LIVE_WATCHES) {
      // Nothing was stored, so there is no watch to stop or listen to after this.
      return { phase: 'ended', endReason: 'limit', tab: null, controller: null, tabs: [] };
    }
    const watch = newWatch(watchId, owner, phone);
    this.#watches.set(watchId, watch);
    this.#awaitPeer(watch);
    this.ownerChanged.emit(owner);
    // Only queues the look at the tab, so the snapshot returned below is still that of a starting
    // watch.
    this.#follow(watch);
    return this.#snapshotOf(watch);
  }

  snapshot(watchId: string): LiveSnapshot | null {
    const watch = this.#watches.get(watchId);
    return watch ? this.#snapshotOf(watch) : null;
  }

  /**
   * Does not send the present state; that comes from open or snapshot. For an unknown id nothing
   * is added, and the undo does nothing.
   */
  onChange(watchId: string, listener: (snapshot: LiveSnapshot) => void): () => void {
    const watch = this.#watches.get(watchId);
    watch?.listeners.add(listener);
    return () => void watch?.listeners.delete(listener);
  }

  /** The phone's session has ended. It may come back to the same picture for a while. */
  detach(watchId: string): void {
    const watch = this.#watches.get(watchId);
    if (!watch || watch.isAway) return;
    watch.isAway = true;
    this.#limitAbsence(watch);
    this.#publish(watch);
  }

  stop(watchId: string): void {
    const watch = this.#watches.get(watchId);
    if (watch) this.#end(watch, 'stopped');
  }

  /** Answers the phone's offer of a connection. The same offer gets the same answer. */
  async connect(
    phone: WatchPhone,
    watchId: string,
    offerSdp: string,
    iceServers: readonly IceServer[],
  ): Promise<string> {
    const watch = this.#find(phone, watchId);
    const mark = validateOffer(offerSdp);
    if (!mark) throw new LiveViewError('invalid_sdp');
    // Done before the call is queued, so that the tab is being fetched while the host works on the
    // answer.
    if (watch.isIdle) this.#wake(watch);
    return this.#hostCall(watch, async () => {
      // The watch may have ended while this call waited for its turn.
      if (watch.endReason) throw new LiveViewError('not_found');
      if (watch.peer?.mark === mark) return watch.peer.answer;
      // Whether this offer makes the connection or renews one. It decides below what a failure may
      // tear down.
      const isFresh = !watch.hasHostPeer;
      const tabId = watch.tabId;
      // Set before the host is asked. If the watch ends meanwhile, #end sees it and queues the
      // close behind this answer.
      watch.hasHostPeer = true;
      const answer = await this.#deps.host.answer(watch.id, tabId, offerSdp, iceServers).catch(() => {
        if (isFresh) {
          this.#closePeer(watch);
          // The phone gets time for another try. A minute that already runs is kept, not begun
          // anew.
          if (!isGone(watch)) this.#awaitPeer(watch);
        }
        throw new LiveViewError('unavailable');
      });
      if (watch.endReason) throw new LiveViewError('not_found');
      // From here on a repeat of this offer is answered without the host.
      watch.peer = { mark, answer };
      // A new connection starts on the tab that was given with the offer. A renewed one stays on
      // the tab that it had.
      if (isFresh) watch.peerTab = tabId;
      // Uses the tab that the watch shows now, not the one noted before the wait. If both are the
      // same, no call is made.
      if (!(await this.#switchPeer(watch, watch.tabId))) throw new LiveViewError('unavailable');
      return answer;
    });
  }

  canTake(phone: WatchPhone, watchId: string): TakeOutcome {
    const watch = this.#find(phone, watchId);
    if (watch.isAway) throw new LiveViewError('not_found');
    // Comes before the question of who has control: without a page the answer is no-page even when
    // another phone holds it.
    if (watch.tabId === null) return 'no-page';
    const controller = this.#controllers.get(watch.owner);
    return controller === undefined || controller === watchId ? 'ok' : 'held';
  }

  take(phone: WatchPhone, watchId: string): TakeOutcome {
    const outcome = this.canTake(phone, watchId);
    const { owner } = this.#find(phone, watchId);
    // A repeated take by the same watch changes nothing and tells nobody.
    if (outcome === 'ok' && this.#controllers.get(owner) !== watchId) {
      this.#controllers.set(owner, watchId);
      this.#ownerUpdated(owner);
    }
    return outcome;
  }

  release(phone: WatchPhone, watchId: string): void {
    const { owner } = this.#find(phone, watchId);
    if (this.#controllers.get(owner) === watchId) this.releaseOwner(owner);
  }

  /** The agent has the page again. */
  releaseOwner(owner: string): void {
    // Without a controller there is nothing to tell, so snapshots and the event are left out.
    if (!this.#controllers.delete(owner)) return;
    // Lets go of the input port, which the next input opens anew.
    for (const watch of this.#watchesOf(owner)) dropInput(watch);
    this.#ownerUpdated(owner);
  }

  /** Keeps the picture on this tab, wherever the agent goes. */
  pin(phone: WatchPhone, watchId: string, tabId: string): void {
    const watch = this.#find(phone, watchId);
    if (watch.isAway || !this.#hasTab(watch.owner, tabId)) throw new LiveViewError('not_found');
    // The agent's own tab is not pinned: the phone goes with the agent again. With the agent on a,
    // pinning b stays on b, and pinning a clears the pin.
    watch.pinnedTab = tabId === this.#deps.currentTab(watch.owner) ? null : tabId;
    this.#follow(watch);
  }

  ownerOf(phone: WatchPhone, watchId: string): string {
    return this.#find(phone, watchId).owner;
  }

  async input(phone: WatchPhone, watchId: string, request: LiveInputRequest): Promise<InputOutcome> {
    const watch = this.#find(phone, watchId);
    // With 3 as the last number, another 3 or a 2 is answered ok and not done, whatever became of
    // the first one.
    if (request.seq <= watch.lastSeq) return 'ok';
    watch.lastSeq = request.seq;
    // Control and absence are checked when the input's turn comes, as they may change while it
    // waits.
    const outcome = watch.inputs.then(() => this.#apply(watch, request));
    // The chain swallows the failure so that the next input still runs. The caller gets it through
    // outcome.
    watch.inputs = outcome.catch(() => {});
    return outcome;
  }

  /** The tabs of this workspace have changed, or where the agent works. */
  refresh(owner: string): void {
    for (const watch of this.#watchesOf(owner)) this.#follow(watch);
  }

  tabResized(tabId: string): void {
    for (const watch of this.#watches.values()) {
      if (watch.tabId !== tabId) continue;
      // Each new size starts the wait again, so the phone hears of the last one.
      watch.cancelResize?.();
      watch.cancelResize = this.#deps.setTimer(RESIZE_MS, () => {
        watch.cancelResize = null;
        const { tab } = this.#snapshotOf(watch);
        // Compared with what was last sent: a pane dragged from 1,000 to 900 and back sends
        // nothing.
        if (tab?.width !== watch.sent?.tab?.width || tab?.height !== watch.sent?.tab?.height) this.#publish(watch);
      });
    }
  }

  /** The workspace may be gone: nothing here asks for its tabs, which would make it anew. */
  endOwner(owner: string, reason: EndReason): void {
    // Has to come before the loop. Otherwise #end would find a controller and publish to the
    // owner's remaining watches, and their snapshots ask for the tabs.
    this.#controllers.delete(owner);
    for (const watch of this.#watchesOf(owner)) this.#end(watch, reason);
  }

  /** Of phones that may no longer watch. */
  endUnless(isAllowed: (phone: WatchPhone) => boolean): void {
    for (const watch of [...this.#watches.values()]) if (!isAllowed(watch.phone)) this.#end(watch, 'stopped');
  }

  isUserControlled(owner: string): boolean {
    return this.#controllers.has(owner);
  }

  ownerState(owner: string): OwnerLiveState {
    if (this.#controllers.has(owner)) return 'controlled';
    // A watch that rests has no picture, so it does not make its owner live.
    return this.#watchesOf(owner).some((it) => !it.isIdle) ? 'live' : 'none';
  }

  close(): void {
    this.#endAll('stopped');
  }

  #endAll(reason: EndReason): void {
    for (const watch of [...this.#watches.values()]) this.#end(watch, reason);
  }

  /** What another phone watches, this one does not find. */
  #find(phone: WatchPhone, watchId: string): LiveWatch {
    const watch = this.#watches.get(watchId);
    if (!watch || !samePhone(watch.phone, phone)) throw new LiveViewError('not_found');
    return watch;
  }

  /**
   * A new array, so that a loop over it may end watches.
   */
  #watchesOf(owner: string): LiveWatch[] {
    return [...this.#watches.values()].filter((it) => it.owner === owner);
  }

  #hasTab(owner: string, tabId: string): boolean {
    return this.#deps.tabs(owner).some((it) => it.tabId === tabId);
  }

  // ---- The tab that a phone sees

  /** However much changes meanwhile, one look afterwards is enough. */
  #follow(watch: LiveWatch): void {
    // Set while a look waits, not while one runs. Five refreshes during a slow look lead to one
    // more.
    if (watch.isFollowQueued) return;
    watch.isFollowQueued = true;
    watch.following = watch.following
      .then(() => {
        // Cleared before the target is read, so a change that comes during this look queues
        // another.
        watch.isFollowQueued = false;
        return this.#retarget(watch);
      })
      .catch(() => this.#end(watch, 'error'));
  }

  #target(watch: LiveWatch): string | null {
    const { owner, pinnedTab } = watch;
    // Reading the target also drops a pin whose tab has closed, and the watch follows the agent
    // from then on.
    if (pinnedTab && !this.#hasTab(owner, pinnedTab)) watch.pinnedTab = null;
    const tabId = watch.pinnedTab ?? this.#deps.currentTab(owner);
    return tabId !== null && this.#deps.isCrashed(tabId) ? null : tabId; // it comes back once it is loaded again
  }

  /** The new picture is there before the old one goes. */
  async #retarget(watch: LiveWatch): Promise<void> {
    if (watch.endReason) return;
    const next = this.#target(watch);
    // A starting watch goes on even if both are null, since it still has to become no-page. For
    // the others the same tab means that at most the list of tabs has changed.
    if (watch.isIdle || (watch.phase !== 'starting' && next === watch.tabId)) {
      const { tabs } = this.#snapshotOf(watch);
      if (JSON.stringify(tabs) !== JSON.stringify(watch.sent?.tabs ?? [])) this.#publish(watch);
      return;
    }
    // Gives back what was acquired on each early return and on an error, until move takes it over
    // below.
    using held = new DisposableStack();
    if (next !== null) {
      try {
        held.defer(await this.#captures.acquire(next));
      } catch {
        // Otherwise the tab is gone, and the next look finds another.
        if (!isGone(watch) && this.#target(watch) === next) this.#end(watch, 'error');
        return;
      }
    }
    // Waits its turn among the host calls, so an answer under way is finished first.
    if (!isGone(watch)) await this.#hostCall(watch, () => this.#switchPeer(watch, next));
    // Also true after a switch that failed, as that has ended the watch.
    if (isGone(watch)) return;
    // The port belongs to the former tab; the next input opens one for the new tab.
    dropInput(watch);
    if (next !== null) held.defer(this.#deps.hold(next));
    const former = watch.heldTab;
    // Moving empties held, so leaving the method no longer releases the new tab. A stack undoes in
    // reverse order: the hold first, then the capture.
    watch.heldTab = held.move();
    watch.tabId = next;
    // From here on, input made for the former picture is stale. Going to no page counts as well.
    watch.epoch++;
    watch.phase = next === null ? 'no-page' : 'live';
    former.dispose();
    this.#publish(watch);
  }

  #detachTab(watch: LiveWatch): void {
    dropInput(watch);
    // Disposing a stack twice does nothing, so a watch that rests can be ended later.
    watch.heldTab.dispose();
    watch.tabId = null;
  }

  // ---- The phone's connection

  /** One after another: the page on the other side keeps no order. */
  #hostCall<Result>(watch: LiveWatch, call: () => Promise<Result>): Promise<Result> {
    // Starts once the former call has settled, whether it worked or not, because the stored chain
    // never rejects.
    const result = watch.peerCalls.then(call);
    watch.peerCalls = result.catch(() => {});
    return result;
  }

  /** What the phone sees is what its input goes to, or the watch ends. */
  async #switchPeer(watch: LiveWatch, tabId: string | null): Promise<boolean> {
    // Without an answered offer there is no video to switch. The tab is given to the host with the
    // offer.
    if (!watch.peer || watch.endReason || watch.peerTab === tabId) return true;
    watch.peerTab = tabId;
    try {
      await this.#deps.host.switchTab(watch.id, tabId);
      return true;
    } catch {
      this.#end(watch, 'error');
      return false;
    }
  }

  #closePeer(watch: LiveWatch): void {
    if (!watch.hasHostPeer) return;
    // Reset before the call, so that a second close finds nothing to do and a later offer counts
    // as a fresh one.
    Object.assign(watch, { hasHostPeer: false, peer: null, peerTab: null });
    this.#deps.host.closePeer(watch.id);
  }

  #closePeerLater(watch: LiveWatch): void {
    // Queued behind what is under way. An immediate close could overtake an answer, which would
    // then leave a peer behind.
    if (watch.hasHostPeer) void this.#hostCall(watch, async () => this.#closePeer(watch));
  }

  #peerChanged({ peerId, state, path }: PeerReport): void {
    const watch = this.#watches.get(peerId);
    // Closing the peer of a resting watch may bring a last report, which must not start its timers
    // again.
    if (!watch || watch.isIdle) return;
    // A report without a path keeps the last one, so a direct connection that drops still counts
    // as direct.
    watch.path = path ?? watch.path;
    // An away phone may have changed from a direct path to a relayed one, and its time starts now.
    if (watch.isAway) this.#limitAbsence(watch);
    if (state === 'connected') {
      watch.cancelNoPeer?.();
      watch.cancelNoPeer = null;
    } else if (state !== 'connecting') this.#awaitPeer(watch);
  }

  #awaitPeer(watch: LiveWatch): void {
    // A timer that runs is kept, so repeated disconnects do not lengthen the minute.
    watch.cancelNoPeer ??= this.#deps.setTimer(NO_PEER_MS, () => {
      watch.cancelNoPeer = null;
      if (watch.isAway && isDirect(watch)) this.#rest(watch);
      else this.#end(watch, 'error');
    });
  }

  // ---- A phone that goes and comes back

  /** What is relayed costs, and nobody may be looking. */
  #limitAbsence(watch: LiveWatch): void {
    // Never shortens or restarts a limit that runs. One that runs is also kept if the path turns
    // direct, until the phone comes back.
    if (!isDirect(watch)) watch.cancelGrace ??= this.#deps.setTimer(GRACE_MS, () => this.#end(watch, 'stopped'));
  }

  #comeBack(watch: LiveWatch): void {
    watch.cancelGrace?.();
    watch.cancelGrace = null;
    watch.isAway = false;
    this.#publish(watch);
  }

  /** Nothing is drawn for a phone that stays away. */
  #rest(watch: LiveWatch): void {
    // Back to starting, so that the look after waking fetches the tab again. The watch stays away
    // and keeps its place, phone and epoch.
    Object.assign(watch, { isIdle: true, phase: 'starting' });
    this.#detachTab(watch);
    this.#closePeerLater(watch);
    // Giving back control already publishes and emits, so the other branch does so just for a
    // watch without control.
    if (this.#controllers.get(watch.owner) === watch.id) this.releaseOwner(watch.owner);
    else {
      this.#publish(watch);
      this.ownerChanged.emit(watch.owner);
    }
  }

  #wake(watch: LiveWatch): void {
    // Has to come before #follow, since a look at an idle watch fetches no tab.
    watch.isIdle = false;
    this.#comeBack(watch);
    this.#follow(watch);
    // The peer was closed when the watch went to rest, so the phone has a minute to connect again.
    this.#awaitPeer(watch);
    this.ownerChanged.emit(watch.owner);
  }

  #end(watch: LiveWatch, reason: EndReason): void {
    // The first reason stays; an end within an end does nothing.
    if (watch.endReason) return;
    for (const cancel of [watch.cancelGrace, watch.cancelNoPeer, watch.cancelResize]) cancel?.();
    // Set before anything is let go: work under way sees it and stops, and the snapshot below
    // becomes the ended one.
    watch.endReason = reason;
    this.#detachTab(watch);
    this.#closePeerLater(watch);
    const isController = this.#controllers.get(watch.owner) === watch.id;
    if (isController) this.#controllers.delete(watch.owner);
    // Off the map before the last snapshot goes out, so a listener that asks for the watch finds
    // none. The listeners are kept on the watch and still hear it.
    this.#watches.delete(watch.id);
    this.#publish(watch);
    // The owner's other phones need a new snapshot, as the controller has changed.
    if (isController) this.#ownerUpdated(watch.owner);
    else this.ownerChanged.emit(watch.owner);
  }

  // ---- Input

  async #apply(watch: LiveWatch, request: LiveInputRequest): Promise<InputOutcome> {
    if (watch.endReason) return 'stale';
    if (watch.isAway) return 'paused';
    if (this.#controllers.get(watch.owner) !== watch.id) return 'not-controller';
    const outcome = await applyInput(watch, request, this.#deps);
    if (outcome !== 'timeout') return outcome;
    // Names the type of the event and not what was typed.
    log.info(`live view input timed out (type=${request.event.type})`);
    // The port has been dropped by then, so the next input starts with a new one.
    throw new LiveViewError('unavailable');
  }

  // ---- What phones and the desktop hear

  #snapshotOf(watch: LiveWatch): LiveSnapshot {
    const { owner, endReason, tabId, epoch } = watch;
    // Returns before the tabs are read, which endOwner relies on.
    if (endReason) return { phase: 'ended', endReason, tab: null, controller: null, tabs: [] };
    const size = tabId === null ? null : this.#deps.tabSize(tabId);
    return {
      phase: watch.isAway ? 'grace' : watch.phase,
      tab: size && { epoch, ...size },
      controller: this.#controllers.get(owner) ?? null,
      tabs: snapshotTabs(this.#deps.tabs(owner), tabId, this.#deps.currentTab(owner)),
    };
  }

  #publish(watch: LiveWatch): void {
    const snapshot = this.#snapshotOf(watch);
    // Kept for #retarget and tabResized, which compare with it before they publish again.
    watch.sent = snapshot;
    // Loops over a copy, so a listener may remove itself while it is called.
    for (const listener of [...watch.listeners]) listener(snapshot);
  }

  #ownerUpdated(owner: string): void {
    for (const watch of this.#watchesOf(owner)) this.#publish(watch);
    this.ownerChanged.emit(owner);
  }
}

/**
 * Such a watch must not be given a tab: it has let go of its own, and nothing would release a new
 * one in time.
 */
function isGone({ endReason, isIdle }: LiveWatch): boolean {
  return endReason !== null || isIdle;
}
