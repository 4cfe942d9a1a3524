import type { UpdateStatus } from '../../../shared/interface/update-status.ts';

/** The last status, and everybody who wants to hear of the next. */
export class StatusCell {
  current: UpdateStatus;
  readonly #listeners = new Set<(status: UpdateStatus) => void>();

  constructor(initial: UpdateStatus) {
    this.current = initial;
  }

  emit(status: UpdateStatus): void {
    this.current = status;
    for (const listener of [...this.#listeners]) listener(status);
  }

  listen(listener: (status: UpdateStatus) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
