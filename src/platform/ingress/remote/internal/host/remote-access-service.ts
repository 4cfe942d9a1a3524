/*
 * Joins the parts of remote access on one desktop and reduces their state to a single status that
 * is emitted as things change. Users act through the public methods, while the connector, pairing
 * and sessions report back through the callbacks wired up in the constructor. A cut-off is stored
 * here first; the cloud is told afterwards, and no method waits for its revocations. Once the
 * connector has started, a repeating timer checks that phones may still be served. Shutdown sets a
 * closed flag, after which nothing is published and late results are dropped.
 */
import { errorKind } from '../../../../../shared/error-message.ts';
import type { RemoteAccessStatus, RemoteStatusError } from '../../../../../shared/platform-contracts/remote-access.ts';
import type { Connection } from '../../../../db/index.ts';
import type { AccountTokens, EmailSignInHandle } from '../../../../zivra-account/index.ts';
import type { SessionLeases } from '../companion/session-leases.ts';
import type { ClockPort } from '../connector/clock.ts';
import type { ConnectorChild } from '../fork-connector.ts';
import { Dispatcher } from '../policy/dispatcher.ts';
import type { PhoneRegistry } from '../policy/phone-registry.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';
import { grantsToRevoke, markCloudRevoked, pendingCloudRevocations } from '../sqlite/cloud-grants.ts';
import { listPhones, peerBinding } from '../sqlite/paired-phones.ts';
import {
  type CloudGrant,
  commitPairing,
  markActivated,
  markActivationExpired,
  pendingActivations,
} from '../sqlite/pairing-commits.ts';
import { setRemoteEnabled } from '../sqlite/remote-state.ts';
import { Activations } from './activations.ts';
import { CloudRevocations } from './cloud-revocations.ts';
import { type ControlClient, ControlError, type TurnCredentials } from './control-client.ts';
import { LinkSignIn } from './link-sign-in.ts';
import { PairingController, PairingError } from './pairing.ts';
import type { ProtectionStatus } from './protection.ts';
import { registerDesktop } from './registration.ts';
import { RemotePolicy } from './remote-policy.ts';
import { SessionBridge } from './session-bridge.ts';
import { buildStatus } from './status.ts';
import { StoredAccess } from './stored-access.ts';
import { type ConnectorState, ConnectorSupervisor, type PhoneMessage } from './supervisor.ts';
import type { RemoteAccessVault } from './vault.ts';

/** A keyring can be locked, and a database replaced, without a word. */
const READY_CHECK_MS = 5_000;

/**
 * What the service needs from outside. Several members are functions because their answer can
 * change while the service lives, so they are asked again at each use and not kept.
 */
export interface RemoteAccessDeps {
  environment: PairingQr['environment'];
  /** Null where the makers run no service for phones. */
  accessApiUrl: string | null;
  registry: PhoneRegistry;
  /** The open `zivra.db`. */
  db(): Connection;
  vault: RemoteAccessVault;
  protection(): ProtectionStatus;
  /**
   * Picking by key keeps the public members alone, so a plain object can take the place of the
   * class and its private fields.
   */
  control: Pick<ControlClient, keyof ControlClient>;
  signIn(email: string): Promise<EmailSignInHandle>;
  signOut(accessToken: string): Promise<void>;
  spawn(): ConnectorChild;
  /**
   * A rejected promise counts as a no.
   */
  confirmEnable(): Promise<boolean>;
  confirmPairing(phone: { fingerprint: string }, signal: AbortSignal): Promise<boolean>;
  renderQr(text: string): string;
  displayName: string;
  clock: ClockPort;
  emit(status: RemoteAccessStatus): void;
  leases: SessionLeases;
  info(text: string): void;
  warn(text: string): void;
}

/** Owns remote access: what is stored changes first, and the cloud follows as well as it can. */
export class RemoteAccessService {
  readonly #deps: RemoteAccessDeps;
  readonly #stored: StoredAccess;
  readonly #signIn: LinkSignIn;
  readonly #policy: RemotePolicy;
  readonly #dispatcher: Dispatcher;
  readonly #supervisor: ConnectorSupervisor;
  readonly #sessions: SessionBridge;
  readonly #pairing: PairingController;
  readonly #revocations: CloudRevocations;
  /**
   * The reason that the status shows. It stays until an action clears or replaces it, so a method
   * that succeeds has to set it to null itself.
   */
  #error: RemoteStatusError | null = null;
  /** What could not be stored of whom to shut out. */
  #refused: (() => void)[] = [];
  /** Whether phones may reach this desktop, while the user is asked. */
  #question: Promise<boolean> | null = null;
  /**
   * Does nothing until a timer is set, so that it can be called at any time.
   */
  #cancelReadyCheck = () => {};
  /**
   * False between suspend and resume; it keeps the ready check from waking the connector while the
   * computer sleeps.
   */
  #isAwake = true;
  /**
   * Set once and not taken back. Work that was awaited across a shutdown has to look at it before
   * it touches the database or the status.
   */
  #isClosed = false;

  /**
   * The parts refer to each other in a circle, so they reach one another through functions that
   * read the fields only when called. None of these callbacks may run before the constructor has
   * finished, since a later part would still be undefined.
   */
  constructor(deps: RemoteAccessDeps) {
    const { environment, clock, control, vault, info, warn } = deps;
    this.#deps = deps;
    this.#stored = new StoredAccess(deps);
    this.#signIn = new LinkSignIn({ signIn: deps.signIn, signOut: deps.signOut, onChange: () => this.#publish() });
    const post = (message: Parameters<ConnectorSupervisor['post']>[0]) => this.#supervisor.post(message);
    this.#policy = new RemotePolicy({
      ...{ environment, vault, warn, db: deps.db, protection: deps.protection, now: () => this.#now() },
      // The connector goes first, so that it delivers nothing more while the dispatcher ends what
      // it has under way. The policy calls this before it disables, deletes or shuts down.
      endSessions: () => {
        this.stopConnector();
        this.#dispatcher.endAll();
      },
    });
    this.#dispatcher = new Dispatcher({
      ...{ registry: deps.registry, policy: this.#policy, clock, warn },
      connectorGeneration: () => this.#supervisor.generation,
    });
    this.#supervisor = new ConnectorSupervisor({
      ...{ spawn: deps.spawn, clock, warn },
      config: () => this.#stored.connectorConfig(),
      pins: () => this.#stored.pins(),
      // No socket exists yet for the first ticket, hence null; a renewal names the socket that it
      // is for.
      openingTicket: () => this.#ticket(null),
      renewalTicket: (socketId) => this.#ticket(socketId),
      onState: (state) => this.#connectionChanged(state),
      onMessage: (message, generation) => this.#connectorMessage(message, generation),
      onGeneration: () => this.#pairing.connectorChanged(),
    });
    this.#sessions = new SessionBridge({
      ...{ dispatcher: this.#dispatcher, post, leases: deps.leases, clock },
      generation: () => this.#supervisor.generation,
      // Falls back to null, which stands for a phone without a binding, so an answer that cannot
      // be had never counts as a paired phone.
      peerBinding: (fingerprint) => this.#stored.read((db) => peerBinding(db, environment, fingerprint), null),
      owner: () => {
        const binding = this.#stored.binding();
        return binding && { environment, accountId: binding.accountId, desktopId: binding.desktopId };
      },
      onChange: () => this.#phonesChanged(),
    });
    const activations = new Activations({
      ...{ clock, info, warn, credential: () => this.#stored.credential() },
      pending: () => this.#stored.read((db) => pendingActivations(db, environment), []),
      activate: (...call) => control.activateInvitation(...call),
      activated: (invitationId, grant) => this.#activated(invitationId, grant),
      refused: (invitationId) =>
        this.#stored.write((db) => markActivationExpired(db, environment, invitationId, this.#now())),
      onChange: () => this.#publish(),
    });
    this.#pairing = new PairingController({
      ...{ environment, clock, post, activations, info, warn },
      binding: () => this.#stored.pairingBinding(),
      online: () => this.#supervisor.state === 'online',
      createInvitation: (credential) => control.createInvitation(credential),
      confirm: deps.confirmPairing,
      renderQr: deps.renderQr,
      // Reads the connection at the moment of the commit, and lets a failure through to the
      // pairing controller, unlike the writes that go through the stored access.
      commit: (pairing) => commitPairing(deps.db(), { environment, ...pairing }),
      pinsChanged: () => this.#sendPins(),
      onChange: () => this.#publish(),
    });
    this.#revocations = new CloudRevocations({
      ...{ clock, credential: () => this.#stored.credential() },
      pending: () => this.#stored.read((db) => pendingCloudRevocations(db, environment), []),
      revoke: (credential, grantId) => control.revokeGrant(credential, grantId),
      // Only now is the grant marked as revoked, so one whose call fails stays among the pending
      // ones and can be tried on a later run.
      done: (grant) => {
        this.#stored.write((db) => markCloudRevoked(db, environment, grant, this.#now()));
        this.#publish();
      },
    });
  }

  /** Of the process that speaks with phones. */
  get generation(): number {
    return this.#supervisor.generation;
  }

  /**
   * Built afresh from the parts at each call. Without a service address the error is 'no_service',
   * whatever else went wrong.
   */
  status(): RemoteAccessStatus {
    const { environment, accessApiUrl } = this.#deps;
    const binding = this.#stored.binding();
    return buildStatus({
      isBound: binding !== null,
      isEnabled: binding?.enabled === true,
      signingIn: this.#signIn.phase,
      connection: this.#supervisor.state,
      error: accessApiUrl === null ? 'no_service' : this.#error,
      pairing: this.#pairing.view(),
      phones: this.#stored.read((db) => listPhones(db, environment), []),
      connected: this.#sessions.connectedFingerprints(),
    });
  }

  /** Whether phones are served. */
  ready(): boolean {
    // Any state but 'stopped' will do, so this can be true while the connection is down. The
    // policy adds that the stored switch is on and the protection holds.
    return this.#supervisor.state !== 'stopped' && this.#policy.ready();
  }

  isPaired(fingerprint: string): boolean {
    // False also when the database could not be read, so it is no proof that the phone was
    // removed; isRemoved answers that.
    return this.#policy.peerActive(fingerprint);
  }

  isRemoved(fingerprint: string): boolean {
    // True only when the lookup finds no binding. The fallback is false, so that a failed read
    // does not pass for a removal.
    return this.#stored.read((db) => !peerBinding(db, this.#deps.environment, fingerprint), false);
  }

  startIfReady(): void {
    this.#startOrExplain();
    this.#publish();
  }

  /**
   * Returns at once while another sign-in is under way. After each wait isCurrent tells whether
   * this attempt still counts, as a cancel may have come in between.
   */
  async signIn(email: string): Promise<void> {
    if (this.#signIn.phase || this.#isClosed || this.#deps.accessApiUrl === null) return;
    // A desktop that is bound already needs no new session of the account, only the switch.
    if (this.#stored.binding()) {
      await this.turnOn().catch(() => this.#fail('connector_failed'));
      return;
    }
    this.#error = this.#protectionError();
    const isCurrent = this.#signIn.begin();
    if (!this.#error && (await this.#confirmEnable()) && isCurrent()) {
      // A string is the error to show, a session leads on to registration, and nothing at all ends
      // the attempt without an error.
      const session = await this.#signIn.session(email, isCurrent);
      if (typeof session === 'string') this.#error = session;
      else if (session) await this.#register(session, isCurrent);
    }
    this.#publish();
  }

  cancelSignIn(): void {
    this.#signIn.cancel();
  }

  /** Of a desktop that is registered already. */
  async turnOn(): Promise<void> {
    const { environment, vault, db } = this.#deps;
    if (this.#isClosed || !this.#stored.binding()) return;
    this.#error = this.#protectionError();
    if (!this.#error) {
      try {
        // A vault that answers but lacks the identity or the installation has lost them; one that
        // throws may only be locked, and gets the other error below.
        if (!vault.hasIdentity(environment) || !vault.loadInstallation(environment)) this.#error = 'vault_lost';
      } catch {
        this.#error = 'vault_unavailable';
      }
    }
    // Everything can have changed while the question was open.
    if (!this.#error && (await this.#confirmEnable()) && !this.#isClosed && this.#stored.binding()) {
      this.#error = this.#protectionError();
      if (!this.#error) {
        // Given no change of its own, this runs the cut-offs that could not be stored before. If
        // one fails again it throws, and the switch below is not set, so a phone that was to be
        // removed does not come back in.
        this.#shutOut();
        setRemoteEnabled(db(), environment, true, this.#now());
        this.#startConnector();
      }
    }
    this.#publish();
  }

  /**
   * Throws when the switch cannot be stored. The connector is stopped by then, and the change
   * waits for retry.
   */
  turnOff(): void {
    this.#pairing.stop();
    this.#shutOut(() => this.#policy.disable());
    this.#error = null;
    this.#publish();
  }

  /**
   * The variant for callers that want the failure in the status and not as an exception.
   */
  forget(): void {
    try {
      this.resetAll();
    } catch {
      this.#fail('forget_failed');
    }
  }

  /** Deletes all that is stored here, then tells the cloud. Throws when something survives. */
  resetAll(): void {
    const { environment, control } = this.#deps;
    // Credential and grants have to be read before the reset, which deletes what they are read
    // from.
    const credential = this.#stored.credential();
    const grants = this.#stored.read((db) => grantsToRevoke(db, environment), []);
    this.#pairing.stop();
    this.#revocations.stop();
    this.cancelSignIn();
    // When this throws, nothing below runs: the error stays, and the cloud is not told of grants
    // that may still be stored.
    this.#policy.resetAllData();
    // The waiting cut-offs concerned records that are now deleted.
    this.#refused = [];
    this.#error = null;
    // Tried once and not awaited. The list to repeat it from is gone, so a failure is dropped.
    if (credential) for (const grant of grants) control.revokeGrant(credential, grant).catch(() => {});
    this.#publish();
  }

  async startPairing(): Promise<void> {
    this.#error = null;
    try {
      // Failures end up in the status and not with the caller. Only a PairingError with the code
      // 'offline' gets its own message.
      await this.#pairing.start();
    } catch (error) {
      const isOffline = error instanceof PairingError && error.code === 'offline';
      this.#fail(isOffline ? 'pairing_offline' : 'pairing_failed');
    }
  }

  cancelPairing(): void {
    this.#pairing.cancel();
    this.#publish();
  }

  /** Nothing of this phone gets through from here on. */
  removePhone(fingerprint: string): void {
    // The revocation has to be stored before the pins are sent, because the pins are read back
    // from storage. When it cannot be stored this throws, and the steps below are skipped; the
    // connector has been stopped by then.
    this.#shutOut(() => this.#policy.revokePeer(fingerprint));
    this.#dispatcher.policyChanged(fingerprint);
    this.#sendPins();
    this.#revocations.run();
    this.#publish();
  }

  /** Throws when a phone still cannot be shut out. */
  retry(): void {
    this.#shutOut();
    this.#error = null;
    const { state } = this.#supervisor;
    // In these two states the connector waits for the user. If phones may still be served a
    // reconnect is enough; otherwise the start is tried again, which also finds the reason. A
    // failed or stopped connector takes that second way too, and one in another state, such as
    // 'online', is left alone.
    const waitsForUser = state === 'replaced' || state === 'rejected';
    if (waitsForUser && this.ready()) this.#supervisor.reconnect();
    else if (waitsForUser || state === 'failed' || state === 'stopped') this.#startOrExplain();
    this.#publish();
  }

  suspend(): void {
    // Set before the supervisor is suspended, so that a ready check that falls due in between does
    // not resume it.
    this.#isAwake = false;
    this.#pairing.stop();
    this.#supervisor.suspend();
    this.#publish();
  }

  /** Where not all is ready yet, as with a keyring that is still locked, a later check resumes. */
  resume(): void {
    this.#isAwake = true;
    if (this.ready()) this.#supervisor.resume();
  }

  async turnCredentials(): Promise<TurnCredentials> {
    // Without a stored credential the control service is not asked at all; the caller gets the
    // same kind of error as for a refusal.
    const credential = this.#stored.credential();
    if (!credential) throw new ControlError('unauthorized');
    return this.#deps.control.turnCredentials(credential);
  }

  /**
   * Leaves the stored switch and the error alone, so a caller that wants a reason shown sets it
   * separately. The timer goes first, or it would keep checking a connector that was ended on
   * purpose.
   */
  stopConnector(): void {
    this.#cancelReadyCheck();
    this.#supervisor.stop();
    this.#sessions.endAll();
  }

  /** From here on the database stays closed, and nobody hears anything. */
  shutdown(): void {
    // Comes first because the steps below set off change callbacks, which would otherwise publish.
    this.#isClosed = true;
    this.#stored.close();
    const steps = [
      () => this.#pairing.stop(),
      () => this.#revocations.stop(),
      () => this.cancelSignIn(),
      () => this.#policy.shutdown(),
    ];
    // Each step has its own try, so that a failing one cannot keep the policy's shutdown from
    // ending the sessions.
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        this.#deps.warn(`remote access shutdown step failed: ${errorKind(error)}`);
      }
    }
  }

  /** Where that cannot be stored, as on a full disk, no phone is served at all until the user tries again. */
  #shutOut(...changes: (() => void)[]): void {
    // Queued before it runs, so a change that fails is still there for the next call. The list is
    // cleared only when all have succeeded, which means that a change may run more than once and
    // must bear it. If removing phone A fails, the list is [A]; removing B then runs A and B, and
    // both stay if B fails.
    this.#refused.push(...changes);
    try {
      for (const change of this.#refused) change();
      this.#refused = [];
    } catch (error) {
      this.stopConnector();
      this.#fail('not_saved');
      throw error;
    }
  }

  /** Asks once, also after a double click. */
  #confirmEnable(): Promise<boolean> {
    // Callers that come while the question is open share its promise. It is cleared once answered,
    // so the next attempt asks anew.
    this.#question ??= this.#deps
      .confirmEnable()
      .catch(() => false)
      .finally(() => {
        this.#question = null;
      });
    return this.#question;
  }

  /** The account's session serves for this alone. */
  async #register(session: AccountTokens, isCurrent: () => boolean): Promise<void> {
    const { environment, db, vault, control, displayName, signOut } = this.#deps;
    let error: RemoteStatusError | null;
    try {
      error = await registerDesktop(
        {
          ...{ environment, db, vault, control, displayName, isOpen: isCurrent, now: () => this.#now() },
          accountChanged: (accountId) => this.#policy.accountChanged(accountId),
        },
        session,
      );
    } catch {
      error = 'registration_failed';
    }
    // Runs whether registration worked or not, and also after a cancel. It is not awaited, so a
    // slow or failed sign-out does not hold up the start.
    void signOut(session.accessToken).catch(() => {});
    // A cancelled attempt may neither show its error nor start the connector.
    if (!isCurrent()) return;
    if (error) this.#error = error;
    else this.#startConnector();
  }

  /** Where the user has turned it on. */
  #startOrExplain(): void {
    // Being switched off, or not registered, is no error and leaves the status as it is.
    if (!this.#stored.binding()?.enabled) return;
    // Asks the policy and not ready(), which would also demand a connector that is not stopped and
    // so could never lead to a first start.
    if (this.#policy.ready()) this.#startConnector();
    else this.#error = this.#missing();
  }

  #startConnector(): void {
    this.#error = null;
    this.#supervisor.start();
    this.#checkReadyLater();
  }

  #checkReadyLater(): void {
    // At most one timer is pending, also when the connector is started twice.
    this.#cancelReadyCheck();
    // Each timer fires once and is set again at the end, until the service closes or the connector
    // stops. With a check every 5 seconds, a keyring that locks at second 7 passes the check at
    // second 5 and is noticed at second 10.
    this.#cancelReadyCheck = this.#deps.clock.setTimer(READY_CHECK_MS, () => {
      if (this.#isClosed || this.#supervisor.state === 'stopped') return;
      // A suspended connector is not stopped for lack of readiness, since it serves nobody and may
      // resume once the keyring opens.
      if (this.#supervisor.state === 'suspended') {
        if (this.#isAwake) this.#resumeOrExplain();
      } else if (!this.ready()) {
        // The reason is set before the connector stops, so that the status published on the way
        // already carries it.
        this.#error = this.#missing();
        this.#pairing.stop();
        this.stopConnector();
        this.#publish();
        return;
      }
      this.#checkReadyLater();
    });
  }

  /** The keyring can still be locked after the computer has woken. */
  #resumeOrExplain(): void {
    // When something is still missing only the reason is shown; the timer goes on and tries again.
    const isReady = this.ready();
    this.#error = isReady ? null : this.#missing();
    if (isReady) this.#supervisor.resume();
    else this.#publish();
  }

  #missing(): RemoteStatusError {
    // The fallback covers the case where protection holds but the policy still said no, for
    // example because its read failed.
    return this.#protectionError() ?? 'connector_failed';
  }

  #protectionError(): RemoteStatusError | null {
    const status = this.#deps.protection();
    return status.protected ? null : status.reason;
  }

  /**
   * Going online is the moment to catch up with the cloud on activations and revocations left from
   * before. In every other state the sessions end, as they rest on the connection.
   */
  #connectionChanged(state: ConnectorState): void {
    if (state === 'online') {
      this.#pairing.resumeActivations();
      this.#revocations.run();
    } else this.#sessions.endAll();
    this.#publish();
  }

  #connectorMessage(message: PhoneMessage, generation: number): void {
    const { generation: current, state } = this.#supervisor;
    // Only these two kinds open something new, so only they are held back. With generation 3
    // running, a hello of generation 2 has its route closed.
    const opens = message.t === 'pair.candidate' || message.t === 'session.hello';
    // What was on its way while the connection ended would outlive it.
    const isLate = opens && (state !== 'online' || generation !== current || message.generation !== current);
    // Pairing looks first; what it does not claim goes to the sessions.
    if (isLate) this.#supervisor.post({ t: 'close-route', routeId: message.routeId });
    else if (!this.#pairing.handle(message)) this.#sessions.handle(message, generation);
  }

  /** A phone that was just approved has come: the user need not close what tells of it. */
  #phonesChanged(): void {
    const pairing = this.#pairing.view();
    const isHere =
      pairing?.phase === 'approved' && this.#sessions.connectedFingerprints().has(pairing.candidate!.fingerprint);
    if (isHere) this.#pairing.cancel();
    else this.#publish();
  }

  #activated(invitationId: string, grant: CloudGrant): void {
    if (this.#isClosed) return;
    const { environment, control, db, warn } = this.#deps;
    // Stays empty when no phone takes the grant; the grant that the cloud has just made is then
    // revoked again below.
    let phone: ReturnType<typeof markActivated>;
    try {
      phone = markActivated(db(), environment, invitationId, grant, this.#now());
    } catch (error) {
      warn(`remote access activation store failed: ${errorKind(error)}`); // the next connection asks for it again
      return;
    }
    const credential = this.#stored.credential();
    if (!phone && credential) control.revokeGrant(credential, grant.grantId).catch(() => {});
    this.#revocations.run(); // also of the key that the phone had before
    this.#publish();
  }

  #sendPins(): void {
    // Sends all pins as they are stored now, not the difference.
    this.#supervisor.post({ t: 'pins', pins: this.#stored.pins() });
  }

  /**
   * Rejects when no credential is stored, which the supervisor sees as a failed ticket.
   */
  async #ticket(socketId: string | null): Promise<string> {
    const credential = this.#stored.credential();
    if (!credential) throw new ControlError('unauthorized');
    return (await this.#deps.control.relayTicket(credential, socketId)).ticket;
  }

  /**
   * UTC in ISO form, so a wall clock of 0 gives 1970-01-01T00:00:00.000Z.
   */
  #now(): string {
    return new Date(this.#deps.clock.wallMs()).toISOString();
  }

  #fail(error: RemoteStatusError): void {
    this.#error = error;
    this.#publish();
  }

  /** Whoever fails to hear must not keep a phone connected that is being cut off. */
  #publish(): void {
    if (this.#isClosed) return;
    try {
      // The status is built inside the try as well, so a failure there cannot interrupt a cut-off
      // either.
      this.#deps.emit(this.status());
    } catch (error) {
      this.#deps.warn(`remote access status not heard: ${errorKind(error)}`);
    }
  }
}
