/** What is decided before the engine starts. It stays small, since the rest of the program loads while the engine boots. */

/** The key of the databases, and the credentials of the AI connections. */
export const SEALED_FILES = ['db.key', 'pi-credentials/*'];

/** Test mode replaces accounts, models and peers by fakes, so no packaged build can ever be in it. */
export function testModeFromEnv(isPackaged: boolean, env: NodeJS.ProcessEnv = process.env): boolean {
  return env.ZIVRA_TEST_MODE === '1' && !isPackaged;
}

/** In development a phone simulator on the same computer, and in test mode the test's own peer, can take part in a call. */
export function peerConnectionSwitches(build: {
  isPackaged: boolean;
  testMode: boolean;
}): [name: string, value?: string][] {
  if (build.isPackaged) return [];
  return [
    ['allow-loopback-in-peer-connection'],
    ...(build.testMode ? ([['disable-features', 'WebRtcHideLocalIpsWithMdns']] as [string, string][]) : []),
  ];
}
