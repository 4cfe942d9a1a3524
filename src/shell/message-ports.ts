import { Emitter } from './emitter.ts';
import type { Message, Port } from './types.ts';

/** Two ends: what one posts, the other hears. An end that a page or a process was given stays here and is passed on. */
export function createChannel(): [ChannelPort, ChannelPort] {
  const [one, other] = [new ChannelPort(), new ChannelPort()];
  one.connect(other);
  other.connect(one);
  return [one, other];
}

class ChannelPort implements Port {
  readonly #events = new Emitter<{ message: Message; close: undefined }>();
  readonly on = this.#events.on.bind(this.#events);
  #other: ChannelPort | null = null;
  /** What came before the start; null afterwards. */
  #waiting: Message[] | null = [];
  #isClosed = false;

  connect(other: ChannelPort): void {
    this.#other = other;
  }

  post(message: Message): void {
    // A copy, as if it had crossed a border at once. The other end may hear it much later.
    if (this.#other) this.#other.#receive(structuredClone(message));
  }

  start(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    for (const message of waiting) this.#deliver(message);
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#other?.close();
    this.#other = null;
    queueMicrotask(() => this.#events.emit('close', undefined));
  }

  #receive(message: Message): void {
    if (this.#waiting) this.#waiting.push(message);
    else this.#deliver(message);
  }

  /** Never within the call that posted. */
  #deliver(message: Message): void {
    queueMicrotask(() => this.#events.emit('message', message));
  }
}
