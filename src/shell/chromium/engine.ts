/*
 * Starts a Chromium process, steers it through a pipe, and hands out an `Engine` that is connected
 * to an installed host page. The page's identity is read from the profile; if there is none, a
 * separate headless run installs the page first and ends before the real run begins, because both
 * use the same profile. After that the page's target is found by its origin. Calls to the page are
 * evaluated as expressions, and its reports come back through a binding to the listeners of each
 * event.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { readFile, readlink, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Undo } from '../types.ts';
import type { HostPage, Protocol } from './contract.ts';
import { HOST_NAME, serveHostPage } from './host-server.ts';
import { Keyboard } from './keyboard.ts';
import { PipeProtocol } from './protocol.ts';

/**
 * How long the installing run may take until the engine lists the host page.
 */
const START_LIMIT_MS = 20_000;
/**
 * The time between asking the engine to end and killing it.
 */
const END_LIMIT_MS = 5_000;

export interface EngineOptions {
  executable: string;
  profile: string;
  /** The title of the host page's application. */
  name: string;
  /**
   * Only for the run that opens the host page; the installing run is headless either way.
   */
  headless: boolean;
  /**
   * Passed on as they are, so with their dashes, after the layer's own and in both runs.
   */
  switches?: string[];
}

export interface Engine {
  readonly protocol: Protocol;
  readonly host: HostPage;
  readonly keyboard: Keyboard;
  /** The layer's own session with the host page, and its target. */
  readonly hostTarget: { targetId: string; sessionId: string };
  readonly process: ChildProcess;
  /**
   * Resolves once the process is gone and its lock is removed, which may take until the kill after
   * five seconds.
   */
  close(): Promise<void>;
}

/**
 * The origin tells the host page's target from others, and the app id makes the engine open it.
 * Both are kept as JSON in the profile, so that later starts need no installing run.
 */
interface Identity {
  origin: string;
  appId: string;
}

export async function startEngine(options: EngineOptions): Promise<Engine> {
  const server = await serveHostPage(options.name);
  const switches = [...engineSwitches(options, server.port), ...(options.switches ?? [])];
  const identity = (await readIdentity(options.profile)) ?? (await installHostPage(options, switches));
  const { child, protocol } = spawnEngine(options.executable, [
    ...switches,
    ...(options.headless ? ['--headless'] : []),
    `--app-id=${identity.appId}`,
  ]);
  const hostTarget = await findHostPage(protocol, identity.origin);
  const host = await connectHostPage(protocol, hostTarget.sessionId);
  return {
    protocol,
    host,
    keyboard: new Keyboard(protocol, host, hostTarget.sessionId, () => false),
    hostTarget,
    process: child,
    async close() {
      await endEngine(child, protocol, options.profile);
      server.close();
    },
  };
}

/** A signal would leave the engine's lock behind, so it is asked first. */
async function endEngine(child: ChildProcess, protocol: Protocol, profile: string): Promise<void> {
  // Both are null only while the process runs. After its end no further `exit` event would come,
  // and the wait below would never finish.
  if (child.exitCode === null && child.signalCode === null) {
    const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()));
    // The engine may go without answering. The `exit` event is what counts, so a rejection is
    // dropped.
    protocol.send('Browser.close').catch(() => {});
    const impatient = setTimeout(() => child.kill('SIGKILL'), END_LIMIT_MS);
    await ended;
    clearTimeout(impatient);
  }
  await removeLock(profile);
}

/** What an engine that was killed leaves behind: three links and a folder for its socket. */
async function removeLock(profile: string): Promise<void> {
  // Read before the links are deleted, since this one is the way to the socket's folder.
  const socket = await readlink(join(profile, 'SingletonSocket')).catch(() => null);
  // The deletion is recursive, so it is limited to targets whose path has the engine's own prefix
  // in it.
  if (socket?.includes('org.chromium.')) await rm(dirname(socket), { recursive: true, force: true });
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    await rm(join(profile, name), { force: true });
}

function engineSwitches({ profile }: EngineOptions, port: number): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame',
    `--host-resolver-rules=MAP ${HOST_NAME} 127.0.0.1:${port}`,
    '--test-type', // no warning bar for the rule above
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--no-pings',
    '--disable-backgrounding-occluded-windows',
    //     '--disable-features=Translate,MediaRouter,OptimizationHints',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}

/**
 * With `--remote-debugging-pipe` the engine reads commands from descriptor 3 and writes answers
 * and events to descriptor 4, so the two must not be swapped.
 */
function spawnEngine(executable: string, args: string[]): { child: ChildProcess; protocol: PipeProtocol } {
  const child = spawn(executable, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const protocol = new PipeProtocol(child.stdio[4] as Readable, child.stdio[3] as Writable);
  // A program that cannot be spawned reports an error. Closing the protocol then lets
  // `findHostPage` reject instead of waiting on.
  child.once('error', () => protocol.close());
  return { child, protocol };
}

// ---- The host page's identity, which the stored data of every view belongs to

const identityFile = (profile: string) => join(profile, 'host-page.json');

/**
 * A missing file and damaged JSON both count as no identity, and the host page is installed again.
 */
async function readIdentity(profile: string): Promise<Identity | null> {
  try {
    return JSON.parse(await readFile(identityFile(profile), 'utf8'));
  } catch {
    return null;
  }
}

async function installHostPage({ executable, profile }: EngineOptions, switches: string[]): Promise<Identity> {
  const { child, protocol } = spawnEngine(executable, [
    ...switches,
    '--headless',
    `--install-isolated-web-app-from-url=http://${HOST_NAME}`,
    'about:blank',
  ]);
  const identity = await readInstalledApp(protocol);
  await endEngine(child, protocol, profile);
  const file = identityFile(profile);
  // Written beside the note and then renamed, so a program that ends halfway leaves no
  // half-written note under the real name.
  await writeFile(`${file}.new`, JSON.stringify(identity));
  await rename(`${file}.new`, file);
  return identity;
}

/** The engine tells of installed apps only on a page of its own. */
async function readInstalledApp(protocol: Protocol): Promise<Identity> {
  const { targetId } = await protocol.send('Target.createTarget', { url: 'chrome://web-app-internals/', hidden: true });
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  // Collects the text of all nodes and goes into shadow roots too, which `textContent` would pass
  // over.
  const expression = `(function read(node) {
    return (node.data ?? '') + [...(node.shadowRoot?.childNodes ?? []), ...node.childNodes].map(read).join('');
  })(document.documentElement)`;
  const deadline = Date.now() + START_LIMIT_MS;
  while (Date.now() < deadline) {
    // A failed evaluation gives null and then the text "undefined", which matches neither pattern,
    // so the loop simply tries again.
    const answer = await protocol
      .send('Runtime.evaluate', { expression, returnByValue: true }, sessionId)
      .catch(() => null);
    const text = String(answer?.result.value);
    // The match includes the slash at the end, so the prefix that `findHostPage` compares cannot
    // fit a longer host name.
    const origin = text.match(/"manifest_id": "(isolated-app:\/\/[a-z2-7]{56}\/)"/)?.[1];
    const appId = text.match(/"!?app_id": "([a-p]{32})"/)?.[1];
    if (origin && appId) return { origin, appId };
    await sleep(50);
    // A text of more than 1000 characters counts as a page that has been filled in, and loading it
    // anew shows later installations. A shorter one gets more time.
    if (text.length > 1000) await protocol.send('Page.reload', {}, sessionId);
  }
  throw new Error('the engine did not install the host page');
}

// ---- The host page

async function findHostPage(protocol: Protocol, origin: string): Promise<{ targetId: string; sessionId: string }> {
  const targetId = await new Promise<string>((resolve, reject) => {
    // Listening begins before discovery is switched on, because the engine then tells at once of
    // targets that exist already. A target may get its address only after it was created, so
    // changes count as well.
    const stop = protocol.listen(undefined, (method, params) => {
      if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
      const { type, url, targetId } = params.targetInfo;
      if (!['page', 'app'].includes(type) || !url.startsWith(origin)) return;
      stop();
      resolve(targetId);
    });
    // This also runs at an ordinary end much later. The promise is settled by then, and the
    // rejection has no effect.
    void protocol.closed.then(() => reject(new Error('the engine ended while it started')));
    protocol.send('Target.setDiscoverTargets', { discover: true, filter: [{}] }).catch(reject);
  });
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  return { targetId, sessionId };
}

/**
 * The binding `sendReport` carries JSON arrays from the page: '["name",1,2]' calls the listeners
 * of "name" with 1 and 2.
 */
async function connectHostPage(protocol: Protocol, sessionId: string): Promise<HostPage> {
  const listeners = new Map<string, Set<(...values: never[]) => void>>();
  protocol.listen(sessionId, (method, params) => {
    if (method !== 'Runtime.bindingCalled' || params.name !== 'sendReport') return;
    const [event, ...values] = JSON.parse(params.payload);
    // Goes through a copy, so a listener may remove itself or add others without changing this
    // round.
    for (const listener of [...(listeners.get(event) ?? [])]) listener(...(values as never[]));
  });
  const evaluate = async (expression: string) => {
    const { result, exceptionDetails } = await protocol.send(
      'Runtime.evaluate',
      { expression, returnByValue: true, awaitPromise: true, userGesture: true },
      sessionId,
    );
    // An exception in the page does not fail the command; it comes as part of the answer and has
    // to be thrown here.
    if (exceptionDetails)
      throw new Error(`host page: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`);
    return result.value;
  };
  // Reports arrive only while the Runtime domain is enabled, and the binding must exist before
  // `host.connect()` lets the page use it.
  await protocol.send('Runtime.enable', {}, sessionId);
  await protocol.send('Runtime.addBinding', { name: 'sendReport' }, sessionId);
  // The page is swapped once while it starts, and a call to the first one fails.
  while ((await evaluate('globalThis.host?.isReady').catch(() => false)) !== true) await sleep(5);
  await evaluate('host.connect()');
  // Values are written into the expression as JSON: `call('name', 1, undefined)` evaluates
  // `host.name(1,undefined)`. The fallback is needed because `JSON.stringify` gives no text for
  // undefined.
  return {
    call: (name, ...values) =>
      evaluate(`host.${name}(${values.map((value) => JSON.stringify(value) ?? 'undefined').join()})`),
    on(event, listener): Undo {
      let own = listeners.get(event);
      if (!own) {
        own = new Set();
        listeners.set(event, own);
      }
      own.add(listener);
      // A listener added twice to the same event is held once, so the first undo removes it for
      // both.
      return () => own.delete(listener);
    },
  };
}
