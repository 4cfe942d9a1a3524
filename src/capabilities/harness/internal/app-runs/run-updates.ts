import { guarded } from '../../../../shared/guarded.ts';
import { Listeners } from '../../../../shared/listeners.ts';
import type { RunSnapshot } from '../../../../shared/sdk/index.ts';

/** Tells the hosts that some run has changed, and the watchers of one run how it now stands. */
export class RunUpdates {
  readonly #snapshot: (appId: string, runId: string) => RunSnapshot;
  readonly #changes = new Listeners();
  readonly #watchers = new Map<string, Set<(run: RunSnapshot) => void>>();

  constructor(snapshot: (appId: string, runId: string) => RunSnapshot) {
    this.#snapshot = snapshot;
  }

  onChange(listener: () => void): () => void {
    return this.#changes.listen(guarded(listener));
  }

  watch(appId: string, runId: string, emit: (run: RunSnapshot) => void): { initial: RunSnapshot; close(): void } {
    const initial = this.#snapshot(appId, runId);
    const watcher = guarded(emit);
    const watchers = this.#watchers.get(runId) ?? new Set();
    this.#watchers.set(runId, watchers.add(watcher));
    return {
      initial,
      close: () => {
        watchers.delete(watcher);
        if (watchers.size === 0 && this.#watchers.get(runId) === watchers) this.#watchers.delete(runId);
      },
    };
  }

  publish(appId: string, runId: string): void {
    this.#changes.emit();
    const watchers = this.#watchers.get(runId);
    if (!watchers) return;
    const run = this.#snapshot(appId, runId);
    for (const emit of [...watchers]) emit(run);
  }

  clear(): void {
    this.#changes.clear();
    this.#watchers.clear();
  }
}
