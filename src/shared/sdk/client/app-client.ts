import type { PlatformEntries } from '../../bridge/platform-entries.ts';
import type { LiveHandle } from '../live-handle.ts';
import { type CapEntries, CONTRACT_VERSION, lookupContract } from '../table.ts';
import type { LiveSnapshot } from './live-query.ts';
import type { BridgePort, CallOptions, Connection } from './port.ts';
import { SdkClient, type SdkClientOptions } from './sdk-client.ts';

type Args<Table, Name extends keyof Table> = Table[Name] extends { args: infer Value extends object } ? Value : never;
type Result<Table, Name extends keyof Table> = Table[Name] extends { result: infer Value } ? Value : never;

/** The entries of one bridge, by name. Without types, empty arguments may be left out. */
export interface EntryClient<Table> {
  /** Rejects with a `RegistryError`. */
  call<Name extends keyof Table & string>(
    name: Name,
    args: Args<Table, Name>,
    options?: CallOptions,
  ): Promise<Result<Table, Name>>;
  /** The first event is the value now. `onEnd` comes at most once, and never after the returned call. */
  watch<Name extends keyof Table & string>(
    name: Name,
    args: Args<Table, Name>,
    onEvent: (value: Result<Table, Name>) => void,
    onEnd?: (code: string) => void,
  ): () => void;
  /** Equal arguments share one stream, until the last handle is released. */
  live<Name extends keyof Table & string>(
    name: Name,
    args: Args<Table, Name>,
  ): LiveHandle<LiveSnapshot<Result<Table, Name>>>;
}

/** What a view of an app is given. */
export interface AppClient {
  readonly cap: EntryClient<CapEntries>;
  readonly platform: EntryClient<PlatformEntries>;
  readonly ready: Promise<unknown>;
  /** As it is at this moment. */
  readonly connection: Connection;
  readonly availability: {
    readonly contractVersion: number;
    supports(bridge: string, name: string): boolean;
  };
  dispose(): void;
}

export function createAppClient(port: BridgePort, options?: SdkClientOptions): AppClient {
  const client = new SdkClient(port, options);
  return {
    cap: client.entries('cap') as EntryClient<CapEntries>,
    platform: client.entries('platform') as EntryClient<PlatformEntries>,
    ready: port.ready ?? Promise.resolve(),
    get connection() {
      return client.connection;
    },
    availability: {
      contractVersion: CONTRACT_VERSION,
      supports: (bridge, name) => port.supports?.(bridge, name) ?? serves(port, bridge, name),
    },
    dispose: () => client.dispose(),
  };
}

function serves(port: BridgePort, bridge: string, name: string): boolean {
  if (bridge === 'platform') return port.platform !== undefined;
  return bridge === 'cap' && port.cap !== undefined && lookupContract(bridge, name) !== undefined;
}
