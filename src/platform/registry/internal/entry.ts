import type { Static, TSchema } from 'typebox';
import type { EntryContract } from '../../../shared/sdk/index.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import { EntryError } from './entry-error.ts';

export type SandboxCallerKind = 'app-view' | 'app-script';

/** Who calls. Main makes this record; nothing in it comes from the caller unchecked. */
export type EntryCaller =
  | { kind: 'ui'; appId: string | null }
  | {
      kind: 'app-view';
      appId: string;
      definitionRevision: string;
      /** Set when an agent run of the app calls. */
      runId?: string;
      /** The entries of the user interface that this view may call. */
      platformScope?: readonly string[];
      isLive(): boolean;
    }
  | { kind: 'app-script'; appId: string; runId: string; definitionRevision: string; isLive(): boolean }
  | { kind: 'phone'; peer: unknown };

/** The authority under which an admitted capability call runs. Once lost, it stays lost for this call. */
export interface Invocation {
  /** Null for an app-scoped entry. */
  readonly resource: { readonly action: string; readonly connectionId: string } | null;
  readonly signal: AbortSignal;
  isLive(): boolean;
}

export interface OpenedStream<Value> {
  initial: Value;
  close(): void;
}

export interface AccessBinding<Args = never> {
  action: string;
  /** Further actions on the same connection that the call comes down to. The strictest of their levels holds. */
  also?: readonly string[];
  /** The id of the connection that the call touches; without one, access control resolves it from the arguments. */
  connection?(args: Args, caller: EntryCaller): string | null | undefined;
}

/** How a paired phone reaches a capability entry. */
export interface RemoteBinding {
  since: number;
  limits: unknown;
}

interface EntryBase<Args> {
  name: string;
  /** The module that registers it. */
  owner: string;
  args: TSchema;
  result: TSchema;
  access?: AccessBinding<Args>;
  /** The sandboxed callers that may use it; none without this list. */
  sandbox?: readonly SandboxCallerKind[];
  /** Works on the calling app's own data: needs the app to be available, but no access level. */
  appScoped?: true;
  remote?: RemoteBinding;
}

export interface ReadEntry<Args, Result> extends EntryBase<Args> {
  kind: 'read';
  read(args: Args, caller: EntryCaller, invocation?: Invocation): Result | Promise<Result>;
}

export interface MutateEntry<Args, Result> extends EntryBase<Args> {
  kind: 'mutate';
  run(args: Args, caller: EntryCaller, requestId: string, invocation?: Invocation): Result | Promise<Result>;
}

export interface SubscribeEntry<Args, Result> extends EntryBase<Args> {
  kind: 'subscribe';
  /** Every value is a whole snapshot, so a slow reader may miss the ones in between. */
  delivery?: 'latest';
  /**
   * Only what is new in a value is checked and sent. For large `latest` values of which no part changes once it is
   * emitted, and whose schema says of a list only what its members are.
   */
  changesOnly?: true;
  /**
   * `emit` takes a value or a function that makes it. The function runs only for a stream that is still open; with
   * `latest`, only once its reader is ready, and not at all when another value has been emitted by then. So it gives what
   * is true when it runs, or null when the reader has that already.
   */
  open(args: Args, caller: EntryCaller, emit: (value: Result | (() => Result | null)) => void): OpenedStream<Result>;
}

// The registry holds entries of every argument type; the schemas, not the compiler, guard their calls.
// biome-ignore lint/suspicious/noExplicitAny: see above
export type Entry<Args = any, Result = any> =
  ReadEntry<Args, Result> | MutateEntry<Args, Result> | SubscribeEntry<Args, Result>;

export const EmptyArgs = closed({});

type Admission = (caller: EntryCaller, name: string) => unknown;

/** What the entries of a list have in common. */
interface Common extends Pick<EntryBase<never>, 'owner' | 'sandbox' | 'appScoped' | 'access'> {
  /** Runs before each handler, and throws for a caller that may not use the entry. */
  admit?: Admission;
}

/** What an entry adds to its contract: the handler, and what it does not share with the others of its list. */
type Own<Contract extends EntryContract> = Omit<
  Extract<Entry<Static<Contract['args']>, Static<Contract['result']>>, { kind: Contract['kind'] }>,
  keyof EntryContract | 'name' | 'owner'
>;

/** A builder of entries from their contracts. The name of an entry selects the types of its handler. */
export function entryFactory<Contracts extends Record<string, EntryContract>>(
  contracts: Contracts,
  { admit, ...common }: Common,
) {
  return <Name extends keyof Contracts & string>(name: Name, own: Own<Contracts[Name]>): Entry => {
    const entry = { ...common, ...contracts[name], ...own, name } as unknown as Entry;
    return admit ? withAdmission(entry, admit) : entry;
  };
}

function withAdmission(entry: Entry, admit: Admission): Entry {
  const admitted =
    <Args, Rest extends unknown[], Answer>(handle: (args: Args, caller: EntryCaller, ...rest: Rest) => Answer) =>
    (args: Args, caller: EntryCaller, ...rest: Rest) => {
      admit(caller, entry.name);
      return handle(args, caller, ...rest);
    };
  if (entry.kind === 'read') return { ...entry, read: admitted(entry.read) };
  if (entry.kind === 'mutate') return { ...entry, run: admitted(entry.run) };
  return { ...entry, open: admitted(entry.open) };
}

/** The app that calls, or that the user interface calls for. A phone and the bare interface are none. */
export function callingApp(caller: EntryCaller): string {
  if (caller.kind === 'phone' || !caller.appId) throw new EntryError('unauthorized');
  return caller.appId;
}

/** Whether the app's view or run that calls is still there. The user interface always is; no phone counts. */
export function isLiveCaller(caller: EntryCaller): boolean {
  return caller.kind === 'ui' || (caller.kind !== 'phone' && caller.isLive());
}

/** For entries that serve the desktop's user interface alone, not the apps in it. */
export function requireUserInterface(caller: EntryCaller): void {
  if (caller.kind !== 'ui' || caller.appId !== null) throw new EntryError('unauthorized');
}
