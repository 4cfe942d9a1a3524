import { isDeepStrictEqual } from 'node:util';
import type { Shell } from '../../../shell/types.ts';
import { startConnector } from './internal/fork-connector.ts';

const TIMEOUT_MS = 20_000;

export function isConnectorSelftest(env: NodeJS.ProcessEnv): boolean {
  return env.ZIVRA_CONNECTOR_SELFTEST === '1';
}

/** Tells whether this build can talk to phones. Release tools read the line and the exit code. */
export function runConnectorSelftest(shell: Pick<Shell, 'app' | 'startUtility'>): void {
  const child = startConnector(shell);
  const finish = (isOk: boolean) => {
    clearTimeout(timer);
    for (const stop of listening) stop();
    child.kill();
    process.stdout.write(`connector-selftest: ${isOk ? 'ok' : 'failed'}\n`, () => shell.app.exit(isOk ? 0 : 1));
  };
  const timer = setTimeout(finish, TIMEOUT_MS, false);
  const listening = [
    child.on('message', (answer) => finish(isDeepStrictEqual(answer, { type: 'selftest', ok: true }))),
    child.on('exit', () => finish(false)),
  ];
  child.post({ type: 'selftest' });
}
