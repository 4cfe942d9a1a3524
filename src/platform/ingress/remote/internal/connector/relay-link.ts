/*
 * Keeps one WebSocket connection to the relay and turns its frames into events for the owner. The
 * constructor dials; the relay's welcome then sets the socket id, without which nothing but
 * acknowledgements can be queued and no frame is sent. Incoming messages are checked and handed
 * on, after which the link pauses if the owner is behind. Timers watch over the welcome, the
 * keepalive and the rate of acknowledgements. Every ending goes through #shutDown, whose flag
 * makes later endings do nothing, so the owner hears of the end at most once.
 */
import { WebSocket } from 'ws';
import {
  decodeFrame,
  decodeRelayControl,
  type EndpointControl,
  encodeEndpointControl,
  encodeFrame,
  type FrameKind,
  MAX_FRAME_BYTES,
  type RelayControl,
  type RouteOpen,
} from '../protocol/frames.ts';
import { type ClockPort, systemClock } from './clock.ts';
import type { Totals } from './route-flow.ts';

const KEEPALIVE_MS = 30_000;
/** From dialling to the relay's welcome. */
const HANDSHAKE_TIMEOUT_MS = 15_000;
/**
 * Checked before a frame is added, so the buffer can exceed this by one frame.
 */
const MAX_BUFFERED_BYTES = 2_097_152;
/** The relay takes 40 control messages a second. */
const ACKS_PER_SECOND = 30;
const ACK_WINDOW_MS = 1_000;

/** Why the link was closed from here. */
const CLOSE = { normal: 1000, violation: 4003, keepalive: 4010, backlog: 4012 };

export interface RelayLinkEvents {
  welcome(socketId: string, leaseDeadline: number): void;
  lease(leaseDeadline: number): void;
  renewRejected(): void;
  routeOpen(routeId: string, open: RouteOpen): void;
  routeClosed(routeId: string): void;
  frame(kind: Exclude<FrameKind, 'control'>, routeId: string, body: Uint8Array): void;
  /** Unless the owner closed it. `status`: of an answer that refused the connection. */
  closed(code: number, status: number): void;
}

interface RelayLinkOptions {
  keepaliveMs?: number;
  clock?: ClockPort;
  /** While the owner is behind with what the relay sent: settles when it can take more. */
  backlog?: (() => Promise<void> | null) | undefined;
}

/** One connection to the relay. Once it has ended, it stays so. */
export class RelayLink {
  readonly #socket: WebSocket;
  readonly #events: RelayLinkEvents;
  readonly #clock: ClockPort;
  readonly #keepaliveMs: number;
  #socketId: string | null = null;
  #isDone = false;
  #lastPong: { wall: number; steady: number };
  /** The newest totals of each route that wait for their turn. */
  readonly #pendingAcks = new Map<string, Totals>();
  /**
   * The start at minus infinity makes the first flush open a new window.
   */
  #ackWindow = { start: Number.NEGATIVE_INFINITY, count: 0 };
  #cancelAcks: (() => void) | null = null;
  #cancelKeepalive = () => {};
  readonly #cancelWelcome: () => void;

  constructor(
    url: string,
    ticket: string,
    events: RelayLinkEvents,
    { keepaliveMs = KEEPALIVE_MS, clock = systemClock, backlog = () => null }: RelayLinkOptions = {},
  ) {
    this.#events = events;
    this.#clock = clock;
    this.#keepaliveMs = keepaliveMs;
    this.#lastPong = this.#times();
    // A larger message makes ws end the connection itself. With redirects off, a redirect arrives
    // as an unexpected response, and the ticket is not sent on to another address.
    this.#socket = new WebSocket(url, {
      perMessageDeflate: false,
      maxPayload: MAX_FRAME_BYTES,
      followRedirects: false,
      headers: { authorization: `Ticket ${ticket}` },
    });
    this.#socket.on('unexpected-response', (request, { statusCode = 0 }) => {
      request.destroy(); // its body may never end
      this.#finish(0, statusCode <= 599 ? statusCode : 0);
    });
    this.#socket.on('message', (data, isBinary) => this.#receive(data as Buffer, isBinary));
    // This also fires after the link has closed the socket itself, when #finish has nothing left
    // to do.
    this.#socket.on('close', (code) => this.#finish(code, 0));
    this.#socket.on('error', () => {}); // the close follows
    this.#cancelWelcome = clock.setTimer(HANDSHAKE_TIMEOUT_MS, () => this.#fail(CLOSE.keepalive));
    this.#keepAlive();
    // Registered after the listener that calls #receive, so the backlog is asked for once the
    // owner has the message.
    this.#socket.on('message', () => this.#waitFor(backlog()));
  }

  isOpen(): boolean {
    return !this.#isDone && this.#socketId !== null && this.#socket.readyState === WebSocket.OPEN;
  }

  /** `done` is called once. */
  send(kind: Exclude<FrameKind, 'control'>, routeId: string, body: Uint8Array, done: (ok: boolean) => void): void {
    // Closing here makes the next isOpen false. The owner thus hears the closed event first, and
    // then this frame gets its false.
    if (this.isOpen() && this.#socket.bufferedAmount > MAX_BUFFERED_BYTES) this.#fail(CLOSE.backlog);
    if (this.isOpen()) this.#socket.send(encodeFrame({ kind, connectionId: routeId, body }), (error) => done(!error));
    else done(false);
  }

  /** Tells the relay what came of a route. Of several reports that wait, only the newest goes out. */
  ack(routeId: string, totals: Totals): void {
    // A route that already waits keeps its place in the Map, so frequent reports do not push it
    // back.
    this.#pendingAcks.set(routeId, totals);
    this.#flushAcks();
  }

  /** False when it did not go out. */
  renew(ticket: string): boolean {
    return this.#socketId !== null && this.#sendControl(this.#socketId, { type: 'relay.renew', ticket });
  }

  /**
   * Unlike #fail, this does not tell the owner, who asked for it.
   */
  close(code = CLOSE.normal): void {
    if (this.#isDone) return;
    this.#shutDown();
    this.#closeSocket(code);
  }

  /** A phone could send faster than main reads, and fill the memory in between. */
  #waitFor(backlog: Promise<void> | null): void {
    // ws can still deliver messages it had read before the pause. They reach the owner, but do not
    // start a second wait.
    if (!backlog || this.#socket.isPaused) return;
    this.#socket.pause();
    backlog.then(() => {
      this.#lastPong = this.#times(); // it could not be heard meanwhile
      this.#socket.resume();
    });
  }

  #receive(data: Buffer, isBinary: boolean): void {
    // What was still on its way when the link ended is dropped.
    if (this.#isDone) return;
    if (isBinary) this.#receiveFrame(data);
    else if (data.toString() === 'pong') this.#lastPong = this.#times();
    else this.#fail(CLOSE.violation);
  }

  #receiveFrame(data: Buffer): void {
    const frame = readFrame(data);
    if (frame?.kind === 'control') this.#receiveControl(frame.connectionId, frame.message);
    else if (!frame || this.#socketId === null) this.#fail(CLOSE.violation);
    else this.#events.frame(frame.kind, frame.connectionId, frame.body);
  }

  #receiveControl(connectionId: string, message: RelayControl): void {
    const isFirst = this.#socketId === null;
    // The first welcome is measured by the id in its own body, later messages by the id that
    // welcome set. A second welcome matches no branch below and ends the link.
    const isOwn = connectionId === (isFirst && message.type === 'relay.welcome' ? message.socketId : this.#socketId);
    if (message.type === 'relay.welcome' && isFirst && isOwn) {
      this.#cancelWelcome();
      this.#socketId = message.socketId;
      this.#events.welcome(message.socketId, message.leaseDeadline);
    } else if (isFirst) this.#fail(CLOSE.violation);
    else if (message.type === 'relay.route.open') {
      this.#pendingAcks.delete(connectionId); // of an older route with this id
      this.#events.routeOpen(connectionId, message);
    } else if (message.type === 'relay.route.closed') {
      this.#pendingAcks.delete(connectionId);
      this.#events.routeClosed(connectionId);
    } else if (message.type === 'relay.lease' && isOwn) this.#events.lease(message.leaseDeadline);
    else if (message.type === 'relay.renew.rejected' && isOwn) this.#events.renewRejected();
    else this.#fail(CLOSE.violation);
  }

  #sendControl(connectionId: string, message: EndpointControl): boolean {
    if (!this.isOpen()) return false;
    let body: Uint8Array;
    try {
      body = encodeEndpointControl(message);
    } catch {
      // A message that cannot be encoded is not sent, and the connection stays open.
      return false;
    }
    this.#socket.send(encodeFrame({ kind: 'control', connectionId, body }), () => {});
    return true;
  }

  #flushAcks(): void {
    if (this.#isDone) return;
    const now = this.#clock.steadyMs();
    if (now - this.#ackWindow.start >= ACK_WINDOW_MS) this.#ackWindow = { start: now, count: 0 };
    for (const [routeId, totals] of this.#pendingAcks) {
      if (this.#ackWindow.count >= ACKS_PER_SECOND) break;
      this.#ackWindow.count++;
      // Deleting the current entry while iterating over a Map is allowed and skips none.
      this.#pendingAcks.delete(routeId);
      this.#sendControl(routeId, { type: 'relay.ack', ...totals });
    }
    if (this.#pendingAcks.size === 0 || this.#cancelAcks) return;
    // With a window begun at 0 and 30 reports sent, a flush at 400 ms sets the timer to 600 ms.
    // One timer serves all that wait.
    this.#cancelAcks = this.#clock.setTimer(Math.max(1, this.#ackWindow.start + ACK_WINDOW_MS - now), () => {
      this.#cancelAcks = null;
      this.#flushAcks();
    });
  }

  #keepAlive(): void {
    this.#cancelKeepalive = this.#clock.setTimer(this.#keepaliveMs, () => {
      const isOpen = this.#socket.readyState === WebSocket.OPEN;
      // With 30 s between looks the limit is 75 s, so two missed answers are tolerated and the
      // look at 90 s ends the link. A paused link is spared, as it could not hear a pong.
      if (isOpen && !this.#socket.isPaused && this.#silentMs() > 2.5 * this.#keepaliveMs) this.#fail(CLOSE.keepalive);
      else {
        if (isOpen) this.#socket.send('ping', () => {});
        this.#keepAlive();
      }
    });
  }

  /** By the clock that has run further: one of them stands still while the computer sleeps. */
  #silentMs(): number {
    const { wall, steady } = this.#times();
    return Math.max(wall - this.#lastPong.wall, steady - this.#lastPong.steady);
  }

  #times() {
    return { wall: this.#clock.wallMs(), steady: this.#clock.steadyMs() };
  }

  #fail(code: number): void {
    if (this.#isDone) return;
    // The link is marked as done before the owner is told, so a close() from within the event does
    // nothing.
    this.#shutDown();
    this.#closeSocket(code);
    this.#events.closed(code, 0);
  }

  /**
   * For endings that come from the socket, which therefore needs no closing here.
   */
  #finish(code: number, status: number): void {
    if (this.#isDone) return;
    this.#shutDown();
    this.#events.closed(code, status);
  }

  #shutDown(): void {
    this.#isDone = true;
    this.#cancelKeepalive();
    this.#cancelWelcome();
    this.#cancelAcks?.();
    this.#pendingAcks.clear();
  }

  #closeSocket(code: number): void {
    // A close code can only be sent over an open connection. One that is still being set up is
    // broken off.
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.close(code);
    else this.#socket.terminate();
  }
}

/** Null for what the relay may not send. */
function readFrame(data: Buffer) {
  try {
    const { kind, connectionId, body } = decodeFrame(data);
    if (kind !== 'control') return { kind, connectionId, body };
    // A control body that does not decode throws as well, so it ends as null like a bad frame, and
    // #receiveFrame treats both as a violation.
    return { kind, connectionId, message: decodeRelayControl(body) };
  } catch {
    return null;
  }
}
