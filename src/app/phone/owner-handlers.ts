import {
  MOBILE_LIMITS,
  type PhoneEntryTypes,
  type PhonePeer,
  PROTOCOL_VERSION,
  type RemoteHandlers,
} from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { InteractionView } from '../../shared/sdk/index.ts';
import { accessWire } from './access-wire.ts';
import { runningCount } from './activity-handlers.ts';
import { shellKey } from './chat-handlers.ts';
import { fitList, shorten } from './fit.ts';
import { shortCalls, streams } from './limits.ts';
import { snapshots } from './snapshots.ts';
import type { RemoteHandlerSources } from './sources.ts';

const STATUS_CHECK_MS = 1_000;
const TEXT_CHARS = 1_000;

type OwnerEntries =
  'status.read' | 'status.watch' | 'interactions.pending' | 'interactions.resolve' | 'access.state' | 'access.setLevel';

/** What the owner sees and decides, on the phone as on the desktop. */
export function ownerHandlers(sources: RemoteHandlerSources): Pick<RemoteHandlers, OwnerEntries> {
  const { access, clock, harness } = sources;
  const { interactions } = harness;
  return {
    'status.read': { ...shortCalls(60), read: () => statusSnapshot(sources) },
    'status.watch': {
      ...streams(10, 1, 1_024),
      open(_args, _peer, emit) {
        const initial = statusSnapshot(sources);
        let last = comparable(initial);
        let cancel = () => {};
        const check = () => {
          cancel = clock.setTimer(STATUS_CHECK_MS, check);
          const now = statusSnapshot(sources);
          if (comparable(now) === last) return;
          last = comparable(now);
          emit(now);
        };
        cancel = clock.setTimer(STATUS_CHECK_MS, check);
        return { initial, close: () => cancel(), resynced: () => emit(() => statusSnapshot(sources)) };
      },
    },
    'interactions.pending': {
      ...streams(20, 4),
      open: (_args, _peer, emit) =>
        snapshots(
          emit,
          () => fitList({}, 'interactions', interactions.pending().slice(0, MOBILE_LIMITS.pageItems).map(short)),
          (changed) => interactions.onChange(changed),
        ),
    },
    'interactions.resolve': {
      ...shortCalls(30),
      run: ({ requestKey, ...reply }, peer, envelopeKey) =>
        interactions.resolve({ ...reply, requestKey: scoped(peer, 'interactions.resolve', requestKey, envelopeKey) }),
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
  return JSON.stringify({ ...status, desktopTime: '' });
}

function scoped(peer: PhonePeer, entry: string, key: string, envelopeKey: string | undefined): string {
  if (envelopeKey !== undefined && envelopeKey !== key) throw new EntryError('invalid_args');
  return shellKey(peer, entry, key);
}

function short(view: InteractionView): InteractionView {
  const { title, summary, options } = view;
  return {
    ...{ ...view, title: shorten(title, TEXT_CHARS), summary: shorten(summary, TEXT_CHARS) },
    options: options.map((option) => shorten(option, TEXT_CHARS)),
  };
}
