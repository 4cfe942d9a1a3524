import type { UpdateStatus } from '../../../shared/interface/update-status.ts';
import { Listeners } from '../../../shared/listeners.ts';

/** The last status, and everybody who wants to hear of the next. */
export class StatusCell {
  current: UpdateStatus;
  readonly #listeners = new Listeners<UpdateStatus>();

  constructor(initial: UpdateStatus) {
    this.current = initial;
  }

  emit(status: UpdateStatus): void {
    this.current = status;
    this.#listeners.emit(status);
  }

  listen(listener: (status: UpdateStatus) => void): () => void {
    return this.#listeners.listen(listener);
  }
}
