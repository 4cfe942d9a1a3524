import { join } from 'node:path';
import type { Shell, UtilityProcess } from '../../../../shell/types.ts';
import type { MainToConnector } from './connector/port-contract.ts';

export const CONNECTOR_ENTRY = join(import.meta.dirname, 'connector', 'entry.ts');

/** A process that talks to phones, as main holds it. */
export interface ConnectorChild {
  post(message: MainToConnector): void;
  onMessage(handler: (message: unknown) => void): void;
  /** Called once, however it ended. */
  onExit(handler: () => void): void;
  kill(): void;
}

/** Nothing else of main's environment is for a process that speaks with the outside. */
export function connectorEnv(env: NodeJS.ProcessEnv): Record<string, string> {
  const names = ['PATH', 'SystemRoot', 'SYSTEMROOT', 'TEMP', 'TMP', 'TMPDIR'];
  return Object.fromEntries(names.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])));
}

export function forkConnector(shell: Pick<Shell, 'startUtility' | 'createChannel'>): ConnectorChild {
  const child = startConnector(shell);
  const [own, theirs] = shell.createChannel();
  child.post({ type: 'init' }, [theirs]);
  own.start();
  return {
    post: (message) => own.post(message),
    onMessage: (handler) => void own.on('message', handler),
    onExit: (handler) => void child.on('exit', () => handler()),
    kill() {
      own.close(); // nothing that it still says is heard
      child.kill();
    },
  };
}

export function startConnector(shell: Pick<Shell, 'startUtility'>): UtilityProcess {
  return shell.startUtility(CONNECTOR_ENTRY, { env: connectorEnv(process.env) });
}
