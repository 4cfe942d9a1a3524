/*
 * Plays a utility process that runs no script. What the program posts is recorded in `posted`, and
 * a test speaks for the script with `say` and ends it with `exit`. Start and kill take effect in a
 * microtask, after the call that caused them.
 */
import { Emitter } from '../emitter.ts';
import type { Message, Port, UtilityProcess } from '../types.ts';
import { carry } from './message.ts';

/** Nothing runs: a test says and ends what the script would. */
export class MemoryUtility implements UtilityProcess {
  readonly script: string;
  readonly env: Record<string, string>;
  readonly args: string[];
  readonly posted: { message: Message; ports: Port[] }[] = [];
  readonly #events = new Emitter<{ spawn: undefined; message: Message; exit: number | null }>();
  readonly on = this.#events.on.bind(this.#events);
  pid: number | undefined;
  #hasExited = false;

  constructor(pid: number, script: string, env: Record<string, string>, args: string[]) {
    this.script = script;
    this.env = env;
    this.args = args;
    // Later than the constructor, so its caller can still listen for `spawn`. After an earlier
    // `exit` there is no `spawn`, and `pid` stays undefined.
    queueMicrotask(() => {
      if (this.#hasExited) return;
      this.pid = pid;
      this.#events.emit('spawn', undefined);
    });
  }

  post(message: Message, ports: Port[] = []): void {
    // The message is copied, but the ports are the very objects, since `exit` closes them.
    this.posted.push({ message: carry(message), ports });
  }
  kill(): void {
    queueMicrotask(() => this.exit(null));
  }

  say(message: Message): void {
    this.#events.emit('message', carry(message));
  }
  exit(code: number | null): void {
    // `kill` after an exit, or twice, raises no second `exit`.
    if (this.#hasExited) return;
    this.#hasExited = true;
    for (const port of this.posted.flatMap((it) => it.ports)) port.close();
    this.#events.emit('exit', code);
  }
}
