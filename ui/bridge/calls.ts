import type { ResultEnvelope } from '../../src/shared/bridge/messages.ts';
import type { PlatformEntries } from '../../src/shared/bridge/platform-entries.ts';
import type { CapEntries } from '../../src/shared/sdk/index.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';

type Watch<Table> = <Name extends keyof Table & string>(
  name: Name,
  args: Args<Table, Name>,
  onEvent: (value: Result<Table, Name>) => void,
  onEnd?: (reason: string) => void,
) => () => void;

type Call<Table> = <Name extends keyof Table & string>(
  name: Name,
  args: Args<Table, Name>,
) => Promise<Result<Table, Name>>;

type Args<Table, Name extends keyof Table> = Table[Name] extends { args: infer Value extends object } ? Value : never;
type Result<Table, Name extends keyof Table> = Table[Name] extends { result: infer Value } ? Value : never;

/** The entries of one bridge, by name. */
interface Calls<Table> {
  call: Call<Table>;
  watch: Watch<Table>;
}

export type CapClient = Calls<CapEntries>;

/** What an open view of an app may call. */
export interface ViewClient {
  cap: CapClient;
  platform: Calls<PlatformEntries>;
}

/** The result of a call, or a `RegistryError` with the code and the text that main refused it with. */
export async function unwrapEnvelope(answer: Promise<ResultEnvelope>): Promise<unknown> {
  const envelope = await answer;
  if (!envelope.ok) throw new RegistryError(envelope.code, envelope.message);
  return envelope.result;
}

/** Asks for the client at each call: the page's globals may come later than this file. */
function callsOf<Table>(client: () => EntryClient): Calls<Table> {
  return {
    call: (name, args) => unwrapEnvelope(client().call(name, args)) as Promise<never>,
    watch: (name, args, onEvent, onEnd = () => {}) =>
      client().watch(name, args, onEvent as (data: unknown) => void, onEnd),
  };
}

export const { call: callPlatform, watch: watchPlatform } = callsOf<PlatformEntries>(() => platform);

/** Calls capability entries as one of the interface's own apps. */
export function capClient(appId: 'chat' | 'profile'): CapClient {
  return callsOf(() => cap.app(appId));
}

export function viewClient(viewId: string): ViewClient {
  return {
    cap: callsOf(() => appClient.view(viewId).cap),
    platform: callsOf(() => appClient.view(viewId).platform),
  };
}
