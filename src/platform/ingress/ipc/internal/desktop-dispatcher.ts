/*
 * Admits requests for entries of the platform and cap registries, then runs the entry or opens a
 * stream on it, and turns refusals and failures into result envelopes. Calls and watches share one
 * admission, which finds the entry, settles who calls, checks the arguments and, for cap, weighs
 * access and consent. A call may hold a lease that is tested again around its handler; a watch
 * waits in a table of openings and then moves to the stream table. Changes in the registries or in
 * access recheck running leases and end streams that have lost their ground.
 */
import { randomUUID } from 'node:crypto';
import type { BridgeRequest, RefusalCode, ResultEnvelope, StreamEvent } from '../../../../shared/bridge/messages.ts';
import { errorKind } from '../../../../shared/error-message.ts';
import { holds } from '../../../../shared/guarded.ts';
import { matchesSchema } from '../../../../shared/sdk/index.ts';
import type { AccessService } from '../../../access/index.ts';
import { tellIfDiskIsFull } from '../../../db/index.ts';
import { type Entry, type EntryCaller, EntryError, type EntryRegistry, isLiveCaller } from '../../../registry/index.ts';
import { admitCapability, type Confirm } from './admission.ts';
import { CallInvocations, type InvocationLease } from './call-invocations.ts';
import {
  type BridgeStream,
  isSandboxed,
  jsonBytes,
  MAX_BOUND_VALUE_BYTES,
  StreamTable,
  streamKey,
} from './stream-table.ts';

export interface DispatcherDeps {
  platform: EntryRegistry;
  cap: EntryRegistry;
  access: Pick<
    AccessService,
    'check' | 'available' | 'resolveConnection' | 'appName' | 'actionLabel' | 'connectionName' | 'onChange'
  >;
  /** Asks the user when the calling component brings no confirmation of its own. */
  confirm: Confirm;
  warn(text: string): void;
}

export interface DispatchRequest extends Omit<BridgeRequest, 'viewId'> {
  /** The page of the user interface itself calls, not one of the app views in it. Main alone says so. */
  isFromPage?: true;
  /** Asks the user also where the action is allowed. */
  asksFirst?: true;
}

interface RequestContext {
  confirm?: Confirm | undefined;
  signal?: AbortSignal | undefined;
  /** Who calls, when it is not the user interface itself. */
  bound?: EntryCaller | undefined;
}

type Admitted = { ok: true; entry: Entry; caller: EntryCaller; args: unknown; lease: InvocationLease | undefined };
type Refused = { ok: false; code: RefusalCode };

/** The one gate through which every caller on the desktop reaches an entry. */
export class DesktopDispatcher {
  readonly #deps: DispatcherDeps;
  readonly #calls = new CallInvocations();
  readonly #streams: StreamTable;
  /** Watches that wait for their admission, by stream key. */
  readonly #opening = new Map<string, AbortController>();
  /**
   * The unsubscribe functions of the listeners set up in the constructor; dispose calls them.
   */
  readonly #subscriptions: (() => void)[];

  constructor(deps: DispatcherDeps) {
    this.#deps = deps;
    this.#streams = new StreamTable({ isAuthorized: (stream) => this.#mayReceive(stream), warn: deps.warn });
    this.#subscriptions = [
      ...[deps.platform, deps.cap].map((registry) =>
        registry.onChange(({ removed }) => {
          // Asking each lease whether it is live is what revokes it: a failed test aborts its
          // signal, and the waiting call is refused at once.
          this.#calls.recheck();
          for (const stream of this.#streams.all()) {
            if (removed.includes(stream.entry.name)) this.#streams.end(stream, 'unregistered');
          }
        }),
      ),
      deps.access.onChange(() => {
        this.#calls.recheck();
        for (const stream of this.#streams.all()) {
          // A stream holds no lease, so its access is worked out afresh here from its entry,
          // arguments and caller.
          if (!holds(() => this.#hasAccess(stream))) this.#streams.end(stream, 'access');
        }
      }),
    ];
  }

  async call(
    request: DispatchRequest,
    confirm?: Confirm,
    signal?: AbortSignal,
    bound?: EntryCaller,
  ): Promise<ResultEnvelope> {
    let admission: Admitted | Refused;
    try {
      admission = await this.#admit(request, { confirm, signal, bound }, this.#calls);
    } catch (error) {
      return this.#refusal(error, request.name);
    }
    if (!admission.ok) return admission;

    const { entry, lease } = admission;
    // A platform call from the page has neither a bound caller nor a lease, so only its signal can
    // revoke it.
    const isRevoked = () =>
      signal?.aborted || (bound && !isLiveCaller(bound)) || (lease !== undefined && !lease.context.isLive());
    try {
      // Refused inside the try, so that the finally below still closes the lease that the
      // admission has created.
      if (entry.kind === 'subscribe') return refused('not_found');
      // The admission may have waited long for the user's answer, so what it rested on is tested
      // once more before the handler runs.
      if (isRevoked() || !this.#touchesAdmittedConnection(admission)) return refused('unauthorized');
      const result = await (lease ? lease.wait(() => run(admission)) : run(admission));
      // A result that arrives after the authority is gone is dropped.
      if (isRevoked() || !this.#isAppAvailable(entry, admission.caller)) return refused('unauthorized');
      // The size limit holds for bound callers alone; the user interface itself may receive larger
      // results.
      if (!matchesSchema(entry.result, result) || (bound && jsonBytes(result) > MAX_BOUND_VALUE_BYTES)) {
        this.#deps.warn(`${entry.name}: result does not match its schema`);
        return refused('internal');
      }
      return { ok: true, result };
    } catch (error) {
      // A handler that fails because its signal was aborted is reported as unauthorized, not as an
      // internal failure.
      if (lease && !lease.context.isLive()) return refused('unauthorized');
      return this.#refusal(error, entry.name);
    } finally {
      // Closing aborts the lease's signal, also after success, and takes it out of the polling.
      lease?.close();
    }
  }

  async watch(
    owner: number,
    request: DispatchRequest & { id: string },
    send: (event: StreamEvent) => void,
    options?: { caller: EntryCaller; confirm?: Confirm },
  ): Promise<ResultEnvelope> {
    const { id } = request;
    const key = streamKey(owner, id);
    // An id counts as taken in both stages, while its watch awaits admission and once its stream
    // is open.
    if (this.#streams.has(owner, id) || this.#opening.has(key)) return refused('invalid_args');
    const opening = new AbortController();
    this.#opening.set(key, opening);
    let admission: Admitted | Refused;
    try {
      const { signal } = opening;
      admission = await this.#admit(request, { confirm: options?.confirm, signal, bound: options?.caller });
    } catch (error) {
      return this.#refusal(error, request.name);
    } finally {
      // After an unwatch the same id may be opened anew while this admission still runs. The key
      // then holds the newer controller, which must stay.
      if (this.#opening.get(key) === opening) this.#opening.delete(key);
    }

    // Comes before the admission's own answer: a watch given up in the meantime is unavailable,
    // whether it was admitted or refused.
    if (opening.signal.aborted) return refused('unavailable');
    if (!admission.ok) return admission;
    const { entry, args, caller } = admission;
    if (entry.kind !== 'subscribe') return refused('not_found');
    // Callers other than the interface itself may follow only entries that deliver the latest
    // value.
    if (options && entry.delivery !== 'latest') return refused('unauthorized');
    if (this.#streams.has(owner, id)) return refused('invalid_args');
    try {
      return this.#streams.open({ owner, id, entry, args, caller, send });
    } catch (error) {
      return this.#refusal(error, entry.name);
    }
  }

  acknowledge(owner: number, id: string, sequence: number, generation: number): void {
    this.#streams.acknowledge(owner, id, sequence, generation);
  }

  unwatch(owner: number, id: string): void {
    // The id may be in either stage, so both are cleared. The abort makes a pending watch return
    // before it opens a stream.
    this.#abandon(streamKey(owner, id));
    this.#streams.close(owner, id);
  }

  /** The owner is gone or shows another document: all that it watched ends, and it hears of nothing. */
  closeOwner(owner: number): void {
    // The key with an empty id serves as a prefix. It must close off the owner number, or owner 1
    // would also match the keys of owner 12.
    const ownKeys = streamKey(owner, '');
    for (const key of [...this.#opening.keys()]) if (key.startsWith(ownKeys)) this.#abandon(key);
    this.#streams.closeOwner(owner);
  }

  dispose(): void {
    this.#calls.close();
    for (const key of [...this.#opening.keys()]) this.#abandon(key);
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    for (const stream of this.#streams.all()) this.#streams.end(stream);
  }

  /** A call is admitted with `calls`, which gives it a lease; a watch without. */
  async #admit(
    request: DispatchRequest,
    { confirm, signal, bound }: RequestContext,
    calls?: CallInvocations,
  ): Promise<Admitted | Refused> {
    const entry = this.#find(request);
    if (!entry) return refused('not_found');
    // A bound caller wins over the request, so an appId in the request counts only for the user
    // interface's own cap calls.
    const caller = bound ?? { kind: 'ui', appId: request.bridge === 'cap' ? (request.appId ?? null) : null };
    if (signal?.aborted || !isLiveCaller(caller) || !admits(entry, caller, request.bridge)) {
      return refused('unauthorized');
    }
    // The check and the handler work on this private copy, so a later change to the caller's
    // object has no effect. Missing arguments become an empty object.
    const args = structuredClone(request.args ?? {});
    if (!matchesSchema(entry.args, args)) return refused('invalid_args');
    // Platform entries end here: no access level, no question to the user and no lease.
    if (request.bridge === 'platform') return { ok: true, entry, caller, args, lease: undefined };

    const admission = await admitCapability(entry, args, caller, {
      access: this.#deps.access,
      cap: this.#deps.cap,
      resolve: () => this.#connection(entry, args, caller),
      confirm: confirm ?? this.#deps.confirm,
      isFromPage: request.isFromPage === true,
      asksFirst: request.asksFirst === true,
      signal,
      calls,
    });
    return admission.ok ? { ok: true, entry, caller, args, lease: admission.invocation } : admission;
  }

  /** A capability entry that only the phone may use is not to be found here. */
  #find({ bridge, name }: DispatchRequest): Entry | undefined {
    if (bridge === 'platform') return this.#deps.platform.get(name);
    const entry = this.#deps.cap.get(name);
    return entry?.access || entry?.appScoped ? entry : undefined;
  }

  #connection(entry: Entry, args: unknown, caller: EntryCaller): { id: string } | null {
    if (!entry.access) return null;
    // The connection that the entry reads from its arguments or caller goes first; otherwise the
    // access service resolves one for the action.
    const id = entry.access.connection?.(args, caller);
    return id ? { id } : this.#deps.access.resolveConnection(entry.access.action, args);
  }

  /** The default connection may have changed since the admission. */
  #touchesAdmittedConnection({ entry, args, caller, lease }: Admitted): boolean {
    const resource = lease?.context.resource;
    // Without a lease or a resource there is nothing to compare. Otherwise, if the user was asked
    // about connection A and the arguments now resolve to B, the call is refused.
    return !resource || this.#connection(entry, args, caller)?.id === resource.connectionId;
  }

  #isAppAvailable(entry: Entry, caller: EntryCaller): boolean {
    if (!entry.appScoped) return true;
    const appId = appOf(caller);
    return appId !== null && this.#deps.access.available(appId);
  }

  #mayReceive({ entry, caller }: BridgeStream): boolean {
    return this.#isAppAvailable(entry, caller) && (!isSandboxed(caller) || caller.isLive());
  }

  #hasAccess({ entry, args, caller }: BridgeStream): boolean {
    if (!this.#isAppAvailable(entry, caller)) return false;
    const appId = appOf(caller);
    if (!entry.access || !appId) return true;
    const connection = this.#connection(entry, args, caller);
    // Only Off or a missing connection ends a stream; a level that falls from allow to ask lets it
    // go on.
    return connection !== null && this.#deps.access.check(appId, connection.id, entry.access.action) !== 'off';
  }

  #abandon(key: string): void {
    this.#opening.get(key)?.abort();
    this.#opening.delete(key);
  }

  /** Only a typed refusal may carry a text; of anything else neither the caller nor the log sees more than its class. */
  #refusal(error: unknown, name: string): ResultEnvelope {
    if (error instanceof EntryError) {
      return { ok: false, code: error.code, ...(error.userMessage && { message: error.userMessage }) };
    }
    this.#deps.warn(`${name} failed (${errorKind(error)})`);
    tellIfDiskIsFull(error);
    return refused('internal');
  }
}

/**
 * The interface may reach every entry and the phone none. Others need their kind in the entry's
 * sandbox list, or, for an app view on the platform bridge, the entry's name in its own scope.
 */
function admits(entry: Entry, caller: EntryCaller, bridge: DispatchRequest['bridge']): boolean {
  if (caller.kind === 'ui') return true;
  if (caller.kind === 'phone') return false;
  if (entry.sandbox?.includes(caller.kind)) return true;
  return bridge === 'platform' && caller.kind === 'app-view' && (caller.platformScope?.includes(entry.name) ?? false);
}

function run({ entry, args, caller, lease }: Admitted): unknown {
  const invocation = lease?.context;
  if (entry.kind === 'read') return entry.read(args, caller, invocation);
  // Each run of a mutating entry receives a fresh random id.
  if (entry.kind === 'mutate') return entry.run(args, caller, randomUUID(), invocation);
  throw new EntryError('not_found');
}

function appOf(caller: EntryCaller): string | null {
  return caller.kind === 'phone' ? null : caller.appId;
}

function refused(code: RefusalCode): Refused {
  return { ok: false, code };
}
