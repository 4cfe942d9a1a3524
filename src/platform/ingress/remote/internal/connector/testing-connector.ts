/*
 * Drives a real `Connector` whose surroundings are played: main's messages go in through
 * `Desk.tell` and come back through `posted`, the link records what is sent, and time moves only
 * with the clock. Phones run the real handshake and sealing, so their frames enter through the
 * link's events and the answers land in their `frames`. The order counts: config and connect, then
 * pins or an invitation, then the route, the handshake and at last sealed messages. `posted` and
 * `heard` empty what they return, so a test sees only what is new.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { toBase64Url } from '../protocol/bytes.ts';
import type { ApplicationMessage } from '../protocol/messages.ts';
import { type KeyPair, randomX25519KeyPair } from '../secure-session/noise-crypto.ts';
import { buildPrologue } from '../secure-session/prologue.ts';
import { type EstablishedSession, InitiatorHandshake } from '../secure-session/secure-session.ts';
import { Connector } from './connector.ts';
import type { ConnectorToMain, MainToConnector } from './port-contract.ts';
import type { RelayLinkEvents } from './relay-link.ts';
import type { Totals } from './route-flow.ts';
import { PlayedClock } from './testing-clock.ts';

const DESKTOP = { environment: 'development', accountId: randomUUID(), desktopId: randomUUID() } as const;
const GENERATION = 3;

/** A link to a relay that a test plays. */
export class PlayedLink {
  readonly url: string;
  readonly ticket: string;
  readonly events: RelayLinkEvents;
  readonly phones = new Map<string, PlayedPhone>();
  readonly acks: (Totals & { routeId: string })[] = [];
  readonly renewals: string[] = [];
  isClosed = false;
  /** Answers whether each frame was written. Held back, a test answers itself. */
  written: (done: (ok: boolean) => void) => void = (done) => done(true);

  constructor(url: string, ticket: string, events: RelayLinkEvents) {
    this.url = url;
    this.ticket = ticket;
    this.events = events;
  }

  send(_kind: string, routeId: string, body: Uint8Array, done: (ok: boolean) => void): void {
    // Sending on a closed link throws right inside the connector's call, so the mistake shows
    // where it is made.
    assert.ok(!this.isClosed, 'nothing is sent after the end');
    // The phone has the frame before `written` is asked, so a test that holds `done` back can
    // still read it. A route without a phone here drops the frame, but `done` is answered all the
    // same.
    this.phones.get(routeId)?.frames.push(body);
    this.written(done);
  }

  ack(routeId: string, totals: Totals): void {
    this.acks.push({ routeId, ...totals });
  }

  renew(ticket: string): boolean {
    // Each renewal counts as sent. Tests look in `renewals` for the tickets.
    this.renewals.push(ticket);
    return true;
  }

  close(): void {
    this.isClosed = true;
  }
}

/** A connector whose main process, link and time are played. */
export class Desk {
  readonly clock = new PlayedClock();
  readonly identity = randomX25519KeyPair();
  readonly links: PlayedLink[] = [];
  readonly #connector: Connector;
  #posted: ConnectorToMain[] = [];

  constructor() {
    this.#connector = new Connector({
      post: (message) => void this.#posted.push(message),
      clock: this.clock,
      // Each opening adds a link and the old ones stay in `links`, so after a reconnect a test can
      // look at both.
      openLink: (url, ticket, events) => {
        const link = new PlayedLink(url, ticket, events);
        this.links.push(link);
        return link;
      },
    });
  }

  /** With a connection to the relay. */
  static connected(): Desk {
    const desk = new Desk();
    desk.tell(desk.config, { t: 'connect', ticket: 'first' });
    // Throws away what the start made the connector post, so that a test's first `posted` begins
    // after it.
    desk.posted();
    return desk;
  }

  get config() {
    const identityKey = toBase64Url(this.identity.privateKey);
    return { t: 'config', generation: GENERATION, ...DESKTOP, relayUrl: 'wss://relay.test', identityKey } as const;
  }

  get link(): PlayedLink {
    // The newest link, and undefined before the first connect in spite of the `!`. Phones ask for
    // it at each use, so after a reconnect they speak over the new link, but must open their
    // routes again to get frames from it.
    return this.links.at(-1)!;
  }

  tell(...messages: MainToConnector[]): void {
    for (const message of messages) this.#connector.receive(message);
  }

  /** What main got since the last call. */
  posted(): ConnectorToMain[] {
    return this.#posted.splice(0);
  }

  /** Paired phones that have opened their routes. */
  pairedPhones(count: number): PlayedPhone[] {
    const phones = Array.from({ length: count }, () => new PlayedPhone(this));
    // One message carries the pins of all the phones, and it goes out before any of them opens a
    // route.
    this.tell({ t: 'pins', pins: phones.map((phone) => phone.pin) });
    for (const phone of phones) phone.openRoute();
    return phones;
  }

  /** With sessions that main has accepted. */
  openPhones(count: number, minor = 10): PlayedPhone[] {
    const phones = this.pairedPhones(count);
    for (const phone of phones) {
      phone.shakeHands();
      phone.say(phone.messages.hello);
      phone.tell(phone.messages.ready(minor));
      // Takes the sealed `session.ready` out of the phone's frames. With `posted` below, both
      // sides start empty for the test.
      phone.heard();
    }
    this.posted();
    return phones;
  }

  /** A phone that was invited. */
  invitedPhone(): PlayedPhone {
    const invitationId = randomUUID();
    // Ends five minutes from now by the played wall clock, so `clock.pass(300_000)` brings a test
    // exactly to the end.
    this.tell({ t: 'invitation', invitationId, expiresAt: this.clock.wallMs() + 300_000 });
    // This phone is never pinned. The invitation's id alone turns its route and its prologue to
    // pairing.
    const phone = new PlayedPhone(this, invitationId);
    phone.openRoute();
    phone.shakeHands();
    return phone;
  }
}

/** The other end of a route. */
export class PlayedPhone {
  /**
   * Serves as the `connectionId` in the prologue too, so a handshake is bound to its route.
   */
  readonly routeId = randomUUID();
  readonly installationId = randomUUID();
  /**
   * Can be replaced by a test. `pin` and `startHandshake` read it when called, so a key changed
   * after the pins were told no longer matches them.
   */
  keyPair: KeyPair = randomX25519KeyPair();
  /** As they came. */
  readonly frames: Uint8Array[] = [];
  /**
   * Null until `shakeHands` is through. `sessionId`, `say`, `tell`, `heard` and `messages` all
   * throw before that.
   */
  session: EstablishedSession | null = null;
  readonly #desk: Desk;
  readonly #invitationId: string | null;

  constructor(desk: Desk, invitationId: string | null = null) {
    this.#desk = desk;
    this.#invitationId = invitationId;
  }

  get pin() {
    return { phoneInstallationId: this.installationId, publicKey: toBase64Url(this.keyPair.publicKey) };
  }

  get sessionId(): string {
    return this.session!.sessionId;
  }

  openRoute(): void {
    const { link } = this.#desk;
    // The phone is entered before the connector hears of the route, so a frame sent in direct
    // response is not lost.
    link.phones.set(this.routeId, this);
    const open = { type: 'relay.route.open', installationId: this.installationId } as const;
    const invitationId = this.#invitationId;
    link.events.routeOpen(
      this.routeId,
      invitationId ? { ...open, mode: 'pairing', invitationId } : { ...open, mode: 'paired' },
    );
  }

  /** Gives the first message and what answers the second one. */
  startHandshake() {
    const initiator = new InitiatorHandshake({
      staticKeyPair: this.keyPair,
      expectedRemoteStatic: this.#desk.identity.publicKey,
      prologue: buildPrologue({
        ...DESKTOP,
        ...{ phoneInstallationId: this.installationId, connectionId: this.routeId },
        ...{ mode: this.#invitationId ? 'pairing' : 'paired', invitationId: this.#invitationId },
      }),
      now: () => 0, // the phone never ends a session by its age
    });
    // `finish` takes the oldest frame only when it is called. Message1 must have been sent and
    // answered by then, or there is nothing to take.
    return { message1: initiator.start(), finish: () => initiator.continue(this.frames.shift()!) };
  }

  shakeHands(): void {
    const { message1, finish } = this.startHandshake();
    this.send('handshake', message1);
    // Counts on the connector having answered before `send` returned, since nothing is awaited in
    // between.
    const { message3, session } = finish();
    // Kept before the third message goes out, so the session is there for whatever that message
    // sets off.
    this.session = session;
    this.send('handshake', message3);
  }

  send(kind: 'handshake' | 'data', body: Uint8Array): void {
    this.#desk.link.events.frame(kind, this.routeId, body);
  }

  say(message: ApplicationMessage): void {
    this.send('data', this.session!.seal(Buffer.from(JSON.stringify(message))));
  }

  /** What main sends to this phone. */
  tell(...messages: unknown[]): void {
    const { routeId, sessionId } = this;
    for (const message of messages) this.#desk.tell({ t: 'send', routeId, sessionId, message });
  }

  /** What the phone got since the last call. */
  heard(): ApplicationMessage[] {
    // Opens the frames in the order they came. Each must be sealed JSON, so an unread handshake
    // frame would make this throw.
    return this.frames.splice(0).map((body) => JSON.parse(Buffer.from(this.session!.open(body)).toString()));
  }

  get messages() {
    const { sessionId, installationId } = this;
    // One id for each reading of `messages`. A request and its result match only when both come
    // from the same reading; `phone.messages.request` and a later `phone.messages.result()` have
    // different ids.
    const requestId = randomUUID();
    // A paired phone gets a random id here, so its `pair.secret` names an invitation that nobody
    // made.
    const invitationId = this.#invitationId ?? randomUUID();
    return {
      hello: message('session.hello', {
        protocol: { major: 2, minor: 10 },
        client: { platform: 'ios', appVersion: '1.0' },
      }),
      ready: (minor: number) =>
        message('session.ready', {
          protocol: { major: 2, minor },
          ...{ desktopTime: '2030-01-01T00:00:00.000Z', contractVersion: 1, entries: [] },
        }),
      reject: message('session.reject', { reason: 'unauthorized', supportedMajor: 2 }),
      request: message('request', { sessionId, requestId, action: 'chat.list', args: {} }),
      /** An answer that takes so many bytes in a sealed frame. */
      result: (sealedBytes = 200) => {
        const empty = message('result', { requestId, outcome: 'ok', data: { text: '' } });
        // Fills up to the wanted size, with 16 bytes set aside for what sealing adds. The empty
        // message is 108 characters, all of one byte, so 200 gives 200 - 16 - 108 = 76 letters.
        // Below 124 the count is negative and `repeat` throws.
        const text = 'x'.repeat(sealedBytes - 16 - JSON.stringify(empty).length);
        return message('result', { requestId, outcome: 'ok', data: { text } });
      },
      sourceRequest: message('source.request', {
        ...{ sessionId, requestId, action: 'health.status', args: {}, deadlineMs: 1_000 },
      }),
      sourceResult: message('source.result', { sessionId, requestId, outcome: 'ok', data: {} }),
      ack: (frames: number, bytes: number) => message('flow.ack', { frames, bytes }),
      secret: message('pair.secret', {
        ...{ invitationId, phoneInstallationId: installationId, secret: 'A'.repeat(43) },
      }),
      pending: message('pair.pending', {}),
      approved: message('pair.approved', {}),
      rejected: message('pair.rejected', { reason: 'denied' }),
      confirm: message('pair.confirm', {}),
    };
  }
}

function message(type: ApplicationMessage['type'], fields: object): ApplicationMessage {
  // The cast checks nothing: fields that do not fit the type reach the connector as they are.
  return { v: 1, type, ...fields } as ApplicationMessage;
}
