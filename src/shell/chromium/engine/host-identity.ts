import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from '../contract.ts';
import { HOST_NAME } from './host-server.ts';

/** What the engine calls the installed host page. The stored data of every view belongs to it. */
export interface HostIdentity {
  origin: string;
  appId: string;
}

/** Runs the engine without a window for as long as the work takes. */
export type RunEngine = <Result>(args: string[], work: (protocol: Protocol) => Promise<Result>) => Promise<Result>;

const fileIn = (profile: string) => join(profile, 'host-page.json');

/** Installs the host page at the first start in a profile, and never again. */
export async function hostIdentity(profile: string, runEngine: RunEngine): Promise<HostIdentity> {
  const known = readIdentity(profile);
  if (known) return known;
  // A start that ended too early may have installed it without noting its identity.
  const present = existsSync(join(profile, 'Default')) && (await runEngine([], (it) => readInstalledApp(it, 1)));
  const install = `--install-isolated-web-app-from-url=http://${HOST_NAME}`;
  const identity = present || (await runEngine([install], (it) => readInstalledApp(it, Number.POSITIVE_INFINITY)));
  const file = fileIn(profile);
  writeFileSync(`${file}.new`, JSON.stringify(identity));
  renameSync(`${file}.new`, file);
  return identity!;
}

function readIdentity(profile: string): HostIdentity | null {
  try {
    const { origin, appId } = JSON.parse(readFileSync(fileIn(profile), 'utf8'));
    return origin && appId ? { origin, appId } : null;
  } catch {
    return null; // the first start, or a damaged file
  }
}

/** The engine tells of installed apps only on a page of its own. Null when it shows a complete list without one. */
async function readInstalledApp(protocol: Protocol, readings: number): Promise<HostIdentity | null> {
  const { targetId } = await protocol.send('Target.createTarget', { url: 'chrome://web-app-internals/', hidden: true });
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  const expression = `(function read(node) {
    return (node.data ?? '') + [...(node.shadowRoot?.childNodes ?? []), ...node.childNodes].map(read).join('');
  })(document.documentElement)`;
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
