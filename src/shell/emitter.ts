import type { Events, Refusable, Undo } from './types.ts';

/** Calls listeners in the order in which they were added. One that throws does not keep the others from hearing. */
export class Emitter<Kinds> implements Events<Kinds> {
  readonly #listeners = new Map<keyof Kinds, { call(value: never): void }[]>();

  on<Name extends keyof Kinds>(event: Name, listener: (value: Kinds[Name]) => void): Undo {
    const entry = { call: listener };
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), entry]);
    return () => {
      const left = this.#listeners.get(event)?.filter((it) => it !== entry);
      this.#listeners.set(event, left ?? []);
    };
  }

  emit<Name extends keyof Kinds>(event: Name, value: Kinds[Name]): void {
    for (const listener of this.#listeners.get(event) ?? []) {
      try {
        listener.call(value as never);
      } catch (error) {
        // The process-wide handler of unhandled failures gets it.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  /** Emits something that a listener may refuse and tells whether one did. */
  ask<Name extends keyof Kinds>(event: Name, value: Omit<Kinds[Name] & Refusable, 'refused' | 'refuse'>): boolean {
    let refused = false;
    const question = {
      ...value,
      get refused() {
        return refused;
      },
      refuse() {
        refused = true;
      },
    };
    this.emit(event, question as unknown as Kinds[Name]);
    return refused;
  }

  clear(): void {
    this.#listeners.clear();
  }
}
