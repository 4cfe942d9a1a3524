import './platform/env/index.ts'; // first: several modules read their variables when they load
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { inspect } from 'node:util';
import { peerConnectionSwitches, SEALED_FILES, testModeFromEnv } from './app/start/boot.ts';
import { endFailedStart } from './app/start/failed-start.ts';
import { isConnectorSelftest } from './platform/ingress/remote/connector-selftest.ts';
import { toChromeUserAgent } from './platform/window/user-agent.ts';
import { StartError } from './shared/start-error.ts';
import { createChromiumShell } from './shell/chromium/index.ts';

const DEBUG_PORT = 9229;

const appRoot = join(import.meta.dirname, '..');
const { version } = JSON.parse(readFileSync(join(appRoot, 'package.json'), 'utf8'));
// A start counts as packaged unless the command line says otherwise; no setting can change that.
const isPackaged = !process.argv.includes('--unpackaged');
const driver = process.argv.find((argument) => argument.startsWith('--driver='))?.slice('--driver='.length);

const shell = createChromiumShell({
  root: appRoot,
  version,
  isPackaged,
  sealedFiles: SEALED_FILES,
  ...(driver && { driver }),
});
const { app } = shell;
const testMode = testModeFromEnv(isPackaged);
app.registerSchemes([
  { scheme: 'zivra-app', standard: true, secure: true, supportFetch: false, corsEnabled: true },
  { scheme: 'app', standard: true, secure: true, supportFetch: true, corsEnabled: true },
]);
for (const [name, value] of peerConnectionSwitches(isPackaged)) app.appendSwitch(name, value);
// The name also decides the folder of the data, so that neither development nor a test touches the user's own.
app.setName(testMode ? 'ZIVRA Test' : isPackaged ? 'ZIVRA' : 'ZIVRA Dev');
app.rewriteUserAgent(toChromeUserAgent);
if (!testMode && process.env.ZIVRA_DEBUG_PORT === '1') app.appendSwitch('remote-debugging-port', String(DEBUG_PORT));
app.on('allWindowsClosed', () => app.quit());

try {
  // The self-test needs no engine, and its result is told also while the program is open.
  const ready = isConnectorSelftest(process.env) ? null : app.whenReady();
  await setImmediate(); // by now the engine boots; the rest of the program loads meanwhile
  const [{ compose }] = await Promise.all([import('./app/index.ts'), ready]);
  void compose({ shell, testMode, isDev: !isPackaged, appRoot });
} catch (error) {
  if (!(error instanceof StartError)) process.stderr.write(`${inspect(error)}\n`); // a fault, which no log has yet
  await endFailedStart(shell, error);
}
