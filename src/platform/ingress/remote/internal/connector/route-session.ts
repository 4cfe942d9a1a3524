import { toBase64Url } from '../protocol/bytes.ts';
import type { FrameKind } from '../protocol/frames.ts';
import { type ApplicationMessage, COMPANION_LIMITS, decodeMessage, type MessageType } from '../protocol/messages.ts';
import { type KeyPair, TAG_BYTES } from '../secure-session/noise-crypto.ts';
import { buildPrologue } from '../secure-session/prologue.ts';
import { type EstablishedSession, ResponderHandshake, SessionError } from '../secure-session/secure-session.ts';
import type { ClockPort } from './clock.ts';
import type { CloseReason, ConnectorToMain } from './port-contract.ts';
import { isCrowded, RouteFlow, type Totals } from './route-flow.ts';

const HANDSHAKE_TIMEOUT_MS = 10_000;
const READY_TIMEOUT_MS = 10_000;
/** The five minutes of an invitation and some more, so that main answers first. */
const PAIRING_TIMEOUT_MS = 360_000;
const ACK_DELAY_MS = 250;
/** On a slow way, what all phones may be sent at once takes half of it. */
const PEER_ACK_TIMEOUT_MS = 60_000;
const MAX_QUEUE = { messages: 64, bytes: 1_048_576 };

type Phase = 'msg1' | 'msg3' | 'hello' | 'await-ready' | 'open' | 'pair-secret' | 'pair-wait' | 'closed';

/** What main may send in each phase. */
const FROM_MAIN: Partial<Record<Phase, readonly MessageType[]>> = {
  'await-ready': ['session.ready', 'session.reject'],
  open: ['result', 'event', 'resync', 'source.request', 'source.cancel'],
  'pair-wait': ['pair.pending', 'pair.approved', 'pair.rejected'],
};
/** After these the route ends. */
const FINAL: readonly MessageType[] = ['session.reject', 'pair.rejected'];

export interface RouteOptions {
  routeId: string;
  phoneInstallationId: string;
  identity: KeyPair;
  environment: string;
  accountId: string;
  desktopId: string;
  generation: number;
  /** The one key that a paired phone may have, or the invitation of one that wants to pair. */
  mode: { kind: 'paired'; pin: Uint8Array } | { kind: 'pairing'; invitationId: string };
}

/** What a route needs of the connector. */
export interface RouteSink {
  sendFrame(kind: Exclude<FrameKind, 'control'>, body: Uint8Array, done: (ok: boolean) => void): void;
  relayAck(totals: Totals): void;
  /** Bytes on their way to all phones. */
  aggregateOutstanding(): number;
  report(message: ConnectorToMain): void;
  /** Lets every route send what waits. */
  creditChanged(): void;
  clock: ClockPort;
}

/** The way to one phone: its handshake, its secure session and the order of what is sent. Any violation ends it. */
export class RouteSession {
  readonly #options: RouteOptions;
  readonly #sink: RouteSink;
  readonly #handshake: ResponderHandshake;
  readonly #flow = new RouteFlow();
  #phase: Phase = 'msg1';
  #session: EstablishedSession | null = null;
  /** Of the protocol, as main has agreed with the phone. */
  #minor = 0;
  /** Plain, and sealed only when they are sent: that is the order which counts. */
  #queue: Uint8Array[] = [];
  #hasFinal = false;
  #hasCredit = true;
  #cancelPhase = () => {};
  /** Whether the phone has acknowledged the newest message. It need not acknowledge a mere acknowledgement. */
  #isAcknowledged = () => true;
  #cancelPeerWait: (() => void) | null = null;
  readonly #acks: Record<'relay' | 'peer', (() => void) | null> = { relay: null, peer: null };

  constructor(options: RouteOptions, sink: RouteSink) {
    const { routeId: connectionId, identity, mode } = options;
    this.#options = options;
    this.#sink = sink;
    const invitationId = mode.kind === 'pairing' ? mode.invitationId : null;
    this.#handshake = new ResponderHandshake({
      staticKeyPair: identity,
      prologue: buildPrologue({ ...options, connectionId, mode: mode.kind, invitationId }),
      ...(mode.kind === 'paired' && { expectedRemoteStatic: mode.pin }),
      now: () => sink.clock.steadyMs(),
    });
    this.#limitPhase(HANDSHAKE_TIMEOUT_MS);
  }

  get sessionId(): string | null {
    return this.#session?.sessionId ?? null;
  }

  outstandingBytes(): number {
    return this.#phase === 'closed' ? 0 : this.#flow.outstandingBytes();
  }

  /** Of those that pair, nobody knows yet who is who. */
  isOfSamePhone({ phoneInstallationId, mode }: Pick<RouteOptions, 'phoneInstallationId' | 'mode'>): boolean {
    const { phoneInstallationId: own, mode: ownMode } = this.#options;
    return ownMode.kind === mode.kind && (mode.kind === 'pairing' || own === phoneInstallationId);
  }

  /** Whether the phone may stay under these keys of paired phones. */
  keepsPin(pins: ReadonlyMap<string, Uint8Array>): boolean {
    const { mode, phoneInstallationId } = this.#options;
    if (mode.kind === 'pairing') return true;
    const pin = pins.get(phoneInstallationId);
    return pin !== undefined && Buffer.compare(pin, mode.pin) === 0;
  }

  onFrame(kind: Exclude<FrameKind, 'control'>, body: Uint8Array): void {
    if (this.#phase === 'closed') return;
    try {
      if (kind === 'handshake') this.#shakeHands(body);
      else this.#receive(body);
    } catch (error) {
      const isPin = error instanceof SessionError && error.code === 'pin_mismatch';
      this.close(isPin ? 'pin_mismatch' : kind === 'handshake' ? 'handshake' : 'protocol');
    }
  }

  /** Takes a message from main, with the bytes that were checked. One that comes at a wrong time is dropped. */
  send(message: ApplicationMessage, plaintext: Uint8Array): void {
    if (this.#hasFinal || !FROM_MAIN[this.#phase]?.includes(message.type)) return;
    if (message.type.startsWith('source.') && !this.#isCompanion(message)) return;
    const bytes = this.#queue.reduce((sum, { length }) => sum + length, plaintext.length);
    if (this.#queue.length >= MAX_QUEUE.messages || bytes > MAX_QUEUE.bytes) {
      this.close('overflow');
      return;
    }
    this.#queue.push(plaintext);
    if (message.type === 'session.ready') {
      this.#minor = message.protocol.minor;
      this.#phase = 'open';
      this.#cancelPhase();
    }
    this.#hasFinal = FINAL.includes(message.type);
    this.pump();
  }

  /** Sends what waits, as far as there is room. */
  pump(): void {
    if (this.#isClosed() || !this.#session) return;
    for (let next = this.#queue[0]; next; next = this.#queue[0]) {
      if (!this.#flow.canSend(next.length + TAG_BYTES, this.#sink.aggregateOutstanding())) break;
      this.#queue.shift();
      if (!this.#sealAndSend(next)) return;
      this.#isAcknowledged = this.#flow.acknowledgement();
      if (!this.#cancelPeerWait) this.#awaitPeer();
    }
    if (this.#hasFinal && this.#queue.length === 0) this.close('rejected');
    else {
      this.#reportCredit();
      if (this.#flow.peerAckDue()) this.#ackPeer();
    }
  }

  close(reason: CloseReason): void {
    if (this.#isClosed()) return;
    this.#phase = 'closed';
    this.#cancelPhase();
    this.#cancelPeerWait?.();
    this.#acks.relay?.();
    this.#acks.peer?.();
    this.#queue = [];
    this.#session?.close();
    this.#sink.report({ t: 'session.closed', routeId: this.#options.routeId, sessionId: this.sessionId, reason });
  }

  /** The phase can change under every call to the outside. */
  #isClosed(): boolean {
    return this.#phase === 'closed';
  }

  #shakeHands(body: Uint8Array): void {
    if (this.#phase === 'msg1') {
      const message2 = this.#handshake.respond(body);
      this.#phase = 'msg3';
      this.#sink.sendFrame('handshake', message2, (ok) => ok || this.close('send_failed'));
    } else if (this.#phase === 'msg3') {
      this.#session = this.#handshake.finish(body);
      this.#phase = this.#options.mode.kind === 'paired' ? 'hello' : 'pair-secret';
    } else throw new Error('the handshake is over');
  }

  #receive(body: Uint8Array): void {
    if (!this.#session) throw new Error('no session yet');
    const plaintext = this.#session.open(body);
    const message = decodeMessage(plaintext);
    this.#flow.recordReceive(body.length, message.type !== 'flow.ack');
    this.#dispatch(message, plaintext);
    if (this.#isClosed()) return;
    this.#schedule('relay', this.#flow.relayAckDue(), this.#flow.relayAckPending(), () => this.#ackRelay());
    this.#schedule('peer', this.#flow.peerAckDue(), this.#flow.peerAckPending(), () => this.#ackPeer());
  }

  #dispatch(message: ApplicationMessage, plaintext: Uint8Array): void {
    const { generation, routeId, phoneInstallationId, mode } = this.#options;
    const session = this.#session!;
    const route = { routeId, sessionId: session.sessionId };
    const { report } = this.#sink;
    if (message.type === 'flow.ack') {
      if (this.#flow.applyPeerAck(message)) this.#sink.creditChanged();
      else this.close('flow');
    } else if (this.#phase === 'hello' && message.type === 'session.hello') {
      this.#enter('await-ready', READY_TIMEOUT_MS);
      const { major, minor } = message.protocol;
      const { remoteFingerprint: fingerprint } = session;
      report({ t: 'session.hello', generation, ...route, phoneInstallationId, fingerprint, major, minor });
    } else if (this.#phase === 'open' && this.#isForMain(message)) {
      report({ t: 'session.message', ...route, plaintext: toBase64Url(plaintext) });
    } else if (this.#phase === 'pair-secret' && message.type === 'pair.secret' && mode.kind === 'pairing') {
      this.#enter('pair-wait', PAIRING_TIMEOUT_MS);
      report({
        ...{ t: 'pair.candidate', generation, ...route },
        ...{ routeInstallationId: phoneInstallationId, routeInvitationId: mode.invitationId },
        ...{ claimedInstallationId: message.phoneInstallationId, claimedInvitationId: message.invitationId },
        ...{ phoneKey: toBase64Url(session.remoteStaticKey), secret: message.secret },
      });
    } else if (this.#phase === 'pair-wait' && message.type === 'pair.confirm') {
      report({ t: 'pair.confirmed', ...route });
    } else throw new Error('not in this phase');
  }

  #isForMain(message: ApplicationMessage): boolean {
    if (message.type === 'source.result') return this.#isCompanion(message);
    return ['request', 'subscribe', 'unsubscribe'].includes(message.type);
  }

  /** What the desktop asks of a phone, and its answers, belong to one session. */
  #isCompanion(message: ApplicationMessage): boolean {
    return this.#minor >= COMPANION_LIMITS.since && 'sessionId' in message && message.sessionId === this.sessionId;
  }

  #enter(phase: Phase, limitMs: number): void {
    this.#phase = phase;
    this.#limitPhase(limitMs);
  }

  #limitPhase(ms: number): void {
    this.#cancelPhase();
    this.#cancelPhase = this.#sink.clock.setTimer(ms, () => this.close('timeout'));
  }

  /**
   * A phone that acknowledges nothing keeps its part of the room that all phones share. It may, as long as there is
   * enough: it can be asleep, or owe nothing yet for the little that it got.
   */
  #awaitPeer(): void {
    const isAcknowledged = this.#isAcknowledged;
    this.#cancelPeerWait = this.#sink.clock.setTimer(PEER_ACK_TIMEOUT_MS, () => {
      this.#cancelPeerWait = null;
      if (!isAcknowledged() && isCrowded(this.#sink.aggregateOutstanding())) this.close('timeout');
      else if (!this.#isAcknowledged()) this.#awaitPeer();
    });
  }

  /** False when that ended the route. */
  #sealAndSend(plaintext: Uint8Array): boolean {
    const session = this.#session!;
    if (session.needsRollover()) this.close('rollover');
    else {
      try {
        const sealed = session.seal(plaintext);
        this.#flow.recordSend(sealed.length);
        this.#sink.sendFrame('data', sealed, (ok) => ok || this.close('send_failed'));
      } catch {
        this.close('protocol');
      }
    }
    return !this.#isClosed();
  }

  /** An acknowledgement waits a little for others, unless it is due. */
  #schedule(to: 'relay' | 'peer', isDue: boolean, isPending: boolean, ack: () => void): void {
    if (isDue) ack();
    else if (isPending) this.#acks[to] ??= this.#sink.clock.setTimer(ACK_DELAY_MS, ack);
  }

  #ackRelay(): void {
    this.#acks.relay?.();
    this.#acks.relay = null;
    if (!this.#isClosed() && this.#flow.relayAckPending()) this.#sink.relayAck(this.#flow.takeRelayAck());
  }

  /** It goes ahead of what waits. */
  #ackPeer(): void {
    this.#acks.peer?.();
    this.#acks.peer = null;
    if (this.#isClosed()) return;
    const plaintext = Buffer.from(JSON.stringify({ v: 1, type: 'flow.ack', ...this.#flow.receivedTotals() }));
    if (!this.#flow.canSend(plaintext.length + TAG_BYTES, this.#sink.aggregateOutstanding(), true)) return;
    this.#flow.markPeerAcked();
    this.#sealAndSend(plaintext);
  }

  #reportCredit(): void {
    const hasRoom = this.#flow.canSend(1 + TAG_BYTES, this.#sink.aggregateOutstanding());
    const available = this.#queue.length === 0 && hasRoom;
    if (this.#phase !== 'open' || available === this.#hasCredit) return;
    this.#hasCredit = available;
    this.#sink.report({ t: 'session.credit', routeId: this.#options.routeId, sessionId: this.sessionId!, available });
  }
}
