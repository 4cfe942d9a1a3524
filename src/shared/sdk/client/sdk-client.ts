/*
 * Puts checks, cancelling and sharing around the raw clients of a port. A call is checked first,
 * then sent once, and its answer races against the signal and the closing of the client. A watch
 * checks each value and closes at the first wrong one. Live queries are built on watches and kept
 * by their arguments, so equal ones share a stream. The client holds all open work in its sets and
 * its map, so that dispose can end it.
 */
import { canonicalJson } from '../canonical-json.ts';
import { ConnectionState } from '../connection-state.ts';
import { type LiveHandle, liveHandle } from '../live-handle.ts';
import { matchesSchema } from '../matches-schema.ts';
import { type Delivery, RegistryError } from '../registry-error.ts';
import { lookupContract } from '../table.ts';
import { LiveQuery, type LiveSnapshot } from './live-query.ts';
import type { Arguments, BridgePort, CallOptions, Connection, RawClient } from './port.ts';

export interface SdkClientOptions {
  /** Just before a call is sent. */
  onCall?(name: string, args: Arguments | undefined): void;
}

/** Calls and streams over one port, checked against the contracts. It never sends anything twice. */
export class SdkClient {
  readonly #port: BridgePort;
  readonly #options: SdkClientOptions;
  readonly #connection: ConnectionState;
  /**
   * Holds the function that closes each open watch, those of live queries included. Closing or
   * ending takes it out again.
   */
  readonly #watches = new Set<() => void>();
  readonly #queries = new Map<string, LiveQuery>();
  /** Of the calls that wait for a reply. */
  readonly #rejecters = new Set<(error: RegistryError) => void>();
  #isDisposed = false;

  constructor(port: BridgePort, options: SdkClientOptions = {}) {
    this.#port = port;
    this.#options = options;
    this.#connection = new ConnectionState(port.connection);
    this.#connection.onChange((state) => {
      // Runs over a copy, since a listener may release its query and so change the map meanwhile.
      for (const query of [...this.#queries.values()]) query.connection(state);
    });
  }

  get connection(): Connection {
    // The state is read once here, so an object that is kept goes out of date; ask the client
    // again for the present one.
    return { state: this.#connection.state, onChange: (listener) => this.#connection.onChange(listener) };
  }

  entries(bridge: 'cap' | 'platform') {
    const raw = this.#port[bridge];
    return {
      call: (name: string, args?: Arguments, options?: CallOptions) => this.#call(bridge, raw, name, args, options),
      watch: (
        name: string,
        args: Arguments | undefined,
        onEvent: (value: unknown) => void,
        onEnd = (_: string) => {},
      ) => this.#watch(bridge, raw, name, args, onEvent, onEnd),
      live: (name: string, args?: Arguments) => this.#live(bridge, raw, name, args),
    };
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    for (const query of this.#queries.values()) query.close();
    this.#queries.clear();
    // Closing does not call `onEnd`, so watchers hear nothing. Calls are different: their promises
    // have to settle, and are rejected below.
    for (const close of [...this.#watches]) close();
    for (const reject of this.#rejecters) reject(new RegistryError('disposed', undefined, { delivery: 'unknown' }));
    this.#connection.dispose();
  }

  async #call(
    bridge: string,
    raw: RawClient | undefined,
    name: string,
    args: Arguments | undefined,
    { requestKey: optionsKey, signal }: CallOptions = {},
  ): Promise<unknown> {
    // The key may come in the arguments or in the options. Both may be given only if they are
    // equal.
    const argumentsKey = typeof args?.requestKey === 'string' ? args.requestKey : undefined;
    const requestKey = argumentsKey ?? optionsKey;
    const failure = (delivery: Delivery, code: string, message?: string) =>
      new RegistryError(code, message, { delivery, entry: name, requestKey });
    const contract = lookupContract(bridge, name);

    // Up to the signal check nothing has left the page, so every failure is not_sent and the
    // caller may try again. An entry without a contract goes on unchecked.
    if (this.#isDisposed) throw failure('not_sent', 'disposed');
    if (!raw) throw failure('not_sent', 'not_found');
    if (contract?.kind === 'subscribe') throw failure('not_sent', 'invalid_args', 'Use watch or live.');
    if (argumentsKey !== undefined && optionsKey && argumentsKey !== optionsKey) {
      throw failure('not_sent', 'invalid_args', 'The request keys do not match.');
    }
    if (contract && !matchesSchema(contract.args, args ?? {})) throw failure('not_sent', 'invalid_args');
    if (this.#connection.state !== 'connected') throw failure('not_sent', 'offline');
    // A signal that has already fired sends no abort event again, so it must be looked at before
    // listening.
    if (signal?.aborted) throw failure('not_sent', 'disposed');

    this.#options.onCall?.(name, args);
    // Never resolves, only rejects: through the signal or through dispose.
    const { promise: interrupted, reject } = Promise.withResolvers<never>();
    const stopWaiting = () => reject(failure('unknown', 'outcome_unknown', 'Stopped waiting.'));
    this.#rejecters.add(reject);
    signal?.addEventListener('abort', stopWaiting);
    try {
      // The reason of a broken road is dropped. Whether the work was done cannot be told from
      // here, so delivery is unknown.
      const answer = raw.call(name, args ?? {}, requestKey ? { requestKey } : {}).catch(() => {
        throw failure('unknown', 'outcome_unknown');
      });
      // The one that loses stays handled by the race, so its late rejection raises no unhandled
      // error.
      const envelope = await Promise.race([answer, interrupted]);
      if (!envelope.ok) throw failure(envelope.delivery ?? 'confirmed', envelope.code, envelope.message);
      // The work was done even though its result is unusable, hence confirmed.
      if (contract && !matchesSchema(contract.result, envelope.result)) throw failure('confirmed', 'invalid_result');
      return envelope.result;
    } finally {
      // Runs on every way out, or a long-lived signal would gather listeners and dispose would
      // reject calls long settled.
      this.#rejecters.delete(reject);
      signal?.removeEventListener('abort', stopWaiting);
    }
  }

  #watch(
    bridge: string,
    raw: RawClient | undefined,
    name: string,
    args: Arguments | undefined,
    onEvent: (value: unknown) => void,
    onEnd: (code: string) => void,
  ): () => void {
    // Goes from true to false once. Whoever turns it first, the owner or the stream, decides
    // whether `onEnd` is called.
    let isOpen = true;
    let stop = () => {};
    const close = () => {
      if (!isOpen) return;
      isOpen = false;
      this.#watches.delete(close);
      stop();
    };
    // Does not stop the raw stream, as it is mostly the port that calls this when the stream is
    // over.
    const end = (code: string) => {
      if (!isOpen) return;
      isOpen = false;
      this.#watches.delete(close);
      onEnd(code);
    };

    const contract = lookupContract(bridge, name);
    const refuse = (code: string) => {
      Promise.resolve().then(() => end(code)); // the caller first gets what closes the watch
      return close;
    };
    if (this.#isDisposed) return refuse('disposed');
    if (!raw) return refuse('not_found');
    if (contract && (contract.kind !== 'subscribe' || !matchesSchema(contract.args, args ?? {}))) {
      return refuse('invalid_args');
    }

    this.#watches.add(close);
    const stopRaw = raw.watch(
      name,
      args ?? {},
      (value) => {
        if (!isOpen) return;
        if (!contract || matchesSchema(contract.result, value)) {
          onEvent(value);
          return;
        }
        // If the wrong value comes while the stream is being opened, `stop` still does nothing;
        // the check after opening then stops it.
        stop();
        end('invalid_result');
      },
      end,
    );
    if (isOpen) stop = stopRaw;
    else stopRaw(); // it ended while it was being opened
    return close;
  }

  #live(
    bridge: string,
    raw: RawClient | undefined,
    name: string,
    args: Arguments | undefined,
  ): LiveHandle<LiveSnapshot> {
    // Sorted members give `{ a, b }` and `{ b, a }` one key. Bridge and name belong to it, since
    // two entries may take equal arguments.
    const key = `${bridge}\n${name}\n${canonicalJson(args ?? {})}`;
    const known = this.#queries.get(key);
    if (known) return liveHandle(known);

    const query: LiveQuery = new LiveQuery(
      (onValue, onEnd) => this.#watch(bridge, raw, name, args, onValue, onEnd),
      () => {
        // Removes the key only while it still leads to this query, never a newer one under the
        // same key.
        if (this.#queries.get(key) === query) this.#queries.delete(key);
      },
    );
    this.#queries.set(key, query);
    // Without a connection no stream is opened yet; the query is told the state and starts once
    // `connected` is reported.
    if (this.#connection.state === 'connected') query.start();
    else query.connection(this.#connection.state);
    return liveHandle(query);
  }
}
