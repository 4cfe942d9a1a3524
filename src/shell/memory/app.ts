/*
 * Plays the application for unit tests: calls that would reach the system only leave a record in
 * public fields, which a test reads or sets. Names, schemes, switches and the user agent can be
 * changed until `whenReady()` is called; after that those methods throw. `quit()` asks the
 * listeners first, whereas `exit()` sets the code without asking.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '../emitter.ts';
import type { Refusable, SchemePrivileges, ShellApp } from '../types.ts';

export interface MemoryAppOptions {
  name?: string;
  version?: string;
  platform?: NodeJS.Platform;
  isPackaged?: boolean;
  root?: string;
  folders?: ShellApp['folders'];
}

export class MemoryApp implements ShellApp {
  name: string;
  readonly version: string;
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly root: string;
  readonly folders: ShellApp['folders'];

  // What the program did.
  readonly schemes: SchemePrivileges[] = [];
  /**
   * A switch given without a value is stored as undefined, so `has()` tells whether it was set,
   * not `get()`. A repeated name keeps the last value.
   */
  readonly switches = new Map<string, string | undefined>();
  /** Addresses, files and folders given to the system. */
  readonly opened: string[] = [];
  exitCode: number | null = null;
  keepsCrashRecords = false;
  userAgent = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/150.0.0.0 Safari/537.36';

  /** False: no browser takes an address. */
  hasBrowser = true;
  readonly events = new Emitter<{
    allWindowsClosed: undefined;
    quit: Refusable;
    activate: undefined;
    processGone: { kind: 'renderer' | 'gpu' | 'utility' | 'engine'; reason: string; exitCode: number | null };
  }>();
  /**
   * Must stay below `events`, as fields are initialized in order.
   */
  readonly on = this.events.on.bind(this.events);
  #isReady = false;

  constructor(options: MemoryAppOptions) {
    this.name = options.name ?? 'test';
    this.version = options.version ?? '0.0.0';
    this.platform = options.platform ?? 'linux';
    this.isPackaged = options.isPackaged ?? false;
    this.root = options.root ?? process.cwd();
    const userData = join(tmpdir(), 'memory-shell'); // nothing here makes the folder
    this.folders = options.folders ?? { userData, temp: tmpdir(), crashes: join(userData, 'crashes') };
  }

  setName(name: string): void {
    this.#mustBeEarly();
    this.name = name;
  }
  registerSchemes(schemes: SchemePrivileges[]): void {
    this.#mustBeEarly();
    this.schemes.push(...schemes);
  }
  appendSwitch(name: string, value?: string): void {
    this.#mustBeEarly();
    this.switches.set(name, value);
  }
  rewriteUserAgent(rewrite: (userAgent: string) => string): void {
    this.#mustBeEarly();
    this.userAgent = rewrite(this.userAgent);
  }
  async whenReady(): Promise<void> {
    // Runs as soon as the method is called, so the early phase ends even if nobody awaits the
    // promise.
    this.#isReady = true;
  }

  quit(): void {
    // A refusal leaves `exitCode` null, so the next `quit()` asks again. Once a code is set,
    // nobody is asked.
    if (this.exitCode === null && !this.events.ask('quit', {})) this.exit(0);
  }
  exit(code: number): void {
    // The first code stands, 0 included: `exit(3)` after `exit(0)` leaves 0.
    this.exitCode ??= code;
  }

  async openExternal(url: string): Promise<void> {
    if (!this.hasBrowser) throw new Error('no browser took the address');
    this.opened.push(url);
  }
  showInFolder(path: string): void {
    this.opened.push(path);
  }
  openFolder(path: string): void {
    this.opened.push(path);
  }
  keepCrashRecords(): void {
    this.keepsCrashRecords = true;
  }

  #mustBeEarly(): void {
    if (this.#isReady) throw new Error('the program is already ready');
  }
}
