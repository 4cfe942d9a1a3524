/*
 * Routes messages by channel name, with the waiting built in: `invoke` and `say` both hold until
 * the gate is open, and only then look up who is to hear. Values pass through `carry` on the way
 * in, and the result of a handler on the way back.
 */
import type { Gate } from '../gate.ts';
import type { Ipc, Message, Sender, Undo } from '../types.ts';
import { carry } from './message.ts';

type Handler = (sender: Sender, ...values: Message[]) => unknown;

export class MemoryIpc implements Ipc {
  readonly #gate: Gate;
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  constructor(gate: Gate) {
    this.#gate = gate;
  }

  handle(channel: string, handler: Handler): Undo {
    if (this.#handlers.has(channel)) throw new Error(`channel ${channel} already has a handler`);
    this.#handlers.set(channel, handler);
    return () => {
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  on(channel: string, listener: Handler): Undo {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  async invoke(sender: Sender, channel: string, values: Message[]): Promise<unknown> {
    await this.#gate.passable();
    // Looked up after the wait, so a handler registered or undone while the gate was closed
    // counts.
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error('request failed');
    try {
      // The await belongs inside the try: without it, the rejection of an async handler would not
      // be caught here.
      return carry(await handler(sender, ...values.map(carry)));
    } catch {
      throw new Error('request failed'); // a page learns no more
    }
  }

  async say(sender: Sender, channel: string, values: Message[]): Promise<void> {
    await this.#gate.passable();
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) listener(sender, ...values.map(carry));
  }
}
