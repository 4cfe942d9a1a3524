/*
 * Serves a phone what the owner sees and decides: the desktop's status, open questions and access
 * levels. Questions and access are streamed through `snapshots` when their service tells of a
 * change, while the status is compared on a timer. Both changes first tie their request key to the
 * peer and the entry, so that a repeated request meets its earlier result. One map, shared by all
 * calls, keeps the whole answers for such repeats.
 */
import {
  type PhoneEntryTypes,
  type PhonePeer,
  PROTOCOL_VERSION,
  type RemoteHandlers,
} from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { guarded } from '../../shared/guarded.ts';
import { accessWire } from './access-wire.ts';
import { runningCount } from './activity-handlers.ts';
import { shellKey } from './chat-handlers.ts';
import { interactionsWire, wholeOption } from './interactions-wire.ts';
import { shortCalls, streams } from './limits.ts';
import { snapshots } from './snapshots.ts';
import type { RemoteHandlerSources } from './sources.ts';

const STATUS_CHECK_MS = 1_000;

type OwnerEntries =
  'status.read' | 'status.watch' | 'interactions.pending' | 'interactions.resolve' | 'access.state' | 'access.setLevel';

/** What the owner sees and decides, on the phone as on the desktop. */
export function ownerHandlers(sources: RemoteHandlerSources): Pick<RemoteHandlers, OwnerEntries> {
  const { access, clock, harness } = sources;
  const { interactions } = harness;
  /** By request: a repeated one comes when its question can no longer be read. */
  const wholeAnswers = new Map<string, string>();
  return {
    'status.read': { ...shortCalls(60), read: () => statusSnapshot(sources) },
    'status.watch': {
      ...streams(10, 1, 1_024),
      open(_args, _peer, emit) {
        const initial = statusSnapshot(sources);
        let last = comparable(initial);
        let cancel = () => {};
        const check = () => {
          // The next check is set before the status is read, so a read that throws does not end
          // the chain. Each turn replaces `cancel`, which is why `close` calls it through a
          // function instead of handing out the first one.
          cancel = clock.setTimer(STATUS_CHECK_MS, guarded(check));
          const now = statusSnapshot(sources);
          if (comparable(now) === last) return;
          last = comparable(now);
          emit(now);
        };
        cancel = clock.setTimer(STATUS_CHECK_MS, guarded(check));
        return { initial, close: () => cancel(), resynced: () => emit(() => statusSnapshot(sources)) };
      },
    },
    'interactions.pending': {
      ...streams(20, 4),
      open: (_args, _peer, emit) =>
        snapshots(
          emit,
          () => interactionsWire(interactions.pendingForOwner()),
          (changed) => interactions.onChange(changed),
        ),
    },
    'interactions.resolve': {
      ...shortCalls(30),
      run({ requestKey, answer, ...reply }, peer, envelopeKey) {
        const key = scoped(peer, 'interactions.resolve', requestKey, envelopeKey);
        if (answer === undefined) return interactions.resolve({ ...reply, requestKey: key });
        const question = interactions.pending().find(({ id }) => id === reply.interactionId);
        // The phone may send back an option that was shortened for it, so the whole one is looked
        // up among the question's options. On a repeat the question is no longer pending and there
        // are no options to look in: the kept text comes first, or one key would carry two
        // different answers.
        const whole = wholeAnswers.get(key) ?? wholeOption(question?.options ?? [], answer);
        const result = interactions.resolve({ ...reply, answer: whole, requestKey: key });
        // Set after `resolve` has returned, so a call that throws leaves nothing behind.
        if (whole !== answer) wholeAnswers.set(key, whole);
        return result;
      },
    },
    'access.state': {
      ...streams(20, 2),
      open: (_args, { minor }, emit) =>
        snapshots(emit, () => accessWire(access.state(), minor, access.problems()), access.onChange),
    },
    'access.setLevel': {
      ...shortCalls(30),
      run({ requestKey, ...change }, peer, envelopeKey) {
        const key = scoped(peer, 'access.setLevel', requestKey, envelopeKey);
        return access.edit({ ...change, requestKey: key }, new Date(clock.wallMs()).toISOString());
      },
    },
  };
}

/** Holds nothing private. */
function statusSnapshot(sources: RemoteHandlerSources): PhoneEntryTypes['status.read']['result'] {
  return {
    appVersion: sources.appVersion,
    protocol: PROTOCOL_VERSION,
    remoteReady: sources.remoteReady(),
    journalReady: false,
    runningConversations: Math.min(10_000, runningCount(sources)),
    desktopTime: new Date(sources.clock.wallMs()).toISOString(),
  };
}

/** That time passes is no news. */
function comparable(status: ReturnType<typeof statusSnapshot>): string {
  // The time differs at each reading, so it is blanked before two readings are compared.
  return JSON.stringify({ ...status, desktopTime: '' });
}

function scoped(peer: PhonePeer, entry: string, key: string, envelopeKey: string | undefined): string {
  // A key in the envelope must be the one in the arguments. Where the envelope has none, the
  // arguments decide alone.
  if (envelopeKey !== undefined && envelopeKey !== key) throw new EntryError('invalid_args');
  return shellKey(peer, entry, key);
}
