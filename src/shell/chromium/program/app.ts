import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '../../emitter.ts';
import type { Refusable, SchemePrivileges, ShellApp } from '../../types.ts';
import { openExternal, openFolder, showInFolder } from '../desktop/external.ts';
import { keepCrashRecords } from './crash-records.ts';
import { dataHome } from './data-home.mjs';

export interface AppOptions {
  /** The folder that holds the program. */
  root: string;
  version: string;
  isPackaged: boolean;
}

interface AppEvents {
  allWindowsClosed: undefined;
  quit: Refusable;
  activate: undefined;
  processGone: { kind: 'renderer' | 'gpu' | 'utility' | 'engine'; reason: string; exitCode: number | null };
}

/** What starts and ends the engine. */
export interface AppEngine {
  start(): Promise<void>;
  close(): Promise<void>;
}

export class ChromiumApp implements ShellApp {
  readonly version: string;
  readonly platform = process.platform;
  readonly isPackaged: boolean;
  readonly root: string;
  readonly switches: [name: string, value?: string][] = [];
  readonly events = new Emitter<AppEvents>();
  readonly on = this.events.on.bind(this.events);
  /** What pages call the engine instead of the name it gives itself. */
  userAgent = (own: string): string => own;
  readonly openExternal = openExternal;
  readonly showInFolder = showInFolder;
  readonly openFolder = openFolder;
  readonly #engine: AppEngine;
  #name = 'ZIVRA';
  #ready: Promise<void> | null = null;
  #failureCode = 0;
  #isExiting = false;

  constructor({ root, version, isPackaged }: AppOptions, engine: AppEngine) {
    this.root = root;
    this.version = version;
    this.isPackaged = isPackaged;
    this.#engine = engine;
  }

  get name(): string {
    return this.#name;
  }

  get folders(): ShellApp['folders'] {
    const userData = join(dataHome(), this.#name);
    return { userData, temp: tmpdir(), crashes: join(userData, 'crashes') };
  }

  setName(name: string): void {
    this.#mustBeEarly();
    this.#name = name;
  }

  /** The layer knows the program's schemes; each is standard, secure and may be fetched. */
  registerSchemes(_schemes: SchemePrivileges[]): void {
    this.#mustBeEarly();
  }

  appendSwitch(name: string, value?: string): void {
    this.#mustBeEarly();
    this.switches.push([name, value]);
  }

  rewriteUserAgent(rewrite: (userAgent: string) => string): void {
    this.#mustBeEarly();
    this.userAgent = rewrite;
  }

  /** Starts the engine at once; whatever is to be set before comes before the first call. */
  whenReady(): Promise<void> {
    if (!this.#ready) {
      // A signal asks; a later one does not wait for the answer. What comes within a second is the same one again:
      // a terminal tells every process of a start, and each hands it on.
      let askedAt = 0;
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
        process.on(signal, () => {
          if (askedAt && Date.now() - askedAt > 1000) process.exit(1);
          if (askedAt) return;
          askedAt = Date.now();
          this.quit();
        });
      }
      this.#ready = this.#engine.start();
      // Whoever waits for it may begin to do so later.
      this.#ready.catch(() => {
        this.#failureCode = 1;
      });
    }
    return this.#ready;
  }

  quit(): void {
    if (!this.#isExiting && !this.events.ask('quit', {})) this.exit(0);
  }

  /** The program cannot go on. It may still put its things in order, but ends with a code that says so. */
  fail(code: number): void {
    this.#failureCode = code;
    this.quit();
  }

  exit(code: number): void {
    if (this.#isExiting) return;
    this.#isExiting = true;
    void this.#engine.close().finally(() => process.exit(code || this.#failureCode));
  }

  keepCrashRecords(): void {
    keepCrashRecords(this.folders.crashes);
  }

  #mustBeEarly(): void {
    if (this.#ready) throw new Error('the program is already starting');
  }
}
