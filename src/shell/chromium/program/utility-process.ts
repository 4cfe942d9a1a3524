import { pathToFileURL } from 'node:url';
import { Emitter } from '../../emitter.ts';
import type { Message, Port, UtilityParent } from '../../types.ts';
import type { UtilityWire } from './utility.ts';

// The first module of a utility process. It loads the script and hands it the way to its parent.

class ParentPort implements Port {
  readonly #id: number;
  readonly #events = new Emitter<{ message: Message; close: undefined }>();
  readonly on = this.#events.on.bind(this.#events);
  #waiting: Message[] | null = []; // null once started

  constructor(id: number) {
    this.#id = id;
  }

  post(message: Message): void {
    if (ports.has(this.#id)) send({ kind: 'port-message', port: this.#id, message });
  }
  start(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    for (const message of waiting) this.#events.emit('message', message);
  }
  close(): void {
    if (ports.has(this.#id)) send({ kind: 'port-closed', port: this.#id });
    this.end();
  }

  receive(message: Message): void {
    if (this.#waiting) this.#waiting.push(message);
    else this.#events.emit('message', message);
  }
  end(): void {
    if (ports.delete(this.#id)) this.#events.emit('close', undefined);
  }
}

/** More on its way to the parent than this, and a script that asks waits. */
const MAX_UNSENT = 32;
let unsent = 0;
let allSent = Promise.withResolvers<void>();

const ports = new Map<number, ParentPort>();
const events = new Emitter<{ message: { message: Message; ports: Port[] } }>();
const parent: UtilityParent = {
  on: events.on.bind(events),
  post: (message) => send({ kind: 'message', message, ports: [] }),
  backlog: () => (unsent > MAX_UNSENT ? allSent.promise : null),
};

process.argv.splice(1, 1); // the script sees itself as the one that was started
process.once('disconnect', () => process.exit()); // the program is gone
const script = await import(pathToFileURL(process.argv[1]!).href);
await script.default(parent);
process.on('message', receive);

function receive(wire: UtilityWire): void {
  if (wire.kind === 'port-message') {
    ports.get(wire.port)?.receive(wire.message);
  } else if (wire.kind === 'port-closed') {
    ports.get(wire.port)?.end();
  } else {
    const received = wire.ports.map((id) => new ParentPort(id));
    for (const [index, id] of wire.ports.entries()) ports.set(id, received[index]!);
    events.emit('message', { message: wire.message, ports: received });
  }
}

function send(wire: UtilityWire): void {
  unsent++;
  process.send?.(wire, () => {
    if (--unsent > 0) return;
    allSent.resolve();
    allSent = Promise.withResolvers();
  });
}
