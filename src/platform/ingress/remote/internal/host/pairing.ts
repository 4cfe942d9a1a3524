/*
 * Runs one pairing at a time between this desktop and a phone. start() fetches an invitation and
 * shows a code; a candidate that proves the secret moves it from 'waiting' to 'awaiting_approval';
 * the user's yes, once stored, makes it 'approved', while the other ways out are 'ended' and
 * 'expired'. The state lives in #current, and a step that had to wait checks it again before going
 * on. Messages from the connector come in through handle(), and replies go out through post(). A
 * grant is activated after its route is closed, so storing, telling, closing and activating keep
 * that order.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { PairingView } from '../../../../../shared/platform-contracts/remote-access.ts';
import type { ClockPort } from '../connector/clock.ts';
import type { ConnectorToMain, MainToConnector } from '../connector/port-contract.ts';
import { fromBase64Url, toBase64Url } from '../protocol/bytes.ts';
import type { ApplicationMessage } from '../protocol/messages.ts';
import { encodePairingQr, type PairingQr } from '../protocol/pairing-qr.ts';
import { keyFingerprint } from '../secure-session/secure-session.ts';
import type { PairingCommit, PendingActivation } from '../sqlite/pairing-commits.ts';
import type { Activations } from './activations.ts';
import { ControlError } from './control-client.ts';
import { runStep, warnOfStep } from './pairing-step.ts';
import type { InstallationCredential } from './vault.ts';

const INVITATION_MS = 300_000;
/** So long an approved phone may take to say that it has heard. */
const CONFIRM_GRACE_MS = 10_000;

type Candidate = Extract<ConnectorToMain, { t: 'pair.candidate' }>;
type Rejection = Extract<ApplicationMessage, { type: 'pair.rejected' }>['reason'];
type Route = Pick<Candidate, 'routeId' | 'sessionId'>;

/** How a phone finds and knows this desktop. */
export interface PairingBinding {
  accountId: string;
  desktopId: string;
  credential: InstallationCredential;
  desktopKey: Uint8Array;
}

export class PairingError extends Error {
  override readonly name = 'PairingError';
  readonly code: 'unavailable' | 'offline' | 'rate_limited';

  constructor(code: PairingError['code']) {
    super(code);
    this.code = code;
  }
}

interface Invitation {
  invitationId: string;
  /** Only ever in here. */
  secret: Buffer;
  expiresAt: number;
  phase: PairingView['phase'];
  /** What the phone reads, while none has. */
  qr: { svg: string; code: string } | null;
  /** Of the phone that proved the secret. */
  route: Route | null;
  /**
   * Empty until a phone has proven the secret.
   */
  fingerprint: string;
  /**
   * Aborted by #end, which withdraws the question to the user.
   */
  dialog: AbortController;
  cancelExpiry(): void;
  cancelClose(): void;
  /** Starts once the route is closed, since it ends the phone's older grants. */
  activation: PendingActivation | null;
}

interface PairingDeps {
  environment: PairingQr['environment'];
  clock: ClockPort;
  /**
   * Called anew by start() and by the commit, because the account or the key may go while a
   * pairing is open. Null then stops either of them.
   */
  binding(): PairingBinding | null;
  online(): boolean;
  post(message: MainToConnector): void;
  createInvitation(credential: InstallationCredential): Promise<{ invitationId: string; expiresAt: number }>;
  /** Asks the user, who compares the fingerprint. An aborted question is no approval. */
  confirm(phone: { fingerprint: string }, signal: AbortSignal): Promise<boolean>;
  renderQr(text: string): string;
  /**
   * Must throw if the approval was not stored, since a normal return makes the phone count as
   * trusted.
   */
  commit(pairing: Omit<PairingCommit, 'environment'>): void;
  activations: Activations;
  pinsChanged(): void;
  onChange(): void;
  info(text: string): void;
  warn(text: string): void;
}

/** Lets in one phone at a time: it proves a secret that it can only have read from this screen, and the user approves. */
export class PairingController {
  readonly #deps: PairingDeps;
  #current: Invitation | null = null;
  /** Whoever waited meanwhile sees that it counts no longer. */
  #startNumber = 0;

  constructor(deps: PairingDeps) {
    this.#deps = deps;
  }

  view(): PairingView | null {
    const current = this.#current;
    if (!current) return null;
    const { phase, expiresAt, qr, fingerprint } = current;
    // After 'ended' or 'expired' the fingerprint may still be set, but it is no longer shown.
    const hasCandidate = phase === 'awaiting_approval' || phase === 'approved';
    return {
      phase,
      expiresAt: new Date(expiresAt).toISOString(),
      qrSvgDataUrl: qr?.svg ?? null,
      code: qr?.code ?? null,
      candidate: hasCandidate ? { fingerprint } : null,
    };
  }

  async start(): Promise<void> {
    // Ends an earlier pairing and raises the start number. The number is read afterwards, so a
    // further start, cancel or connector change makes it differ.
    this.cancel();
    const number = this.#startNumber;
    const { binding: read, online, clock } = this.#deps;
    const binding = read();
    if (!binding) throw new PairingError('unavailable');
    if (!online()) throw new PairingError('offline');
    // The failure becomes a value instead of being thrown, so that the check below can first drop
    // an attempt that nobody waits for.
    const invited = await this.#deps.createInvitation(binding.credential).catch((error: unknown) => {
      const isLimited = error instanceof ControlError && error.code === 'rate_limited';
      return new PairingError(isLimited ? 'rate_limited' : 'unavailable');
    });
    if (number !== this.#startNumber) return;
    if (invited instanceof PairingError) throw invited;
    const now = clock.wallMs();
    // The shorter life wins: an invitation good for an hour is cut to 300,000 ms, one good for a
    // minute keeps its minute.
    const expiresAt = Math.min(invited.expiresAt, now + INVITATION_MS);
    if (expiresAt <= now) throw new PairingError('unavailable');
    this.#show(binding, invited.invitationId, expiresAt);
  }

  /** The user has seen enough. */
  cancel(): void {
    this.#startNumber++;
    const current = this.#current;
    if (!current) return;
    // An approval is not taken back here: closing the route brings its activation forward, unless
    // stop() has removed it.
    if (current.phase === 'approved') this.#closeRoute(current);
    else {
      // Has to precede #end, which clears the route that the message needs.
      if (current.phase === 'awaiting_approval') this.#reject(current.route!, 'denied');
      this.#end(current, 'ended');
    }
    this.#current = null;
    this.#changed();
  }

  /** True for a message that is about pairing alone. */
  handle(message: ConnectorToMain): boolean {
    if (message.t === 'pair.candidate') {
      void this.#consider(message).catch((error) => warnOfStep(error, this.#deps.warn));
      return true;
    }
    const current = this.#current;
    const isOwnRoute = 'routeId' in message && current?.route?.routeId === message.routeId;
    // Acted on here, yet the method still returns false, so the caller can handle the closed
    // session too. A route is set from the proof on, so the phase is 'awaiting_approval' or
    // 'approved'.
    if (message.t === 'session.closed' && isOwnRoute) {
      this.#deps.info(`pairing: closed ${message.reason} ${current.phase}`);
      if (current.phase === 'awaiting_approval') this.#end(current, 'ended');
      else this.#closeRoute(current);
    }
    if (message.t !== 'pair.confirmed') return false;
    if (isOwnRoute && current.phase === 'approved') this.#closeRoute(current);
    return true;
  }

  /** The process that held the routes and the invitation is gone. */
  connectorChanged(): void {
    this.#startNumber++;
    const current = this.#current;
    if (!current) return;
    if (current.phase === 'approved') {
      // The route went with the process, so no close-route is posted for it, but the activation
      // still goes ahead.
      current.route = null;
      this.#closeRoute(current);
    } else if (isOpen(current)) this.#end(current, 'ended');
  }

  resumeActivations(): void {
    // Names the activation that waits for its route to close, so that it is not started too early.
    this.#deps.activations.resume(this.#current?.activation?.invitationId);
  }

  /** Nothing goes on by itself afterwards. What is to be activated still waits for the next time. */
  stop(): void {
    // Removed first, since cancel() would otherwise schedule it by way of #closeRoute.
    if (this.#current) this.#current.activation = null;
    this.cancel();
    this.#deps.activations.stop();
  }

  #show(binding: PairingBinding, invitationId: string, expiresAt: number): void {
    const { environment, clock, renderQr, post } = this.#deps;
    const secret = randomBytes(32);
    const code = encodePairingQr({
      ...{ v: 1, type: 'zivra.pair', environment, accountId: binding.accountId, desktopId: binding.desktopId },
      ...{ desktopKey: toBase64Url(binding.desktopKey), invitationId, secret: toBase64Url(secret) },
      expiresAt: new Date(expiresAt).toISOString(),
    });
    // The code is drawn before the timer is set and #current is assigned, so a failing renderQr
    // leaves nothing half shown.
    const invitation: Invitation = {
      ...{ invitationId, secret, expiresAt, phase: 'waiting', qr: { svg: renderQr(code), code } },
      ...{ route: null, fingerprint: '', dialog: new AbortController(), activation: null },
      cancelExpiry: clock.setTimer(expiresAt - clock.wallMs(), () => this.#expire(invitation)),
      cancelClose: () => {},
    };
    this.#current = invitation;
    post({ t: 'invitation', invitationId, expiresAt });
    this.#changed();
  }

  async #consider(candidate: Candidate): Promise<void> {
    const current = this.#current;
    // Also taken when nothing is on show. A stale code is refused without using up the present
    // one.
    if (current?.invitationId !== candidate.routeInvitationId) {
      this.#reject(candidate, 'expired');
      return;
    }
    // The timer may lag behind the wall clock, for instance after a sleep.
    if (current.phase === 'waiting' && this.#isExpired(current)) this.#expire(current);
    if (current.phase !== 'waiting') {
      this.#reject(candidate, current.phase === 'expired' ? 'expired' : 'superseded');
      return;
    }
    // One failed proof ends the invitation, so the secret cannot be tried a second time.
    const fingerprint = provenFingerprint(current, candidate);
    if (!fingerprint) {
      this.#reject(candidate, 'denied');
      this.#end(current, 'ended');
      return;
    }
    current.phase = 'awaiting_approval';
    current.route = { routeId: candidate.routeId, sessionId: candidate.sessionId };
    current.fingerprint = fingerprint;
    current.qr = null;
    this.#deps.post({ t: 'invitation-clear' });
    this.#reply(candidate, { v: 1, type: 'pair.pending' });
    this.#deps.info('pairing: phone proved the code; waiting for approval');
    this.#changed();
    // The phase was changed before this wait, so another candidate hears 'superseded' while the
    // user thinks.
    this.#decide(current, candidate, await this.#isApproved(current));
  }

  async #isApproved({ fingerprint, dialog }: Invitation): Promise<boolean> {
    try {
      return await this.#deps.confirm({ fingerprint }, dialog.signal);
    } catch {
      return false;
    }
  }

  #decide(current: Invitation, candidate: Candidate, isApproved: boolean): void {
    // Whatever settled it during the wait has already told the phone, where it could still be
    // reached.
    if (this.#current !== current || current.phase !== 'awaiting_approval') this.#deps.info('pairing: dropped');
    else if (this.#isExpired(current)) this.#expire(current);
    else if (isApproved && this.#commit(current, candidate)) this.#approve(current, candidate);
    else {
      this.#reject(candidate, 'denied');
      this.#end(current, 'ended');
    }
  }

  #commit({ invitationId, expiresAt, fingerprint }: Invitation, candidate: Candidate): boolean {
    const binding = this.#deps.binding();
    if (!binding) return false;
    const time = (ms: number) => new Date(ms).toISOString();
    try {
      this.#deps.commit({
        ...{ invitationId, fingerprint, accountId: binding.accountId },
        ...{ phoneInstallationId: candidate.routeInstallationId, publicKey: candidate.phoneKey },
        ...{ approvedAt: time(this.#deps.clock.wallMs()), expiresAt: time(expiresAt) },
      });
      return true;
    } catch (error) {
      warnOfStep(error, this.#deps.warn);
      return false;
    }
  }

  /** The phone is trusted now. It hears of it only afterwards. */
  #approve(current: Invitation, candidate: Candidate): void {
    const { activations, pinsChanged, clock, info, warn } = this.#deps;
    const { routeInstallationId: phoneInstallationId } = candidate;
    const { invitationId, fingerprint } = current;
    activations.supersede(phoneInstallationId);
    current.phase = 'approved';
    current.cancelExpiry();
    current.secret.fill(0);
    current.activation = { invitationId, fingerprint, phoneInstallationId };
    // The pins are renewed before the message, so that the phone's key is known when it comes
    // back. A failure is only logged, since the approval is already stored.
    runStep(pinsChanged, warn);
    this.#reply(candidate, { v: 1, type: 'pair.approved' });
    info('pairing: approved and sent to the phone');
    // For a phone that neither confirms nor leaves: after ten seconds the route closes anyway.
    current.cancelClose = clock.setTimer(CONFIRM_GRACE_MS, () => this.#closeRoute(current));
    this.#changed();
  }

  /**
   * A confirmation, a closed session, the timer, a cancel or a connector change can lead here, one
   * after another. Route and activation are cleared on the first pass, so a repeat posts and
   * schedules nothing.
   */
  #closeRoute(current: Invitation): void {
    current.cancelClose();
    if (current.route) this.#deps.post({ t: 'close-route', routeId: current.route.routeId });
    current.route = null;
    const { activation } = current;
    current.activation = null;
    if (activation) this.#deps.activations.schedule(activation);
  }

  #isExpired({ expiresAt }: Invitation): boolean {
    return this.#deps.clock.wallMs() >= expiresAt;
  }

  #expire(current: Invitation): void {
    if (this.#current !== current || !isOpen(current)) return;
    if (current.phase === 'awaiting_approval') this.#reject(current.route!, 'expired');
    this.#end(current, 'expired');
  }

  /** What became of it stays in view. */
  #end(current: Invitation, phase: 'ended' | 'expired'): void {
    // An approved pairing cannot be ended, and a second end does not overwrite the phase of the
    // first.
    if (!isOpen(current)) return;
    // Set before the abort, so that a late answer finds the question settled in #decide.
    current.phase = phase;
    current.dialog.abort();
    current.cancelExpiry();
    current.qr = null;
    current.route = null;
    current.secret.fill(0);
    this.#deps.post({ t: 'invitation-clear' });
    this.#changed();
  }

  #reject(route: Route, reason: Rejection): void {
    this.#reply(route, { v: 1, type: 'pair.rejected', reason });
  }

  #reply({ routeId, sessionId }: Route, message: ApplicationMessage): void {
    this.#deps.post({ t: 'send', routeId, sessionId, message });
  }

  #changed(): void {
    runStep(this.#deps.onChange, this.#deps.warn);
  }
}

function isOpen({ phase }: Invitation): boolean {
  return phase === 'waiting' || phase === 'awaiting_approval';
}

/** Null unless the phone knows the secret, and is the one that the relay names. */
function provenFingerprint({ invitationId, secret }: Invitation, candidate: Candidate): string | null {
  const isSame =
    candidate.claimedInvitationId === invitationId && candidate.claimedInstallationId === candidate.routeInstallationId;
  try {
    // timingSafeEqual throws on unequal lengths, and its duration does not tell how much of the
    // secret was right. A throw here, or from an unreadable phone key, ends in null like a wrong
    // secret, so the phone hears the same 'denied'.
    const isProven = isSame && timingSafeEqual(fromBase64Url(candidate.secret, 32), secret);
    return isProven ? keyFingerprint(fromBase64Url(candidate.phoneKey, 32)) : null;
  } catch {
    return null;
  }
}
