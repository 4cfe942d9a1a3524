/** What main and the page that encodes videos for phones say to each other. */

export interface IceServer {
  urls: string[];
  username?: string;
  credential?: string;
}

export type HostCall =
  /** Makes a video out of the pictures that follow under this id. */
  | { type: 'capture'; captureId: string }
  | { type: 'release'; captureId: string }
  /** `captureId`: what a new peer shows, or null for nothing. */
  | { type: 'answer'; peerId: string; captureId: string | null; offerSdp: string; iceServers: IceServer[] }
  | { type: 'switch'; peerId: string; captureId: string | null }
  | { type: 'close'; peerId: string };

/** `picture`: a JPEG as base64. */
export type ToHost = { id: number; request: HostCall } | { captureId: string; picture: string };

/** How the connection to a phone runs: directly, or over a server that relays. */
export type PeerPath = 'host' | 'srflx' | 'prflx' | 'relay';

export type FromHost =
  | { kind: 'ready' }
  | { kind: 'reply'; id: number; ok: true; answerSdp?: string }
  | { kind: 'reply'; id: number; ok: false; error: string }
  | { kind: 'peer'; peerId: string; state: string; path: PeerPath | null }
  /** The next picture may come. */
  | { kind: 'taken'; captureId: string };

/**
 * Of the pictures of a page. With 30 a second, the encoder has too little for each one of a page that scrolls quickly. It
 * leaves every second one out, the next differs more, and so it goes on.
 */
export const CAPTURE_LIMITS = { maxWidth: 1280, maxHeight: 900, maxFrameRate: 24 } as const;
/** The longest wait for the addresses that an answer names. */
export const GATHER_MS = 3_000;
export const STATS_MS = 2_000;

const DIRECT = { maxWidth: 1280, maxFramerate: 30, maxBitrate: 2_500_000 };
/** What is relayed costs. */
const RELAY = { maxWidth: 720, maxFramerate: 20, maxBitrate: 1_000_000 };

export function profileFor(path: PeerPath | null) {
  return path === 'relay' ? RELAY : DIRECT;
}
