import { setImmediate } from 'node:timers/promises';
import { PlayedClock } from '../../../../platform/ingress/remote/internal/connector/testing-clock.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import type { LiveEvent } from './live-input.ts';
import { LiveView } from './live-view.ts';
import type { PeerReport } from './stream-host.ts';
import type { OwnedTab } from './tab-list.ts';

export const OWNER = 'chat/00000000-0000-4000-8000-000000000001';

/** What a phone offers. Another mark asks to connect anew. */
export function offer(mark: string): string {
  return ['v=0', 'm=video 9 UDP/TLS/RTP/SAVPF 96', 'a=recvonly', `a=ice-ufrag:${mark}`, 'a=fingerprint:x'].join('\n');
}

/** The live view of a desktop with two tabs, `a` and `b`. What it captures, holds and connects is only noted. */
export class PlayedLiveView {
  readonly clock = new PlayedClock();
  readonly tabs: OwnedTab[] = [
    { tabId: 'a', title: 'A' },
    { tabId: 'b', title: 'B' },
  ];
  /** Where the agent works. */
  current: string | null = 'a';
  readonly crashedTabs = new Set<string>();
  size = { width: 1_000, height: 800 };
  /** What was asked for, such as `capture a`, in that order. */
  readonly calls: string[] = [];
  /** What of it is not undone yet. */
  readonly inUse: string[] = [];
  /** Calls that fail. */
  readonly failing = new Set<string>();
  /** Calls that wait. */
  readonly slow = new Map<string, Promise<void>>();
  readonly peerChanged = new Listeners<PeerReport>();
  readonly crashed = new Listeners();
  readonly view = new LiveView({
    host: {
      ...{ peerChanged: this.peerChanged, crashed: this.crashed },
      capture: (tabId) => this.#begin(`capture ${tabId}`),
      release: (tabId) => this.#end(`capture ${tabId}`),
      answer: async (peerId, tabId) => {
        this.inUse.push(`peer ${peerId}`);
        await this.#ask(`answer ${peerId} with ${tabId}`);
        return `answer ${this.calls.length}`;
      },
      switchTab: (peerId, tabId) => this.#ask(`switch ${peerId} to ${tabId}`),
      closePeer: (peerId) => this.#end(`peer ${peerId}`),
    },
    currentTab: () => this.current,
    tabs: () => this.tabs,
    isCrashed: (tabId) => this.crashedTabs.has(tabId),
    tabSize: () => this.size,
    hold: (tabId) => {
      this.inUse.push(`hold ${tabId}`);
      return () => this.#end(`hold ${tabId}`);
    },
    input: async (tabId) => {
      await this.#begin(`input ${tabId}`);
      return {
        apply: (event) => this.#ask(eventText(event)),
        release: () => this.#end(`input ${tabId}`),
      };
    },
    setTimer: (ms, run) => this.clock.setTimer(ms, run),
  });

  /** Lets everything happen that waits for no time to pass. */
  async settle(): Promise<void> {
    await setImmediate();
  }

  async #begin(what: string): Promise<void> {
    await this.#ask(what);
    this.inUse.push(what);
  }

  async #ask(call: string): Promise<void> {
    this.calls.push(call);
    await this.slow.get(call);
    if (this.failing.has(call)) throw new Error(`${call} failed`);
  }

  #end(what: string): void {
    const index = this.inUse.indexOf(what);
    if (index < 0) throw new Error(`${what} was not in use`);
    this.inUse.splice(index, 1);
    this.calls.push(`end ${what}`);
  }
}

function eventText(event: LiveEvent): string {
  if (event.type === 'text') return `text ${event.text}`;
  return event.type === 'key' ? `key ${event.key}` : `${event.type} ${event.x} ${event.y}`;
}
