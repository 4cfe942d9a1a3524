import { Listeners } from '../../../../shared/listeners.ts';
import type { RemoteAccessStatus } from '../../../../shared/platform-contracts/remote-access.ts';
import { SessionLeases } from './companion/session-leases.ts';
import type { TurnCredentials } from './host/control-client.ts';

/** Remote access once it runs. */
export interface InstalledRemoteAccess {
  status(): RemoteAccessStatus;
  ready(): boolean;
  isPaired(fingerprint: string): boolean;
  isRemoved(fingerprint: string): boolean;
  /** Throws when a secret survives; then nothing else may be deleted. */
  resetAllData(): void;
  onChange(listener: () => void): () => void;
  turnCredentials(): Promise<TurnCredentials>;
  shutdown(): void;
}

/** The phones that a file can be sent to. One that is away gets it when it comes. */
export interface FileTargets {
  ready: boolean;
  phones: { id: string; label: string }[];
}

/**
 * The program's handle on remote access. It exists before remote access does, so that
 * deleting all data and quitting always have a defined behaviour.
 */
export class RemoteAccessSlot {
  /** The phones that can be asked now. */
  readonly sessions = new SessionLeases();
  #installed: InstalledRemoteAccess | undefined;
  readonly #listeners = new Listeners();
  #isClosed = false;

  install(installed: InstalledRemoteAccess): void {
    if (this.#isClosed) installed.shutdown(); // the program was quit while it started
    this.#installed = installed;
    installed.onChange(() => this.#listeners.emit());
  }

  ready(): boolean {
    return this.#installed?.ready() ?? false;
  }

  isPaired(fingerprint: string): boolean {
    return this.#installed?.isPaired(fingerprint) ?? false;
  }

  /** Unlike a phone that is not paired, one that is removed is so for certain: false while that cannot be told. */
  isRemoved(fingerprint: string): boolean {
    return this.#installed?.isRemoved(fingerprint) ?? false;
  }

  fileTargets(): FileTargets {
    const phones = this.#installed?.status().phones ?? [];
    return {
      ready: this.ready(),
      phones: phones
        .filter(({ status, setup }) => status === 'active' && setup === 'complete')
        .map(({ id }) => ({ id, label: phoneLabel(id) })),
    };
  }

  /** Refuses rather than leaving a phone authorized that nobody reset. */
  async resetAllData(): Promise<void> {
    if (!this.#installed) throw new Error('remote access is not ready; no data was deleted');
    this.#installed.resetAllData();
  }

  async turnCredentials(): Promise<TurnCredentials> {
    if (!this.#installed) throw new Error('remote access is not ready');
    return this.#installed.turnCredentials();
  }

  onChange(listener: () => void): () => void {
    return this.#listeners.listen(listener);
  }

  /** Never throws. Afterwards no phone is served, and `zivra.db` is left alone. */
  shutdown(): void {
    this.#isClosed = true;
    this.#installed?.shutdown();
    this.sessions.close();
    this.#listeners.clear();
  }
}

/** By the fingerprint of its key. */
export function phoneLabel(fingerprint: string): string {
  return `Phone ${fingerprint.slice(0, 8)}`;
}
