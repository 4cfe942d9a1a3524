/** Those who want to hear of one thing, in the order in which they asked. A function that asks twice hears once. */
export class Listeners<Event = void> {
  readonly #listeners = new Set<(event: Event) => void>();

  listen(listener: (event: Event) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Whoever comes or goes meanwhile changes only the next call, so a listener may ask again while it hears. */
  emit(event: Event): void {
    for (const listener of [...this.#listeners]) listener(event);
  }

  clear(): void {
    this.#listeners.clear();
  }
}

/** Hears of every change of these services. */
export function anyChange(
  ...services: readonly { onChange(listener: () => void): () => void }[]
): (listener: () => void) => () => void {
  return (listener) => {
    const stops = services.map((service) => service.onChange(listener));
    return () => {
      for (const stop of stops) stop();
    };
  };
}
