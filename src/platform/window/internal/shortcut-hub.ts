export interface ShortcutEvent {
  name: string;
  index?: number;
}

/** Carries the menu's accelerators to the user interface. */
export class ShortcutHub {
  readonly #listeners = new Set<(shortcut: ShortcutEvent) => void>();

  emit(shortcut: ShortcutEvent): void {
    for (const listener of [...this.#listeners]) listener(shortcut);
  }

  listen(listener: (shortcut: ShortcutEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
