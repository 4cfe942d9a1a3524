/*
 * Routes what pages send by channel name: `call` passes a request to the one handler of its
 * channel and returns its result, `say` passes a message to every listener and returns nothing.
 * Neither awaits `gate`, which is only kept here to be shared, so whoever delivers a message must
 * await `gate.passable()` first.
 */
import { Gate } from './gate.ts';
import type { Ipc, Message, Sender, Undo } from './types.ts';

type Handler = (sender: Sender, ...values: Message[]) => unknown;

export class ShellIpc implements Ipc {
  /** Closed while no message of any page may be served. */
  readonly gate: Gate;
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  constructor(gate = new Gate()) {
    this.gate = gate;
  }

  handle(channel: string, handler: Handler): Undo {
    if (this.#handlers.has(channel)) throw new Error(`channel ${channel} already has a handler`);
    this.#handlers.set(channel, handler);
    return () => {
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  on(channel: string, listener: Handler): Undo {
    // Each registration gets a wrapper of its own: a function added twice is called twice, and an
    // undo takes out just its own entry.
    const own: Handler = (sender, ...values) => listener(sender, ...values);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(own));
    return () => void listeners.delete(own);
  }

  /** Gives or throws what the handler does. */
  call(sender: Sender, channel: string, values: Message[]): unknown {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error('the channel has no handler');
    return handler(sender, ...values);
  }

  say(sender: Sender, channel: string, values: Message[]): void {
    // Iterates over a copy, so a listener added or undone during the round does not change who
    // hears this message.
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
