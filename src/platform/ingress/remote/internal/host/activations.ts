import type { ClockPort } from '../connector/clock.ts';
import type { CloudGrant, PendingActivation } from '../sqlite/pairing-commits.ts';
import { ControlError } from './control-client.ts';
import { runStep } from './pairing-step.ts';
import type { InstallationCredential } from './vault.ts';

const RETRY = { firstMs: 5_000, capMs: 300_000 };
/** Asking again would change nothing. */
const FINAL = ['conflict', 'not_found', 'invalid_request'];

interface Attempt {
  phoneInstallationId: string;
  isInFlight: boolean;
  /** The phone has paired anew, and its newest pairing alone counts. */
  isSuperseded: boolean;
  cancel(): void;
}

interface ActivationDeps {
  clock: ClockPort;
  credential(): InstallationCredential | null;
  /** What is still wanted. */
  pending(): PendingActivation[];
  activate(
    credential: InstallationCredential,
    invitationId: string,
    phoneInstallationId: string,
    fingerprint: string,
  ): Promise<CloudGrant>;
  activated(invitationId: string, grant: CloudGrant): void;
  refused(invitationId: string): void;
  onChange(): void;
  info(text: string): void;
  warn(text: string): void;
}

/** Has the cloud let each approved phone reach this desktop. Until that works, it is asked again. */
export class Activations {
  readonly #deps: ActivationDeps;
  readonly #attempts = new Map<string, Attempt>();

  constructor(deps: ActivationDeps) {
    this.#deps = deps;
  }

  /** `number`: how often it has failed so far. */
  schedule(pending: PendingActivation, number = 0): void {
    const { invitationId, phoneInstallationId } = pending;
    this.#attempts.get(invitationId)?.cancel();
    const delay = number === 0 ? 0 : Math.min(RETRY.capMs, RETRY.firstMs * 2 ** (number - 1));
    const attempt: Attempt = { phoneInstallationId, isInFlight: false, isSuperseded: false, cancel: () => {} };
    this.#attempts.set(invitationId, attempt);
    if (delay === 0) void this.#run(pending, attempt, number);
    else attempt.cancel = this.#deps.clock.setTimer(delay, () => void this.#run(pending, attempt, number));
  }

  /** `except`: the pairing whose route is still open. */
  resume(except: string | undefined): void {
    for (const pending of this.#deps.pending()) {
      if (pending.invitationId !== except && !this.#attempts.has(pending.invitationId)) this.schedule(pending);
    }
  }

  supersede(phoneInstallationId: string): void {
    for (const [id, attempt] of this.#attempts) {
      if (attempt.phoneInstallationId !== phoneInstallationId) continue;
      attempt.cancel();
      if (attempt.isInFlight) attempt.isSuperseded = true;
      else this.#attempts.delete(id);
    }
  }

  stop(): void {
    for (const attempt of this.#attempts.values()) attempt.cancel();
    this.#attempts.clear();
  }

  async #run(pending: PendingActivation, attempt: Attempt, number: number): Promise<void> {
    const { invitationId, phoneInstallationId, fingerprint } = pending;
    const deps = this.#deps;
    const credential = deps.credential();
    // The activation of an expired pairing would end the phone's newer grant.
    if (!credential || !deps.pending().some((it) => it.invitationId === invitationId)) {
      this.#attempts.delete(invitationId);
      return;
    }
    attempt.isInFlight = true;
    let grant: CloudGrant;
    try {
      grant = await deps.activate(credential, invitationId, phoneInstallationId, fingerprint);
    } catch (error) {
      if (this.#finish(invitationId, attempt) && !attempt.isSuperseded) this.#failed(pending, number, error);
      return;
    }
    if (!this.#finish(invitationId, attempt)) return;
    deps.info('pairing: grant activated');
    runStep(() => deps.activated(invitationId, grant), deps.warn);
    runStep(deps.onChange, deps.warn);
  }

  /** False when all was stopped meanwhile. The activation is then asked for anew once remote access is back. */
  #finish(invitationId: string, attempt: Attempt): boolean {
    return this.#attempts.get(invitationId) === attempt && this.#attempts.delete(invitationId);
  }

  #failed(pending: PendingActivation, number: number, error: unknown): void {
    const { info, warn, refused, onChange } = this.#deps;
    const code = error instanceof ControlError ? error.code : 'error';
    const isFinal = FINAL.includes(code);
    info(`pairing: activation failed (code=${code}, attempt=${number}, final=${isFinal})`);
    if (isFinal) runStep(() => refused(pending.invitationId), warn);
    else this.schedule(pending, number + 1);
    runStep(onChange, warn);
  }
}
