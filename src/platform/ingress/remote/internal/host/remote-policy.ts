/*
 * Answers whether phones are served and whether one phone is active, and carries out the stored
 * changes that shut phones out. Questions fail closed: an error or a shutdown gives false. Changes
 * throw instead, so that the caller can keep them for another try.
 */
import { errorKind } from '../../../../../shared/error-message.ts';
import type { Connection } from '../../../../db/index.ts';
import type { PolicyPort } from '../policy/dispatcher.ts';
import { isActivePeer, revokePairedPhone } from '../sqlite/paired-phones.ts';
import { getRemoteState, resetRemoteAccessData, setRemoteEnabled } from '../sqlite/remote-state.ts';
import type { ProtectionStatus } from './protection.ts';
import type { RemoteAccessVault } from './vault.ts';

interface PolicyDeps {
  environment: string;
  db(): Connection;
  vault: Pick<RemoteAccessVault, 'clearAll'>;
  protection(): ProtectionStatus;
  /** Every phone is cut off before anything that is stored of it changes. */
  endSessions(): void;
  now(): string;
  warn(text: string): void;
}

/** What is stored about who may reach this desktop. Once shut down, it never opens the database again. */
export class RemotePolicy implements PolicyPort {
  readonly #deps: PolicyDeps;
  #isShutDown = false;

  constructor(deps: PolicyDeps) {
    this.#deps = deps;
  }

  ready(): boolean {
    return this.#asks('readiness check', () => {
      // The protection is asked only when the stored switch is on.
      const { db, environment, protection } = this.#deps;
      return getRemoteState(db(), environment)?.enabled === true && protection().protected;
    });
  }

  peerActive(fingerprint: string): boolean {
    return this.#asks('policy read', () => isActivePeer(this.#deps.db(), this.#deps.environment, fingerprint));
  }

  disable(): void {
    const { endSessions, db, environment, now } = this.#deps;
    // Sessions end even after a shutdown or when the write then fails.
    endSessions();
    if (!this.#isShutDown) setRemoteEnabled(db(), environment, false, now());
  }

  revokePeer(fingerprint: string): void {
    const { db, environment, now } = this.#deps;
    // Only stores the revocation; ending what the phone has open is up to the caller.
    if (!this.#isShutDown) revokePairedPhone(db(), environment, fingerprint, now());
  }

  /** Another account than the one that this desktop is bound to. */
  accountChanged(accountId: string): void {
    if (this.#isShutDown) return;
    const bound = getRemoteState(this.#deps.db(), this.#deps.environment)?.accountId;
    // A desktop that is not bound yet has nobody to cut off.
    if (bound && bound !== accountId) this.disable();
  }

  resetAllData(): void {
    // Throws and does not return quietly, or the caller would take the data for deleted.
    if (this.#isShutDown) throw new Error('remote access is shut down; no data was deleted');
    this.#deps.endSessions();
    resetRemoteAccessData(this.#deps.db());
    this.#deps.vault.clearAll();
  }

  shutdown(): void {
    // The flag comes first, so that whatever ending the sessions sets off finds the database out
    // of bounds.
    this.#isShutDown = true;
    this.#deps.endSessions();
  }

  #asks(what: string, ask: () => boolean): boolean {
    if (this.#isShutDown) return false;
    try {
      return ask();
    } catch (error) {
      this.#deps.warn(`remote access ${what} failed: ${errorKind(error)}`);
      return false;
    }
  }
}
