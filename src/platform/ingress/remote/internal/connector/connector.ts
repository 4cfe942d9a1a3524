/*
 * Turns messages from main into actions on one relay link and a map of route sessions, and reports
 * back what becomes of them. A configuration must come first, and a connect then opens a link
 * whose events admit routes, feed them frames and end them. The routes meet in a shared sink: it
 * sends through the current link, adds up the unacknowledged bytes of all and lets them go on when
 * room appears. Routes leave the map through their own report of a closed session, so closing one
 * also changes the map.
 */
import { fromBase64Url } from '../protocol/bytes.ts';
import type { RouteOpen } from '../protocol/frames.ts';
import { type ApplicationMessage, decodeMessage } from '../protocol/messages.ts';
import { type KeyPair, x25519KeyPair } from '../secure-session/noise-crypto.ts';
import { type ClockPort, systemClock } from './clock.ts';
import { type ConnectorToMain, type MainToConnector, parseMainToConnector } from './port-contract.ts';
import { RelayLink, type RelayLinkEvents } from './relay-link.ts';
import { type RouteOptions, RouteSession, type RouteSink } from './route-session.ts';

/** A phone needs one. With many more, and their streams, it would slow the whole program down. */
const MAX_ROUTES_PER_PHONE = 8;

type Config = Extract<MainToConnector, { t: 'config' }> & { identity: KeyPair };
type Link = Pick<RelayLink, 'send' | 'ack' | 'renew' | 'close'>;

interface ConnectorOptions {
  post(message: ConnectorToMain): void;
  /** While main has not taken what was posted: settles when it has. */
  backlog?(): Promise<void> | null;
  clock?: ClockPort;
  openLink?(url: string, ticket: string, events: RelayLinkEvents): Link;
}

/** Holds the connection to the relay and a session for each phone. Main decides everything, and hears only codes. */
export class Connector {
  readonly #post: (message: ConnectorToMain) => void;
  readonly #clock: ClockPort;
  readonly #openLink: NonNullable<ConnectorOptions['openLink']>;
  #config: Config | null = null;
  /** The keys of paired phones, by their installation. */
  #pins: ReadonlyMap<string, Uint8Array> = new Map();
  /**
   * No timer clears it when it expires; the time is compared when a phone comes.
   */
  #invitation: { invitationId: string; expiresAt: number } | null = null;
  #link: Link | null = null;
  /** What an older link tells no longer counts. */
  #linkNumber = 0;
  readonly #routes = new Map<string, RouteSession>();

  constructor({ post, backlog, clock = systemClock, openLink }: ConnectorOptions) {
    this.#post = post;
    this.#clock = clock;
    this.#openLink = openLink ?? ((url, ticket, events) => new RelayLink(url, ticket, events, { clock, backlog }));
  }

  receive(data: unknown): void {
    const message = parseMainToConnector(data);
    if (message) this.#act(message);
    else this.#fault('invalid_message');
  }

  #act(message: MainToConnector): void {
    if (message.t === 'config') this.#configure(message);
    else if (message.t === 'pins') this.#setPins(message.pins);
    else if (message.t === 'invitation') this.#invitation = message;
    else if (message.t === 'invitation-clear') this.#invitation = null;
    else if (message.t === 'connect') this.#connect(message.ticket);
    else if (message.t === 'renew') this.#link?.renew(message.ticket);
    else if (message.t === 'disconnect') this.#dropLink();
    else if (message.t === 'send') this.#send(message);
    else this.#routes.get(message.routeId)?.close('closed_by_main');
  }

  #fault(code: 'invalid_message' | 'invalid_config'): void {
    this.#post({ t: 'fault', code });
  }

  #configure(config: Extract<MainToConnector, { t: 'config' }>): void {
    try {
      // Thrown for the catch below, so a second configuration gives the same fault as a bad key
      // and the first one stays.
      if (this.#config) throw new Error('there is one already');
      this.#config = { ...config, identity: x25519KeyPair(fromBase64Url(config.identityKey, 32)) };
    } catch {
      this.#fault('invalid_config');
      return;
    }
    this.#post({ t: 'ready' });
  }

  #setPins(pins: Extract<MainToConnector, { t: 'pins' }>['pins']): void {
    try {
      // The new map is complete before it is assigned. A key that is not 32 bytes throws first and
      // leaves the old pins, and the routes that rest on them, as they were.
      this.#pins = new Map(pins.map((pin) => [pin.phoneInstallationId, fromBase64Url(pin.publicKey, 32)]));
    } catch {
      this.#fault('invalid_message');
      return;
    }
    // Also ends routes whose phone is still listed but no longer suits its pin. Works on a copy,
    // as closing deletes from the map.
    for (const route of [...this.#routes.values()]) if (!route.keepsPin(this.#pins)) route.close('closed_by_main');
  }

  #connect(ticket: string): void {
    if (!this.#config) {
      this.#fault('invalid_config');
      return;
    }
    // Must come before the events are made: it raises the link number, and events that carry an
    // older number are ignored.
    this.#dropLink();
    const { relayUrl, desktopId } = this.#config;
    const events = this.#linkEvents(this.#linkNumber);
    try {
      this.#link = this.#openLink(`${relayUrl}/v1/relay/${desktopId}`, ticket, events);
    } catch {
      events.closed(0, 0); // this address, or a header with this ticket, cannot be
    }
  }

  #dropLink(): void {
    const link = this.#link;
    // Forgotten before it is closed, so whatever the link tells while closing has an old number
    // and main hears no 'relay.closed' for an end it asked for.
    this.#forgetLink();
    link?.close();
  }

  #forgetLink(): void {
    this.#linkNumber++;
    this.#link = null;
    // The link is already null here, so a frame that a route tries to send while closing is
    // refused at once.
    for (const route of [...this.#routes.values()]) route.close('relay_closed');
  }

  #send({ routeId, sessionId, message }: Extract<MainToConnector, { t: 'send' }>): void {
    const route = this.#routes.get(routeId);
    // An unknown route gives undefined and stops here too. This comes before the message is read,
    // so a late one causes no fault even if it is malformed.
    if (route?.sessionId !== sessionId) return; // it has ended meanwhile
    let plaintext: Buffer;
    let decoded: ApplicationMessage;
    try {
      // JSON.stringify gives undefined for undefined, and a bigint makes it throw. The empty text
      // in its place cannot be decoded, so both end as 'invalid_message'.
      plaintext = Buffer.from(JSON.stringify(message) ?? '');
      decoded = decodeMessage(plaintext);
    } catch {
      this.#fault('invalid_message');
      return;
    }
    route.send(decoded, plaintext);
  }

  #linkEvents(number: number): RelayLinkEvents {
    const ifCurrent =
      <Args extends unknown[]>(event: (...args: Args) => void) =>
      (...args: Args) => {
        // A link opened at number 1 is heard until the next connect makes the number 2; from then
        // on its events do nothing.
        if (number === this.#linkNumber) event(...args);
      };
    return {
      welcome: ifCurrent((socketId, leaseDeadline) => this.#post({ t: 'relay.open', socketId, leaseDeadline })),
      lease: ifCurrent((leaseDeadline) => this.#post({ t: 'relay.lease', leaseDeadline })),
      renewRejected: ifCurrent(() => this.#post({ t: 'relay.renew-rejected' })),
      routeOpen: ifCurrent((routeId, open) => this.#admit(routeId, open)),
      routeClosed: ifCurrent((routeId) => this.#routes.get(routeId)?.close('relay_closed')),
      frame: ifCurrent((kind, routeId, body) => this.#routes.get(routeId)?.onFrame(kind, body)),
      closed: ifCurrent((code, status) => {
        // First the routes, then the link: main hears the end of each session before
        // 'relay.closed'. The raised number also drops a second close event.
        this.#forgetLink();
        this.#post({ t: 'relay.closed', code, status });
      }),
    };
  }

  /** Of a phone that nobody knows, nothing is answered. */
  #admit(routeId: string, open: RouteOpen): void {
    // Comes before the phone is looked up, because the relay has given this id to another route
    // even if that one is refused.
    this.#routes.get(routeId)?.close('replaced');
    const mode = this.#modeFor(open);
    if (!this.#config || !mode) return;
    const { identity, environment, accountId, desktopId, generation } = this.#config;
    const options = { routeId, phoneInstallationId: open.installationId, identity, mode };
    const siblings = [...this.#routes.values()].filter((route) => route.isOfSamePhone(options));
    // A Map keeps the order of insertion, so the first sibling is the oldest. With eight routes
    // open, the ninth ends that one and the count stays at eight.
    if (siblings.length >= MAX_ROUTES_PER_PHONE) siblings[0]!.close('replaced');
    try {
      const session = new RouteSession(
        { ...options, environment, accountId, desktopId, generation },
        this.#sinkOf(routeId),
      );
      // Reached only when the session could be built; a throw above leaves no entry for the route.
      this.#routes.set(routeId, session);
    } catch {
      // What the relay said of the route cannot be bound into a session.
    }
  }

  #modeFor(open: RouteOpen): RouteOptions['mode'] | null {
    if (open.mode === 'paired') {
      const pin = this.#pins.get(open.installationId);
      return pin ? { kind: 'paired', pin } : null;
    }
    const { invitationId } = open;
    const isInvited =
      this.#invitation?.invitationId === invitationId && this.#clock.wallMs() < this.#invitation.expiresAt;
    // Expiry is exclusive: at exactly expiresAt the invitation no longer holds.
    return isInvited ? { kind: 'pairing', invitationId } : null;
  }

  #sinkOf(routeId: string): RouteSink {
    const pumpAll = () => {
      for (const route of [...this.#routes.values()]) route.pump();
    };
    return {
      // Without a link the sender is told of the failure at once, so no frame is left waiting for
      // an outcome.
      sendFrame: (kind, body, done) => (this.#link ? this.#link.send(kind, routeId, body, done) : done(false)),
      relayAck: (totals) => this.#link?.ack(routeId, totals),
      // Counts every route, the asking one included, since they all draw on the same room.
      aggregateOutstanding: () => this.#routes.values().reduce((sum, route) => sum + route.outstandingBytes(), 0),
      report: (message) => {
        if (message.t === 'session.closed') {
          // Deleted before main is told, so a message that main sends in reply no longer finds the
          // ended route.
          this.#routes.delete(routeId);
          // The others have its room, but only once all that ends with it has ended: perhaps they too, or the link.
          this.#clock.setTimer(0, pumpAll);
        }
        this.#post(message);
      },
      creditChanged: pumpAll,
      clock: this.#clock,
    };
  }
}
