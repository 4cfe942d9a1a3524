/*
 * Runs a script in a forked Node process and lets main exchange messages and ports with it. A port
 * itself stays in main; the process gets a number for it, and traffic in both directions carries
 * that number. When the process ends, its ports are closed first and then the exit is reported.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { Emitter } from '../../emitter.ts';
import type { Message, Port, UtilityProcess } from '../../types.ts';

/** What crosses the channel between main and a utility process, either way. */
export type UtilityWire =
  | { kind: 'message'; message: Message; ports: number[] }
  | { kind: 'port-message'; port: number; message: Message }
  | { kind: 'port-closed'; port: number };

/**
 * Without env the script gets an empty environment, not that of main.
 */
export function startUtility(
  script: string,
  { env = {}, args = [] }: { env?: Record<string, string>; args?: string[] } = {},
): UtilityProcess {
  return new ForkedUtility(script, env, args);
}

class ForkedUtility implements UtilityProcess {
  readonly #events = new Emitter<{ spawn: undefined; message: Message; exit: number | null }>();
  readonly on = this.#events.on.bind(this.#events);
  readonly #child: ChildProcess;
  readonly #ports = new Map<number, Port>();
  #lastPort = 0;

  constructor(script: string, env: Record<string, string>, args: string[]) {
    // The empty execArgv keeps main's own Node options from the child. Advanced serialization lets
    // typed arrays such as Uint8Array arrive as what they are.
    this.#child = fork(`${import.meta.dirname}/utility-process.ts`, [script, ...args], {
      env,
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    const kill = () => this.kill();
    process.once('exit', kill);
    const end = (code: number | null) => {
      // Otherwise every process that has ended would leave a listener behind on main.
      process.off('exit', kill);
      for (const port of this.#ports.values()) port.close();
      this.#ports.clear();
      this.#events.emit('exit', code);
    };
    this.#child.once('spawn', () => this.#events.emit('spawn', undefined));
    this.#child.on('message', (wire: UtilityWire) => this.#receive(wire));
    this.#child.once('error', () => {
      // Without a pid the process never started, and no exit event can be counted on. Other
      // errors, such as a failed kill, leave the end to 'exit'.
      if (this.#child.pid === undefined) end(null);
    });
    this.#child.once('exit', (code) => {
      // Its last messages may still be on their way.
      if (this.#child.connected) this.#child.once('disconnect', () => end(code));
      else end(code);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  post(message: Message, ports: Port[] = []): void {
    this.#send({ kind: 'message', message, ports: ports.map((port) => this.#lend(port)) });
  }

  kill(): void {
    this.#child.kill();
  }

  /** Main keeps the port's end and passes on what goes through it. */
  #lend(port: Port): number {
    const id = ++this.#lastPort;
    this.#ports.set(id, port);
    port.on('message', (message) => this.#send({ kind: 'port-message', port: id, message }));
    port.on('close', () => {
      // delete succeeds once per id, so a port that is already gone is not reported again.
      if (this.#ports.delete(id)) this.#send({ kind: 'port-closed', port: id });
    });
    // The script must know of the port before its first message comes.
    queueMicrotask(() => port.start());
    return id;
  }

  #receive(wire: UtilityWire): void {
    if (wire.kind === 'message') this.#events.emit('message', wire.message);
    else if (wire.kind === 'port-message') this.#ports.get(wire.port)?.post(wire.message);
    else this.#ports.get(wire.port)?.close();
  }

  #send(wire: UtilityWire): void {
    // After the process has gone, messages are dropped silently. The empty callback receives a
    // send error that would otherwise be emitted as an 'error' event.
    if (this.#child.connected) this.#child.send(wire, () => {}); // it may go before it has read this
  }
}
