import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { text } from 'node:stream/consumers';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { AccessService } from './access-service.ts';

const HEADER_BYTES = 20;
const MAX_FRAME_BYTES = 65_555;
const CONTROL = 3;

type End = 'desktop' | 'phone';

/** How the relay misbehaves from now on. */
export interface Faults {
  /** On its way to either end, a message takes so much longer. */
  delayMs: number;
  bytesPerSecond: number;
  /** What becomes of a frame that a phone and a desktop send each other. `count`: of the frames to that end, from 1. */
  frame(to: End, count: number): 'lose' | 'double' | 'swap' | undefined;
  /** Takes everything and answers nothing, as a connection that has died unnoticed. */
  isSilent: boolean;
  /** The desktop's connection is accepted, but never welcomed. */
  hasNoWelcome: boolean;
  /** Answers the desktop's request for a connection with this status, and with a body that never ends. */
  refusal: number | null;
}

const NO_FAULTS: Faults = {
  ...{ delayMs: 0, bytesPerSecond: Number.POSITIVE_INFINITY, frame: () => undefined },
  ...{ isSilent: false, hasNoWelcome: false, refusal: null },
};

interface Desktop {
  socketId: string;
  line: Line;
  endLease: NodeJS.Timeout;
}

interface Route {
  desktop: Desktop;
  phone: Line;
}

/** One direction of a connection, with the faults of the relay. */
class Line {
  readonly socket: WebSocket;
  readonly #relay: Relay;
  readonly #end: End;
  /** What is still on its way, in order. */
  readonly #underway: { message: Buffer | string; dueAt: number }[] = [];
  #freeAt = 0;
  #frames = 0;
  #held: Buffer | null = null;

  constructor(relay: Relay, end: End, socket: WebSocket) {
    this.#relay = relay;
    this.#end = end;
    this.socket = socket;
  }

  send(message: Buffer | string): void {
    const { delayMs, bytesPerSecond, isSilent } = this.#relay.faults;
    if (isSilent) return;
    this.#freeAt = Math.max(performance.now(), this.#freeAt) + (message.length / bytesPerSecond) * 1000;
    this.#underway.push({ message, dueAt: this.#freeAt + delayMs });
    if (this.#underway.length === 1) this.#deliver();
  }

  #deliver(): void {
    for (let next = this.#underway[0]; next; next = this.#underway[0]) {
      const wait = next.dueAt - performance.now();
      if (wait > 0) {
        setTimeout(() => this.#deliver(), wait);
        return;
      }
      this.socket.send(next.message, () => {});
      this.#underway.shift();
    }
  }

  forward(frame: Buffer): void {
    const fault = this.#relay.faults.frame(this.#end, ++this.#frames);
    if (fault === 'lose') return;
    if (fault === 'swap') {
      this.#held = frame;
      return;
    }
    this.send(frame);
    if (fault === 'double') this.send(frame);
    if (this.#held) this.send(this.#held);
    this.#held = null;
  }
}

/**
 * Joins a desktop to its phones, on a port of this computer.
 *
 * A phone connects to `/v1/phone/DESKTOP?installation=ID`, and one that pairs adds `&invitation=ID`. It gets the id of
 * its route as a text, and from then on frames like those of the desktop: a version (1), a kind (1 handshake, 2 data),
 * two zeros, the 16 bytes of the route's id, the body.
 */
export class Relay {
  readonly access: AccessService;
  faults: Faults = NO_FAULTS;
  /** What a desktop said to have received, by route. */
  readonly acks = new Map<string, { frames: number; bytes: number }>();
  readonly #server: Server;
  readonly #sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });
  readonly #desktops = new Map<string, Desktop>();
  readonly #routes = new Map<string, Route>();

  private constructor(access: AccessService) {
    this.access = access;
    this.#server = createServer((request, response) => void this.#answer(request, response));
    this.#server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head));
  }

  static async start(port = 0, access = new AccessService()): Promise<Relay> {
    const relay = new Relay(access);
    await new Promise<void>((resolve) => relay.#server.listen(port, '127.0.0.1', resolve));
    return relay;
  }

  /** As the access service. The relay itself has the same one with `ws`. */
  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  get routeIds(): string[] {
    return [...this.#routes.keys()];
  }

  misbehave(faults: Partial<Faults>): void {
    this.faults = { ...NO_FAULTS, ...faults };
  }

  /** Ends a desktop's connection: 4002 when another one replaced it, 4005 when its lease ran out. */
  dropDesktop(desktopId: string, code: number): void {
    this.#desktops.get(desktopId)?.line.socket.close(code);
  }

  /** Sends a desktop whatever is given. */
  say(desktopId: string, message: Buffer | string): void {
    this.#desktops.get(desktopId)?.line.send(message);
  }

  closeRoute(routeId: string, reason = 'closed'): void {
    const route = this.#routes.get(routeId);
    if (!this.#routes.delete(routeId) || !route) return;
    route.desktop.line.send(control(routeId, { type: 'relay.route.closed', reason }));
    route.phone.socket.close();
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const socket of this.#sockets.clients) socket.terminate();
    for (const { endLease } of this.#desktops.values()) clearTimeout(endLease);
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', url: path = '', headers } = request;
    const content = await text(request);
    const { status, body } = this.access.answer({
      ...{ method, path, authorization: headers.authorization ?? '' },
      body: content ? JSON.parse(content) : {},
    });
    response.writeHead(status, { 'content-type': 'application/json' }).end(body && JSON.stringify(body));
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { pathname, searchParams } = new URL(request.url ?? '', this.url);
    const [, version, kind, desktopId = ''] = pathname.split('/');
    const [scheme, ticket = ''] = (request.headers.authorization ?? '').split(' ');
    const isPhone = kind === 'phone' && this.#desktops.has(desktopId);
    const isDesktop = kind === 'relay' && scheme === 'Ticket' && this.access.takeTicket(ticket, desktopId);
    const status = isPhone ? null : (this.faults.refusal ?? (version === 'v1' && isDesktop ? null : 401));
    if (status !== null) {
      socket.on('error', () => {});
      socket.resume().on('end', () => socket.destroy());
      socket.write(`HTTP/1.1 ${status} Refused\r\nContent-Length: 1000000\r\n\r\nno`);
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (webSocket) => {
      webSocket.on('error', () => {});
      if (isPhone) this.#openRoute(webSocket, desktopId, searchParams);
      else this.#openDesktop(webSocket, desktopId);
    });
  }

  #openDesktop(socket: WebSocket, desktopId: string): void {
    this.dropDesktop(desktopId, 4002);
    const line = new Line(this, 'desktop', socket);
    const desktop: Desktop = { socketId: randomUUID(), line, endLease: this.#limitLease(socket) };
    this.#desktops.set(desktopId, desktop);
    const welcome = { type: 'relay.welcome', socketId: desktop.socketId, generation: 1 };
    if (!this.faults.hasNoWelcome)
      line.send(control(desktop.socketId, { ...welcome, leaseDeadline: this.#deadline() }));
    socket.on('message', (data, isBinary) => this.#fromDesktop(desktopId, desktop, data, isBinary));
    socket.on('close', () => {
      clearTimeout(desktop.endLease);
      if (this.#desktops.get(desktopId) === desktop) this.#desktops.delete(desktopId);
      for (const [routeId, route] of this.#routes) if (route.desktop === desktop) this.closeRoute(routeId);
    });
  }

  #deadline(): number {
    return Date.now() + this.access.leaseMs;
  }

  #limitLease(socket: WebSocket): NodeJS.Timeout {
    return setTimeout(() => socket.close(4005), this.access.leaseMs).unref();
  }

  #fromDesktop(desktopId: string, desktop: Desktop, data: RawData, isBinary: boolean): void {
    const message = data as Buffer;
    if (!isBinary) desktop.line.send('pong');
    else if (message[1] === CONTROL) this.#obey(desktopId, desktop, message);
    else this.#routes.get(routeOf(message))?.phone.forward(message);
  }

  #obey(desktopId: string, desktop: Desktop, message: Buffer): void {
    const order = JSON.parse(message.subarray(HEADER_BYTES).toString());
    if (order.type === 'relay.ack') this.acks.set(routeOf(message), { frames: order.frames, bytes: order.bytes });
    else if (this.access.takeTicket(order.ticket, desktopId)) {
      clearTimeout(desktop.endLease);
      desktop.endLease = this.#limitLease(desktop.line.socket);
      desktop.line.send(control(desktop.socketId, { type: 'relay.lease', leaseDeadline: this.#deadline() }));
    } else {
      desktop.line.send(control(desktop.socketId, { type: 'relay.renew.rejected', reason: 'stale_grant' }));
    }
  }

  #openRoute(socket: WebSocket, desktopId: string, query: URLSearchParams): void {
    const desktop = this.#desktops.get(desktopId)!;
    const [routeId, invitationId] = [randomUUID(), query.get('invitation')];
    const phone = new Line(this, 'phone', socket);
    this.#routes.set(routeId, { desktop, phone });
    const mode = invitationId ? { mode: 'pairing', invitationId } : { mode: 'paired' };
    const open = { type: 'relay.route.open', installationId: query.get('installation'), ...mode };
    desktop.line.send(control(routeId, open));
    phone.send(routeId);
    socket.on('message', (data, isBinary) => {
      // All routes share the desktop's connection, which ends with the first message that is no frame.
      if (isBinary && isFrameOf(routeId, data as Buffer)) desktop.line.forward(data as Buffer);
      else this.closeRoute(routeId, isBinary ? 'invalid_frame' : 'text_frame');
    });
    socket.on('close', () => this.closeRoute(routeId));
  }
}

/** What the relay itself says, of a route or of a socket. */
export function control(id: string, message: object): Buffer {
  const header = Buffer.concat([Buffer.from([1, CONTROL, 0, 0]), Buffer.from(id.replaceAll('-', ''), 'hex')]);
  return Buffer.concat([header, Buffer.from(JSON.stringify(message))]);
}

function routeOf(frame: Buffer): string {
  return frame.toString('hex', 4, HEADER_BYTES).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

function isFrameOf(routeId: string, frame: Buffer): boolean {
  const [version, kind = 0, ...reserved] = frame.subarray(0, 4);
  const hasHeader = version === 1 && kind > 0 && kind < CONTROL && reserved.every((byte) => byte === 0);
  const hasBody = frame.length > HEADER_BYTES && frame.length <= MAX_FRAME_BYTES;
  return hasHeader && hasBody && routeOf(frame) === routeId;
}
