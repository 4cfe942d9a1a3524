/*
 * Keeps one entry per route for the phone sessions that the connector process holds, and joins
 * each to a session of the dispatcher. A hello must pass the checks of generation, protocol major
 * and pairing before its entry can serve; later messages, credit and closings find the entry by
 * route. Answers leave through `post`, whose failure turns into `false` instead of an exception.
 * An entry counts only while the map still holds that very object, so callbacks left over from an
 * earlier session on the same route can neither send nor close anything.
 */
import { quietly } from '../../../../../shared/guarded.ts';
import { CONTRACT_VERSION } from '../../../../../shared/sdk/index.ts';
import type { SessionLeases } from '../companion/session-leases.ts';
import type { ClockPort } from '../connector/clock.ts';
import type { ConnectorToMain, MainToConnector } from '../connector/port-contract.ts';
import type { Dispatcher } from '../policy/dispatcher.ts';
import type { PhoneSession } from '../policy/phone-session.ts';
import type { SessionOutbox } from '../policy/subscription.ts';
import { fromBase64Url } from '../protocol/bytes.ts';
import { type ApplicationMessage, COMPANION_LIMITS, decodeMessage, PROTOCOL_VERSION } from '../protocol/messages.ts';

type Hello = Extract<ConnectorToMain, { t: 'session.hello' }>;
type RejectReason = Extract<ApplicationMessage, { type: 'session.reject' }>['reason'];

interface Owner {
  environment: string;
  accountId: string;
  desktopId: string;
}

interface BridgeDeps {
  dispatcher: Dispatcher;
  /** Throws when nobody takes it. */
  post(message: MainToConnector): void;
  generation(): number;
  /** The paired phone with this key, if there is one. */
  peerBinding(fingerprint: string): { phoneInstallationId: string; accountId: string } | null;
  owner(): Owner | null;
  leases: SessionLeases;
  clock: ClockPort;
  onChange(): void;
}

interface BridgedSession {
  routeId: string;
  sessionId: string;
  fingerprint: string;
  /** Once the dispatcher serves it. */
  session: PhoneSession | null;
  /**
   * Starts as true and is only reported through the outbox: `#reply` sends without looking at it.
   */
  hasCredit: boolean;
}

/** Joins the phones' secure sessions, which another process holds, to what main lets them do. */
export class SessionBridge {
  readonly #deps: BridgeDeps;
  /** By route. */
  readonly #sessions = new Map<string, BridgedSession>();

  constructor(deps: BridgeDeps) {
    this.#deps = deps;
  }

  /**
   * Only a hello is checked against the generation; the other three kinds must match an entry that
   * a hello has registered. Any further kind of message is ignored here.
   */
  handle(message: ConnectorToMain, generation: number): void {
    if (message.t === 'session.hello') this.#greet(message, generation);
    else if (message.t === 'session.message') this.#receive(message);
    else if (message.t === 'session.credit') this.#setCredit(message);
    else if (message.t === 'session.closed') this.#routeClosed(message);
  }

  connectedFingerprints(): Set<string> {
    const connected = [...this.#sessions.values()].filter((it) => it.session);
    return new Set(connected.map((it) => it.fingerprint));
  }

  /** The process that held them stops or is gone. */
  endAll(): void {
    const sessions = [...this.#sessions.values()];
    // Cleared before the sessions end, so whatever an ending session still sends or closes through
    // its outbox finds its entry no longer current and posts nothing.
    this.#sessions.clear();
    for (const { session } of sessions) session?.end();
    if (sessions.length > 0) this.#changed();
  }

  #greet(hello: Hello, generation: number): void {
    const { routeId, sessionId, fingerprint, phoneInstallationId, minor } = hello;
    const current = this.#deps.generation();
    // Both the generation handed in and the one written in the hello must be the present one. A
    // hello that fails this gets its route closed without a reject.
    if (generation !== current || hello.generation !== current) {
      this.#post({ t: 'close-route', routeId });
      return;
    }
    const earlier = this.#sessions.get(routeId);
    // The new hello takes over the route, so the earlier session ends without `close-route`, which
    // would close the route under the new one as well.
    if (earlier) this.#end(earlier, false);
    if (hello.major !== PROTOCOL_VERSION.major) {
      this.#reject(hello, 'upgrade_required');
      return;
    }
    const pin = this.#deps.peerBinding(fingerprint);
    const owner = this.#deps.owner();
    // For an unknown key `pin?.` gives undefined, which never equals the phone's id, so an
    // unpaired phone is refused here too and `pin.accountId` is read only when there is a pin.
    if (!owner || pin?.phoneInstallationId !== phoneInstallationId || pin.accountId !== owner.accountId) {
      this.#reject(hello, 'unauthorized');
      return;
    }
    const bridged: BridgedSession = { routeId, sessionId, fingerprint, session: null, hasCredit: true };
    // Registered before the dispatcher opens the session, because the outbox sends only for a
    // current entry: what the session sends while it opens would otherwise be dropped. A refusal
    // below takes the entry out again.
    this.#sessions.set(routeId, bridged);
    const peer = { fingerprint, phoneInstallationId, routeId, sessionId, generation: hello.generation };
    const opening = this.#deps.dispatcher.openSession(peer, minor, this.#outboxOf(bridged));
    if (!opening.ok) {
      this.#sessions.delete(routeId);
      this.#reject(hello, opening.reason);
      return;
    }
    bridged.session = opening.session;
    // The lease comes after the ready message, and not at all if that could not be posted.
    if (this.#welcome(bridged, opening.session)) this.#openLease(bridged, opening.session, hello, owner);
    this.#changed();
  }

  #welcome(bridged: BridgedSession, { minor, entries }: PhoneSession): boolean {
    return this.#reply(bridged, {
      ...{ v: 1, type: 'session.ready', protocol: { major: PROTOCOL_VERSION.major, minor } },
      ...{ desktopTime: new Date(this.#deps.clock.wallMs()).toISOString(), contractVersion: CONTRACT_VERSION, entries },
    });
  }

  /** Lets the desktop ask this phone, for as long as everything stays as it was when it came. */
  #openLease(bridged: BridgedSession, session: PhoneSession, hello: Hello, owner: Owner): void {
    const { routeId, sessionId, fingerprint, phoneInstallationId, generation } = hello;
    const { clock, leases } = this.#deps;
    // Authorization is handed over as a function, so each call judges the state of that moment. A
    // result worked out here would stay true after the phone is removed or the account changes.
    leases.open(
      { ...owner, phoneInstallationId, fingerprint, routeId, sessionId, generation, minor: session.minor },
      session.scope,
      () => this.#isAuthorized(bridged, hello, owner),
      { clock, send: (message) => this.#isCurrent(bridged) && this.#reply(bridged, message) },
    );
  }

  /**
   * Compares the present pin, generation and owner with those captured at the hello. All three
   * fields of the owner count, so the same account under another desktop id or environment does
   * not pass.
   */
  #isAuthorized(
    bridged: BridgedSession,
    { generation, phoneInstallationId, fingerprint }: Hello,
    owner: Owner,
  ): boolean {
    const [pin, now] = [this.#deps.peerBinding(fingerprint), this.#deps.owner()];
    return (
      this.#isCurrent(bridged) &&
      generation === this.#deps.generation() &&
      pin?.phoneInstallationId === phoneInstallationId &&
      pin.accountId === owner.accountId &&
      now?.environment === owner.environment &&
      now.accountId === owner.accountId &&
      now.desktopId === owner.desktopId
    );
  }

  #outboxOf(bridged: BridgedSession): SessionOutbox {
    return {
      hasCredit: () => bridged.hasCredit,
      // The session does not learn whether the message could be posted, and one from a replaced
      // entry is silently dropped.
      send: (message) => void (this.#isCurrent(bridged) && this.#reply(bridged, message)),
      close: () => this.#end(bridged, true),
    };
  }

  #receive({ routeId, sessionId, plaintext }: Extract<ConnectorToMain, { t: 'session.message' }>): void {
    const bridged = this.#find(routeId, sessionId);
    const session = bridged?.session;
    if (!bridged || !session) return;
    try {
      const message = decodeMessage(fromBase64Url(plaintext));
      if (message.type === 'request' || message.type === 'subscribe' || message.type === 'unsubscribe') {
        // The surrounding `try` covers only what is thrown at once; a later rejection needs its
        // own catch. By then the route may belong to another session, which `#end` notices.
        session.handle(message).catch(() => this.#end(bridged, true));
      } else if (
        message.type === 'source.result' &&
        session.minor >= COMPANION_LIMITS.since &&
        message.sessionId === sessionId
      ) {
        // Reached only if the negotiated minor is high enough and the id inside the message is
        // that of this session. Any other `source.result` falls through to the throw and costs the
        // phone its route.
        this.#deps.leases.receive(routeId, sessionId, message);
      } else throw new Error('not a message of a phone');
    } catch {
      this.#end(bridged, true);
    }
  }

  #setCredit({ routeId, sessionId, available }: Extract<ConnectorToMain, { t: 'session.credit' }>): void {
    const bridged = this.#find(routeId, sessionId);
    if (!bridged) return;
    // Set before the session is told, so `hasCredit()` already answers true if it sends at once.
    bridged.hasCredit = available;
    if (available) bridged.session?.creditAvailable();
  }

  #routeClosed({ routeId, sessionId }: Extract<ConnectorToMain, { t: 'session.closed' }>): void {
    const bridged = this.#sessions.get(routeId);
    // A null session id ends whatever the route holds. A given id must match, so a late closing of
    // session A leaves alone a session B that has since taken the route.
    if (bridged && (sessionId === null || sessionId === bridged.sessionId)) this.#end(bridged, false);
  }

  #find(routeId: string, sessionId: string): BridgedSession | undefined {
    const bridged = this.#sessions.get(routeId);
    return bridged?.sessionId === sessionId ? bridged : undefined;
  }

  #isCurrent(bridged: BridgedSession): boolean {
    return this.#sessions.get(bridged.routeId) === bridged;
  }

  #end(bridged: BridgedSession, closesRoute: boolean): void {
    if (!this.#isCurrent(bridged)) return;
    // Removed first: should `end()` lead back to the outbox's `close`, the guard above returns
    // instead of ending the session twice.
    this.#sessions.delete(bridged.routeId);
    bridged.session?.end();
    if (closesRoute) this.#post({ t: 'close-route', routeId: bridged.routeId });
    this.#changed();
  }

  /** Whoever shows the status must not stop the end of a session. */
  #changed(): void {
    quietly(() => this.#deps.onChange());
  }

  /** The other process closes the route after it. */
  #reject(route: Pick<Hello, 'routeId' | 'sessionId'>, reason: RejectReason): void {
    // Goes by the ids alone, since a refused hello has no entry at this point.
    this.#reply(route, { v: 1, type: 'session.reject', reason, supportedMajor: PROTOCOL_VERSION.major });
  }

  #reply({ routeId, sessionId }: Pick<Hello, 'routeId' | 'sessionId'>, message: ApplicationMessage): boolean {
    return this.#post({ t: 'send', routeId, sessionId, message });
  }

  #post(message: MainToConnector): boolean {
    try {
      this.#deps.post(message);
      return true;
    } catch {
      return false; // the process is gone, and its end will be told
    }
  }
}
