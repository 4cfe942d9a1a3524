import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual, promisify } from 'node:util';
import { StartError } from '../../../shared/start-error.ts';
import type { Protocol, Target } from '../contract.ts';
import { Keyboard } from '../keyboard/keyboard.ts';
import { NewWindows } from '../window/new-windows.ts';
import { checkSpace, makeFolder } from './folder.ts';
import { type HostIdentity, hostIdentity, type RunEngine } from './host-identity.ts';
import { type ConnectedHostPage, connectHostPage, findHostPage } from './host-page.ts';
import { CUT_OFF_START_HOST, HOST_NAME, type HostServer, START_HOST, serveHostPage } from './host-server.ts';
import { localeVariables } from './locale.ts';
import { PipeProtocol } from './protocol.ts';

/** A start takes less than a second, but a computer that is busy with other programs may need a hundred times that. */
const START_LIMIT_MS = 60_000;
const END_LIMIT_MS = 5_000;
/** From an engine that answers, it usually takes a third of a second. After this it is looked for, and installed again only if it is not there. */
const HOST_PAGE_LIMIT_MS = 20_000;
const FAILED_END_LIMIT_MS = 500;
/** Older ones do not tell in which page a frame lies. */
const OLDEST_VERSION = 150;

/** The folder in the profile for what pages download. Complete files leave it, so at the start only lost ones are there. */
const ARRIVALS = 'Arrivals';

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  'ControlledFrame',
  'UnframedIwa',
  // No process begins for a document that the program still holds. One is kept ready for the next.
  'DeferSpeculativeRFHCreation:create_speculative_rfh_delay_ms/60000/warmup_spare_process/true',
];
/** Parts of a browser that would ask servers of its maker, or the user, about things that are not this program's. */
const UNWANTED = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'WebIdentityDigitalCredentials', // asked for one in a view, the engine would crash
  'WebIdentityDigitalCredentialsCreation',
];

export interface EngineOptions {
  executable: string;
  profile: string;
  /** Of the installed host page. The engine puts it before each window title that does not begin with it. */
  name: string;
  headless: boolean;
  /** Without the dashes, in the order in which they were given. */
  switches?: [name: string, value?: string][];
  startLimitMs?: number;
  /** Ends a start that is under way, with every engine that it has begun. */
  signal?: AbortSignal;
  /** The user has closed the window, maybe before the engine is ready: that can be done as soon as it shows. */
  onClosed?: () => void;
  /** Tests install an older host page. */
  hostVersion?: string;
}

export interface Engine {
  readonly protocol: Protocol;
  readonly host: ConnectedHostPage;
  readonly keyboard: Keyboard;
  readonly windows: NewWindows;
  /** The layer's own session with the host page, and its target. */
  readonly hostTarget: Target;
  readonly process: ChildProcess;
  /** The engine had lost the host page, and with it all that the views had stored. */
  readonly hasLostData: boolean;
  /** Settles once the process is gone, whoever has ended it. */
  readonly exited: Promise<void>;
  close(limitMs?: number): Promise<void>;
}

/**
 * Rejects with a `StartError`, and then leaves nothing behind. What comes before the engine's process waits for no
 * input or output, so the process is there before its caller goes on to load the rest of the program.
 */
export async function startEngine(options: EngineOptions): Promise<Engine> {
  const { executable, profile, headless, startLimitMs = START_LIMIT_MS, signal, onClosed } = options;
  await prepareProfile(profile);
  const server = await serveHostPage(options.name, options.hostVersion);
  const switches = engineSwitches(options, server);

  /** Ends the engine again unless the work succeeds in time. */
  const start = async <Result>(args: string[], work: (engine: Spawned) => Promise<Result>, env?: object) => {
    signal?.throwIfAborted();
    const engine = spawnEngine(executable, profile, [...switches, ...args], env);
    // One that is still busy with its own start hears nothing of the program's end.
    const giveUp = () => void engine.close(FAILED_END_LIMIT_MS);
    signal?.addEventListener('abort', giveUp);
    try {
      return await inTime(engine, startLimitMs, checkVersion(engine.protocol, work(engine)));
    } catch (error) {
      await engine.close(FAILED_END_LIMIT_MS);
      throw error;
    } finally {
      signal?.removeEventListener('abort', giveUp);
    }
  };
  const runUnseen: RunEngine = async (args, work) => {
    // With what it installs, the engine adds an entry to the user's menu, which could only open an empty window.
    // The path is relative to the profile, since the script that does it breaks at a space.
    const env = { XDG_DATA_HOME: 'desktop', XDG_CONFIG_HOME: 'desktop' };
    const run = async ({ protocol, close }: Spawned) => {
      const result = await work(protocol);
      await close();
      return result;
    };
    const result = await start(['--headless', ...args, 'about:blank'], run, env);
    // That script may still be at work; what it leaves here is seen by nobody.
    await rm(join(profile, 'desktop'), { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
    return result;
  };

  /** Null when the engine does not know the host page, or has not opened it within the limit. */
  const openWindow = (
    { identity, isLost }: { identity: HostIdentity; isLost: boolean },
    limitMs: number | null,
  ): Promise<Engine | null> => {
    changeSettings(profile, identity);
    rmSync(join(profile, ARRIVALS), { recursive: true, force: true });
    const screen = headless ? ['--headless', '--screen-info={1920x1080}'] : [];
    return start([...screen, `--app-id=${identity.appId}`], async (engine) => {
      const { protocol } = engine;
      const hostTarget = await findHostPage(protocol, identity, {
        headless,
        limitMs,
        onClosed: () => engine.isClosing || onClosed?.(),
      });
      if (!hostTarget) {
        await engine.close(FAILED_END_LIMIT_MS);
        return null;
      }
      const host = await connectHostPage(protocol, hostTarget.sessionId);
      if (!(await host.call<boolean>('canHoldViews'))) {
        throw new StartError(
          `The installed Chromium cannot hold the program's views. Name another one in ZIVRA_CHROMIUM.`,
        );
      }
      await protocol.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: join(profile, ARRIVALS),
        eventsEnabled: true,
      });
      const keyboard = new Keyboard(protocol, host, hostTarget.sessionId);
      const windows = new NewWindows(protocol, host);
      await windows.watch();
      void engine.exited.then(() => server.close());
      return { ...engine, host, hostTarget, keyboard, windows, hasLostData: isLost };
    });
  };

  try {
    const engine =
      (await openWindow(await hostIdentity(profile, runUnseen, true), HOST_PAGE_LIMIT_MS)) ??
      (await openWindow(await hostIdentity(profile, runUnseen, false), null));
    if (engine) return engine;
    throw doesNotStart(executable);
  } catch (error) {
    server.close();
    throw error;
  }
}

/** The profile is the engine's own; a program that was killed may have left an engine in it that is about to end. */
async function prepareProfile(profile: string): Promise<void> {
  makeFolder(profile);
  checkSpace(profile);
  const lock = readLink(join(profile, 'SingletonLock'));
  if (!lock) return;
  const pid = lock.slice(lock.lastIndexOf('-') + 1);
  const deadline = Date.now() + END_LIMIT_MS;
  while (await isEngineOf(profile, pid)) {
    if (Date.now() > deadline) process.kill(Number(pid), 'SIGKILL');
    await sleep(20);
  }
  removeLock(profile);
}

/** Only the engine's own settings know these. */
const SETTINGS = {
  /** Every page asks the layer first. */
  printing: { enabled: true },
  /** Whoever sees the warning about a wrong certificate could go on to the site. */
  ssl: { error_override_allowed: false },
  /** A page that nobody sees could begin one by a frame. The layer begins those that the user wants. */
  policy: { url_blocklist: ['mailto:*'] },
  /** Half a click on a link would open a connection, also from a page that is cut off. */
  net: { network_prediction_options: 2 },
};

function changeSettings(profile: string, { origin }: HostIdentity): void {
  const file = join(profile, 'Default', 'Preferences');
  try {
    const settings = JSON.parse(readFileSync(file, 'utf8'));
    const changed = structuredClone(settings);
    for (const [name, values] of Object.entries(SETTINGS)) changed[name] = { ...settings[name], ...values };
    // The host page has the whole window only with this permission. Granted later, it would first show a frame.
    let granted = changed;
    for (const name of ['profile', 'content_settings', 'exceptions', 'window_placement'])
      granted = granted[name] ??= {};
    granted[`${origin},*`] = { ...granted[`${origin},*`], setting: 1 };
    if (isDeepStrictEqual(changed, settings)) return;
    writeFileSync(`${file}.new`, JSON.stringify(changed));
    renameSync(`${file}.new`, file);
  } catch {
    // A damaged file is the engine's to mend. The next start changes them.
  }
}

async function isEngineOf(profile: string, pid: string): Promise<boolean> {
  const { stdout } = await promisify(execFile)('ps', ['-o', 'args=', '-p', pid]).catch(() => ({ stdout: '' }));
  return stdout.includes(`--user-data-dir=${profile}`);
}

function engineSwitches({ profile, switches = [] }: EngineOptions, { port }: HostServer): string[] {
  const own = new Map<string, string | undefined>([['user-data-dir', profile]]);
  for (const [name, value] of switches) own.set(name, value);
  // The engine reads only the last of several equal switches.
  const list = (name: string, values: string[]) => {
    const asked = switches.filter(([it]) => it === name).map(([, value]) => value ?? '');
    return own.set(name, [...values, ...asked].join());
  };
  list('enable-features', FEATURES);
  list('disable-features', UNWANTED);
  list('disable-blink-features', [
    'AutomationControlled', // to a site, the pages are those of a browser
    'FileSystemAccessLocal', // its file pickers are refused in a view; sites that miss them use a file input
  ]);
  return [
    ...[...own].map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`)),
    '--remote-debugging-pipe',
    `--host-resolver-rules=${[HOST_NAME, START_HOST, CUT_OFF_START_HOST].map((name) => `MAP ${name} 127.0.0.1:${port}`)}`,
    '--test-type', // no warning bar for the rules above
    '--keep-alive-for-test', // the program may still have work for its pages after the window has closed
    '--window-size=1280,800',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-sync',
    '--no-pings',
    // Views go on while the window is covered. Those that nobody needs rest by themselves.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--allow-pre-commit-input', // a page that is not drawn yet would lose what the user types
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), // the sandbox refuses this user
  ];
}

// ---- The process

interface Spawned {
  readonly protocol: Protocol;
  readonly process: ChildProcess;
  readonly exited: Promise<void>;
  /** It has been told to end, and takes its window along. */
  isClosing: boolean;
  close(limitMs?: number): Promise<void>;
}

function spawnEngine(executable: string, profile: string, args: string[], env: object = {}): Spawned {
  const child = spawn(executable, args, {
    cwd: profile,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: { ...process.env, ...localeVariables(), BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports'), ...env },
    detached: true, // Ctrl+C in a terminal is for the program, which then ends the engine
  });
  const protocol = new PipeProtocol(child.stdio[4] as Readable, child.stdio[3] as Writable);
  const exited = new Promise<void>((resolve) => {
    child.once('exit', () => resolve());
    child.once('error', () => resolve()); // it did not even start
  }).then(() => protocol.close());
  const spawned: Spawned = {
    protocol,
    process: child,
    exited,
    isClosing: false,
    async close(limitMs = END_LIMIT_MS) {
      spawned.isClosing = true;
      // A signal would leave the engine's lock behind, so it is asked first.
      protocol.send('Browser.close').catch(() => {});
      const impatient = setTimeout(() => child.kill('SIGKILL'), limitMs);
      await exited;
      clearTimeout(impatient);
      removeLock(profile);
    },
  };
  return spawned;
}

/** What an engine that was killed leaves behind: three links and a folder for its socket. */
function removeLock(profile: string): void {
  const socket = readLink(join(profile, 'SingletonSocket'));
  if (socket?.includes('org.chromium.')) rmSync(dirname(socket), { recursive: true, force: true });
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    rmSync(join(profile, name), { force: true });
}

function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null; // there is none
  }
}

// ---- What can keep it from starting

async function checkVersion<Result>(protocol: Protocol, work: Promise<Result>): Promise<Result> {
  work.catch(() => {}); // what fails in an old engine is not worth telling
  const { product } = await protocol.send('Browser.getVersion');
  const version = Number(/\/(\d+)/.exec(product)?.[1]);
  if (version >= OLDEST_VERSION) return work;
  throw new StartError(`The installed Chromium ${version} is too old. Update it to ${OLDEST_VERSION} or later.`);
}

const ELSEWHERE = 'or name another Chromium or Chrome in ZIVRA_CHROMIUM';

function doesNotStart(executable: string, cause?: unknown): StartError {
  return new StartError(`${executable} does not start. Try whether it opens by itself, ${ELSEWHERE}.`, { cause });
}

async function inTime<Result>(engine: Spawned, limitMs: number, work: Promise<Result>): Promise<Result> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    const advice = `Close other programs and start again, update it, ${ELSEWHERE}.`;
    reject(new StartError(`Chromium was not ready within ${limitMs / 1000} seconds. ${advice}`));
  }, limitMs);
  try {
    return await Promise.race([work, late]);
  } catch (cause) {
    if (cause instanceof StartError || !engine.protocol.isClosed) throw cause;
    throw doesNotStart(engine.process.spawnfile, cause);
  } finally {
    clearTimeout(timer);
  }
}
