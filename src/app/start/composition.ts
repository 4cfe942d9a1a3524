/*
 * Takes modules through their life: each is installed in a fixed place with a context of its own,
 * started once the caller says so, and closed in reverse. While installing, a module leaves behind
 * start, close and reset steps, and the later phases work only on those lists. The context gives
 * databases, settings under a prefix, a logger, the entry registries and, in test mode, a
 * registrar.
 */
import type { DatabaseHandle, ModuleContext, TestModeRegistrar } from '../../platform/context/index.ts';
import { type Connection, settingsFor, transaction } from '../../platform/db/index.ts';
import { createLogger, type Logger } from '../../platform/logging/index.ts';
import { endsWithin } from '../../shared/ends-within.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { Ipc } from '../../shell/types.ts';

export const INSTALL_ORDER = [
  'logging',
  'db',
  'zivra-account',
  'access',
  'profile',
  'native-sources',
  'calendar',
  'health',
  'accounts',
  'google',
  'clock',
  'web',
  'clipboard',
  'notifications',
  'models',
  'updates',
  'harness',
  'window',
  'browser',
  'workspace',
  'database',
  'filesystem',
  'app-control',
  'app-host',
  'marketplace',
  'ingress-remote',
] as const;

export const CLOSE_LIMIT_MS = 10_000;

export interface CompositionOptions {
  order: readonly string[];
  entries: ModuleContext['entries'];
  testMode: boolean;
  /** Each opens its file on first use. */
  databases: Record<'zivra' | 'chat' | 'apps', () => Connection>;
  ipc: Ipc;
  /**
   * Counts for each close step separately, so two steps that hang take twice as long.
   */
  closeLimitMs: number;
  log: Logger;
}

export interface InstallOptions<Module, Config> {
  /** Runs once every module is installed. */
  start?: (module: Module) => void;
  close?: (module: Module) => unknown;
  config?: Config;
  /** The module's name when absent. */
  settingsPrefix?: string;
}

/** Installs the modules in their fixed order and closes them in reverse. */
export class Composition {
  readonly #options: CompositionOptions;
  readonly #startSteps: (() => void)[] = [];
  readonly #closeSteps: { name: string; run: () => unknown }[] = [];
  /**
   * `index` is the module's place in the order. The application's own steps use the length of the
   * order, which is higher than any module's place.
   */
  readonly #resetSteps: { index: number; run: () => unknown }[] = [];
  #nextIndex = 0;
  /**
   * Null until the first `close()`; `isClosing` reads it as its flag.
   */
  #shutdown: Promise<void> | null = null;

  constructor(options: CompositionOptions) {
    this.#options = options;
  }

  async install<Module, Config = undefined>(
    name: string,
    run: (context: ModuleContext<Config>) => Module | Promise<Module>,
    options: InstallOptions<Module, Config> = {},
  ): Promise<Module> {
    const expected = this.#options.order[this.#nextIndex] ?? 'no module';
    if (name !== expected) throw new Error(`install order: ${name} installs where ${expected} is next`);
    // Moves on before `run` is awaited, so a failed install can't be repeated: its place is gone
    // and the next name is expected.
    const index = this.#nextIndex++;

    const module = await run(this.#context(name, index, options));
    const { start, close } = options;
    // Reached only when `run` succeeded, so a module that failed to install is neither started nor
    // closed.
    if (start) this.#startSteps.push(() => start(module));
    if (close) this.#closeSteps.push({ name, run: () => close(module) });
    return module;
  }

  start(): void {
    for (const run of this.#startSteps) run();
  }

  get isClosing(): boolean {
    return this.#shutdown !== null;
  }

  /** Never rejects. Later calls join the first. A module that is still installing is not closed. */
  close(): Promise<void> {
    // `splice(0)` empties the list and leaves the closing with an array of its own. A step that is
    // added later lands in the emptied list, which no second run will read.
    this.#shutdown ??= this.#closeAll(this.#closeSteps.splice(0).reverse());
    return this.#shutdown;
  }

  /** Runs the reset steps of test mode, those of the module installed last first. */
  async reset(): Promise<void> {
    // Sorts a copy, and stably: the steps of one module run in the order in which it registered
    // them.
    for (const { run } of this.#resetSteps.toSorted((a, b) => b.index - a.index)) await run();
  }

  /** The application's own registrar. Its resets run before those of every module. */
  appTesting(): TestModeRegistrar | null {
    return this.#registrar(this.#options.order.length);
  }

  #context<Config>(name: string, index: number, options: InstallOptions<never, Config>): ModuleContext<Config> {
    const { databases, ipc, entries } = this.#options;
    const prefix = options.settingsPrefix ?? name;
    // Looked up at each use, not when the context is made. Modules such as `logging` install
    // before `db`, and making their context must not open a file.
    const settings = () => settingsFor(databases.zivra(), prefix);
    return {
      log: createLogger(name),
      config: options.config as Config,
      db: {
        zivra: databaseHandle(databases.zivra),
        chat: databaseHandle(databases.chat),
        apps: databaseHandle(databases.apps),
        settings: {
          get: (key) => settings().get(key),
          set: (key, value) => settings().set(key, value),
          delete: (key) => settings().delete(key),
        },
      },
      ipc,
      testMode: this.#registrar(index),
      entries,
    };
  }

  #registrar(index: number): TestModeRegistrar | null {
    // Null outside test mode, so a module can't add test handlers or reset steps there.
    if (!this.#options.testMode) return null;
    return {
      handle: (channel, handler) => void this.#options.ipc.handle(channel, handler),
      onReset: (run) => void this.#resetSteps.push({ index, run }),
    };
  }

  async #closeAll(steps: { name: string; run: () => unknown }[]): Promise<void> {
    const { closeLimitMs, log } = this.#options;
    for (const { name, run } of steps) {
      try {
        // `then` puts the step off to a microtask. By then `#shutdown` is set, so a step sees
        // `isClosing` as true, and a step that throws at once becomes a rejection like any other.
        const isInTime = await endsWithin(closeLimitMs, Promise.resolve().then(run));
        if (!isInTime) log.warn(`shutdown step ${name} did not end within ${closeLimitMs} ms; the next step runs`);
      } catch (error) {
        log.error(`${name} shutdown failed:`, errorMessage(error));
      }
    }
  }
}

/**
 * Calls `open` at each use, so holding a handle opens nothing.
 */
function databaseHandle(open: () => Connection): DatabaseHandle {
  return { get: open, transaction: (run) => transaction(open(), run) };
}
