import { hasFewValues } from '../../../shared/few-values.ts';
import type { Gate } from '../../gate.ts';
import type { Message, Port } from '../../types.ts';
import { type Packed, pack, unpack } from './wire.ts';

/*
 * How a page and main speak. Both ends stand in this file; between them texts go in order, each way.
 *
 * - Main opens a connection for each new document, and a further one when a document has fallen too far behind.
 *   With a new connection everything from before is over at both ends: calls are refused, ports close, and whoever
 *   streams is told. So no call waits for an answer that was lost, and no stream ends in silence.
 * - The page sends while it has credit. Main gives it back when it has handed a message on, not when a call is
 *   answered: nothing waits behind a call that waits. Calls that main cannot hold as well are refused.
 * - Main sends without waiting, as long as the page has not left too much untaken.
 */

export const LIMITS = {
  /** Of one message, in characters. The engine carries none of more than 100 MB. */
  text: 32 * 1024 * 1024,
  /** Values in one message of a page. Main would be held up by reading more. */
  values: 20_000,
  /** What a message costs beside its text. */
  message: 1024,
  /** What a page may have under way to main. */
  window: 1024 * 1024,
  /** Calls of one page that main works on. */
  unanswered: 128 * 1024 * 1024,
  /** What a page may leave untaken. */
  backlog: 64 * 1024 * 1024,
};

type FromPage =
  | [kind: 'call', id: number, channel: string, ...Packed]
  | [kind: 'message', channel: string, ...Packed]
  | [kind: 'port-message', port: number, ...Packed]
  | [kind: 'port-closed', port: number]
  | [kind: 'title', title: string];

type FromMain =
  | [kind: 'reply', id: number, ...Packed]
  | [kind: 'refusal', id: number]
  | [kind: 'message', channel: string, ...Packed]
  | [kind: 'port', channel: string, ...Packed, port: number]
  | [kind: 'port-message', port: number, ...Packed]
  | [kind: 'port-closed', port: number];

// ---- The page's end

interface PageRoad {
  carry(text: string): void;
  deliver(text: string): void;
  /** What was said before has been lost or has lost its answer. */
  disconnected(): void;
}

/** Its text is part of the layer's script in every page, so it uses nothing but what `PAGE_END` names. */
class PageEnd {
  readonly #road: PageRoad;
  #connection = 0;
  #isOpen = false;
  #credit = 0;
  #waiting: string[] = [];

  constructor(road: PageRoad) {
    this.#road = road;
  }

  /** Nothing is sent until main has given credit: it may have meant the document before this one. */
  connect(connection: number): void {
    const wasOpen = this.#isOpen;
    this.#connection = connection;
    this.#isOpen = false;
    this.#credit = 0;
    if (!wasOpen) return;
    this.#waiting = [];
    this.#road.disconnected();
  }

  receive(connection: number, text: string, credit: number): void {
    if (connection !== this.#connection) return;
    this.#isOpen = true;
    this.#credit += credit;
    if (text) this.#road.deliver(text);
    this.#flush();
  }

  send(text: string): void {
    this.#waiting.push(text);
    this.#flush();
  }

  #flush(): void {
    let sent = 0;
    while (this.#credit > 0 && sent < this.#waiting.length) {
      const text = this.#waiting[sent++]!;
      this.#credit -= costOf(text);
      this.#road.carry(text);
    }
    this.#waiting.splice(0, sent);
  }
}

function costOf(text: string): number {
  return text.length + LIMITS.message;
}

export const PAGE_END = `const LIMITS = ${JSON.stringify(LIMITS)};\n${costOf}\n${PageEnd}`;

// ---- Main's end

export interface MainRoad {
  /** Closed while no message of a page may be served. */
  readonly gate: Gate;
  call(channel: string, values: Message[]): unknown;
  say(channel: string, values: Message[]): void;
  retitle(title: string): void;
  /** The page has fallen too far behind. The end is to be closed, and a new connection opened. */
  overrun(): void;
}

/** Settles when the page has taken it in. */
export type Carry = (text: string, credit: number) => Promise<unknown>;

export class MainEnd {
  readonly #road: MainRoad;
  readonly #ports = new Map<number, Port>();
  #carry: Carry | null = null;
  #isClosed = false;
  /** From before the connection was open. */
  #waiting: string[] = [];
  /** What the page has sent and main has not handed on. */
  #heard: string[] = [];
  #credit = 0;
  #handedOn: number = LIMITS.window;
  #unanswered = 0;
  #backlog = 0;
  #lastPort = 0;

  constructor(road: MainRoad) {
    this.#road = road;
  }

  async open(carry: Carry): Promise<void> {
    this.#carry = carry;
    this.#backlog = 0;
    const opened = this.#tell('');
    for (const text of this.#waiting.splice(0)) this.#tell(text);
    await opened;
  }

  close(): void {
    this.#isClosed = true;
    this.#waiting = [];
    this.#heard = [];
    const ports = [...this.#ports.values()];
    this.#ports.clear();
    for (const port of ports) port.close();
  }

  /** A text that `messageText` has made. */
  send(text: string): void {
    if (this.#backlog > LIMITS.backlog) this.#road.overrun();
    else this.#tell(text);
  }

  postPort(channel: string, port: Port, values: Message[]): void {
    const id = ++this.#lastPort;
    this.#ports.set(id, port);
    this.send(textOf(['port', channel, ...pack(values), id]));
    port.on('message', (message) => {
      try {
        if (this.#ports.has(id)) this.send(textOf(['port-message', id, ...pack([message])]));
      } catch {
        port.close(); // it cannot carry what was posted
      }
    });
    port.on('close', () => {
      if (this.#ports.delete(id)) this.#tell(textOf(['port-closed', id]));
    });
    port.start();
  }

  hear(text: string): void {
    // It was meant for the connection before this one. Or the page has taken over its own process.
    if (this.#credit <= 0) return;
    this.#credit -= costOf(text);
    this.#heard.push(text);
    if (this.#heard.length === 1) void this.#handOn();
  }

  async #handOn(): Promise<void> {
    while (this.#heard.length > 0) {
      if (this.#road.gate.isClosed) {
        await this.#road.gate.passable();
        continue; // the page may be gone meanwhile
      }
      const text = this.#heard[0]!;
      this.#serve(text);
      this.#heard.shift();
      this.#handedOn += costOf(text);
      if (this.#handedOn > LIMITS.window / 2) this.#tell('');
    }
  }

  #serve(text: string): void {
    try {
      if (!hasFewValues(text, LIMITS.values)) throw new RangeError('the message has too many values');
      const told: FromPage = JSON.parse(text);
      if (told[0] === 'call') void this.#answer(told[1], told[2], unpack([told[3], told[4]]), costOf(text));
      else if (told[0] === 'message') this.#road.say(told[1], unpack([told[2], told[3]]));
      else if (told[0] === 'port-message') this.#ports.get(told[1])?.post(unpack([told[2], told[3]])[0]);
      else if (told[0] === 'port-closed') this.#closePort(told[1]);
      else if (told[0] === 'title') this.#road.retitle(String(told[1]));
    } catch {
      // What the page's own `toJSON` gives may be anything.
      const id = /^\["call",(\d+),/.exec(text)?.[1];
      if (id) this.#tell(textOf(['refusal', Number(id)]));
    }
  }

  async #answer(id: number, channel: string, values: Message[], cost: number): Promise<void> {
    let answer = textOf(['refusal', id]);
    if (this.#unanswered <= LIMITS.unanswered) {
      this.#unanswered += cost;
      try {
        const reply = textOf(['reply', id, ...pack([await this.#road.call(channel, values)])]);
        if (this.#backlog <= LIMITS.backlog) answer = reply;
      } catch {
        // It failed, or its result cannot be carried. The page learns no more than that.
      }
      this.#unanswered -= cost;
    }
    this.#tell(answer);
  }

  #closePort(id: number): void {
    const port = this.#ports.get(id);
    this.#ports.delete(id);
    port?.close();
  }

  /** An empty text only gives credit back. */
  #tell(text: string): Promise<unknown> | undefined {
    if (this.#isClosed) return;
    const cost = costOf(text);
    this.#backlog += cost;
    if (!this.#carry) {
      this.#waiting.push(text);
      return;
    }
    const credit = this.#handedOn;
    this.#handedOn = 0;
    this.#credit += credit;
    const taken = () => {
      this.#backlog -= cost;
    };
    return this.#carry(text, credit).then(taken, () => {}); // the page went away
  }
}

/** Throws when no connection could carry it. */
export function messageText(channel: string, values: Message[]): string {
  return textOf(['message', channel, ...pack(values)]);
}

function textOf(message: FromMain): string {
  const text = JSON.stringify(message);
  if (text.length > LIMITS.text) throw new RangeError('the message is too long');
  return text;
}
