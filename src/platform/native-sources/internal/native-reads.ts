import { EntryError, type Invocation } from '../../registry/index.ts';
import type { NativeReadOperation } from './native-source.ts';

const LIMIT_MS = 15_000;
const POLL_MS = 25;
const MAX_INPUT_BYTES = 8_192;
const MAX_RESULT_BYTES = 1024 * 1024;

export interface NativeReadBinding {
  operation: NativeReadOperation;
  /** Whether what admitted the read still holds. */
  isCurrent(): boolean;
  /** Looks at the system's permission again. */
  recheck(): void;
}

/** The gate of all native reads: one at a time, and only while everything that admitted it lasts. */
export class NativeReads {
  readonly #onChange: (listener: () => void) => () => void;
  readonly #limitMs: number;
  readonly #closing = new AbortController();
  #isRunning = false;

  constructor(onChange: (listener: () => void) => () => void, limitMs = LIMIT_MS) {
    this.#onChange = onChange;
    this.#limitMs = limitMs;
  }

  async read(
    { operation, isCurrent, recheck }: NativeReadBinding,
    input: unknown,
    invocation: Invocation,
  ): Promise<unknown> {
    const isValid = () =>
      !this.#closing.signal.aborted && !invocation.signal.aborted && invocation.isLive() && isCurrent();
    const requireValid = () => {
      if (!isValid()) throw new EntryError('unavailable', 'Native read stopped or source changed.');
    };
    requireValid();
    const copy = copyOfInput(input);
    requireValid();
    if (this.#isRunning) throw new EntryError('rate_limited', 'A native read is still active.');

    const stop = new AbortController();
    const signal = AbortSignal.any([stop.signal, invocation.signal, this.#closing.signal]);
    const check = () => isValid() || stop.abort();
    const timer = setTimeout(() => stop.abort(), this.#limitMs);
    const poll = setInterval(check, POLL_MS);
    const stopListening = this.#onChange(check);
    try {
      const result = await Promise.race([this.#run(operation, copy, signal), aborted(signal)]);
      recheck();
      if (signal.aborted || !isValid()) throw new EntryError('unavailable');
      return copyOfResult(result);
    } catch (error) {
      // What the system or the source says of a failure stays here.
      if (error instanceof EntryError) throw new EntryError(error.code, 'Native read failed or was stopped.');
      throw new EntryError('unavailable', 'Native read failed.');
    } finally {
      clearTimeout(timer);
      clearInterval(poll);
      stopListening();
      stop.abort();
    }
  }

  close(): void {
    this.#closing.abort();
  }

  /** The gate stays shut until the work itself has ended, also when nobody waits for it any more. */
  async #run(operation: NativeReadOperation, input: Record<string, unknown>, signal: AbortSignal): Promise<unknown> {
    this.#isRunning = true;
    try {
      return await operation.run(input, signal);
    } finally {
      this.#isRunning = false;
    }
  }
}

function aborted(signal: AbortSignal): Promise<never> {
  const { promise, reject } = Promise.withResolvers<never>();
  const stop = () => reject(new EntryError('unavailable'));
  if (signal.aborted) stop();
  else signal.addEventListener('abort', stop, { once: true });
  promise.catch(() => {}); // the read may have ended first
  return promise;
}

function copyOfInput(input: unknown): Record<string, unknown> {
  const text = jsonWithin(input, MAX_INPUT_BYTES);
  const copy = text === null ? null : JSON.parse(text);
  if (typeof copy !== 'object' || copy === null || Array.isArray(copy)) {
    throw new EntryError('invalid_args', 'Native read input must be bounded JSON.');
  }
  return copy;
}

function copyOfResult(result: unknown): unknown {
  const text = jsonWithin(result, MAX_RESULT_BYTES);
  if (text === null) throw new EntryError('unavailable');
  return JSON.parse(text);
}

/** Null when the value is no JSON or too long. */
function jsonWithin(value: unknown, maxBytes: number): string | null {
  try {
    const text = JSON.stringify(value) as string | undefined;
    return text !== undefined && Buffer.byteLength(text) <= maxBytes ? text : null;
  } catch {
    return null;
  }
}
