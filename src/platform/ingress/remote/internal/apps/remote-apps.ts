import { randomUUID } from 'node:crypto';
import type { StreamEvent } from '../../../../../shared/bridge/messages.ts';
import { Listeners } from '../../../../../shared/listeners.ts';
import type { AppSummary } from '../../../../../shared/platform-contracts/apps.ts';
import { CONTRACT_VERSION, lookupContract } from '../../../../../shared/sdk/index.ts';
import { type EntryCaller, EntryError } from '../../../../registry/index.ts';
import type { Confirm, DesktopDispatcher } from '../../../ipc/index.ts';
import type { ClockPort } from '../connector/clock.ts';
import { type AppCard, type AppValue, MOBILE_APP_ENTRIES } from '../phone-entries/apps.ts';
import type { PhoneEntryTypes } from '../phone-entries/bundle.ts';
import { MOBILE_LIMITS } from '../phone-entries/fields.ts';
import type { Emit, PhonePeer, StreamSource } from '../policy/handlers.ts';
import type { ErrorCode } from '../protocol/messages.ts';
import { scopedRequestKey } from '../scoped-request-key.ts';
import { LargeValues } from './large-values.ts';
import { type PhonePackage, ViewContext } from './view-context.ts';
import { type Chunk, chunk, hasRequestKey } from './wire.ts';

const PACKAGE_PAGE = 64;
/** Below every owner of a stream on the desktop. */
const FIRST_OWNER = -(2 ** 40);
const MAX_VIEWS_SHOWN = 16;
const MAX_KEY = 200;
/** When a value of a stream that found no room among the large ones is tried again. */
const RETRY_MS = 5_000;

type Args<Name extends keyof PhoneEntryTypes> = PhoneEntryTypes[Name]['args'];
type Result<Name extends keyof PhoneEntryTypes> = PhoneEntryTypes[Name]['result'];
type CallArgs = Args<'app.read'>;

export interface RemoteAppsPorts {
  catalog: {
    /** Those that a phone may see. */
    list(): AppSummary[];
    onChange(listener: () => void): () => void;
    icon(appId: string): string | null;
    /** Of an app that runs. */
    package(appId: string): PhonePackage;
    platformScope(appId: string, revision: string): readonly string[];
  };
  /** The views that the phone draws by itself, by app. */
  nativeViews: Readonly<Record<string, readonly string[]>>;
  dispatcher: Pick<DesktopDispatcher, 'call' | 'watch' | 'unwatch' | 'acknowledge' | 'closeOwner'>;
  /** Asks the owner about one call. */
  confirm: Confirm;
  clock: ClockPort;
  /** Shortens names and leaves out cards from the end until the rest fits a message. */
  fitCards(cards: AppCard[]): AppCard[];
}

/** The small apps on a phone. What a view calls there runs here, under the same access control as on the desktop. */
export class RemoteApps {
  readonly #ports: RemoteAppsPorts;
  readonly #contexts = new Map<string, ViewContext>();
  readonly #values: LargeValues;
  readonly #callsInFlight = new Map<string, number>();
  readonly #changed = new Listeners();
  readonly #stopListening: () => void;
  #revision = 1;
  #nextOwner = FIRST_OWNER;

  constructor(ports: RemoteAppsPorts) {
    this.#ports = ports;
    this.#values = new LargeValues(ports.clock);
    this.#stopListening = ports.catalog.onChange(() => this.#catalogChanged());
  }

  list({ cursor, limit = MOBILE_LIMITS.pageItems }: Args<'app.list'>): Result<'app.list'> {
    const start = position(cursor, `r${this.#revision}_`);
    if (start === null) throw new EntryError('invalid_args', 'The list changed.');
    const all = this.#cards();
    const apps = this.#ports.fitCards(all.slice(start, start + limit));
    const end = start + apps.length;
    const nextCursor = end < all.length ? `r${this.#revision}_${end}` : null;
    return { apps, nextCursor, revision: this.#revision };
  }

  watch(emit: Emit<Result<'app.watch'>>): StreamSource<Result<'app.watch'>> {
    const snapshot = () => {
      const { apps, revision } = this.list({});
      return { apps, revision };
    };
    const send = () => emit(snapshot);
    return { initial: snapshot(), close: this.#changed.listen(send), resynced: send };
  }

  open({ appId, view, expectedRevision }: Args<'app.open'>, peer: PhonePeer): Result<'app.open'> {
    const app = this.#ports.catalog.list().find((it) => it.id === appId && it.desiredState !== 'removed');
    if (!app) throw new EntryError('not_found');
    if (app.state !== 'ready') throw new EntryError('unavailable', 'The app is not running on Desktop.');
    if (app.revision !== expectedRevision) {
      throw new EntryError('unavailable', 'The app changed on Desktop. Reload the list.');
    }
    const shown = this.#card(app).views.find((it) => it.name === view);
    if (!shown) throw new EntryError('not_found');
    if (shown.unavailable) throw new EntryError('unavailable', shown.unavailable);
    const contexts = [...this.#contexts.values()];
    const known = contexts.find(
      (it) =>
        it.isOf(peer) && it.options.appId === appId && it.options.view === view && it.options.revision === app.revision,
    );
    if (known) return this.#opened(known);
    const ofPhone = contexts.filter((it) => it.options.peer.fingerprint === peer.fingerprint);
    if (ofPhone.length >= MOBILE_LIMITS.views) throw new EntryError('rate_limited', 'Close an app to open another.');
    return this.#opened(this.#openView(app, shown, peer));
  }

  /** From any session of the same phone. */
  close({ context: id }: Args<'app.close'>, peer: PhonePeer): Result<'app.close'> {
    const context = this.#contexts.get(id);
    if (context?.options.peer.fingerprint === peer.fingerprint) context.end();
    return { closed: true };
  }

  package({ context: id, cursor }: Args<'app.package'>, peer: PhonePeer): Result<'app.package'> {
    const context = this.#context(id, peer);
    const { files, view } = context.options;
    const prefix = `p${id.slice(0, 8)}_`;
    const start = position(cursor, prefix);
    if (!files || start === null) throw new EntryError('invalid_args');
    const entry = files.definition.views.find((it) => it.name === view)?.entry;
    if (!entry) throw new EntryError('unavailable');
    const assets = files.files().sort((a, b) => (a.key < b.key ? -1 : 1));
    const end = start + PACKAGE_PAGE;
    return {
      ...{ revision: files.revision, entry, assetCount: assets.length },
      totalBytes: assets.reduce((sum, { size }) => sum + size, 0),
      assets: assets.slice(start, end),
      nextCursor: end < assets.length ? `${prefix}${end}` : null,
    };
  }

  asset({ context, key, offset }: Args<'app.asset'>, peer: PhonePeer): Chunk {
    const asset = this.#context(context, peer).options.files?.asset(key);
    if (!asset) throw new EntryError('not_found');
    return chunk(asset.body, offset);
  }

  read(args: CallArgs, peer: PhonePeer): Promise<AppValue> {
    return this.#call(this.#admit(args, 'read', peer), args, args.args);
  }

  /** `requestKey`: the phone's own. What the service gets belongs to this phone and app. */
  async mutate(args: CallArgs, peer: PhonePeer, requestKey: string | undefined): Promise<AppValue> {
    const context = this.#admit(args, 'mutate', peer);
    if (!hasRequestKey(lookupContract(args.bridge, args.entry)!.args)) return this.#call(context, args, args.args);
    if (!requestKey) throw new EntryError('invalid_args', 'A write needs a request key.');
    const own = args.args.requestKey;
    if (own !== undefined && own !== requestKey) throw new EntryError('invalid_args');
    const scoped = scopedRequestKey([peer.fingerprint, context.options.appId, args.entry, requestKey]);
    return this.#call(context, args, { ...args.args, requestKey: scoped });
  }

  async subscribe(
    args: CallArgs,
    peer: PhonePeer,
    emit: Emit<AppValue>,
    end: (code: ErrorCode) => void,
  ): Promise<StreamSource<AppValue>> {
    const { dispatcher, confirm, clock } = this.#ports;
    const context = this.#admit(args, 'subscribe', peer);
    const { owner } = context.options;
    const id = randomUUID();
    let last: unknown;
    let cancelRetry = () => {};
    const make = () => {
      cancelRetry();
      try {
        return this.#value(last, context);
      } catch {
        cancelRetry = clock.setTimer(RETRY_MS, send);
        return null;
      }
    };
    const send = () => emit(make);
    const take = (value: unknown, sequence: number | undefined, generation: number | undefined) => {
      last = value;
      if (sequence !== undefined && generation !== undefined) dispatcher.acknowledge(owner, id, sequence, generation);
    };
    const hear = (event: StreamEvent) => {
      if ('end' in event)
        end(event.end === 'access' ? 'unauthorized' : event.end === 'internal' ? 'internal' : 'unavailable');
      else if ('data' in event) {
        take(event.data, event.sequence, event.generation);
        send();
      }
    };
    const request = { bridge: args.bridge, name: args.entry, args: args.args, id };
    const answer = await dispatcher.watch(owner, request, hear, { caller: this.#callerOf(context), confirm });
    if (context.signal.aborted) throw new EntryError('unauthorized');
    if (!answer.ok) throw refusal(answer);
    const endWithView = () => end('unauthorized');
    context.signal.addEventListener('abort', endWithView);
    const close = () => {
      context.signal.removeEventListener('abort', endWithView);
      cancelRetry();
      dispatcher.unwatch(owner, id);
    };
    take(answer.result, answer.sequence, answer.generation);
    try {
      return { initial: this.#value(last, context), close, resynced: send };
    } catch (error) {
      close();
      throw error;
    }
  }

  value({ handle, offset }: Args<'app.value'>, peer: PhonePeer): Chunk {
    return this.#values.read(handle, offset, peer.fingerprint);
  }

  dispose(): void {
    this.#stopListening();
    this.#changed.clear();
    for (const context of [...this.#contexts.values()]) context.end();
  }

  #cards(): AppCard[] {
    const apps = this.#ports.catalog.list().filter((it) => it.desiredState !== 'removed');
    return apps.sort((a, b) => a.name.localeCompare(b.name) || (a.id < b.id ? -1 : 1)).map((app) => this.#card(app));
  }

  #card({ id, name, source, state, revision, views }: AppSummary): AppCard {
    return {
      ...{ id, name: name || id, source, state, revision, icon: this.#ports.catalog.icon(id) },
      views: views.slice(0, MAX_VIEWS_SHOWN).map((view) => ({
        name: view.name,
        loader: view.runtime === 'sandbox' ? ('web' as const) : ('native' as const),
        unavailable: this.#obstacle(id, state, view),
      })),
    };
  }

  /** Why the phone cannot open the view. */
  #obstacle(appId: string, state: string, { name, runtime }: AppSummary['views'][number]): string | null {
    if (state !== 'ready') return 'The app is not running on Desktop.';
    const isDrawn = runtime === 'sandbox' || this.#ports.nativeViews[appId]?.includes(name);
    return isDrawn ? null : 'Open this view on Desktop.';
  }

  #catalogChanged(): void {
    this.#revision++;
    for (const context of [...this.#contexts.values()]) if (!this.#isAppLive(context)) context.end();
    this.#changed.emit();
  }

  #isAppLive({ options: { appId, revision } }: ViewContext): boolean {
    return this.#ports.catalog.list().some((it) => it.id === appId && it.state === 'ready' && it.revision === revision);
  }

  #openView(app: AppSummary, { name, loader }: AppCard['views'][number], peer: PhonePeer): ViewContext {
    const { catalog, clock, dispatcher } = this.#ports;
    const { id: appId, revision } = app;
    const files = loader === 'web' ? catalog.package(appId) : null;
    if (files && files.revision !== revision) throw new EntryError('unavailable');
    if (files?.files().some(({ key }) => key.length > MAX_KEY))
      throw new EntryError('unavailable', 'Open this view on Desktop.');
    const owner = this.#nextOwner--;
    const context: ViewContext = new ViewContext({
      ...{ peer, appId, view: name, revision, loader, owner, files, clock },
      platformScope: catalog.platformScope(appId, revision),
      ended: () => {
        this.#contexts.delete(context.id);
        dispatcher.closeOwner(owner);
        this.#values.forgetContext(context.id);
      },
    });
    this.#contexts.set(context.id, context);
    return context;
  }

  #opened({ id, options }: ViewContext): Result<'app.open'> {
    const { appId, view, revision, loader, platformScope } = options;
    const platform = MOBILE_APP_ENTRIES.platform.filter((name) => platformScope.includes(name));
    const entries = [
      ...MOBILE_APP_ENTRIES.cap.map((name) => `cap:${name}`),
      ...platform.map((name) => `platform:${name}`),
    ];
    return { context: id, appId, view, revision, loader, contractVersion: CONTRACT_VERSION, entries };
  }

  /** A forged or an old id reaches nothing. */
  #context(id: string, peer: PhonePeer): ViewContext {
    const context = this.#contexts.get(id);
    if (!context?.isOf(peer)) throw new EntryError('unauthorized');
    if (!peer.session.live() || !this.#isAppLive(context)) context.end();
    if (context.signal.aborted) throw new EntryError('unauthorized');
    return context;
  }

  #admit({ context: id, bridge, entry, args }: CallArgs, kind: 'read' | 'mutate' | 'subscribe', peer: PhonePeer) {
    const context = this.#context(id, peer);
    const allowed: readonly string[] = MOBILE_APP_ENTRIES[bridge];
    const isAllowed = allowed.includes(entry) && (bridge === 'cap' || context.options.platformScope.includes(entry));
    const contract = isAllowed ? lookupContract(bridge, entry) : undefined;
    if (!contract) throw new EntryError('unauthorized');
    if (contract.kind !== kind) throw new EntryError('invalid_args');
    if (Buffer.byteLength(JSON.stringify(args)) > MOBILE_LIMITS.argsBytes) {
      throw new EntryError('invalid_args', 'The request is too large.');
    }
    context.admitCall();
    return context;
  }

  async #call(context: ViewContext, { bridge, entry: name }: CallArgs, args: CallArgs['args']): Promise<AppValue> {
    const { fingerprint } = context.options.peer;
    const inFlight = this.#callsInFlight.get(fingerprint) ?? 0;
    if (inFlight >= MOBILE_LIMITS.pendingCalls) throw new EntryError('rate_limited');
    this.#callsInFlight.set(fingerprint, inFlight + 1);
    try {
      const { dispatcher, confirm } = this.#ports;
      const answer = await dispatcher.call({ bridge, name, args }, confirm, context.signal, this.#callerOf(context));
      if (!answer.ok) throw refusal(answer);
      return this.#value(answer.result, context);
    } finally {
      const left = this.#callsInFlight.get(fingerprint)! - 1;
      if (left > 0) this.#callsInFlight.set(fingerprint, left);
      else this.#callsInFlight.delete(fingerprint);
    }
  }

  #value(result: unknown, { id, options }: ViewContext): AppValue {
    return this.#values.answer(result, options.peer.fingerprint, id);
  }

  #callerOf(context: ViewContext): EntryCaller {
    const { appId, revision, platformScope, peer } = context.options;
    return {
      ...{ kind: 'app-view', appId, definitionRevision: revision, platformScope },
      isLive: () => !context.signal.aborted && peer.session.live() && this.#isAppLive(context),
    };
  }
}

/** Where a page begins. Null when the cursor is of another list. */
function position(cursor: string | undefined, prefix: string): number | null {
  if (cursor === undefined) return 0;
  const digits = cursor.startsWith(prefix) ? cursor.slice(prefix.length) : '';
  return /^\d+$/.test(digits) ? Number(digits) : null;
}

function refusal({ code, message }: { code: string; message?: string }): Error {
  return code === 'internal' ? new Error('the call failed') : new EntryError(code as EntryError['code'], message);
}
