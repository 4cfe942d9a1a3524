/*
 * Plays the phone's side of a live view, so that a test can check which picture arrives. A page
 * under test draws a number as black and white squares, and the page `VIEWER` reads it back from
 * the video it receives. `Viewer` ties that page to the phone: `watch` keeps the newest snapshot,
 * which supplies the servers for a connection and the epoch for input. `open` loads the page and
 * watches, but `connect` has to follow before there is a picture, and `reconnect` needs the
 * connection made by it.
 */
import { randomUUID } from 'node:crypto';
import type { PhoneEntryTypes } from '../../src/platform/ingress/remote/index.ts';
import { until } from '../../src/shell/chromium/testing/engine.ts';
import { evaluate, type TestPages } from '../../src/shell/chromium/testing/pages.ts';
import type { DirectWay } from './direct-way.ts';
import type { Result } from './phone.ts';
import type { RemotePhone } from './phone-process.ts';
import { watch } from './watch.ts';

type WatchSnapshot = PhoneEntryTypes['browser.watch']['result'];

/** How many squares the top of a page shows a number in, and how large they are. */
const BITS = 24;
/**
 * Bit n is the square that starts at n * 50, and is read at its middle, n * 50 + 25. The number 5
 * makes squares 0 and 2 white. All 24 take 1200 pixels, which fits into the width below; numbers
 * from 2 ** 24 on would lose their upper bits.
 */
const SQUARE = 50;
/** So wide is the page of a chat that the user does not look at. */
const PAGE_WIDTH = 1280;

/** For a page: draws a number that a viewer can read from the picture. */
export const DRAW_NUMBER = `function drawNumber(pen, number) {
  for (let bit = 0; bit < ${BITS}; bit++) {
    pen.fillStyle = (number >> bit) & 1 ? 'white' : 'black';
    pen.fillRect(bit * ${SQUARE}, 0, ${SQUARE}, ${SQUARE});
  }
}`;

/** The page in which a second engine plays the phone's screen. */
export const VIEWER = `<!doctype html><title>Phone</title><video muted autoplay playsinline></video><script>
  const video = document.querySelector('video');
  const width = ${BITS * SQUARE};
  const pen = new OffscreenCanvas(width, 1).getContext('2d', { willReadFrequently: true });
  let peer, number, pictures = 0, ages = [];
  function look() {
    const scale = video.videoWidth / ${PAGE_WIDTH}; // what is relayed is smaller
    pen.drawImage(video, 0, ${SQUARE / 2} * scale, width * scale, 1, 0, 0, width, 1);
    const row = pen.getImageData(0, 0, width, 1).data;
    number = 0;
    for (let bit = 0; bit < ${BITS}; bit++) if (row[(bit * ${SQUARE} + ${SQUARE / 2}) * 4] > 128) number |= 1 << bit;
    pictures++;
    ages.push(Date.now() % 2 ** ${BITS} - number);
    video.requestVideoFrameCallback(look);
  }
  function connect(iceServers) {
    peer?.close();
    peer = new RTCPeerConnection({ iceServers });
    peer.ontrack = ({ track, receiver }) => {
      receiver.jitterBufferTarget = 0;
      video.srcObject = new MediaStream([track]);
      video.requestVideoFrameCallback(look);
    };
    // Of the profiles of H.264, iPhones have the constrained ones.
    const codecs = RTCRtpReceiver.getCapabilities('video').codecs.filter((it) => !/level-id=(?!42e0)/.test(it.sdpFmtpLine));
    peer.addTransceiver('video', { direction: 'recvonly' }).setCodecPreferences(codecs);
    return offer();
  }
  function reconnect(iceServers) {
    peer.setConfiguration({ iceServers, iceTransportPolicy: 'relay' });
    peer.restartIce();
    return offer();
  }
  async function offer() {
    number = undefined;
    const isDone = new Promise((resolve) => (peer.onicecandidate = ({ candidate }) => candidate || resolve()));
    await peer.setLocalDescription();
    await isDone;
    return peer.localDescription.sdp;
  }
  async function isRelayed() {
    const all = await peer.getStats();
    const { selectedCandidatePairId } = [...all.values()].find(({ type }) => type === 'transport');
    const { localCandidateId, remoteCandidateId } = all.get(selectedCandidatePairId);
    return [localCandidateId, remoteCandidateId].some((id) => all.get(id).candidateType === 'relay');
  }
</script>`;

/** The live view of a chat on a phone. */
export class Viewer {
  /**
   * Stays the same when `watch` is called again, and goes with every request made through `call`.
   */
  readonly watchId = randomUUID();
  readonly #phone: RemotePhone;
  readonly #page: ReturnType<TestPages['openPage']>;
  #last: WatchSnapshot | null = null;
  #subscription = '';
  /**
   * Goes on counting over a repeated `watch`; the first input has 1.
   */
  #lastSeq = 0;

  /** `address`: where the page `VIEWER` is served. */
  static async open(phone: RemotePhone, pages: TestPages, address: string, conversationId: string): Promise<Viewer> {
    const viewer = new Viewer(phone, pages);
    // The page has to be loaded first, as `connect` and `reconnect` call functions that its script
    // defines.
    await viewer.#page.load(address);
    await viewer.watch(conversationId);
    return viewer;
  }

  private constructor(phone: RemotePhone, pages: TestPages) {
    this.#phone = phone;
    this.#page = pages.openPage({ partition: 'phone' });
  }

  get last(): WatchSnapshot | null {
    return this.#last;
  }

  /** Again after the phone's session was renewed. */
  async watch(conversationId: string): Promise<void> {
    // Forgets the snapshot from before, so that `last` is null until the new watch has reported
    // something.
    this.#last = null;
    const args = { conversationId, watchId: this.watchId };
    this.#subscription = await watch(this.#phone, 'browser.watch', args, (value) => {
      this.#last = value;
    });
  }

  /** By the best of all ways, or by this one. */
  async connect(way?: DirectWay): Promise<void> {
    await this.#agree('connect', way);
  }

  /** With the connection that there is, from a place that only a server which relays reaches. */
  async reconnect(): Promise<void> {
    await this.#agree('reconnect');
  }

  async #agree(begin: 'connect' | 'reconnect', way?: DirectWay): Promise<void> {
    // The page gives its offer only after it has gathered all its candidates, so a single exchange
    // of offer and answer is enough. `begin` is the name of the function in the page.
    const offer = (await this.run(`${begin}(${JSON.stringify(this.#last?.ice.servers)})`)) as string;
    // A `way` may rewrite both descriptions: the offer before the desktop sees it, the answer
    // before the page does.
    const { answerSdp } = await this.call('browser.watch.connect', { offerSdp: way?.offer(offer) ?? offer });
    const sdp = way?.answer(answerSdp as string) ?? answerSdp;
    // A description has many lines; as JSON it becomes one string literal that the script can
    // hold.
    await this.run(`peer.setRemoteDescription({ type: 'answer', sdp: ${JSON.stringify(sdp)} })`);
  }

  async shows(number: number): Promise<void> {
    // `number` is a variable of the page. Each offer clears it, so a number read before the offer
    // does not count by itself. If the wait fails, the error says what was shown instead, the
    // state of the connection and the open tabs.
    await until(async () => (await this.run('number')) === number).catch(async (cause) => {
      const shown = await this.run(`[number, 'over a connection that is', peer.connectionState].join(' ')`);
      const tabs = this.#last?.tabs?.map(({ title, watched }) => (watched ? `${title}, watched` : title)).join('; ');
      throw new Error(`the phone shows ${shown}, not ${number}, of ${tabs} (${this.#last?.phase})`, { cause });
    });
  }

  async call(name: string, args: Record<string, unknown>): Promise<Record<string, unknown>> {
    const answer: Result = await this.#phone.request(name, { watchId: this.watchId, ...args });
    if (answer.outcome === 'ok') return answer.data;
    // Throws on a refusal, so that a test stops at the request that failed and callers can use the
    // data unchecked.
    throw new Error(`${name}: ${answer.error.code} ${answer.error.message ?? ''}`);
  }

  /** Goes to the page that the phone shows. */
  async input(event: Record<string, unknown>): Promise<void> {
    // The request can succeed and the input still be turned down, so the outcome inside the data
    // is checked as well. The epoch comes from the newest snapshot, and the number is used up even
    // on failure.
    const { outcome } = await this.call('browser.input', {
      epoch: this.#last?.tab?.epoch,
      seq: ++this.#lastSeq,
      event,
    });
    if (outcome !== 'ok') throw new Error(`input: ${outcome}`);
  }

  run(script: string): Promise<unknown> {
    // Runs in the page's own scope, which is how scripts reach `peer` and `number`.
    return evaluate(this.#page, script);
  }

  async close(): Promise<void> {
    await this.#phone.unsubscribe(this.#subscription);
    this.#page.close();
  }
}
