import type { Readable, Writable } from 'node:stream';
import type { Undo } from '../../types.ts';
import type { Protocol, ProtocolEvent, Send } from '../contract.ts';

/** A picture of a large page takes some ten megabytes; nothing honest comes near this. */
const MESSAGE_LIMIT_BYTES = 256 * 1024 * 1024;

/** The engine refused a command. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
  /** In the engine's own words. */
  readonly reason: string;
  readonly code: number | undefined;
  constructor(method: string, reason: string, code?: number) {
    super(`${method}: ${reason}`);
    this.reason = reason;
    this.code = code;
  }
}

/** The document in which a script was to run has been left. */
export class DocumentGoneError extends ProtocolError {}

interface Pending {
  method: string;
  sessionId: string | undefined;
  asText: boolean;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

type Listener = (event: ProtocolEvent) => void;

interface Incoming {
  id?: number;
  method?: string;
  params?: unknown;
  sessionId?: string;
  result?: unknown;
  error?: { message: string; code?: number };
}

/** Messages on the pipe are JSON texts, each ended by a zero byte. */
export class PipeProtocol implements Protocol {
  readonly #output: Writable;
  readonly #pending = new Map<number, Pending>();
  readonly #listeners = new Map<string | undefined, Set<Listener>>();
  readonly #messageLimit: number;
  readonly #closeListeners = new Set<() => void>();
  #isClosed = false;
  #lastId = 0;
  #parts: Buffer[] = [];
  #size = 0;

  constructor(input: Readable, output: Writable, messageLimit = MESSAGE_LIMIT_BYTES) {
    this.#output = output;
    this.#messageLimit = messageLimit;
    input.on('data', (data: Buffer) => this.#read(data));
    for (const stream of [input, output]) {
      stream.on('error', () => this.close());
      stream.on('close', () => this.close());
    }
    input.on('end', () => this.close());
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  send: Protocol['send'] = (method, ...[params, sessionId]) => this.relay(method, params, sessionId);

  // biome-ignore lint/suspicious/noExplicitAny: what the engine answers is taken as the protocol describes it
  relay(method: string, params: object = {}, sessionId?: string, asText = false): Promise<any> {
    if (this.#isClosed) return Promise.reject(new ProtocolError(method, 'the engine is gone'));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, asText, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  listen(sessionId: string | undefined, listener: Listener): Undo {
    let listeners = this.#listeners.get(sessionId);
    if (!listeners) {
      listeners = new Set();
      this.#listeners.set(sessionId, listeners);
    }
    const own: Listener = (event) => listener(event); // the same function may listen twice
    listeners.add(own);
    return () => {
      listeners.delete(own);
      if (listeners.size === 0 && this.#listeners.get(sessionId) === listeners) this.#listeners.delete(sessionId);
    };
  }

  onClose(listener: () => void): Undo {
    const own = () => listener();
    if (this.#isClosed) queueMicrotask(own);
    else this.#closeListeners.add(own);
    return () => this.#closeListeners.delete(own);
  }

  /** Lets go of the pipe, which also ends the engine. */
  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#parts = [];
    this.#output.destroy();
    this.#rejectPending(() => true, 'the engine is gone');
    this.#listeners.clear();
    for (const listener of this.#closeListeners) queueMicrotask(listener);
    this.#closeListeners.clear();
  }

  #read(data: Buffer): void {
    let start = 0;
    while (!this.#isClosed) {
      const end = data.indexOf(0, start);
      this.#collect(data.subarray(start, end < 0 ? undefined : end));
      if (end < 0) return;
      const parts = this.#parts;
      const isTooLong = this.#size > this.#messageLimit;
      this.#parts = [];
      this.#size = 0;
      start = end + 1;
      this.#receive(parts, isTooLong);
    }
  }

  #collect(part: Buffer): void {
    if (part.length === 0) return; // the first part has to name the command
    this.#size += part.length;
    if (this.#size <= this.#messageLimit) this.#parts.push(part);
    // Of a message that is too long only its begin stays, which names the command it answers.
    else this.#parts = [Buffer.from((this.#parts[0] ?? part).subarray(0, 40))];
  }

  #receive(parts: Buffer[], isTooLong: boolean): void {
    const head = parts[0]?.toString('latin1', 0, 40) ?? '';
    const id = Number(/^\{"id":(\d+)/.exec(head)?.[1]);
    if (!isTooLong && this.#pending.get(id)?.asText && head.startsWith(`{"id":${id},"result":`)) {
      this.#settle({ id, result: { text: parts.map(withOwnMemory) } });
      return;
    }
    let message: Incoming;
    try {
      if (isTooLong) throw new RangeError('too long');
      message = JSON.parse(Buffer.concat(parts).toString());
    } catch {
      this.#settle({ id, error: { message: 'its answer cannot be read' } });
      return;
    }
    if (message.id !== undefined) this.#settle(message);
    else if (message.method) this.#report(message as ProtocolEvent, message.sessionId);
  }

  #settle({ id, result, error }: Incoming): void {
    const pending = this.#pending.get(id ?? 0);
    if (!pending) return;
    this.#pending.delete(id ?? 0);
    if (error) pending.reject(refusal(pending.method, error.message, error.code));
    else pending.resolve(result);
  }

  #report(event: ProtocolEvent, sessionId: string | undefined): void {
    for (const listener of [...(this.#listeners.get(sessionId) ?? [])]) {
      try {
        listener(event);
      } catch (error) {
        // A fault of one listener is reported as uncaught, but takes no message from the others.
        process.nextTick(() => {
          throw error;
        });
      }
    }
    if (event.method === 'Target.detachedFromTarget') {
      const gone = event.params.sessionId;
      this.#listeners.delete(gone);
      this.#rejectPending((pending) => pending.sessionId === gone, 'the page is gone');
    }
  }

  #rejectPending(matches: (pending: Pending) => boolean, reason: string): void {
    for (const [id, pending] of this.#pending) {
      if (!matches(pending)) continue;
      this.#pending.delete(id);
      pending.reject(new ProtocolError(pending.method, reason));
    }
  }
}

/** The engine tells most of its reasons in words only. Those that matter to the program get a class here. */
function refusal(method: string, reason: string, code?: number): ProtocolError {
  const Reason = reason.startsWith('Cannot find context') ? DocumentGoneError : ProtocolError;
  return new Reason(method, reason, code);
}

export function sessionSender(protocol: Protocol, sessionId: string): Send {
  return (method, ...[params]) => protocol.relay(method, params, sessionId) as Promise<never>;
}

/** Other messages may have come in the same piece. */
function withOwnMemory(part: Buffer): Uint8Array {
  return part.length === part.buffer.byteLength ? part : new Uint8Array(part);
}
