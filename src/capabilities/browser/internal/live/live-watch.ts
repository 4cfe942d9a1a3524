import type { PeerPath } from '../../../../shared/live-view-host.ts';
import type { LiveInputPort } from './live-input.ts';
import type { LiveTab } from './tab-list.ts';

export type EndReason = 'stopped' | 'error' | 'tab-closed' | 'limit';
type Phase = 'starting' | 'live' | 'no-page';

/** The phone as its secure session has proved it. */
export interface WatchPhone {
  installationId: string;
  fingerprint: string;
}

/** What a phone learns of what it watches. */
export interface LiveSnapshot {
  phase: Phase | 'grace' | 'ended';
  endReason?: EndReason;
  tab: { epoch: number; width: number; height: number } | null;
  /** The watch that controls the page, or null for the agent. */
  controller: string | null;
  tabs: LiveTab[];
}

/** A phone that sees a chat's page. */
export interface LiveWatch {
  readonly id: string;
  readonly owner: string;
  readonly phone: WatchPhone;
  readonly listeners: Set<(snapshot: LiveSnapshot) => void>;
  /** Starting until it has looked for its tab, also after it was idle. */
  phase: Phase;
  /** Set once it is over. */
  endReason: EndReason | null;
  /** Its phone has gone, and may come back. */
  isAway: boolean;
  /** Its phone stayed away so long that it has let go of the page. */
  isIdle: boolean;
  /** Grows with every change of the tab. The phone says to which one an input belongs. */
  epoch: number;
  tabId: string | null;
  pinnedTab: string | null;
  /** Its capture of the tab, and what keeps the tab at full speed. */
  heldTab: DisposableStack;
  isFollowQueued: boolean;
  following: Promise<void>;
  /** Of the last offer that was answered. */
  peer: { mark: string; answer: string } | null;
  hasHostPeer: boolean;
  peerTab: string | null;
  peerCalls: Promise<unknown>;
  path: PeerPath | null;
  lastSeq: number;
  inputs: Promise<unknown>;
  /** Made with the first input, and let go whenever the tab or the one who controls it changes. */
  input: Promise<LiveInputPort> | null;
  cancelGrace: (() => void) | null;
  cancelNoPeer: (() => void) | null;
  cancelResize: (() => void) | null;
  /** What the phone was told last. */
  sent: LiveSnapshot | null;
}

export function newWatch(id: string, owner: string, phone: WatchPhone): LiveWatch {
  return {
    ...{ id, owner, phone, listeners: new Set(), phase: 'starting', endReason: null, isAway: false, isIdle: false },
    ...{ epoch: 0, tabId: null, pinnedTab: null, heldTab: new DisposableStack() },
    ...{ isFollowQueued: false, following: Promise.resolve() },
    ...{ peer: null, hasHostPeer: false, peerTab: null, peerCalls: Promise.resolve(), path: null },
    ...{ lastSeq: 0, inputs: Promise.resolve(), input: null },
    ...{ cancelGrace: null, cancelNoPeer: null, cancelResize: null, sent: null },
  };
}

/** On a direct way the video costs nobody anything, and may go on. */
export function isDirect({ path }: LiveWatch): boolean {
  return path !== null && path !== 'relay';
}

export function samePhone(a: WatchPhone, b: WatchPhone): boolean {
  return a.installationId === b.installationId && a.fingerprint === b.fingerprint;
}
