import { generateKeyPairSync, randomBytes, randomUUID } from 'node:crypto';
import {
  type CloseReason,
  type ConnectorToMain,
  type MainToConnector,
  parseConnectorToMain,
} from '../../src/platform/ingress/remote/internal/connector/port-contract.ts';
import { type ConnectorChild, forkConnector } from '../../src/platform/ingress/remote/internal/fork-connector.ts';
import type { PairingQr } from '../../src/platform/ingress/remote/internal/protocol/pairing-qr.ts';
import { startUtility } from '../../src/shell/chromium/program/utility.ts';
import { createChannel } from '../../src/shell/message-ports.ts';
import type { UtilityProcess } from '../../src/shell/types.ts';
import type { Relay } from './relay.ts';

/** What a desktop is to its phones. It outlives the process that speaks with them. */
export interface DesktopIdentity {
  environment: 'development';
  accountId: string;
  desktopId: string;
  /** X25519, in base64url. */
  publicKey: string;
  privateKey: string;
  /** The keys of paired phones. */
  pins: { phoneInstallationId: string; publicKey: string }[];
}

export function randomDesktop(): DesktopIdentity {
  const { x = '', d = '' } = generateKeyPairSync('x25519').privateKey.export({ format: 'jwk' });
  const ids = { accountId: randomUUID(), desktopId: randomUUID() };
  return { environment: 'development', ...ids, publicKey: x, privateKey: d, pins: [] };
}

type End = CloseReason | 'connector_ended';
/** What a desktop knows of its relay. */
type RelayAccess = Pick<Relay, 'url'> & { access: Pick<Relay['access'], 'ticketFor'> };
type Name = ConnectorToMain['t'];
type Heard<T extends Name> = Extract<ConnectorToMain, { t: T }>;

/** An open session, as main knows it. */
export interface DesktopSession {
  routeId: string;
  sessionId: string;
  phoneInstallationId: string;
  minor: number;
  /** Why it ended, once main has heard of it. */
  ended: Promise<End>;
}

/** The real connector in a process of its own, started and served as main does. */
export class Desktop {
  readonly identity: DesktopIdentity;
  readonly pid: number;
  /** How often main heard that the process has ended. */
  exits = 0;
  readonly exited: Promise<void>;
  readonly #relay: RelayAccess;
  readonly #child: ConnectorChild;
  /** What nobody has taken yet. */
  readonly #inbox: ConnectorToMain[] = [];
  readonly #listeners = new Set<() => void>();
  /** By their id, since each phone's first word. */
  readonly #sessions = new Map<string, ReturnType<typeof newSession>>();

  private constructor(relay: RelayAccess, identity: DesktopIdentity, env: Record<string, string>) {
    this.identity = identity;
    this.#relay = relay;
    let started: UtilityProcess | undefined;
    this.#child = forkConnector({
      createChannel,
      startUtility: (script, options) => {
        started = startUtility(script, { ...options, env: { ...options?.env, ...env } });
        return started;
      },
    });
    this.pid = started!.pid!;
    this.#child.onMessage((data) => {
      const message = parseConnectorToMain(data);
      if (!message) throw new Error(`main would drop ${JSON.stringify(data)}`);
      this.#inbox.push(message);
      if (message.t === 'session.hello') this.#sessions.set(message.sessionId, newSession());
      if (message.t === 'session.credit') this.#sessions.get(message.sessionId)!.hasRoom = message.available;
      if (message.t === 'session.closed') this.#sessions.get(message.sessionId ?? '')?.end(message.reason);
      this.#tell();
    });
    this.exited = new Promise((resolve) => {
      this.#child.onExit(() => {
        this.exits++;
        for (const { end } of this.#sessions.values()) end('connector_ended');
        this.#tell();
        resolve();
      });
    });
  }

  /** Settles once the relay has welcomed it. `env`: beside what the process gets of main. */
  static async start(
    relay: RelayAccess,
    identity = randomDesktop(),
    { generation = 1, env = {} } = {},
  ): Promise<Desktop> {
    const desktop = new Desktop(relay, identity, env);
    const { desktopKey: _, ...address } = desktop.address;
    desktop.post({ t: 'config', generation, ...address, identityKey: identity.privateKey });
    desktop.post({ t: 'pins', pins: identity.pins });
    await desktop.next('ready');
    await desktop.connect();
    return desktop;
  }

  /** What a paired phone keeps of it. */
  get address() {
    const { environment, accountId, desktopId, publicKey: desktopKey } = this.identity;
    return { environment, accountId, desktopId, desktopKey, relayUrl: this.#relay.url.replace('http', 'ws') };
  }

  post(message: MainToConnector): void {
    this.#child.post(message);
  }

  /** With a new ticket, also in place of a connection that stands. */
  async connect(): Promise<Heard<'relay.open'>> {
    this.post({ t: 'connect', ticket: this.ticket() });
    return this.next('relay.open');
  }

  ticket(): string {
    return this.#relay.access.ticketFor(this.identity.desktopId);
  }

  /** Adds a phone to those that are paired. */
  pin(phoneInstallationId: string, publicKey: string): void {
    this.identity.pins.push({ phoneInstallationId, publicKey });
    this.post({ t: 'pins', pins: this.identity.pins });
  }

  /** Lets a phone pair, and gives what it scans. */
  invite(lastsMs = 300_000): PairingQr {
    const { environment, accountId, desktopId, desktopKey } = this.address;
    const [invitationId, secret, expiresAt] = [randomUUID(), randomBytes(32), Date.now() + lastsMs];
    this.post({ t: 'invitation', invitationId, expiresAt });
    return {
      ...{ v: 1, type: 'zivra.pair', environment, accountId, desktopId, desktopKey, invitationId },
      ...{ secret: secret.toString('base64url'), expiresAt: new Date(expiresAt).toISOString() },
    };
  }

  /** Settles once the connector has taken all that was posted. */
  async settled(): Promise<void> {
    this.#child.post({ t: 'connect', ticket: '' });
    await this.next('fault');
  }

  /** The first message of this kind that nobody has taken yet. It fails when the process ends before. */
  async next<T extends Name>(t: T, accepts: (message: Heard<T>) => boolean = () => true): Promise<Heard<T>> {
    while (true) {
      const index = this.#inbox.findIndex((it) => it.t === t && accepts(it as Heard<T>));
      if (index >= 0) return this.#inbox.splice(index, 1)[0] as Heard<T>;
      if (this.exits > 0) throw new Error(`the connector ended before "${t}" came`);
      await this.#news();
    }
  }

  /** Opens the session for which a phone asks next, with the highest minor that both know. */
  async open(phoneInstallationId?: string): Promise<DesktopSession> {
    const hello = await this.next('session.hello', (it) =>
      [undefined, it.phoneInstallationId].includes(phoneInstallationId),
    );
    const { routeId, sessionId } = hello;
    const protocol = { major: 2, minor: Math.min(hello.minor, 10) };
    const desktopTime = new Date().toISOString();
    this.post({
      ...{ t: 'send', routeId, sessionId },
      message: { v: 1, type: 'session.ready', protocol, desktopTime, contractVersion: 1, entries: [] },
    });
    const { ended } = this.#sessions.get(sessionId)!;
    return { routeId, sessionId, phoneInstallationId: hello.phoneInstallationId, minor: protocol.minor, ended };
  }

  /** Settles once there is room for more, or the session has ended. */
  async send({ routeId, sessionId }: DesktopSession, message: object): Promise<void> {
    this.post({ t: 'send', routeId, sessionId, message: { v: 1, ...message } });
    await this.settled();
    while (!this.#sessions.get(sessionId)!.hasRoom) await this.#news();
  }

  kill(signal: NodeJS.Signals = 'SIGKILL'): Promise<void> {
    if (this.exits === 0) process.kill(this.pid, signal);
    return this.exited;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.kill();
  }

  #news(): Promise<void> {
    return new Promise((resolve) => this.#listeners.add(resolve));
  }

  #tell(): void {
    const listeners = [...this.#listeners];
    this.#listeners.clear();
    for (const listener of listeners) listener();
  }
}

function newSession() {
  const { promise: ended, resolve } = Promise.withResolvers<End>();
  const session = {
    ...{ hasRoom: true, ended },
    end(reason: End) {
      session.hasRoom = true; // nobody waits for it any more
      resolve(reason);
    },
  };
  return session;
}
