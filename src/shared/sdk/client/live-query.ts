/*
 * Keeps the latest snapshot of one stream and passes it to all listeners. Its owner calls start or
 * connection to open the stream, whose values and end then become snapshots. A lost connection
 * marks the value as stale, and a new one opens the stream again. Handles are counted from outside
 * and released here; the last release closes the query for good.
 */
import { Listeners } from '../../listeners.ts';
import { knownErrorCode } from '../known-error-code.ts';
import type { SharedQuery } from '../live-handle.ts';
import { RegistryError } from '../registry-error.ts';

export interface LiveSnapshot<Value = unknown> {
  /** `stale` is the last value while the page is offline. */
  state: 'loading' | 'ready' | 'stale' | 'error';
  value: Value | undefined;
  error: RegistryError | null;
}

type Open = (onValue: (value: unknown) => void, onEnd: (code: string) => void) => () => void;

const LOADING: LiveSnapshot = { state: 'loading', value: undefined, error: null };

/** One stream for everybody who wants to see the same. */
export class LiveQuery implements SharedQuery<LiveSnapshot> {
  /**
   * Raised by whoever hands out a handle; here it only goes down.
   */
  handles = 0;
  readonly #open: Open;
  readonly #released: () => void;
  readonly #listeners = new Listeners<LiveSnapshot>();
  #snapshot = LOADING;
  #stop: (() => void) | undefined;
  #isClosed = false;

  constructor(open: Open, released: () => void) {
    this.#open = open;
    this.#released = released;
  }

  start(): void {
    if (this.#isClosed) return;
    this.#stopWatching();
    // The stream may end before `#open` returns. Its stop function must then not be kept, or it
    // would replace that of a stream which a resync has just started.
    let hasEnded = false;
    const stop = this.#open(
      (value) => this.#show({ state: 'ready', value, error: null }),
      (code) => {
        hasEnded = true;
        this.#stop = undefined;
        if (this.#isClosed) return;
        if (code === 'resync') this.start();
        else this.#show({ ...this.#snapshot, state: 'error', error: new RegistryError(knownErrorCode(code), code) });
      },
    );
    if (!hasEnded) this.#stop = stop;
  }

  connection(state: string): void {
    // A query that is ready keeps its stream when `connected` is reported again; one that is
    // loading, stale or in error starts over.
    const isReady = this.#snapshot.state === 'ready';
    if (state === 'offline' && isReady) this.#show({ ...this.#snapshot, state: 'stale' });
    else if (state === 'closed') {
      this.#stopWatching();
      this.#show({ state: 'error', value: undefined, error: new RegistryError('unavailable') });
    } else if (state === 'connected' && !isReady) {
      this.#show(LOADING);
      this.start();
    }
  }

  get(): LiveSnapshot {
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: LiveSnapshot) => void): () => void {
    const stop = this.#listeners.listen(listener);
    listener(this.#snapshot);
    return stop;
  }

  release(): void {
    if (this.#isClosed) return;
    this.handles--;
    if (this.handles > 0) return;
    this.close();
    this.#released();
  }

  close(): void {
    this.#isClosed = true;
    this.#stopWatching();
    this.#listeners.clear();
    // Set without telling anybody, so a handle read after closing finds no old value.
    this.#snapshot = LOADING;
  }

  #show(snapshot: LiveSnapshot): void {
    this.#snapshot = snapshot;
    this.#listeners.emit(snapshot);
  }

  #stopWatching(): void {
    this.#stop?.();
    this.#stop = undefined;
  }
}
