import type { ResultEnvelope, StreamEndReason, StreamEvent } from '../../../../shared/bridge/messages.ts';
import { errorKind } from '../../../../shared/error-message.ts';
import { matchesSchema } from '../../../../shared/sdk/index.ts';
import type { Entry, EntryCaller, OpenedStream } from '../../../registry/index.ts';
import { changesBetween, withoutKnownMembers } from './value-changes.ts';

const MAX_LATEST_STREAMS_PER_OWNER = 16;
const LATEST_ACK_TIMEOUT_MS = 30_000;
export const MAX_BOUND_VALUE_BYTES = 8 * 1024 * 1024;
const OWNER_STREAM_BUDGET_BYTES = 32 * 1024 * 1024;
const HOST_STREAM_BUDGET_BYTES = 128 * 1024 * 1024;

export type SubscribeEntry = Extract<Entry, { kind: 'subscribe' }>;

export interface StreamRequest {
  /** Whose stream it is: a page, or one opened app view. */
  owner: number;
  id: string;
  entry: SubscribeEntry;
  args: unknown;
  caller: EntryCaller;
  send(event: StreamEvent): void;
}

export interface BridgeStream extends StreamRequest {
  source: OpenedStream<unknown> | undefined;
  ended: boolean;
  /** Counts the values that were sent, not those that were made. */
  sequence: number;
  generation: number;
  /** A value of a `latest` stream that the reader has not acknowledged. */
  outstanding: boolean;
  /** Sends the newest value held back meanwhile. */
  held: (() => void) | undefined;
  /** The value that the reader has, where the next is sent as what changes in it. */
  last: unknown;
  timer: NodeJS.Timeout | undefined;
  /** Reserved for one value on its way and one held back. */
  budget: number;
}

interface StreamTableDeps {
  /** Asked before a later value is made. */
  isAuthorized(stream: BridgeStream): boolean;
  warn(text: string): void;
}

/** Every open stream. Nothing is sent to a stream after its end. */
export class StreamTable {
  readonly #deps: StreamTableDeps;
  readonly #streams = new Map<string, BridgeStream>();
  readonly #generations = new Map<number, number>();

  constructor(deps: StreamTableDeps) {
    this.#deps = deps;
  }

  has(owner: number, id: string): boolean {
    return this.#streams.has(streamKey(owner, id));
  }

  all(): BridgeStream[] {
    return [...this.#streams.values()];
  }

  /** Passes on what the entry's `open` throws; then no stream remains. */
  open(request: StreamRequest): ResultEnvelope {
    const { owner, id, entry } = request;
    const isLatest = entry.delivery === 'latest';
    const latest = this.all().filter((it) => it.owner === owner && it.entry.delivery === 'latest');
    if (isLatest && latest.length >= MAX_LATEST_STREAMS_PER_OWNER) return { ok: false, code: 'rate_limited' };

    const generation = this.#generations.get(owner) ?? 0;
    const stream: BridgeStream = {
      ...request,
      source: undefined,
      ended: false,
      sequence: 1,
      generation,
      outstanding: isLatest,
      held: undefined,
      last: undefined,
      timer: undefined,
      budget: 0,
    };
    // Known before the source opens, so that a value emitted while it opens finds the stream.
    this.#streams.set(streamKey(owner, id), stream);
    let source: OpenedStream<unknown>;
    try {
      source = entry.open(request.args, request.caller, (value) => this.#emit(stream, value));
    } catch (error) {
      stream.ended = true;
      this.#forget(stream);
      throw error;
    }
    stream.source = source;
    if (stream.ended) {
      this.#closeSource(stream);
      return { ok: false, code: 'internal' };
    }
    if (!matchesSchema(entry.result, source.initial) || !this.#fitsBudget(stream, source.initial)) {
      this.#deps.warn(`${entry.name}: initial value does not match its schema`);
      this.end(stream);
      return { ok: false, code: 'internal' };
    }
    if (!isLatest) return { ok: true, result: source.initial };
    if (entry.changesOnly) stream.last = source.initial;
    this.#awaitAcknowledgement(stream);
    return { ok: true, result: source.initial, sequence: 1, generation };
  }

  acknowledge(owner: number, id: string, sequence: number, generation: number): void {
    const stream = this.#streams.get(streamKey(owner, id));
    if (!stream?.outstanding || stream.sequence !== sequence || stream.generation !== generation) return;
    clearTimeout(stream.timer);
    stream.outstanding = false;
    stream.budget = 0;
    const { held } = stream;
    stream.held = undefined;
    if (held) this.#attempt(stream, held);
  }

  close(owner: number, id: string): void {
    const stream = this.#streams.get(streamKey(owner, id));
    if (stream) this.end(stream);
  }

  /** Acknowledgements that the owner's old document still sends count for nothing afterwards. */
  closeOwner(owner: number): void {
    this.#generations.set(owner, (this.#generations.get(owner) ?? 0) + 1);
    for (const stream of this.all()) if (stream.owner === owner) this.end(stream);
  }

  /** Without a reason the watcher itself has ended it and is told nothing. */
  end(stream: BridgeStream, reason?: StreamEndReason): void {
    if (stream.ended) return;
    stream.ended = true;
    stream.held = undefined;
    clearTimeout(stream.timer);
    this.#forget(stream);
    if (reason) stream.send({ id: stream.id, end: reason });
    this.#closeSource(stream);
  }

  #emit(stream: BridgeStream, emitted: unknown): void {
    if (!stream.ended) this.#attempt(stream, () => this.#deliver(stream, emitted));
  }

  /** The source tells others of the same change, so what fails for one reader ends only that stream. */
  #attempt(stream: BridgeStream, deliver: () => void): void {
    try {
      deliver();
    } catch (error) {
      this.#deps.warn(`${stream.entry.name}: event failed (${errorKind(error)})`);
      this.end(stream, 'internal');
    }
  }

  #deliver(stream: BridgeStream, emitted: unknown): void {
    if (!this.#deps.isAuthorized(stream)) {
      this.end(stream, 'access');
      return;
    }
    if (typeof emitted === 'function' && stream.outstanding) {
      stream.held = () => this.#deliver(stream, emitted);
      return;
    }
    const value = typeof emitted === 'function' ? emitted() : emitted;
    if (value === null || stream.ended) return;
    // What the reader has was checked before it was sent, and in a long chat that is nearly everything.
    const unchecked = stream.entry.changesOnly ? withoutKnownMembers(stream.last, value) : value;
    if (!matchesSchema(stream.entry.result, unchecked)) {
      this.#deps.warn(`${stream.entry.name}: event does not match its schema`);
      this.end(stream, 'internal');
    } else if (!this.#fitsBudget(stream, value)) this.end(stream, 'closed');
    else if (stream.entry.delivery !== 'latest') stream.send({ id: stream.id, data: value });
    else if (stream.outstanding) stream.held = () => this.#sendLatest(stream, value);
    else this.#sendLatest(stream, value);
  }

  #sendLatest(stream: BridgeStream, data: unknown): void {
    stream.sequence += 1;
    stream.outstanding = true;
    this.#awaitAcknowledgement(stream);
    const { id, sequence, generation, last } = stream;
    if (stream.entry.changesOnly) {
      stream.last = data;
      stream.send({ id, changes: changesBetween(last, data), sequence, generation });
    } else stream.send({ id, data, sequence, generation });
  }

  #awaitAcknowledgement(stream: BridgeStream): void {
    clearTimeout(stream.timer);
    stream.timer = setTimeout(() => this.end(stream, 'closed'), LATEST_ACK_TIMEOUT_MS).unref();
  }

  /** Code that is not ours may not fill main's memory with values that nobody reads. */
  #fitsBudget(stream: BridgeStream, value: unknown): boolean {
    if (!isSandboxed(stream.caller)) return true;
    const bytes = jsonBytes(value);
    if (bytes > MAX_BOUND_VALUE_BYTES) return false;
    stream.budget = Math.max(stream.budget, 2 * bytes);
    let ofOwner = 0;
    let ofAll = 0;
    for (const { owner, budget } of this.#streams.values()) {
      ofAll += budget;
      if (owner === stream.owner) ofOwner += budget;
    }
    return ofOwner <= OWNER_STREAM_BUDGET_BYTES && ofAll <= HOST_STREAM_BUDGET_BYTES;
  }

  /** Not yet there when a value emitted during the opening has ended the stream. */
  #closeSource(stream: BridgeStream): void {
    const { source, entry } = stream;
    stream.source = undefined;
    try {
      source?.close();
    } catch (error) {
      this.#deps.warn(`${entry.name}: close failed (${errorKind(error)})`);
    }
  }

  #forget(stream: BridgeStream): void {
    this.#streams.delete(streamKey(stream.owner, stream.id));
  }
}

export function streamKey(owner: number, id: string): string {
  return `${owner}\n${id}`;
}

export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value) ?? '');
}

export function isSandboxed(caller: EntryCaller): caller is Extract<EntryCaller, { isLive(): boolean }> {
  return caller.kind === 'app-view' || caller.kind === 'app-script';
}
