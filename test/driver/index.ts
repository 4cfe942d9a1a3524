import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, globSync, readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { bringBuildUpToDate, packagedNode, program, root } from '../../scripts/set-up.mjs';
import { prepareUnpackaged } from '../../scripts/unpackaged.ts';
import { copyReadyProfile } from '../../src/shell/chromium/testing/engine.ts';
import type { DrivenPage } from './page.ts';
import { Remote } from './remote.ts';

/** The program's folder in the folder of the user's data. */
const NAMES = { start: 'ZIVRA', dev: 'ZIVRA Dev', demo: 'ZIVRA Test', test: 'ZIVRA Test' };

/** Far more tests than processors may start programs at the same time. */
const START_LIMIT_MS = 110_000;
const STOP_LIMIT_MS = 20_000;

export interface AppOptions {
  /** As `npm start`, `npm run dev` or `npm run demo` start it. `test` is another word for `demo`. */
  mode: 'start' | 'dev' | 'demo' | 'test';
  /** Added to the environment of the test. */
  env?: Record<string, string>;
  /** The folder of the program's data. One that is named here stays, so that a second start finds it again. */
  userData?: string;
  /** False opens the window on the display of the environment. */
  headless?: boolean;
  args?: string[];
}

/** Starts the whole program and settles once its pages can be reached. */
export async function startApp(options: AppOptions): Promise<App> {
  const app = await App.launch(options);
  try {
    await app.connect();
    return app;
  } catch (error) {
    await app.stop('SIGKILL').catch(() => {});
    throw error;
  }
}

/** For a start that ends by itself: how it ended and all that it printed. */
export async function runApp(options: AppOptions): Promise<{ code: number | null; output: string }> {
  const app = await App.launch(options);
  const code = await Promise.race([app.exited, sleep(START_LIMIT_MS, 'late' as const, { ref: false })]);
  await app.stop('SIGKILL');
  if (code === 'late') throw new Error(`the program did not end by itself:\n${app.output}`);
  return { code, output: app.output };
}

export class App {
  readonly userData: string;
  readonly process: ChildProcess;
  /** The exit code, or null after a signal. */
  readonly exited: Promise<number | null>;
  readonly #cleanUp: () => Promise<void>;
  /** Processes of a program that already uses the same folder. They may start more. */
  readonly #others: Set<string>;
  #output = '';
  #remote: Remote | null = null;
  #stopped: Promise<number | null> | null = null;

  private constructor(userData: string, others: Set<string>, process: ChildProcess, cleanUp: () => Promise<void>) {
    this.userData = userData;
    this.#others = others;
    this.process = process;
    this.#cleanUp = cleanUp;
    for (const stream of [process.stdout, process.stderr]) stream?.on('data', (data) => (this.#output += data));
    this.exited = new Promise((resolve) => process.once('close', resolve));
  }

  static async launch({ mode, env, userData, headless = true, args = [] }: AppOptions): Promise<App> {
    if (mode !== 'dev') await bringBuildUpToDate();
    const folder = userData ?? (await mkdtemp(join(tmpdir(), 'zivra-')));
    const profile = join(folder, NAMES[mode], 'engine');
    if (!existsSync(profile)) await copyReadyProfile(profile); // otherwise the first start takes seconds more
    const others = new Set(processesOf(folder).map(({ pid }) => pid));
    const unpackaged = mode === 'start' ? null : await prepareUnpackaged(mode === 'dev' ? 'dev' : 'demo', 0);
    const child = spawn(packagedNode, [...(unpackaged?.args ?? program), `--driver=${socketIn(folder)}`, ...args], {
      cwd: root,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        NODE_ENV: undefined, // Vite may have set it in this process
        ...(headless && { DISPLAY: undefined, WAYLAND_DISPLAY: undefined }),
        ...homeIn(folder),
        ...unpackaged?.env,
        ...env,
      },
    });
    const killWithUs = () => void child.kill('SIGKILL');
    process.once('exit', killWithUs);
    return new App(folder, others, child, async () => {
      process.off('exit', killWithUs);
      await unpackaged?.close();
      if (!userData) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    });
  }

  /** Everything that the program has printed. */
  get output(): string {
    return this.#output;
  }

  /** The program's own log file. */
  log(): string {
    return globSync('*/logs/app.log', { cwd: this.userData })
      .map((file) => readFileSync(join(this.userData, file), 'utf8'))
      .join('');
  }

  async connect(): Promise<void> {
    const deadline = Date.now() + START_LIMIT_MS;
    while (!this.#remote) {
      if (this.process.exitCode !== null) throw new Error(`the program ended while it started:\n${this.output}`);
      if (Date.now() > deadline) throw new Error(`the program did not start in time:\n${this.output}`);
      this.#remote = await Remote.connect(socketIn(this.userData)).catch(() => null);
      if (!this.#remote) await sleep(10);
    }
  }

  /** The window as a whole, with every view in it. */
  window(): Promise<DrivenPage> {
    return this.#connected().window();
  }

  /** Waits for a view whose address begins with this text or whose title is this text. */
  view(match: string): Promise<DrivenPage> {
    return this.#connected().view(match);
  }

  views(): Promise<{ url: string; title: string }[]> {
    return this.#connected().views();
  }

  /** A command to the engine itself rather than to one of its pages. */
  get engine(): Remote['engine'] {
    return this.#connected().engine;
  }

  /** Ends the program, makes sure that nothing of it is left, and gives its exit code. Later calls give the same. */
  stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    this.#stopped ??= this.#stop(signal);
    return this.#stopped;
  }

  async #stop(signal: NodeJS.Signals): Promise<number | null> {
    this.#remote?.close();
    this.process.kill(signal);
    const code = await Promise.race([this.exited, sleep(STOP_LIMIT_MS, 'late' as const, { ref: false })]);
    if (code === 'late') this.process.kill('SIGKILL');
    const left = await this.#processesLeft();
    await this.#cleanUp();
    if (code === 'late') throw new Error(`the program did not end within ${STOP_LIMIT_MS} ms:\n${this.output}`);
    if (left.length > 0) throw new Error(`processes left behind:\n${left.map((it) => it.command).join('\n')}`);
    return code;
  }

  /** Those of the engine end after the program, on a busy machine seconds later. */
  async #processesLeft(): Promise<Process[]> {
    const deadline = Date.now() + STOP_LIMIT_MS;
    for (;;) {
      const left = processesOf(this.userData).filter((it) => !this.#others.has(it.pid) && !this.#others.has(it.parent));
      if (left.length === 0 || Date.now() > deadline) return left;
      await sleep(50);
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stop();
  }

  #connected(): Remote {
    if (!this.#remote) throw new Error('the program has not started');
    return this.#remote;
  }
}

const socketIn = (userData: string) => join(userData, 'driver.sock');

/** Each system's setting for where programs keep their data. */
function homeIn(folder: string): Record<string, string> {
  if (process.platform === 'win32') return { APPDATA: folder };
  return process.platform === 'darwin' ? { HOME: folder } : { XDG_CONFIG_HOME: folder };
}

interface Process {
  pid: string;
  parent: string;
  command: string;
}

/** Every process of the engine names the folder of its data. */
function processesOf(userData: string): Process[] {
  return globSync('/proc/[0-9]*/cmdline').flatMap((file) => {
    const command = readIfThere(file).replaceAll('\0', ' ');
    if (!command.includes(userData)) return [];
    const pid = file.split('/')[2]!;
    const parent = /^PPid:\s*(\d+)/m.exec(readIfThere(`/proc/${pid}/status`))?.[1] ?? '';
    return { pid, parent, command: `${pid} ${command.slice(0, 200)}` };
  });
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return ''; // the process has just ended
  }
}
