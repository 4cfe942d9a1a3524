/*
 * Plays a small TURN server for tests: it gives a client a port of its own and passes datagrams
 * between that port and the client. What clients send arrives at one shared socket, where `#hear`
 * tells channel data, notices and requests apart. Requests other than bind must be signed with a
 * password from `issue`, and change the client's entry in `#allocations`. What others send arrives
 * at the allocation's own socket and leaves through the shared one. The functions at the end read,
 * write and sign the messages.
 */
import { createHash, createHmac, randomBytes, randomInt } from 'node:crypto';
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import type { IceServer } from '../../src/shared/live-view-host.ts';

const PORT = 3478;
const REALM = 'relay';
const LIFETIME_S = 600;
/**
 * Stands in bytes 4 to 7 of the messages written here, and is what `veil` lays over addresses.
 */
const COOKIE = Buffer.from('2112a442', 'hex');
const HEADER_BYTES = 20;
/**
 * A field header of 4 bytes and the 20 bytes of an HMAC with SHA-1.
 */
const INTEGRITY_BYTES = 24;

const METHODS = { bind: 1, allocate: 3, refresh: 4, send: 6, data: 7, permit: 8, bindChannel: 9 };
/**
 * Combined with a method by `|`: allocate is 0x003 as a request, 0x103 as a success and 0x113 as a
 * refusal. As a request adds nothing, its type equals the bare method.
 */
const KINDS = { request: 0x000, notice: 0x010, success: 0x100, refusal: 0x110 };
const FIELDS = {
  ...{ username: 0x06, integrity: 0x08, error: 0x09, channel: 0x0c, lifetime: 0x0d, peer: 0x12, data: 0x13 },
  ...{ realm: 0x14, nonce: 0x15, relayed: 0x16, mapped: 0x20 },
};

type Address = Pick<RemoteInfo, 'address' | 'port'>;
type Fields = [field: number, value: Buffer][];

interface Message {
  type: number;
  id: Buffer;
  /**
   * By number. If a field comes twice, the last one counts.
   */
  fields: Map<number, Buffer>;
}

/** What one client has here: a port of its own, at which others reach it. */
interface Allocation {
  client: Address;
  socket: Socket;
  /** Addresses that it wants to hear of, without their port. */
  permitted: Set<string>;
  /** By number, with whom it speaks without a header. */
  channels: Map<number, Address>;
}

/** Relays datagrams for whoever has a name and a password, over UDP and IPv4, on an address of this computer. */
export class TurnServer {
  /** Of its own, as the port is fixed. Only Linux has more than one such address. */
  readonly host = `127.${[randomInt(1, 255), randomInt(1, 255), randomInt(1, 255)].join('.')}`;
  /** As if every password had expired. */
  isRefusing = false;
  readonly #socket = createSocket('udp4');
  readonly #passwords = new Map<string, string>();
  /**
   * By address and port of the client, as `nameOf` writes them.
   */
  readonly #allocations = new Map<string, Allocation>();

  static async start(): Promise<TurnServer> {
    const server = new TurnServer();
    server.#socket.on('message', (data, from) => server.#hear(data, from)).bind(PORT, server.host);
    await once(server.#socket, 'listening');
    return server;
  }

  /** With a name and a password that nobody had before. */
  issue(): IceServer[] {
    const [username, credential] = [randomBytes(8).toString('hex'), randomBytes(16).toString('hex')];
    this.#passwords.set(username, credential);
    return [
      { urls: [`stun:${this.host}:${PORT}`] },
      { urls: [`turn:${this.host}:${PORT}?transport=udp`], username, credential },
    ];
  }

  close(): void {
    this.#socket.close();
    for (const { socket } of this.#allocations.values()) socket.close();
  }

  #hear(data: Buffer, from: Address): void {
    const allocation = this.#allocations.get(nameOf(from));
    // Messages with a header have types below 0x4000, channels have numbers from there on, so the
    // first byte decides. Channel data is the number, the length and the data, which is cut to
    // that length because padding may follow.
    if (data[0]! >= 0x40) {
      const peer = allocation?.channels.get(data.readUInt16BE(0));
      if (peer) this.#relay(allocation!, data.subarray(4, 4 + data.readUInt16BE(2)), peer);
      return;
    }
    const message = parse(data);
    const { type, id, fields } = message;
    // A notice gets no answer, even when the peer is not permitted and its data is dropped.
    if (type === (METHODS.send | KINDS.notice)) {
      const peer = toAddress(fields.get(FIELDS.peer)!);
      if (allocation?.permitted.has(peer.address)) this.#relay(allocation, fields.get(FIELDS.data)!, peer);
      return;
    }
    // Repeats the id of the request, by which the client finds out what is answered, and goes to
    // where the request came from.
    const answer = (kind: number, answered: Fields, key?: Buffer) =>
      this.#socket.send(format(type | kind, id, answered, key), from.port, from.address);
    // Needs no password: it only tells the client from which address and port its datagram came.
    if (type === METHODS.bind) {
      answer(KINDS.success, [[FIELDS.mapped, fromAddress(from)]]);
      return;
    }
    const key = this.#keyOf(message, data);
    const refuse = (code: number) =>
      answer(KINDS.refusal, [
        [FIELDS.error, Buffer.from([0, 0, Math.floor(code / 100), code % 100])],
        [FIELDS.realm, Buffer.from(REALM)],
        [FIELDS.nonce, Buffer.from('once')],
      ]);
    // A client usually asks unsigned at first. The refusal tells it the realm, which it needs to
    // make the key and ask again.
    if (!key) refuse(401);
    else if (type === METHODS.allocate && !allocation) {
      void this.#allocate(from).then((port) => {
        const relayed = fromAddress({ address: this.host, port });
        const mapped = fromAddress(from);
        answer(KINDS.success, [[FIELDS.relayed, relayed], [FIELDS.mapped, mapped], lifetime(LIFETIME_S)], key);
      });
    } else if (!allocation) refuse(437);
    else answer(KINDS.success, this.#obey(allocation, message), key);
  }

  #obey(allocation: Allocation, { type, fields }: Message): Fields {
    const peer = fields.get(FIELDS.peer);
    // Channel requests name a peer too, so they also permit it. That is why `#hear` does not look
    // at `permitted` for channel data.
    if (peer) allocation.permitted.add(toAddress(peer).address);
    if (type === METHODS.bindChannel) {
      allocation.channels.set(fields.get(FIELDS.channel)!.readUInt16BE(0), toAddress(peer!));
    }
    if (type !== METHODS.refresh) return [];
    // A refresh that asks for 0 seconds gives the port back. Otherwise the answer is the fixed
    // lifetime, whatever was asked for.
    const isOver = fields.get(FIELDS.lifetime)?.readUInt32BE(0) === 0;
    if (isOver && this.#allocations.delete(nameOf(allocation.client))) allocation.socket.close();
    return [lifetime(isOver ? 0 : LIFETIME_S)];
  }

  /** Gives the port at which others reach the client. */
  async #allocate(client: Address): Promise<number> {
    const socket = createSocket('udp4');
    const allocation: Allocation = { client, socket, permitted: new Set(), channels: new Map() };
    this.#allocations.set(nameOf(client), allocation);
    socket.on('message', (data, from) => {
      // Compares the address alone, so a permitted peer may send from any of its ports.
      if (!allocation.permitted.has(from.address)) return;
      const fields: Fields = [
        [FIELDS.peer, fromAddress(from)],
        [FIELDS.data, data],
      ];
      // A channel belongs to address and port together. Data from another port of the same peer
      // goes out as a notice, which names the sender.
      const [channel] = [...allocation.channels].find(([, peer]) => nameOf(peer) === nameOf(from)) ?? [];
      const message = channel
        ? Buffer.concat([uint16(channel), uint16(data.length), data])
        : format(METHODS.data | KINDS.notice, randomBytes(12), fields);
      this.#socket.send(message, client.port, client.address);
    });
    // With 0 the system picks a free port, which is known only once the socket is listening.
    socket.bind(0, this.host);
    await once(socket, 'listening');
    return socket.address().port;
  }

  #relay({ socket }: Allocation, data: Buffer, { address, port }: Address): void {
    socket.send(data, port, address);
  }

  /** With which the answer is signed. Undefined for whoever has not signed with the right password. */
  #keyOf({ fields }: Message, data: Buffer): Buffer | undefined {
    // Without a name this is the text 'undefined', which no issued name equals, as those are
    // hexadecimal.
    const username = String(fields.get(FIELDS.username));
    const password = this.#passwords.get(username);
    const signature = fields.get(FIELDS.integrity);
    if (this.isRefusing || password === undefined || !signature) return undefined;
    const key = createHash('md5').update(`${username}:${REALM}:${password}`).digest();
    // What was signed ends before the header of the signature's field, which is the 4 bytes of its
    // number and its length.
    const signed = data.subarray(0, data.indexOf(signature) - 4);
    return sign(signed, key).equals(signature) ? key : undefined;
  }
}

function nameOf({ address, port }: Address): string {
  return `${address}:${port}`;
}

function lifetime(seconds: number): Fields[number] {
  // The field has four bytes. The upper two stay zero, so this holds up to 65535 seconds.
  return [FIELDS.lifetime, Buffer.concat([uint16(0), uint16(seconds)])];
}

function parse(data: Buffer): Message {
  const fields: Message['fields'] = new Map();
  for (let at = HEADER_BYTES; at < data.length; ) {
    const size = data.readUInt16BE(at + 2);
    fields.set(data.readUInt16BE(at), data.subarray(at + 4, at + 4 + size));
    // The stated size leaves out the padding: a value of 5 bytes takes 4 + 8 = 12 bytes in all.
    at += 4 + padded(size);
  }
  return { type: data.readUInt16BE(0), id: data.subarray(8, HEADER_BYTES), fields };
}

function format(type: number, id: Buffer, fields: Fields, key?: Buffer): Buffer {
  const body = Buffer.concat(
    fields.flatMap(([field, value]) => [
      ...[uint16(field), uint16(value.length), value],
      Buffer.alloc(padded(value.length) - value.length),
    ]),
  );
  const message = Buffer.concat([uint16(type), uint16(body.length), COOKIE, id, body]);
  if (!key) return message;
  const signature = sign(message, key);
  // Only now does the header count the signature as well. `sign` has already reckoned with this
  // length, on a copy.
  message.writeUInt16BE(body.length + INTEGRITY_BYTES, 2);
  return Buffer.concat([message, uint16(FIELDS.integrity), uint16(signature.length), signature]);
}

/** Of what comes before the signature, with the length that the message has up to its end. */
function sign(message: Buffer, key: Buffer): Buffer {
  const signed = Buffer.from(message);
  // A message of 36 bytes is signed with the length 36 - 20 + 24 = 40. For a received one this
  // replaces a length that may count fields after the signature.
  signed.writeUInt16BE(message.length - HEADER_BYTES + INTEGRITY_BYTES, 2);
  return createHmac('sha1', key).update(signed).digest();
}

/** Written with the cookie over it, so that nothing on the way takes it for an address that it should change. */
function fromAddress({ address, port }: Address): Buffer {
  return Buffer.concat([
    Buffer.from([0, 1]),
    veil(Buffer.concat([uint16(port), Buffer.from(address.split('.').map(Number))])),
  ]);
}

function toAddress(value: Buffer): Address {
  const plain = veil(value.subarray(2));
  return { port: plain.readUInt16BE(0), address: plain.subarray(2).join('.') };
}

function veil(value: Buffer): Buffer {
  // Doing it twice gives the value back, so it serves reading and writing. The port takes the
  // first two bytes of the cookie, the address all four from the start: port 3478, 0x0d96, becomes
  // 0x2c84.
  return value.map((byte, index) => byte ^ (index < 2 ? COOKIE[index]! : COOKIE[index - 2]!)) as Buffer;
}

function padded(size: number): number {
  // Up to the next multiple of four: 5 gives 8, while 8 and 0 stay.
  return Math.ceil(size / 4) * 4;
}

function uint16(value: number): Buffer {
  const buffer = Buffer.alloc(2);
  buffer.writeUInt16BE(value);
  return buffer;
}
