import {
  CAPTURE_LIMITS,
  type FromHost,
  GATHER_MS,
  type HostCall,
  type IceServer,
  type PeerPath,
  profileFor,
  STATS_MS,
  type ToHost,
} from '../../src/shared/live-view-host.ts';

/** A page at rest is drawn once, but who joins later needs a picture too. */
const REPEAT_MS = 1_000;
/** As much as a relayed way is good for. */
const START_KBIT = 1_000;
const PATHS: readonly string[] = ['host', 'srflx', 'prflx', 'relay'] satisfies PeerPath[];

/** Turns pictures into a track. */
interface Capture {
  track: MediaStreamTrack;
  writer: WritableStreamDefaultWriter<VideoFrame>;
  last: VideoFrame | null;
  /** Settles when the pictures that have come are shown. */
  showing: Promise<void>;
  repeating: number;
}

interface Peer {
  connection: RTCPeerConnection;
  transceiver: RTCRtpTransceiver | null;
  /** Its own copy of a capture's track. */
  track: MediaStreamTrack | null;
  captureId: string | null;
  path: PeerPath | null;
  tuning: number;
}

declare const MediaStreamTrackGenerator: new (options: {
  kind: 'video';
}) => MediaStreamTrack & {
  writable: WritableStream<VideoFrame>;
};

/** Sends the pictures of tabs to phones, one connection each. */
export class StreamHostPage {
  readonly #post: (message: FromHost) => void;
  readonly #captures = new Map<string, Capture>();
  readonly #peers = new Map<string, Peer>();

  constructor(post: (message: FromHost) => void) {
    this.#post = post;
  }

  async receive(message: ToHost): Promise<void> {
    if ('picture' in message) {
      await this.#show(message.captureId, message.picture);
      this.#post({ kind: 'taken', captureId: message.captureId });
      return;
    }
    const { id, request } = message;
    try {
      const answerSdp = await this.#run(request);
      this.#post({ kind: 'reply', id, ok: true, ...(answerSdp !== undefined && { answerSdp }) });
    } catch (error) {
      // No more than its name: its text can hold addresses.
      this.#post({ kind: 'reply', id, ok: false, error: error instanceof Error ? error.name : 'Error' });
    }
  }

  async #run(request: HostCall): Promise<string | undefined> {
    if (request.type === 'capture') this.#capture(request.captureId);
    else if (request.type === 'release') this.#release(request.captureId);
    else if (request.type === 'answer') return this.#answer(request);
    else if (request.type === 'switch') await this.#attach(this.#peerOf(request.peerId), request.captureId);
    else this.#close(request.peerId);
    return undefined;
  }

  #capture(captureId: string): void {
    this.#release(captureId);
    const track = new MediaStreamTrackGenerator({ kind: 'video' });
    const capture: Capture = {
      track,
      writer: track.writable.getWriter(),
      last: null,
      showing: Promise.resolve(),
      repeating: 0,
    };
    capture.repeating = window.setInterval(() => this.#repeat(captureId), REPEAT_MS);
    this.#captures.set(captureId, capture);
  }

  /** In the order in which they come, also if one takes longer to read. */
  #show(captureId: string, picture: string): Promise<void> {
    const capture = this.#captures.get(captureId);
    if (!capture) return Promise.resolve();
    const reading = read(Uint8Array.fromBase64(picture));
    const shown = capture.showing.then(async () => {
      const image = await reading;
      capture.last?.close();
      capture.last = image;
      if (this.#captures.get(captureId) === capture) await write(capture, image);
      else image.close();
    });
    capture.showing = shown.catch(() => {}); // the next one may do better
    return capture.showing;
  }

  #release(captureId: string): void {
    const capture = this.#captures.get(captureId);
    if (!capture) return;
    this.#captures.delete(captureId);
    for (const peer of this.#peers.values()) {
      if (peer.captureId === captureId) void this.#attach(peer, null).catch(() => {});
    }
    clearInterval(capture.repeating);
    capture.track.stop();
    capture.last?.close();
  }

  async #answer({ peerId, captureId, offerSdp, iceServers }: Extract<HostCall, { type: 'answer' }>): Promise<string> {
    const known = this.#peers.get(peerId);
    const peer = known ?? this.#connect(peerId, iceServers);
    const { connection } = peer;
    if (known) connection.setConfiguration({ ...connection.getConfiguration(), iceServers });
    await connection.setRemoteDescription({ type: 'offer', sdp: withStartRate(offerSdp) });
    if (!peer.transceiver) {
      const video = connection.getTransceivers().find((it) => it.receiver.track.kind === 'video');
      if (!video) throw new Error('no video transceiver');
      video.direction = 'sendonly';
      peer.transceiver = video;
      await this.#attach(peer, captureId);
    }
    await describe(connection);
    await this.#tune(peerId, peer).catch(() => {});
    const sdp = connection.localDescription?.sdp;
    if (!sdp) throw new Error('no local answer');
    return sdp;
  }

  #connect(peerId: string, iceServers: IceServer[]): Peer {
    const connection = new RTCPeerConnection({ iceServers, bundlePolicy: 'max-bundle' });
    const peer: Peer = { connection, transceiver: null, track: null, captureId: null, path: null, tuning: 0 };
    this.#peers.set(peerId, peer);
    connection.onconnectionstatechange = () => {
      this.#report(peerId, peer);
      if (connection.connectionState !== 'connected') return;
      this.#repeat(peer.captureId);
      if (peer.tuning) return;
      peer.tuning = window.setInterval(() => void this.#tune(peerId, peer).catch(() => {}), STATS_MS);
    };
    return peer;
  }

  async #attach(peer: Peer, captureId: string | null): Promise<void> {
    const source = captureId === null ? undefined : this.#captures.get(captureId)?.track;
    const track = source?.clone() ?? null;
    // Otherwise the engine makes a busy page small until nobody can read it.
    if (track) track.contentHint = 'detail';
    const former = peer.track;
    await peer.transceiver?.sender.replaceTrack(track);
    former?.stop();
    peer.track = track;
    peer.captureId = track && captureId;
    this.#repeat(peer.captureId);
  }

  /** For a peer that has just come: the next picture of a page at rest may be far off. */
  #repeat(captureId: string | null): void {
    const capture = captureId === null ? undefined : this.#captures.get(captureId);
    if (capture?.last) write(capture, capture.last).catch(() => {}); // released meanwhile
  }

  #peerOf(peerId: string): Peer {
    const peer = this.#peers.get(peerId);
    if (!peer) throw new Error('unknown peer');
    return peer;
  }

  /** Sends as much as the way to the phone is good for. */
  async #tune(peerId: string, peer: Peer): Promise<void> {
    const sender = peer.transceiver?.sender;
    if (!sender || this.#peers.get(peerId) !== peer) return;
    const path = pathOf(await peer.connection.getStats());
    const { maxWidth, maxFramerate, maxBitrate } = profileFor(path);
    const width = peer.track?.getSettings().width ?? CAPTURE_LIMITS.maxWidth;
    const parameters = sender.getParameters();
    const [first, ...others] = parameters.encodings.length > 0 ? parameters.encodings : [{}];
    const scaleResolutionDownBy = Math.max(1, width / maxWidth);
    // The preferences of the transceiver do not decide: the engine would take what the offer names first. It refuses the
    // profiles of H.264 that a phone does not offer, and then all of this.
    const codec = parameters.codecs.find((it) => /^video\/h264$/i.test(it.mimeType));
    const encoding = { ...first, maxBitrate, maxFramerate, scaleResolutionDownBy, ...(codec && { codec }) };
    await sender.setParameters({ ...parameters, encodings: [encoding, ...others] });
    if (path === peer.path) return;
    peer.path = path;
    this.#report(peerId, peer);
  }

  #report(peerId: string, { connection, path }: Peer): void {
    const { connectionState } = connection;
    this.#post({ kind: 'peer', peerId, path, state: connectionState === 'new' ? 'connecting' : connectionState });
  }

  #close(peerId: string): void {
    const peer = this.#peers.get(peerId);
    if (!peer) return;
    this.#peers.delete(peerId);
    clearInterval(peer.tuning);
    peer.track?.stop();
    peer.connection.onconnectionstatechange = null;
    peer.connection.close();
    this.#post({ kind: 'peer', peerId, state: 'closed', path: peer.path });
  }
}

/** Without the detour over a bitmap, which takes several times as long. */
async function read(data: Uint8Array<ArrayBuffer>): Promise<VideoFrame> {
  const decoder = new ImageDecoder({ data, type: 'image/jpeg' });
  try {
    return (await decoder.decode()).image;
  } finally {
    decoder.close();
  }
}

async function write({ writer }: Capture, image: VideoFrame): Promise<void> {
  await writer.write(new VideoFrame(image, { timestamp: performance.now() * 1000 }));
}

/**
 * The engine begins with 300 kbit a second, at which the first picture of a large page takes seconds, and those after it
 * are left out. The codec's settings in the offer are the one place where it can be told of another start.
 */
function withStartRate(offerSdp: string): string {
  return offerSdp.replaceAll(
    /^(a=fmtp:\d+ .*profile-level-id=.*?)(\r?)$/gm,
    `$1;x-google-start-bitrate=${START_KBIT}$2`,
  );
}

/** With the addresses that were found in time: none follow later. */
async function describe(connection: RTCPeerConnection): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, GATHER_MS);
  connection.onicecandidate = ({ candidate }) => candidate || resolve();
  try {
    await connection.setLocalDescription();
    await promise;
  } finally {
    clearTimeout(timer);
    connection.onicecandidate = null;
  }
}

function pathOf(stats: RTCStatsReport): PeerPath | null {
  const all = [...(stats as unknown as Map<string, Record<string, unknown>>).values()];
  const selected = all.find((it) => it.type === 'transport' && it.selectedCandidatePairId)?.selectedCandidatePairId;
  const pair = selected
    ? all.find((it) => it.id === selected)
    : all.find((it) => it.type === 'candidate-pair' && it.state === 'succeeded' && it.nominated);
  const [ours, theirs] = [pair?.localCandidateId, pair?.remoteCandidateId].map(
    (id) => all.find((it) => it.id === id)?.candidateType,
  );
  const type = theirs === 'relay' ? theirs : ours; // it relays the same, whichever end has asked it to
  return PATHS.includes(type as string) ? (type as PeerPath) : null;
}
