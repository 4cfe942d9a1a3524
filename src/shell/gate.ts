import type { Undo } from './types.ts';

/** Closed while a blocking box is open: whoever serves messages of pages awaits `passable()` before each. */
export class Gate {
  #closedBy = 0;
  #opened = Promise.withResolvers<void>();

  get isClosed(): boolean {
    return this.#closedBy > 0;
  }

  /** Closes the gate until undone; several closers add up. */
  close(): Undo {
    if (this.#closedBy++ === 0) this.#opened = Promise.withResolvers();
    let undone = false;
    return () => {
      if (undone) return;
      undone = true;
      if (--this.#closedBy === 0) this.#opened.resolve();
    };
  }

  async passable(): Promise<void> {
    while (this.isClosed) await this.#opened.promise;
  }
}
