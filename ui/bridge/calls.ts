import type { ResultEnvelope } from '../../src/shared/bridge/messages.ts';
import type { PlatformEntries } from '../../src/shared/bridge/platform-entries.ts';
import {
  type AppClient,
  createAppClient,
  type EntryClient as TypedClient,
} from '../../src/shared/sdk/client/app-client.ts';
import type { CapEntries } from '../../src/shared/sdk/index.ts';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { withKeptStreams } from './kept-streams.ts';

/** The entries of one bridge, by name. */
type Calls<Table> = Pick<TypedClient<Table>, 'call' | 'watch'>;

export type CapClient = Calls<CapEntries>;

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
      withKeptStreams(client()).watch(name, args, onEvent as (data: unknown) => void, onEnd),
  };
}

export const { call: callPlatform, watch: watchPlatform } = callsOf<PlatformEntries>(() => platform);

/** Calls capability entries as one of the interface's own apps. */
export function capClient(appId: 'chat' | 'profile'): CapClient {
  return callsOf(() => cap.app(appId));
}

/** What the page of a built-in app is given: the same as every other view. */
export function viewClient(viewId: string): AppClient {
  const { cap, platform } = appClient.view(viewId);
  return createAppClient({ cap: withKeptStreams(cap), platform: withKeptStreams(platform) });
}
