import { Gate } from '../../gate.ts';
import type { Ipc, Message, Sender, Undo } from '../../types.ts';

type Handler = (sender: Sender, ...values: Message[]) => unknown;
/** Null when the document that has sent the message is gone. */
type Who = () => Sender | null;

export class ChromiumIpc implements Ipc {
  readonly #gate: Gate;
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  constructor(gate = new Gate()) {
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
    const own: Handler = (sender, ...values) => listener(sender, ...values);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(own));
    return () => void listeners.delete(own);
  }

  /** What the handler gives, or null when the page learns of a failure and no more. */
  async answer(who: Who, channel: string, values: Message[]): Promise<{ value: Message } | null> {
    await this.#gate.passable();
    const [sender, handler] = [who(), this.#handlers.get(channel)];
    if (!sender || !handler) return null;
    try {
      return { value: await handler(sender, ...values) };
    } catch {
      return null;
    }
  }

  async say(who: Who, channel: string, values: Message[]): Promise<void> {
    await this.#gate.passable();
    const sender = who();
    if (!sender) return;
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
      try {
        listener(sender, ...values);
      } catch (error) {
        // The process-wide handler of unhandled failures gets it; the other listeners still hear.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
