const MAX_OFFER_CHARS = 16_384;
const DIRECTION = /^a=(?:sendrecv|sendonly|recvonly|inactive)$/;
const ICE_UFRAG = /^[A-Za-z0-9+/]{4,256}$/;

/**
 * Gives the mark by which a repeated offer is known, or null for one that is refused. A phone may receive one encrypted video:
 * no sound, and no channel that could carry a command.
 */
export function validateOffer(sdp: string): string | null {
  if (sdp.length === 0 || sdp.length > MAX_OFFER_CHARS) return null;
  const lines = sdp.split(/\r?\n/).filter(Boolean);
  const media = lines.flatMap((line, index) => (line.startsWith('m=') ? [index] : []));
  const [start = 0] = media;
  if (lines[0] !== 'v=0' || media.length !== 1 || !lines[start]!.startsWith('m=video ')) return null;
  const [session, video] = [lines.slice(0, start), lines.slice(start + 1)];
  const directions = video.filter((line) => DIRECTION.test(line));
  if (directions.length !== 1 || directions[0] !== 'a=recvonly') return null;
  const attribute = (name: string) =>
    [...video, ...session].find((line) => line.startsWith(`a=${name}:`))?.slice(name.length + 3);
  const ufrag = attribute('ice-ufrag') ?? '';
  return attribute('fingerprint') && ICE_UFRAG.test(ufrag) ? ufrag : null;
}
