/*
 * Keeps two kinds of listeners: those told merely that something changed, and those that follow
 * one run and receive its snapshot. Nothing is stored about the runs themselves, since each
 * publish asks the snapshot function anew. The owner must therefore change its records first and
 * call publish afterwards.
 */
import { guarded } from '../../../../shared/guarded.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import type { RunSnapshot } from '../../../../shared/sdk/index.ts';
import type { AppRunId } from '../ids.ts';

/** Tells the hosts that some run has changed, and the watchers of one run how it now stands. */
export class RunUpdates {
  readonly #snapshot: (appId: string, appRunId: AppRunId) => RunSnapshot;
  readonly #changes = new Listeners();
  readonly #watchers = new Map<AppRunId, Set<(run: RunSnapshot) => void>>();

  constructor(snapshot: (appId: string, appRunId: AppRunId) => RunSnapshot) {
    this.#snapshot = snapshot;
  }

  onChange(listener: () => void): () => void {
    return this.#changes.listen(guarded(listener));
  }

  watch(appId: string, appRunId: AppRunId, emit: (run: RunSnapshot) => void): { initial: RunSnapshot; close(): void } {
    // Taken before the watcher is registered, so a snapshot that throws leaves no watcher behind.
    const initial = this.#snapshot(appId, appRunId);
    const watcher = guarded(emit);
    const watchers = this.#watchers.get(appRunId) ?? new Set();
    this.#watchers.set(appRunId, watchers.add(watcher));
    return {
      initial,
      close: () => {
        watchers.delete(watcher);
        // After clear, a new watch may have put another set under the same run. The comparison
        // keeps a late close from removing that one.
        if (watchers.size === 0 && this.#watchers.get(appRunId) === watchers) this.#watchers.delete(appRunId);
      },
    };
  }

  publish(appId: string, appRunId: AppRunId): void {
    this.#changes.emit();
    const watchers = this.#watchers.get(appRunId);
    if (!watchers) return;
    const run = this.#snapshot(appId, appRunId);
    // A copy, because a watcher may close itself or open another while it is being called.
    for (const emit of [...watchers]) emit(run);
  }

  clear(): void {
    this.#changes.clear();
    this.#watchers.clear();
  }
}
