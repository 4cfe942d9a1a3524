import { Listeners } from '../../../../shared/listeners.ts';
import type { RemoteSessionRegistry } from './companion-lease.ts';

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
  /** Without remote access no phone can be asked. */
  readonly sessions: RemoteSessionRegistry = { list: () => [] };
  #installed: InstalledRemoteAccess | undefined;
  readonly #listeners = new Listeners();

  install(installed: InstalledRemoteAccess): void {
    this.#installed = installed;
    installed.onChange(() => this.#listeners.emit());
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
    return this.#listeners.listen(listener);
  }

  async shutdown(): Promise<void> {
    await this.#installed?.shutdown();
    this.#listeners.clear();
  }
}
