/*
 * Builds the remote access service for tests and stands in for what surrounds it. A test steers
 * through `answers` and the played clock, speaks as a phone through the newest connector, and
 * reads the outcome from `statuses`, `calls`, `reads` and `streams`. The usual order is `turnOn`,
 * `pair`, then `confirm` and `connect` on the phone, as a phone can speak only once a connector
 * has been spawned. Most steps end with a turn of the event loop, because the service goes on in
 * promises after a call has returned.
 */
import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import Type from 'typebox';
import type { RemoteAccessStatus } from '../../../../../shared/platform-contracts/remote-access.ts';
import { createMemoryShell } from '../../../../../shell/memory/index.ts';
import { AccountError, type AccountTokens } from '../../../../zivra-account/index.ts';
import { REMOTE_ACCESS_GRANTS_SCHEMA, REMOTE_ACCESS_SCHEMA } from '../../schema.ts';
import { SessionLeases } from '../companion/session-leases.ts';
import { PlayedClock } from '../connector/testing-clock.ts';
import type { Emit } from '../policy/handlers.ts';
import type { PhoneEntry } from '../policy/phone-registry.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import type { ApplicationMessage } from '../protocol/messages.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';
import { randomX25519KeyPair } from '../secure-session/noise-crypto.ts';
import { keyFingerprint } from '../secure-session/secure-session.ts';
import type { ControlClient } from './control-client.ts';
import { readProtectionStatus } from './protection.ts';
import { RemoteAccessService } from './remote-access-service.ts';
import { PlayedConnectors } from './testing-connector-child.ts';
import { RemoteAccessVault } from './vault.ts';

const MINUTE = 60_000;
const limits = { maxPerMinute: 60, maxMessageBytes: 10_000, maxEventsPerSecond: 10 };
const schemas = { args: Type.Object({}), result: Type.Object({ text: Type.String() }) };

/** A question, a mail or a call on its way, which a test answers. */
export type Waiting<Value> = PromiseWithResolvers<Value>;

/** Remote access with a real database and real files. The user, the cloud, the connector and time are played. */
export class PlayedDesktop {
  readonly clock = new PlayedClock();
  readonly connectors = new PlayedConnectors();
  readonly secrets = createMemoryShell().secrets;
  readonly statuses: RemoteAccessStatus[] = [];
  readonly logged: string[] = [];
  readonly accountId = randomUUID();
  /** What was asked of the user and the cloud, in order. */
  readonly calls: string[] = [];
  /** How each call is answered. A test may hold it back, or let it fail. */
  answers = {
    // These are looked up at the time of the call, so a test can replace one after the service is
    // built.
    confirmEnable: async (): Promise<boolean> => true,
    confirmPairing: async (): Promise<boolean> => true,
    signIn: async (): Promise<void> => {},
    openLink: async (): Promise<AccountTokens> => this.tokens(),
    registerDesktop: async (): Promise<void> => {},
    activate: async (): Promise<void> => {},
  };
  /** What the phone's calls wait for, and where its streams get their values. */
  readonly reads: Waiting<{ text: string }>[] = [];
  /**
   * A test sends values with `emit`, and sees in `isClosed` whether the service has let go of the
   * stream.
   */
  readonly streams: { emit: Emit<unknown>; isClosed: boolean }[] = [];
  readonly folder = mkdtempSync(join(tmpdir(), 'zivra-remote-access-'));
  /**
   * `exec` returns the database itself, so the field holds the open connection with both schemas
   * in place.
   */
  readonly db = new Database(':memory:').exec(REMOTE_ACCESS_SCHEMA + REMOTE_ACCESS_GRANTS_SCHEMA);
  readonly service: RemoteAccessService;

  constructor(t: TestContext) {
    // Registered before the service is built, so the folder goes even if that throws.
    t.after(() => rmSync(this.folder, { recursive: true, force: true }));
    this.service = new RemoteAccessService({
      ...{ environment: 'development', accessApiUrl: 'https://access.example', displayName: 'Desk', clock: this.clock },
      registry: new Map([this.#read(), this.#stream()].map((entry) => [entry.name, entry])),
      db: () => this.#openDb(),
      vault: new RemoteAccessVault(join(this.folder, 'remote-access'), this.secrets),
      protection: () => readProtectionStatus({ storage: this.secrets, dbEncrypted: () => true }),
      control: this.#cloud(),
      signIn: async () => {
        // Noted before the answer, so a test that holds the mail back still sees that it was asked
        // for.
        this.calls.push('mail');
        await this.answers.signIn();
        // Has no value to give, it can only reject. In the race below it ends a sign-in whose link
        // is never opened.
        const cancelled = Promise.withResolvers<never>();
        const session = Promise.race([this.answers.openLink(), cancelled.promise]);
        // A cancel may come before anyone awaits the session, and Node would report an unhandled
        // rejection. Whoever awaits `session` still gets the error.
        session.catch(() => {});
        return { session, cancel: () => cancelled.reject(new AccountError('cancelled')) };
      },
      signOut: async () => void this.calls.push('sign out'),
      spawn: () => this.connectors.spawn(),
      confirmEnable: () => this.#ask('turn on?', this.answers.confirmEnable),
      confirmPairing: () => this.#ask('pair?', this.answers.confirmPairing),
      // Carries just the length of the code, so the image does not repeat the secret in it.
      renderQr: (text) => `data:${text.length}`,
      emit: (status) => this.statuses.push(status),
      leases: new SessionLeases(),
      info: (text) => this.logged.push(text),
      warn: (text) => this.logged.push(text),
    });
  }

  get status(): RemoteAccessStatus {
    // Needs at least one status to have been emitted.
    return this.statuses.at(-1)!;
  }

  get hasSecrets(): boolean {
    // Looks for the whole folder: the vault makes it with the first secret and removes it when
    // cleared.
    return existsSync(join(this.folder, 'remote-access'));
  }

  tokens(): AccountTokens {
    const { accountId } = this;
    return { accessToken: 'access-secret', refreshToken: null, accountId, email: null, expiresAt: 0 };
  }

  /** Signs in, and lets the relay accept the connection. */
  async turnOn(): Promise<void> {
    await this.service.signIn('ada@example.com');
    await this.connect();
  }

  async connect(): Promise<void> {
    // `child` is the newest process, so a spawn still on its way has to happen first.
    await settled();
    // Counted from the played clock, so the lease grows older only when a test passes time.
    const leaseDeadline = this.clock.wallMs() + 15 * MINUTE;
    this.connectors.child.say({ t: 'relay.open', socketId: randomUUID(), leaseDeadline });
    await settled();
  }

  /** Shows a code, and a phone that reads it is approved. */
  async pair(phoneId?: string): Promise<PlayedPhone> {
    await this.service.startPairing();
    // The phone presents itself in its constructor. When this returns the phone has been heard but
    // has not confirmed, which is left to the test.
    const phone = new PlayedPhone(this, JSON.parse(this.status.pairing!.code!) as PairingQr, phoneId);
    await settled();
    return phone;
  }

  #read(): PhoneEntry {
    const read = () => {
      // The read stays open until the test settles this entry. That lets a test end a session
      // while a call is on its way.
      this.reads.push(Promise.withResolvers());
      return this.reads.at(-1)!.promise;
    };
    return { name: 'test.read', since: 0, kind: 'read', limits, ...schemas, read };
  }

  #stream(): PhoneEntry {
    const open = (_args: unknown, _peer: unknown, emit: Emit<unknown>) => {
      // The same object goes to the test and to `close`, so closing shows up in `streams`.
      const stream = { emit, isClosed: false };
      this.streams.push(stream);
      return {
        initial: { text: 'first' },
        close: () => {
          stream.isClosed = true;
        },
      };
    };
    return { name: 'test.watch', since: 0, kind: 'subscribe', limits, ...schemas, open };
  }

  #openDb(): Database.Database {
    // After a test has closed the database, a late use of it fails here with a clear message.
    assert.ok(this.db.open, 'nothing opens the database again');
    return this.db;
  }

  #ask(question: string, answer: () => Promise<boolean>): Promise<boolean> {
    // Noted even when the answer is held back or fails, which keeps `calls` in the order of
    // asking.
    this.calls.push(question);
    return answer();
  }

  /**
   * `keyof` lists public members alone, so a plain object can stand in for the client.
   */
  #cloud(): Pick<ControlClient, keyof ControlClient> {
    // A function, so the five minutes count from the call and not from the building of the
    // service.
    const expiresAt = () => this.clock.wallMs() + 5 * MINUTE;
    return {
      registerDesktop: async () => {
        this.calls.push('register');
        await this.answers.registerDesktop();
        return { installationId: randomUUID(), credential: toBase64Url(randomBytes(32)) };
      },
      createInvitation: async () => ({ invitationId: randomUUID(), expiresAt: expiresAt() }),
      activateInvitation: async () => {
        // A rejection here means that no grant is made. Unlike a registration, the call is not
        // noted in `calls`.
        await this.answers.activate();
        return { grantId: randomUUID(), grantVersion: 1 };
      },
      relayTicket: async () => ({ ticket: 'ticket', leaseDeadline: expiresAt() }),
      revokeGrant: async () => void this.calls.push('revoke'),
      turnCredentials: async () => ({ iceServers: [], expiresAt: expiresAt() }),
    };
  }
}

/** A phone behind the connector. */
export class PlayedPhone {
  readonly id: string;
  readonly #desktop: PlayedDesktop;
  /**
   * Kept for the phone's whole life, so a later session shows the fingerprint that was paired. The
   * private half is dropped, because no handshake is played.
   */
  readonly #key = randomX25519KeyPair().publicKey;
  #route = newRoute();

  /**
   * Speaks at once, with the service's current generation. Route and claim carry the same ids, as
   * with an honest phone. Pass an earlier `id` to pair the same phone again, with a new key.
   */
  constructor(desktop: PlayedDesktop, { invitationId, secret }: PairingQr, id: string = randomUUID()) {
    this.#desktop = desktop;
    this.id = id;
    this.#say({
      ...{ t: 'pair.candidate', generation: desktop.service.generation, ...this.#route },
      ...{ routeInstallationId: this.id, claimedInstallationId: this.id },
      ...{ routeInvitationId: invitationId, claimedInvitationId: invitationId },
      ...{ phoneKey: toBase64Url(this.#key), secret },
    });
  }

  get fingerprint(): string {
    return keyFingerprint(this.#key);
  }

  confirm(): void {
    // Goes out on the route of the pairing, so it has to come before `connect`, which replaces
    // that route.
    this.#say({ t: 'pair.confirmed', ...this.#route });
  }

  /** Opens a session, with a read on its way and a stream that is open. Both are the desktop's newest. */
  async connect(): Promise<void> {
    // A session gets its own route and session id, apart from those of the pairing.
    this.#route = newRoute();
    this.#say({
      ...{ t: 'session.hello', generation: this.#desktop.service.generation, ...this.#route },
      ...{ phoneInstallationId: this.id, fingerprint: this.fingerprint, major: 2, minor: 0 },
    });
    const { sessionId } = this.#route;
    this.#send({ v: 1, type: 'request', requestId: randomUUID(), sessionId, action: 'test.read', args: {} });
    this.#send({ v: 1, type: 'subscribe', requestId: randomUUID(), action: 'test.watch', args: {} });
    await settled();
  }

  #send(message: ApplicationMessage): void {
    // Already in the clear, in the form in which the connector hands on what it has opened.
    this.#say({ t: 'session.message', ...this.#route, plaintext: toBase64Url(Buffer.from(JSON.stringify(message))) });
  }

  #say(message: object): void {
    this.#desktop.connectors.child.say(message);
  }
}

function newRoute(): { routeId: string; sessionId: string } {
  return { routeId: randomUUID(), sessionId: toBase64Url(randomBytes(32)) };
}
