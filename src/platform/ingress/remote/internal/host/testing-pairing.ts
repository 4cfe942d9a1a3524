/*
 * Runs the pairing controller and the activations on a database, with the phone, the user and the
 * access service played. What the program does outward costs a step. Once the steps are used up,
 * actions are dropped and questions stay open, so a test can end a run at a chosen point. A second
 * desk with the same `db` and `cloud` then carries on like the program after a restart. The async
 * helpers give up one turn of the event loop, so that pending promises go on before a test looks.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import type { Connection } from '../../../../db/index.ts';
import type { ConnectorToMain, MainToConnector } from '../connector/port-contract.ts';
import { PlayedClock } from '../connector/testing-clock.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';
import { activePhonePins } from '../sqlite/paired-phones.ts';
import {
  commitPairing,
  markActivated,
  markActivationExpired,
  type PendingActivation,
  pendingActivations,
} from '../sqlite/pairing-commits.ts';
import { ACCOUNT, boundDatabase, DESKTOP, ENVIRONMENT } from '../sqlite/testing-phones.ts';
import { Activations } from './activations.ts';
import { type PairingBinding, PairingController } from './pairing.ts';

type Candidate = Extract<ConnectorToMain, { t: 'pair.candidate' }>;

/**
 * Made once per module, so a second desk has the same desktop key as the first.
 */
const BINDING: PairingBinding = {
  ...{ accountId: ACCOUNT, desktopId: DESKTOP, desktopKey: randomBytes(32) },
  credential: { installationId: DESKTOP, credential: 'c'.repeat(43) },
};

/** The access service: a phone has one grant, so a new one ends the older. It outlives the program. */
export class PlayedCloud {
  /** By the phone's installation. */
  readonly grants = new Map<string, { grantId: string; fingerprint: string }>();
  /**
   * Counted before `beforeGrant`, so a call that is held back or fails there is included.
   */
  activations = 0;
  /**
   * The date is fixed, whatever the played clock says.
   */
  invite = async () => ({ invitationId: randomUUID(), expiresAt: Date.UTC(2031, 0, 1) });
  /** What happens before it answers. */
  beforeGrant: () => Promise<void> = async () => {};

  async activate({ phoneInstallationId, fingerprint }: Omit<PendingActivation, 'invitationId'>) {
    this.activations++;
    await this.beforeGrant();
    const grantId = randomUUID();
    // Comes after the hook: if `beforeGrant` throws, the older grant stays.
    this.grants.set(phoneInstallationId, { grantId, fingerprint });
    return { grantId, grantVersion: 1 };
  }
}

/** One run of the program, as far as pairing goes. */
export class PairingDesk {
  readonly clock = new PlayedClock();
  readonly posted: MainToConnector[] = [];
  readonly log: string[] = [];
  binding: PairingBinding | null = BINDING;
  isOnline = true;
  /** The open question to the user. */
  dialog: { fingerprint: string; signal: AbortSignal; answer(isApproved: boolean): void } | null = null;
  readonly pairing: PairingController;
  readonly db: Connection;
  readonly cloud: PlayedCloud;
  #stepsLeft: number;

  /** `steps`: after so many of them the program is killed. */
  constructor({ db = boundDatabase(), cloud = new PlayedCloud(), steps = Number.POSITIVE_INFINITY } = {}) {
    this.db = db;
    this.cloud = cloud;
    this.#stepsLeft = steps;
    const { clock } = this;
    const now = () => new Date(clock.wallMs()).toISOString();
    const note = (text: string) => void this.log.push(text);
    // A message to the connector costs a step like a write to the database.
    const post = (message: MainToConnector) => this.#act(() => void this.posted.push(message));
    const common = { clock, info: note, warn: note, onChange: () => {} };
    const activations = new Activations({
      ...common,
      credential: () => BINDING.credential,
      // Reading costs no step, as it leaves nothing behind.
      pending: () => pendingActivations(db, ENVIRONMENT),
      // The question costs one step and writing down its answer another. If the steps end between
      // the two, the cloud has the grant while the database still has the activation as pending.
      activate: (_credential, _invitationId, phoneInstallationId, fingerprint) =>
        this.#ask(() => cloud.activate({ phoneInstallationId, fingerprint })),
      activated: (invitationId, grant) =>
        this.#act(() => void markActivated(db, ENVIRONMENT, invitationId, grant, now())),
      refused: (invitationId) => this.#act(() => markActivationExpired(db, ENVIRONMENT, invitationId, now())),
    });
    this.pairing = new PairingController({
      ...common,
      ...{ environment: ENVIRONMENT, post, activations, renderQr: (text) => `image of ${text}` },
      binding: () => this.binding,
      online: () => this.isOnline,
      createInvitation: () => this.#ask(() => cloud.invite()),
      // The promise stays open until the test calls `answer`. The signal is kept beside it, so a
      // test can see whether the question was withdrawn.
      confirm: ({ fingerprint }, signal) =>
        this.#ask(
          () =>
            new Promise((answer) => {
              this.dialog = { fingerprint, signal, answer };
            }),
        ),
      commit: (commit) => this.#act(() => commitPairing(db, { environment: ENVIRONMENT, ...commit })),
      pinsChanged: () => post({ t: 'pins', pins: activePhonePins(db, ENVIRONMENT) }),
    });
  }

  get isKilled(): boolean {
    // Below zero, not at zero: with two steps the second leaves 0 and is still carried out. The
    // third is refused and leaves -1.
    return this.#stepsLeft < 0;
  }

  /** What the phone on this route was told. */
  heard({ routeId }: { routeId: string }): string[] {
    // A message with a reason gives both words in one string, `type reason`, and one without gives
    // its type alone.
    return this.posted.flatMap((it) => {
      if (it.t !== 'send' || it.routeId !== routeId) return [];
      const { type, reason } = it.message as { type: string; reason?: string };
      return reason ? `${type} ${reason}` : type;
    });
  }

  /** Gives what the phone scans. */
  async invite(): Promise<PairingQr> {
    // Not awaited, since a run out of steps may leave it open for good. The turn that follows is
    // enough for the code to be shown.
    void this.pairing.start();
    await setImmediate();
    return JSON.parse(this.pairing.view()!.code!);
  }

  /** A phone opens a route and says what it has scanned. */
  async present({ invitationId, secret }: PairingQr, more: Partial<Candidate> = {}): Promise<Candidate> {
    // A routeInstallationId given in `more` becomes the claimed one too, so both agree unless the
    // test sets the claimed one as well.
    const installationId = more.routeInstallationId ?? randomUUID();
    // `more` is spread last and wins over any field. With the same `phoneKey` and installation a
    // test brings a phone back, and with a differing claim it plays a dishonest one.
    const candidate: Candidate = {
      ...{ t: 'pair.candidate', generation: 1, routeId: randomUUID(), sessionId: toBase64Url(randomBytes(32)) },
      ...{ routeInstallationId: installationId, claimedInstallationId: installationId },
      ...{ routeInvitationId: invitationId, claimedInvitationId: invitationId },
      ...{ phoneKey: toBase64Url(randomBytes(32)), secret, ...more },
    };
    this.pairing.handle(candidate);
    await setImmediate();
    return candidate;
  }

  async answer(isApproved: boolean): Promise<void> {
    this.dialog?.answer(isApproved);
    await setImmediate();
  }

  async confirm({ routeId, sessionId }: Candidate): Promise<void> {
    this.pairing.handle({ t: 'pair.confirmed', routeId, sessionId });
    await setImmediate();
  }

  /** Time in which also answers come. */
  async pass(ms: number): Promise<void> {
    // Timers fire first. The turn after it lets through the promises they started.
    this.clock.pass(ms);
    await setImmediate();
  }

  /** Whoever is killed does nothing more, and hears no answer. */
  #act(run: () => void): void {
    // Compared before it is lowered, so `steps` is exactly the number of steps carried out.
    if (this.#stepsLeft-- > 0) run();
  }

  #ask<Answer>(run: () => Promise<Answer>): Promise<Answer> {
    // This promise never settles. Code that awaits it runs neither its `catch` nor its `finally`,
    // just as in a process that is gone.
    return this.#stepsLeft-- > 0 ? run() : new Promise(() => {});
  }
}
