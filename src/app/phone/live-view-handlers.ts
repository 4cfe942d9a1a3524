/*
 * Serves the browser page of a chat to a phone, as a stream of snapshots with four calls beside
 * it. Opening a watch gets relay credentials, opens the live view, and then sends a new snapshot
 * when the view, the chat or the credentials change. The calls name that watch by its id and run
 * behind one guard, which checks the switch and turns failures into refusals. Taking control also
 * stops the agent. The streams share a map that decides which of them may end a watch when it
 * closes.
 */
import { type LiveSnapshot, type LiveView, LiveViewError, type WatchPhone } from '../../capabilities/browser/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { ClockPort, PhoneEntryTypes, PhonePeer, RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { chatWorkspaceKey, parseWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { calls, shortCalls, streams } from './limits.ts';
import type { TurnCredentialCache, TurnCredentials } from './turn-credentials.ts';

/** From which minor version a phone can choose a tab. */
const TABS_SINCE = 10;
/**
 * Ten minutes before their expiry, credentials are replaced.
 */
const ICE_REFRESH_MARGIN_MS = 600_000;
const CANCEL_WAIT_MS = 10_000;

/**
 * Taken from the handler names, so an added browser entry fails the type check until it is handled
 * here.
 */
type BrowserEntries = Extract<keyof RemoteHandlers, `browser.${string}`>;
type WatchSnapshot = PhoneEntryTypes['browser.watch']['result'];

const log = createLogger('live-view');

export interface LiveViewSources {
  liveView: LiveView;
  turn: TurnCredentialCache;
  enabled(): boolean;
}

interface LiveHandlerSources {
  live: LiveViewSources;
  chat: Pick<ChatService, 'get' | 'onChange' | 'cancel'>;
  clock: ClockPort;
}

/** The page of a chat on a phone: as a video, and in the phone's hand when its owner wants it. */
export function liveViewHandlers({ live, chat, clock }: LiveHandlerSources): Pick<RemoteHandlers, BrowserEntries> {
  const { liveView, turn, enabled } = live;
  /** By watch, the stream that serves it. When a phone's session is renewed, the new stream can come before the old one goes. */
  const serving = new Map<string, symbol>();

  const credentials = async () => {
    const issued = await turn.get();
    // Matches both turn: and turns: addresses. A list with stun: alone is logged as having no
    // relay but is still used.
    const hasRelay = issued.iceServers.some(({ urls }) => urls.some((url) => url.startsWith('turn')));
    if (!hasRelay) log.info('live view ICE path: relay unavailable');
    return issued;
  };
  // A chat that cannot be read counts as at rest, so one deleted during a take does not hold it up
  // until the timeout.
  const isRunning = (conversationId: string) => {
    try {
      return ['running', 'waiting'].includes(chat.get(conversationId, 1).state);
    } catch {
      return false;
    }
  };
  // Wraps a call for the entries below. The switch is read at each call, so turning the live view
  // off also stops watches that are already open from being used.
  const guarded = <Args, Result>(run: (args: Args, peer: PhonePeer) => Promise<Result> | Result) => ({
    async run(args: Args, peer: PhonePeer): Promise<Result> {
      if (!enabled()) throw new EntryError('unavailable');
      try {
        // The await matters: without it a rejected promise would leave the try block and reach the
        // phone unconverted.
        return await run(args, peer);
      } catch (error) {
        throw refusal(error);
      }
    },
  });

  /** Control passes only once the agent has come to rest. */
  const stopAgent = async (conversationId: string) => {
    chat.cancel(conversationId);
    // Cancelling may already have brought the agent to rest, and then there is nothing to wait
    // for.
    if (!isRunning(conversationId)) return;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const late = () => reject(new EntryError('unavailable', 'The agent did not stop. Try again.'));
    const cancel = clock.setTimer(CANCEL_WAIT_MS, late);
    // No await lies between the check above and this listener, so a change cannot slip through
    // unseen. Whichever comes first, rest or the timer, settles the promise.
    const stopListening = chat.onChange(() => isRunning(conversationId) || resolve());
    // Both the timer and the listener are removed on either outcome.
    await promise.finally(() => {
      cancel();
      stopListening();
    });
  };

  return {
    'browser.watch': {
      ...streams(20, 4),
      async open({ conversationId, watchId }, peer, emit) {
        if (!enabled()) return { initial: disabled(peer.minor), close() {} };
        try {
          chat.get(conversationId, 1);
        } catch {
          throw new EntryError('not_found');
        }
        // This is the only wait in opening. From here to the return the code runs in one go, so no
        // change is lost between the first snapshot and the listeners.
        let ice = await credentials();
        const owner = chatWorkspaceKey(conversationId);
        let snapshot: LiveSnapshot;
        try {
          snapshot = liveView.open({ watchId, owner, phone: phoneOf(peer) });
        } catch (error) {
          throw refusal(error);
        }
        // Each symbol is unique even for an equal watch id, so a later stream for the same watch
        // replaces this one in the map.
        const token = Symbol(watchId);
        serving.set(watchId, token);
        // Emit is given this function and not its result, so the snapshot is put together from the
        // state at the time it is called.
        const value = () =>
          watchSnapshot(snapshot, { watchId, ice, minor: peer.minor, agentRunning: isRunning(conversationId) });
        const send = () => emit(value);
        let isOpen = true;
        let cancelRefresh = () => {};
        const refreshLater = () => {
          // Zero marks credentials that do not expire, such as an empty list; they need no timer.
          if (ice.expiresAt === 0) return;
          // With an hour left the wait is 3,600,000 - 600,000 = 3,000,000 ms. With less than ten
          // minutes left it is 0, never negative.
          const wait = Math.max(0, ice.expiresAt - ICE_REFRESH_MARGIN_MS - clock.wallMs());
          cancelRefresh = clock.setTimer(wait, async () => {
            const next = await credentials();
            // The stream can close while credentials are on their way. Without this check a new
            // timer would be set that nobody cancels.
            if (!isOpen) return;
            ice = next;
            send();
            refreshLater();
          });
        };
        refreshLater();
        const stops = [
          liveView.onChange(watchId, (next) => {
            snapshot = next;
            send();
          }),
          chat.onChange(send),
        ];
        return {
          initial: value(),
          resynced: send,
          close() {
            isOpen = false;
            for (const stop of stops) stop();
            cancelRefresh();
            // A newer stream has taken over this watch. Only this stream's own listeners and timer
            // go; the view stays as it is.
            if (serving.get(watchId) !== token) return;
            serving.delete(watchId);
            // With the session still alive the phone has stopped on purpose, so the watch ends.
            // Otherwise the connection was lost, and the watch is only detached so that the phone
            // can return to it.
            if (peer.session.live()) liveView.stop(watchId);
            else liveView.detach(watchId);
          },
        };
      },
    },
    'browser.watch.connect': {
      ...calls(12, 20_480),
      ...guarded(async ({ watchId, offerSdp }: { watchId: string; offerSdp: string }, peer) => {
        const { iceServers } = await credentials();
        return { answerSdp: await liveView.connect(phoneOf(peer), watchId, offerSdp, iceServers) };
      }),
    },
    'browser.watch.tab': {
      ...shortCalls(30),
      ...guarded(({ watchId, tabId }: { watchId: string; tabId: string }, peer) => {
        liveView.pin(phoneOf(peer), watchId, tabId);
        return {};
      }),
    },
    'browser.control': {
      ...shortCalls(20),
      ...guarded(async ({ watchId, action }: { watchId: string; action: 'take' | 'release' }, peer) => {
        const phone = phoneOf(peer);
        if (action === 'release') {
          liveView.release(phone, watchId);
          // Read after the release, so a phone that never had control learns who does.
          return { control: controlOf(liveView.snapshot(watchId), watchId) };
        }
        // Asked before the agent is stopped, so that a phone that cannot have the page does not
        // interrupt the work.
        assertTaken(liveView.canTake(phone, watchId));
        await stopAgent(parseWorkspaceKey(liveView.ownerOf(phone, watchId)).item);
        // Checked again, since during the wait another phone can have taken the page, or the page
        // can have gone.
        assertTaken(liveView.take(phone, watchId));
        return { control: 'you' as const };
      }),
    },
    'browser.input': {
      ...shortCalls(900),
      ...guarded(async ({ watchId, ...input }: PhoneEntryTypes['browser.input']['args'], peer) => ({
        outcome: await liveView.input(phoneOf(peer), watchId, input),
      })),
    },
  };
}

function phoneOf({ phoneInstallationId: installationId, fingerprint }: PhonePeer): WatchPhone {
  return { installationId, fingerprint };
}

function watchSnapshot(
  { phase, endReason, tab, tabs, controller }: LiveSnapshot,
  context: { watchId: string; ice: TurnCredentials; minor: number; agentRunning: boolean },
): WatchSnapshot {
  const { watchId, ice, minor, agentRunning } = context;
  return {
    ...{ phase, ...(endReason && { endReason }), tab, agentRunning },
    control: controlOf({ controller }, watchId),
    ice: { servers: ice.iceServers, expiresAt: ice.expiresAt },
    ...(minor >= TABS_SINCE && { tabs }),
  };
}

/**
 * The controller is the id of a watch, so it is compared with the asking one. A missing snapshot
 * or controller means that the agent has the page.
 */
function controlOf(snapshot: Pick<LiveSnapshot, 'controller'> | null, watchId: string): WatchSnapshot['control'] {
  if (!snapshot?.controller) return 'agent';
  return snapshot.controller === watchId ? 'you' : 'other-phone';
}

/**
 * Has the shape of a watch that has ended, so the phone needs no separate case. The tabs follow
 * the same version rule as in other snapshots.
 */
function disabled(minor: number): WatchSnapshot {
  return {
    ...{ phase: 'ended', endReason: 'disabled', tab: null, control: 'agent', agentRunning: false },
    ice: { servers: [], expiresAt: 0 },
    ...(minor >= TABS_SINCE && { tabs: [] }),
  };
}

/**
 * Outcomes other than these two let the caller go on.
 */
function assertTaken(outcome: ReturnType<LiveView['canTake']>): void {
  if (outcome === 'held') throw new EntryError('denied', 'Another iPhone controls this page.');
  if (outcome === 'no-page') throw new EntryError('unavailable', 'No page to watch.');
}

/** Of an unexpected failure only the name is logged: its text can hold addresses. */
function refusal(error: unknown): EntryError {
  // Refusals made in this module pass unchanged, so their texts reach the phone.
  if (error instanceof EntryError) return error;
  if (!(error instanceof LiveViewError)) {
    log.warn(`live view refused an unexpected ${error instanceof Error ? error.name : typeof error}`);
  } else if (error.code === 'not_found') return new EntryError('not_found');
  else if (error.code === 'invalid_sdp') return new EntryError('invalid_args', 'The video offer is not valid.');
  // Reached by unexpected errors, logged above, and by the live view's remaining codes, which are
  // not logged.
  return new EntryError('unavailable', 'Live view is not available now. Try again.');
}
