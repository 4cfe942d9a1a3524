import { createSocket } from 'node:dgram';
import { once } from 'node:events';

/** The only way on which a phone and a desktop reach each other without help, until it breaks. */
export class DirectWay implements Disposable {
  readonly #socket = createSocket('udp4');
  #desktopPort = 0;
  #phonePort = 0;
  #isBroken = false;

  static async open(): Promise<DirectWay> {
    const way = new DirectWay();
    way.#socket.on('message', (data, { port }) => way.#pass(data, port)).bind(0, '127.0.0.1');
    await once(way.#socket, 'listening');
    return way;
  }

  /** What a phone offers, without its addresses. */
  offer(sdp: string): string {
    return sdp.replace(/^a=candidate.*\r\n/gm, '');
  }

  /** What a desktop answers, with this way as its only address. */
  answer(sdp: string): string {
    this.#desktopPort = Number(/^a=candidate.* (\d+) typ host/m.exec(sdp)?.[1]);
    return `${this.offer(sdp)}a=candidate:1 1 udp 1 127.0.0.1 ${this.#socket.address().port} typ host\r\n`;
  }

  break(): void {
    this.#isBroken = true;
  }

  [Symbol.dispose](): void {
    this.#socket.close();
  }

  #pass(data: Buffer, from: number): void {
    const isFromPhone = from !== this.#desktopPort;
    if (isFromPhone) this.#phonePort = from;
    if (!this.#isBroken) this.#socket.send(data, isFromPhone ? this.#desktopPort : this.#phonePort, '127.0.0.1');
  }
}
