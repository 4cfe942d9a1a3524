/*
 * Sends the pending removals one after another, with at most one round at a time. `run` starts a
 * round, and during one it only asks for another pass, which reads the pending grants anew. An
 * error ends the round and sets a timer that calls `run` again, while a stop or a missing
 * credential ends it without one.
 */
import type { ClockPort } from '../connector/clock.ts';
import type { GrantToRemove } from '../sqlite/cloud-grants.ts';
import { ControlError } from './control-client.ts';
import type { InstallationCredential } from './vault.ts';

const RETRY = { firstMs: 30_000, capMs: 600_000 };

interface RevocationDeps {
  clock: ClockPort;
  pending(): GrantToRemove[];
  credential(): InstallationCredential | null;
  revoke(credential: InstallationCredential, grantId: string): Promise<void>;
  done(grant: GrantToRemove): void;
}

/** Tells the cloud which phones were removed. Here they are refused already. */
export class CloudRevocations {
  readonly #deps: RevocationDeps;
  #isRunning = false;
  #isAskedAgain = false;
  #isStopped = false;
  /**
   * Failures in a row, which set the next wait. One removal that works puts it back to 0.
   */
  #failures = 0;
  #cancelRetry = () => {};

  constructor(deps: RevocationDeps) {
    this.#deps = deps;
  }

  run(): void {
    this.#isStopped = false;
    this.#cancelRetry();
    this.#isAskedAgain = true;
    if (!this.#isRunning) void this.#drain();
  }

  stop(): void {
    this.#isStopped = true;
    this.#cancelRetry();
  }

  async #drain(): Promise<void> {
    this.#isRunning = true;
    try {
      while (this.#isAskedAgain && !this.#isStopped) {
        this.#isAskedAgain = false;
        for (const grant of this.#deps.pending()) if (!(await this.#remove(grant))) return;
      }
    } catch {
      this.#retry();
    } finally {
      this.#isRunning = false;
    }
  }

  /** False when there is no use in going on. */
  async #remove(grant: GrantToRemove): Promise<boolean> {
    // Asked before each grant, because a stop or the loss of the credential can come while the one
    // before is awaited.
    const credential = this.#isStopped ? null : this.#deps.credential();
    if (!credential) return false;
    try {
      await this.#deps.revoke(credential, grant.grantId);
    } catch (error) {
      if (!(error instanceof ControlError && error.code === 'not_found')) throw error; // it is gone already
    }
    this.#failures = 0;
    this.#deps.done(grant);
    return true;
  }

  #retry(): void {
    if (this.#isStopped) return;
    // The first failure waits 30 s, the second 60 s and the fifth 480 s. The sixth would wait 960
    // s and is cut to 600 s.
    const delay = Math.min(RETRY.capMs, RETRY.firstMs * 2 ** this.#failures++);
    this.#cancelRetry = this.#deps.clock.setTimer(delay, () => this.run());
  }
}
