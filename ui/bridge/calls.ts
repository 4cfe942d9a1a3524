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

export interface CapClient {
  call: Call<CapEntries>;
  watch: Watch<CapEntries>;
}

/** The result of a call, or a `RegistryError` with the code and the text that main refused it with. */
export async function unwrapEnvelope(answer: Promise<ResultEnvelope>): Promise<unknown> {
  const envelope = await answer;
  if (!envelope.ok) throw new RegistryError(envelope.code, envelope.message);
  return envelope.result;
}

export const callPlatform: Call<PlatformEntries> = (name, args) =>
  unwrapEnvelope(platform.call(name, args)) as Promise<never>;

export const watchPlatform: Watch<PlatformEntries> = (name, args, onEvent, onEnd = () => {}) =>
  platform.watch(name, args, onEvent as (data: unknown) => void, onEnd);

/** Calls capability entries as one of the interface's own apps. */
export function capClient(appId: 'chat' | 'profile'): CapClient {
  return {
    call: (name, args) => unwrapEnvelope(cap.app(appId).call(name, args)) as Promise<never>,
    watch: (name, args, onEvent, onEnd = () => {}) =>
      cap.app(appId).watch(name, args, onEvent as (data: unknown) => void, onEnd),
  };
}
