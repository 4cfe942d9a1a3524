import { WebSocket } from 'ws';
import { Flow } from './phone-flow.ts';
import { type Cipher, Handshake, type KeyPair } from './phone-noise.ts';

const ANSWER_LIMIT_MS = 10_000;
const ACK_DELAY_MS = 250;
const TAG_BYTES = 16;
const HEADER_BYTES = 20;
const HANDSHAKE = 1;
const DATA = 2;
const ENVIRONMENTS = ['development', 'staging', 'production'] as const;

/** A desktop as its pairing code describes it, and where it can be reached. */
export interface DesktopAddress {
  environment: (typeof ENVIRONMENTS)[number];
  accountId: string;
  desktopId: string;
  /** Its lasting public key, in base64url. */
  desktopKey: string;
  relayUrl: string;
}

export interface RouteOptions {
  desktop: DesktopAddress;
  installationId: string;
  keyPair: KeyPair;
  /** Of a phone that is not paired yet. */
  invitationId?: string;
  /** Without acknowledgements, the desktop soon has to wait. */
  acknowledges?: boolean;
}

export type Message = { type: string } & Record<string, unknown>;

interface Waiting {
  content: Buffer;
  sent(): void;
  failed(error: Error): void;
}

/** One connection to a desktop through a relay, encrypted from end to end. */
export class Route {
  /** Why the route ended. */
  readonly ended: Promise<string>;
  readonly #options: RouteOptions;
  readonly #socket: WebSocket;
  readonly #flow = new Flow();
  readonly #end = Promise.withResolvers<string>();
  #endReason = '';
  #id = '';
  #sessionId = '';
  #ciphers: { send: Cipher; receive: Cipher } | null = null;
  /** Up to the end of the handshake, whoever waits for the next message. */
  #opening: PromiseWithResolvers<Buffer> | null = null;
  #receive: (message: Message) => void = () => {};
  #waiting: Waiting[] = [];
  #ackTimer: NodeJS.Timeout | undefined;

  private constructor(options: RouteOptions) {
    const { desktop, installationId, invitationId } = options;
    const url = new URL(`/v1/phone/${desktop.desktopId}`, desktop.relayUrl.replace(/^http/, 'ws'));
    url.searchParams.set('installation', installationId);
    if (invitationId) url.searchParams.set('invitation', invitationId);
    this.#options = options;
    this.ended = this.#end.promise;
    this.#socket = new WebSocket(url, { perMessageDeflate: false });
    this.#socket.on('message', (message: Buffer) => {
      if (this.#ciphers) this.#takeFrame(message);
      else this.#opening?.resolve(message);
    });
    this.#socket.on('error', (error) => this.close(error.message));
    this.#socket.on('close', () => this.close('the connection ended'));
  }

  /** Gives a route on which nothing has been said yet. */
  static async open(options: RouteOptions): Promise<Route> {
    const route = new Route(options);
    route.#id = (await route.#next()).toString();
    return route;
  }

  get id(): string {
    return this.#id;
  }

  /** Empty before the handshake. */
  get sessionId(): string {
    return this.#sessionId;
  }

  /** From here on, `receive` gets every message of the desktop but its acknowledgements. */
  async shakeHands(receive: (message: Message) => void): Promise<void> {
    const { desktop, keyPair } = this.#options;
    const handshake = new Handshake(true, prologue(this.#options, this.#id), keyPair);
    this.sendFrame(HANDSHAKE, handshake.write());
    try {
      const payload = handshake.read(this.#bodyOf(await this.#next(), HANDSHAKE));
      if (payload.length > 0) throw new Error('there is more in the handshake than keys');
      // Only the right desktop learns who this phone is.
      if (handshake.peerKey.toString('base64url') !== desktop.desktopKey) throw new Error('this is another desktop');
    } catch (error) {
      this.close(String(error));
      throw error;
    }
    this.sendFrame(HANDSHAKE, handshake.write());
    this.#receive = receive;
    this.#ciphers = handshake.split();
    this.#sessionId = handshake.hash.toString('base64url');
  }

  /** Waits until the desktop has room for it. */
  send(message: Message): Promise<void> {
    return new Promise((sent, failed) => {
      if (this.#endReason) return failed(new Error(this.#endReason));
      this.#waiting.push({ content: encode(message), sent, failed });
      this.#sendWaiting();
    });
  }

  /** Sends any content at once, whether there is room for it or not. */
  sendSealed(content: Uint8Array): void {
    if (!this.#ciphers) throw new Error('there was no handshake yet');
    const sealed = this.#ciphers.send.seal(content);
    this.#flow.countSent(sealed.length);
    this.sendFrame(DATA, sealed);
  }

  sendFrame(kind: number, body: Uint8Array): void {
    this.sendRaw(Buffer.concat([Buffer.from([1, kind, 0, 0]), uuidBytes(this.#id), body]));
  }

  sendRaw(message: Uint8Array | string): void {
    this.#socket.send(message, () => {}); // a connection that has ended says so by itself
  }

  close(reason = 'the phone closed the route'): void {
    if (this.#endReason) return;
    this.#endReason = reason;
    clearTimeout(this.#ackTimer);
    this.#socket.close();
    this.#end.resolve(reason);
    this.#opening?.reject(new Error(reason));
    for (const { failed } of this.#waiting.splice(0)) failed(new Error(reason));
  }

  async #next(): Promise<Buffer> {
    this.#opening = Promise.withResolvers();
    const limit = setTimeout(() => this.close('nobody answers'), ANSWER_LIMIT_MS);
    try {
      return await this.#opening.promise;
    } finally {
      clearTimeout(limit);
    }
  }

  #takeFrame(frame: Buffer): void {
    if (this.#endReason) return;
    try {
      const body = this.#bodyOf(frame, DATA);
      const message = JSON.parse(this.#ciphers!.receive.open(body).toString());
      const isAck = message.type === 'flow.ack';
      this.#flow.countReceived(body.length, isAck);
      if (!isAck) this.#receive(message);
      else if (!this.#flow.confirm(message)) throw new Error('the desktop acknowledges what was never sent');
      this.#acknowledge();
      this.#sendWaiting();
    } catch (error) {
      this.close(String(error));
    }
  }

  #bodyOf(frame: Buffer, kind: number): Buffer {
    const header = Buffer.concat([Buffer.from([1, kind, 0, 0]), uuidBytes(this.#id)]);
    if (!frame.subarray(0, HEADER_BYTES).equals(header)) throw new Error('this frame does not belong here');
    return frame.subarray(HEADER_BYTES);
  }

  #sendWaiting(): void {
    for (let first = this.#waiting[0]; first; first = this.#waiting[0]) {
      if (!this.#flow.hasRoom(first.content.length + TAG_BYTES)) return;
      this.#waiting.shift();
      this.sendSealed(first.content);
      first.sent();
    }
  }

  #acknowledge(): void {
    if (this.#options.acknowledges === false) return;
    const owed = this.#flow.ackIsOwed;
    if (owed === 'now') this.#sendAck();
    else if (owed === 'soon') this.#ackTimer ??= setTimeout(() => this.#sendAck(), ACK_DELAY_MS);
  }

  #sendAck(): void {
    clearTimeout(this.#ackTimer);
    this.#ackTimer = undefined;
    const ack = encode({ type: 'flow.ack', ...this.#flow.received });
    if (!this.#flow.hasRoom(ack.length + TAG_BYTES, true)) return; // the desktop's next message brings us back here
    this.#flow.acknowledge();
    this.sendSealed(ack);
  }
}

export function encode(message: Message): Buffer {
  return Buffer.from(JSON.stringify({ v: 1, ...message }));
}

/** What the handshake is about. Only ends that mean the same get the same keys. */
function prologue({ desktop, installationId, invitationId }: RouteOptions, routeId: string): Buffer {
  return Buffer.concat([
    Buffer.from('RemoteLink/1\0'),
    Buffer.from([ENVIRONMENTS.indexOf(desktop.environment)]),
    ...[desktop.accountId, desktop.desktopId, installationId, routeId].map(uuidBytes),
    Buffer.from([invitationId ? 1 : 0]),
    invitationId ? uuidBytes(invitationId) : Buffer.alloc(16),
  ]);
}

function uuidBytes(uuid: string): Buffer {
  return Buffer.from(uuid.replaceAll('-', ''), 'hex');
}
