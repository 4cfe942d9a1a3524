import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from '../contract.ts';
import { HOST_NAME, HOST_VERSION } from './host-server.ts';

/** What the engine calls the installed host page. The stored data of every view belongs to it. */
export interface HostIdentity {
  origin: string;
  appId: string;
}

/** The update takes a second or two. */
const UPDATE_LIMIT_MS = 20_000;

/** Runs the engine without a window for as long as the work takes. */
export type RunEngine = <Result>(args: string[], work: (protocol: Protocol) => Promise<Result>) => Promise<Result>;

const fileIn = (profile: string) => join(profile, 'host-page.json');

/**
 * Installs the host page at the first start in a profile, or when the engine has lost it, and brings an older one up to
 * date. `isNoteTrue`: whether the engine may still know the page that the profile names. `isLost`: the profile had one,
 * and the data of every view went with it.
 */
export async function hostIdentity(
  profile: string,
  runEngine: RunEngine,
  isNoteTrue: boolean,
): Promise<{ identity: HostIdentity; isLost: boolean }> {
  const noted = isNoteTrue ? readNote(profile) : null;
  if (noted && isUninstalled(profile, noted)) return hostIdentity(profile, runEngine, false);
  if (noted) {
    if (noted.version !== HOST_VERSION) {
      await runEngine([], (it) => updateApp(it, noted))
        .then(() => writeNote(profile, { ...noted, version: HOST_VERSION }))
        .catch(() => {}); // the old page serves as well, and the next start tries again
    }
    return { identity: noted, isLost: false };
  }
  // A start that ended too early may have installed it without noting its identity.
  const present = existsSync(join(profile, 'Default')) && (await runEngine([], findApp));
  const install = `--install-isolated-web-app-from-url=http://${HOST_NAME}`;
  const identity = present || (await runEngine([install], (it) => readInstalledApp(it, Number.POSITIVE_INFINITY)))!;
  const isLost = !present && existsSync(fileIn(profile));
  writeNote(profile, { ...identity, version: HOST_VERSION });
  return { identity, isLost };
}

/** The engine keeps a folder with the icons of each page that it has installed. This is quick to see, but only a hint. */
function isUninstalled(profile: string, { appId }: HostIdentity): boolean {
  const icons = join(profile, 'Default', 'Web Applications', 'Manifest Resources');
  return existsSync(icons) && !existsSync(join(icons, appId));
}

/** Whether the engine knows this page. */
export async function isInstalled(protocol: Protocol, { appId }: HostIdentity): Promise<boolean> {
  return (await readInstalledApp(protocol, 1))?.appId === appId;
}

/** The identity with the version to which the page was brought. */
interface Note extends HostIdentity {
  version?: string;
}

function readNote(profile: string): Note | null {
  try {
    const { origin, appId, version } = JSON.parse(readFileSync(fileIn(profile), 'utf8'));
    return origin && appId ? { origin, appId, version } : null;
  } catch {
    return null; // the first start, or a damaged file
  }
}

function writeNote(profile: string, note: Note): void {
  const file = fileIn(profile);
  writeFileSync(`${file}.new`, JSON.stringify(note));
  renameSync(`${file}.new`, file);
}

async function findApp(protocol: Protocol): Promise<HostIdentity | null> {
  const app = await readInstalledApp(protocol, 1);
  if (app) await updateApp(protocol, app);
  return app;
}

/** The page keeps its data. An engine that cannot do it goes on with the old manifest. */
async function updateApp(protocol: Protocol, { appId }: HostIdentity): Promise<void> {
  const sessionId = await openPage(protocol, 'chrome://iwa-dev/');
  const expression = `import('chrome://iwa-dev/iwa_dev.mojom-webui.js')
    .then(({ browserProxyFactory }) => browserProxyFactory.getInstance().handler.updateDevProxyInstalledApp('${appId}'))`;
  const updated = protocol.send('Runtime.evaluate', { expression, awaitPromise: true }, sessionId);
  await Promise.race([updated, sleep(UPDATE_LIMIT_MS, null, { ref: false })]);
}

/** The engine tells of installed apps only on a page of its own. Null when it shows a complete list without one. */
async function readInstalledApp(protocol: Protocol, readings: number): Promise<HostIdentity | null> {
  const sessionId = await openPage(protocol, 'chrome://web-app-internals/');
  const expression = `(function read(node) {
    return (node.data ?? '') + [...(node.shadowRoot?.childNodes ?? []), ...node.childNodes].map(read).join('');
  })(document.documentElement)`;
  using undo = new DisposableStack();
  undo.defer(() => void protocol.send('Page.close', undefined, sessionId).catch(() => {})); // it went with the engine
  while (readings > 0) {
    const command = { expression, returnByValue: true };
    const answer = await protocol.send('Runtime.evaluate', command, sessionId).catch((error) => {
      if (protocol.isClosed) throw error;
    });
    const text = String(answer?.result.value);
    const origin = text.match(/"manifest_id": "(isolated-app:\/\/[a-z2-7]{56}\/)"/)?.[1];
    const appId = text.match(/"!?app_id": "([a-p]{32})"/)?.[1];
    if (origin && appId) return { origin, appId };
    await sleep(50);
    if (!text.includes('"LockManager"')) continue; // the list is not there yet
    readings--;
    await protocol.send('Page.reload', {}, sessionId);
  }
  return null;
}

/** Only for an engine without a window. */
async function openPage(protocol: Protocol, url: string): Promise<string> {
  const { targetId } = await protocol.send('Target.createTarget', { url });
  return (await protocol.send('Target.attachToTarget', { targetId, flatten: true })).sessionId;
}
