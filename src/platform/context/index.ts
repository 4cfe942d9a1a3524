import type { Ipc } from '../../shell/types.ts';
import type { Connection, ScopedSettings } from '../db/index.ts';
import type { Logger } from '../logging/index.ts';
import type { EntryRegistry } from '../registry/index.ts';

/** All that an install receives of the platform, beside its own dependencies. */
export interface ModuleContext<Config = unknown> {
  readonly log: Logger;
  readonly config: Config;
  readonly db: {
    readonly zivra: DatabaseHandle;
    readonly chat: DatabaseHandle;
    readonly apps: DatabaseHandle;
    /** The module's own keys of the settings table. */
    readonly settings: ScopedSettings;
  };
  readonly ipc: Ipc;
  /** Null outside test mode. */
  readonly testMode: TestModeRegistrar | null;
  readonly entries: { readonly platform: EntryRegistry; readonly cap: EntryRegistry };
}

/** One database file. It opens on first use, so each call may throw. */
export interface DatabaseHandle {
  get(): Connection;
  transaction<Result>(run: () => Result): Result;
}

export interface TestModeRegistrar {
  /** Answers a channel that only the test driver calls. */
  handle(channel: string, handler: Parameters<Ipc['handle']>[1]): void;
  /** A step of every test reset. The module installed last resets first. */
  onReset(run: () => unknown): void;
}
