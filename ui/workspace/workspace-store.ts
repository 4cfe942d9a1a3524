/*
 * Holds the selected workspace's state, replaces it on each change and tells the subscribers,
 * among them the `useWorkspace` hook. `select` shows a cached snapshot at once and fetches a fresh
 * one; events that `receive` gets meanwhile wait and are replayed on the result. Events of other
 * workspaces touch only their cached snapshots. Opening, closing and selecting resources just call
 * the platform and leave the snapshot as it is.
 */
import { useSyncExternalStore } from 'react';
import type { WorkspaceEvent, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { applyWorkspaceChange, replayEvents } from './workspace-changes.ts';

export interface WorkspaceState {
  /** Of the workspace selected before, until the `select` of the new one has run: compare its key. */
  snapshot: WorkspaceSnapshot | null;
  /**
   * Also true while a cached snapshot is already on screen, so it does not mean that there is
   * nothing to show.
   */
  loading: boolean;
  error: string | null;
}

/** The one workspace on screen, kept current, and the last known snapshot of every one shown before. */
export class WorkspaceStore {
  readonly #call: typeof callPlatform;
  readonly #listeners = new Set<() => void>();
  readonly #cache = new Map<string, WorkspaceSnapshot>();
  readonly #closing = new Set<string>();
  #state: WorkspaceState = { snapshot: null, loading: false, error: null };
  #key: string | null = null;
  /**
   * Number of the latest `select`. A fetch that ends under an older number is ignored, even if the
   * same key was selected again.
   */
  #selections = 0;
  /** Of the selected workspace, while there is no snapshot that could take them. */
  #waiting: WorkspaceEvent[] = [];

  constructor(call: typeof callPlatform) {
    this.#call = call;
  }

  /**
   * An arrow field, since React calls it detached from the store. It must return the same object
   * until something changes, or React would keep rendering.
   */
  readonly getSnapshot = (): WorkspaceState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  async select(key: string | null): Promise<void> {
    const selection = ++this.#selections;
    // Without the events that wait for the abandoned fetch, the cached snapshot would stay behind for good.
    if (this.#key !== null && this.#state.loading && this.#waiting.length > 0) this.#cache.delete(this.#key);
    this.#key = key;
    this.#waiting = [];
    const cached = key === null ? null : (this.#cache.get(key) ?? null);
    this.#patch({ snapshot: cached, loading: key !== null, error: null });
    if (key === null) return;
    try {
      const fetched = await this.#call('workspace.get', { key });
      if (selection === this.#selections) this.#endFetch(key, fetched, null);
    } catch (error) {
      if (selection === this.#selections)
        this.#endFetch(key, this.#state.snapshot, failureText(error, 'The workspace could not load.'));
    }
  }

  /**
   * Once a snapshot is loaded, an event of another epoch causes a new fetch, because revisions
   * compare only within one epoch. Within it, at revision 7, an event with revision 7 is dropped
   * and one with 8 is applied.
   */
  receive(event: WorkspaceEvent): void {
    const { snapshot, loading } = this.#state;
    if (event.workspaceKey !== this.#key) this.#receiveUnseen(event);
    else if (event.change.type === 'deleted') {
      this.#cache.delete(event.workspaceKey);
      this.#waiting = [];
      this.#patch({ snapshot: null });
    } else if (loading || !snapshot) this.#waiting.push(event);
    else if (event.epoch !== snapshot.epoch) void this.select(this.#key);
    else if (event.revision > snapshot.revision) this.#patch({ snapshot: applyWorkspaceChange(snapshot, event) });
  }

  async selectResource(key: string, resourceId: string | null): Promise<void> {
    await this.#call('workspace.select', { key, resourceId });
  }

  /** The id of the page's resource. What else it changed arrives as events. */
  async openPage(key: string, url: string, contextResourceId: string | null, resourceId?: string): Promise<string> {
    const opened = await this.#call('workspace.attach', {
      key,
      requestId: crypto.randomUUID(),
      resource: { kind: 'browser', url, contextResourceId, ...(resourceId !== undefined && { resourceId }) },
    });
    return opened.resourceId;
  }

  async closePage(key: string, resourceId: string): Promise<void> {
    this.#closing.add(resourceId);
    try {
      await this.#call('workspace.close', { key, resourceId });
    } finally {
      // Runs on failure too, so a rejected close does not leave the resource marked; the error
      // still reaches the caller.
      this.#closing.delete(resourceId);
    }
  }

  /** Whether the user closes this resource, until what that changes has arrived. */
  isClosing(resourceId: string | null): boolean {
    return resourceId !== null && this.#closing.has(resourceId);
  }

  #endFetch(key: string, base: WorkspaceSnapshot | null, error: string | null): void {
    // After a failed fetch, `base` is the snapshot already shown, so the waiting events are not
    // lost. `#patch` never caches null, hence the explicit delete below.
    const snapshot = base && replayEvents(base, this.#waiting);
    if (!snapshot) this.#cache.delete(key);
    this.#waiting = [];
    this.#patch({ snapshot, loading: false, error });
  }

  #receiveUnseen(event: WorkspaceEvent): void {
    const cached = this.#cache.get(event.workspaceKey);
    // Nothing to update: a later `select` fetches this workspace anyway.
    if (!cached) return;
    if (event.change.type === 'deleted' || event.epoch !== cached.epoch) this.#cache.delete(event.workspaceKey);
    else if (event.revision > cached.revision) {
      this.#cache.set(event.workspaceKey, applyWorkspaceChange(cached, event) ?? cached);
    }
  }

  #patch(change: Partial<WorkspaceState>): void {
    // A new object each time, because `useSyncExternalStore` detects changes by identity.
    this.#state = { ...this.#state, ...change };
    if (change.snapshot) this.#cache.set(change.snapshot.workspaceKey, change.snapshot);
    // Iterates over a copy, so listeners added during the round are not called in it.
    for (const listener of [...this.#listeners]) listener();
  }
}

export const workspaceStore = new WorkspaceStore(callPlatform);

export function useWorkspace(): WorkspaceState {
  return useSyncExternalStore(workspaceStore.subscribe, workspaceStore.getSnapshot);
}
