import { on } from 'node:events';
import { WebSocket } from 'ws';
import { Flow } from './phone-flow.ts';
import { type Cipher, Handshake, type KeyPair } from './phone-noise.ts';

const ACK_DELAY_MS = 250;
const TAG_BYTES = 16;
const HEADER_BYTES = 20;
const ENVIRONMENTS = ['development', 'staging', 'production'] as const;

export const HANDSHAKE = 1;
export const DATA = 2;

/** A desktop as its pairing code describes it, and where it can be reached. */
export interface Desktop {
  environment: (typeof ENVIRONMENTS)[number];
  accountId: string;
  desktopId: string;
  /** Its lasting public key, in base64url. */
  desktopKey: string;
  relayUrl: string;
}

export interface RouteOptions {
  desktop: Desktop;
  installationId: string;
  keyPair: KeyPair;
  /** Of a phone that is not paired yet. */
  invitationId?: string;
  acknowledges?: boolean;
}

export type Message = { type: string } & Record<string, unknown>;

/** One connection to a desktop through a relay, encrypted from end to end. */
export class Route {
  readonly id: string;
  /** Why the route ended. */
  readonly ended: Promise<string>;
  acknowledges: boolean;
  readonly #options: RouteOptions;
  readonly #socket: WebSocket;
  readonly #incoming: AsyncIterator<[Buffer]>;
  readonly #flow = new Flow();
  readonly #end = Promise.withResolvers<string>();
  #ciphers: { send: Cipher; receive: Cipher } | null = null;
  #sessionId = '';
  #hasEnded = false;
  #waiting: { content: Buffer; sent: () => void; failed: (error: Error) => void }[] = [];
  #ackTimer: NodeJS.Timeout | undefined;

  private constructor(options: RouteOptions, socket: WebSocket, incoming: AsyncIterator<[Buffer]>, id: string) {
    this.#options = options;
    this.#socket = socket;
    this.#incoming = incoming;
    this.id = id;
    this.acknowledges = options.acknowledges ?? true;
    this.ended = this.#end.promise;
  }

  /** Comes back with a route on which nothing has been said yet. */
  static async open(options: RouteOptions): Promise<Route> {
    const { desktop, installationId, invitationId } = options;
    const url = new URL(`/v1/phone/${desktop.desktopId}`, desktop.relayUrl.replace(/^http/, 'ws'));
    url.searchParams.set('installation', installationId);
    if (invitationId) url.searchParams.set('invitation', invitationId);
    const socket = new WebSocket(url, { perMessageDeflate: false });
    const incoming = on(socket, 'message', { close: ['close'] }) as AsyncIterator<[Buffer]>;
    const { value, done } = await incoming.next();
    if (done) throw new Error('the relay closed the connection');
    return new Route(options, socket, incoming, value[0].toString());
  }

  get sessionId(): string {
    return this.#sessionId;
  }

  /** From here on, `receive` gets every message of the desktop but its acknowledgements. */
  async shakeHands(receive: (message: Message) => void): Promise<void> {
    const { desktop, keyPair } = this.#options;
    const handshake = new Handshake(true, prologue(this.#options, this.id), keyPair);
    this.sendFrame(HANDSHAKE, handshake.write());
    const { value, done } = await this.#incoming.next();
    if (done) throw new Error('the route ended during the handshake');
    const [kind, body] = this.#readFrame(value[0]);
    if (kind !== HANDSHAKE || handshake.read(body).length > 0) throw new Error('this is no answer to a handshake');
    if (handshake.peerKey.toString('base64url') !== desktop.desktopKey) throw new Error('this is another desktop');
    this.sendFrame(HANDSHAKE, handshake.write());
    this.#ciphers = handshake.split();
    this.#sessionId = handshake.hash.toString('base64url');
    void this.#listen(receive);
  }

  /** Waits until the desktop has room for it. */
  send(message: Message): Promise<void> {
    return new Promise((sent, failed) => {
      if (this.#hasEnded) return failed(new Error('the route has ended'));
      this.#waiting.push({ content: encode(message), sent, failed });
      this.#sendWaiting();
    });
  }

  /** Sends any content at once, whether there is room for it or not. */
  sendSealed(content: Uint8Array): void {
    const sealed = this.#ciphers!.send.seal(content);
    this.#flow.countSent(sealed.length);
    this.sendFrame(DATA, sealed);
  }

  sendFrame(kind: number, body: Uint8Array): void {
    this.sendRaw(Buffer.concat([Buffer.from([1, kind, 0, 0]), uuidBytes(this.id), body]));
  }

  sendRaw(frame: Uint8Array | string): void {
    this.#socket.send(frame, () => {}); // the end of the connection is heard of by itself
  }

  close(reason = 'the phone closed the route'): void {
    this.#hasEnded = true;
    clearTimeout(this.#ackTimer);
    this.#socket.close();
    this.#end.resolve(reason);
    for (const { failed } of this.#waiting.splice(0)) failed(new Error(reason));
  }

  async #listen(receive: (message: Message) => void): Promise<void> {
    try {
      for (let next = await this.#incoming.next(); !next.done; next = await this.#incoming.next()) {
        const [kind, body] = this.#readFrame(next.value[0]);
        if (kind !== DATA) throw new Error('a handshake on a route that has one');
        const message = JSON.parse(this.#ciphers!.receive.open(body).toString());
        if (message.v !== 1) throw new Error('a message of another format');
        this.#flow.countReceived(body.length, message.type === 'flow.ack');
        if (message.type !== 'flow.ack') receive(message);
        else if (!this.#flow.confirm(message)) throw new Error('an acknowledgement of what was never sent');
        this.#acknowledge();
        this.#sendWaiting();
      }
      this.close('the connection ended');
    } catch (error) {
      this.close(String(error));
    }
  }

  #readFrame(frame: Buffer): [kind: number, body: Buffer] {
    const head = Buffer.concat([Buffer.from([1, frame[1] ?? 0, 0, 0]), uuidBytes(this.id)]);
    if (!frame.subarray(0, HEADER_BYTES).equals(head)) throw new Error('this is no frame of the route');
    return [frame[1]!, frame.subarray(HEADER_BYTES)];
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
    if (!this.acknowledges) return;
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

/** Both ends derive their keys from it, so they only understand each other if they mean the same. */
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
