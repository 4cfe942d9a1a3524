/** What is decided before the engine starts. It stays small, since the rest of the program loads while the engine boots. */

/** The key of the databases, and the credentials of the AI connections. */
export const SEALED_FILES = ['db.key', 'pi-credentials/*'];

/** Test mode replaces accounts, models and peers by fakes, so no packaged build can ever be in it. */
export function testModeFromEnv(isPackaged: boolean, env: NodeJS.ProcessEnv = process.env): boolean {
  return env.ZIVRA_TEST_MODE === '1' && !isPackaged;
}

/**
 * For the videos of pages, which packaged builds have none of. A phone finds this computer by its addresses, not always
 * by a name, and one that is played on the same computer can take part.
 */
export function peerConnectionSwitches(isPackaged: boolean): [name: string, value?: string][] {
  if (isPackaged) return [];
  return [
    ['allow-loopback-in-peer-connection'],
    ['disable-features', 'WebRtcHideLocalIpsWithMdns'],
    // Has the phone show a picture as soon as it is there. Of its own accord it holds each one back for as long as a large
    // one may take, some 200 ms. No site can send a video: cameras are refused.
    ['force-fieldtrials', 'WebRTC-ForceSendPlayoutDelay/min_ms:0,max_ms:0/'],
  ];
}
