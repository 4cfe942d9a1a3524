import type { ShellApp } from '../../../shell/types.ts';

export function isConnectorSelftest(env: NodeJS.ProcessEnv): boolean {
  return env.ZIVRA_CONNECTOR_SELFTEST === '1';
}

/** Release tools read the line and the exit code. This build has no connector that could pass. */
export function runConnectorSelftest(app: Pick<ShellApp, 'exit'>): void {
  process.stdout.write('connector-selftest: failed\n', () => app.exit(1));
}
