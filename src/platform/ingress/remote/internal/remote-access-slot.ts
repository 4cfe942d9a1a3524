/** Remote access once it runs. */
export interface InstalledRemoteAccess {
  ready(): boolean;
  /** Throws when a secret survives; then nothing else may be deleted. */
  resetAllData(): unknown;
  onChange(listener: () => void): () => void;
  /** Never throws. */
  shutdown(): unknown;
}

/**
 * The program's handle on remote access. It exists before remote access does, so that
 * deleting all data and quitting always have a defined behaviour.
 */
export class RemoteAccessSlot {
  #installed: InstalledRemoteAccess | undefined;
  readonly #listeners = new Set<() => void>();

  install(installed: InstalledRemoteAccess): void {
    this.#installed = installed;
    installed.onChange(() => {
      for (const listener of [...this.#listeners]) listener();
    });
  }

  ready(): boolean {
    return this.#installed?.ready() ?? false;
  }

  /** Refuses rather than leaving a phone authorized that nobody reset. */
  async resetAllData(): Promise<void> {
    if (!this.#installed) throw new Error('remote access is not ready; no data was deleted');
    await this.#installed.resetAllData();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async shutdown(): Promise<void> {
    await this.#installed?.shutdown();
    this.#listeners.clear();
  }
}
