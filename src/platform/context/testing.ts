import { createMemoryShell } from '../../shell/memory/index.ts';
import type { Ipc } from '../../shell/types.ts';
import { type Connection, openConnection, type ScopedSettings, transaction } from '../db/index.ts';
import { createTestSettings } from '../db/testing.ts';
import { createLogger } from '../logging/index.ts';
import { EntryRegistry } from '../registry/index.ts';
import type { ModuleContext } from './index.ts';

export interface TestContextOptions<Config> {
  config?: Config;
  /** Stands for each of the three files. May throw, as a file that does not open. */
  db?: () => Connection;
  /** Given by tests that install the module again over the same data. */
  settings?: ScopedSettings;
  ipc?: Ipc;
  log?: Partial<ModuleContext['log']>;
  isTestMode?: boolean;
}

export interface TestContext<Config = undefined> extends ModuleContext<Config> {
  /** Calls the module as the test driver does. */
  drive(channel: string, ...values: unknown[]): unknown;
  /** Runs the module's steps of a test reset. */
  reset(): Promise<void>;
}

/** What the module `name` receives of the platform, in memory. */
export function createTestContext<Config = undefined>(
  name: string,
  options: TestContextOptions<Config> = {},
): TestContext<Config> {
  const memory = openConnection(':memory:', null);
  const { db: get = () => memory, settings = createTestSettings(name), ipc = createMemoryShell().ipc } = options;
  const file = { get, transaction: <Result>(run: () => Result) => transaction(get(), run) };
  const channels = new Map<string, (...values: never[]) => unknown>();
  const resets: (() => unknown)[] = [];
  const testMode: ModuleContext['testMode'] = {
    handle: (channel, handler) => void channels.set(channel, handler),
    onReset: (run) => void resets.push(run),
  };
  return {
    log: { ...createLogger(name), ...options.log },
    config: options.config as Config,
    db: { zivra: file, chat: file, apps: file, settings },
    ipc,
    testMode: options.isTestMode ? testMode : null,
    entries: { platform: new EntryRegistry(), cap: new EntryRegistry() },
    drive: (channel, ...values) => channels.get(channel)!(...([null, ...values] as never[])),
    async reset() {
      for (const run of resets) await run();
    },
  };
}
