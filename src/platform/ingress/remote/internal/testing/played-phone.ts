/*
 * Plays a phone and its connector in memory, so that main can be driven without a child process.
 * What main posts is recorded and sometimes answered by itself; what the phone does travels the
 * other way, through the handler that main registered. The calls have an order: pair throws until
 * scan has stored an invitation, and request throws until connect has made a route. Without a
 * registered handler the messages to main are dropped silently.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { ConnectorToMain, MainToConnector } from '../connector/port-contract.ts';
import type { ConnectorChild } from '../fork-connector.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import { type ApplicationMessage, PROTOCOL_VERSION } from '../protocol/messages.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';

import { randomX25519KeyPair } from '../secure-session/noise-crypto.ts';
import { keyFingerprint } from '../secure-session/secure-session.ts';

const PHONE_ID = '7a2e8c3d-9b4f-4e5a-9c6d-3e4f5a6b7c8d';
const SOCKET_ID = '8b3f9d4e-ac5a-4f6b-8d7e-4f5a6b7c8d9e';
const ACCEPT_MS = 30_000;
export const LEASE_MS = 900_000;

export interface PhoneCall {
  type: string;
  action?: string;
  args?: object;
  /** Whether it has to begin soon, as what changes something does. */
  acceptBy?: boolean;
  subscriptionId?: string;
}

/** A phone together with the connector that would speak with it, both inside this process. */
export class PlayedPhone {
  /** Kept for as long as the program runs: the same phone can pair again. */
  readonly #key = randomX25519KeyPair();
  #receive: ((message: ConnectorToMain) => void) | null = null;
  /**
   * Taken from the latest config that main posted and sent back with candidates and hellos; 0
   * until the first config.
   */
  #generation = 0;
  #invitation: Pick<PairingQr, 'invitationId' | 'secret'> | null = null;
  #route: { routeId: string; sessionId: string } | null = null;
  /** All that main posted, in order. */
  #sent: MainToConnector[] = [];

  connector(): ConnectorChild {
    return {
      post: (message) => this.#take(message),
      onMessage: (handler) => {
        this.#receive = handler;
      },
      onExit() {},
      kill: () => {
        // Answers still queued by setImmediate look up the handler when they run, so after a kill
        // they go nowhere unless a new handler is registered by then.
        this.#receive = null;
      },
    };
  }

  scan(pairingText: string): void {
    // Expects the pairing text to be JSON and throws otherwise. A second scan replaces the first
    // invitation.
    this.#invitation = JSON.parse(pairingText);
  }

  /**
   * The key, the generation and the handler stay, so the phone can pair again at once under the
   * same fingerprint.
   */
  forget(): void {
    this.#invitation = null;
    this.#route = null;
    this.#sent = [];
  }

  /** Gives the fingerprint of its key. */
  pair(): string {
    if (!this.#invitation) throw new Error('[test] no pairing code is shown');
    const { invitationId, secret } = this.#invitation;
    // The route made here is not kept in #route: pairing alone opens no session, and inbox does
    // not show what main sends to this route, though sentKinds does.
    this.#receive?.({
      ...{ t: 'pair.candidate', generation: this.#generation, ...newRoute(), secret },
      ...{ routeInstallationId: PHONE_ID, claimedInstallationId: PHONE_ID },
      ...{ routeInvitationId: invitationId, claimedInvitationId: invitationId },
      phoneKey: toBase64Url(this.#key.publicKey),
    });
    return this.#fingerprint;
  }

  connect(): void {
    // Each connect gets a new route, which empties the inbox without touching the record, since
    // inbox matches on the route id.
    this.#route = newRoute();
    const phone = { phoneInstallationId: PHONE_ID, fingerprint: this.#fingerprint };
    this.#receive?.({
      t: 'session.hello',
      generation: this.#generation,
      ...this.#route,
      ...phone,
      ...PROTOCOL_VERSION,
    });
  }

  /** Gives the id of the request. */
  request({ type, action, args, acceptBy, subscriptionId }: PhoneCall): string {
    if (!this.#route) throw new Error('[test] no phone is connected');
    const { sessionId } = this.#route;
    const requestId = randomUUID();
    // Without acceptBy this value is falsy and spreading it adds no field. With it, a request made
    // at 12:00:00 has to be accepted by 12:00:30.
    const deadline = acceptBy && { acceptBy: new Date(Date.now() + ACCEPT_MS).toISOString() };
    const messages: Record<string, object> = {
      unsubscribe: { type, subscriptionId },
      subscribe: { type, requestId, action, args },
    };
    // A type other than the two above is sent as a plain request, and only that form carries the
    // session id and the deadline. An unsubscribe does not contain the request id that is
    // returned.
    const message = messages[type] ?? { type: 'request', sessionId, requestId, action, args, ...deadline };
    // JSON.stringify leaves out undefined fields, so a missing action or args does not appear in
    // the message at all.
    const plaintext = toBase64Url(Buffer.from(JSON.stringify({ v: 1, ...message })));
    this.#receive?.({ t: 'session.message', ...this.#route, plaintext });
    return requestId;
  }

  /** What the desktop has sent it since it connected. */
  inbox(): ApplicationMessage[] {
    return this.#sent.flatMap((it) =>
      it.t === 'send' && it.routeId === this.#route?.routeId ? [it.message as ApplicationMessage] : [],
    );
  }

  /** The kinds of all that was sent to any route, and the closing of routes. */
  sentKinds(): string[] {
    return this.#sent.flatMap((it) => {
      if (it.t === 'send') return [(it.message as ApplicationMessage).type];
      return it.t === 'close-route' ? [it.t] : [];
    });
  }

  get #fingerprint(): string {
    return keyFingerprint(this.#key.publicKey);
  }

  #take(message: MainToConnector): void {
    this.#sent.push(message);
    if (message.t === 'config') this.#generation = message.generation;
    const answer = answerTo(message);
    // The answer waits for a later turn of the event loop, so main's post has returned before its
    // handler is called.
    if (answer) setImmediate(() => this.#receive?.(answer));
  }
}

/**
 * Answers a config, a connect and a sent pair.approved, the last on the same route and session.
 * For other messages it gives null, and they are merely recorded.
 */
function answerTo(message: MainToConnector): ConnectorToMain | null {
  if (message.t === 'config') return { t: 'ready' };
  if (message.t === 'connect') return { t: 'relay.open', socketId: SOCKET_ID, leaseDeadline: Date.now() + LEASE_MS };
  const isApproval = message.t === 'send' && (message.message as ApplicationMessage).type === 'pair.approved';
  return isApproval ? { t: 'pair.confirmed', routeId: message.routeId, sessionId: message.sessionId } : null;
}

function newRoute(): { routeId: string; sessionId: string } {
  return { routeId: randomUUID(), sessionId: toBase64Url(randomBytes(32)) };
}
