/*
 * Plays the phone's side of the conversation: it pairs, opens sessions, sends requests, follows
 * subscriptions and answers the desktop's questions about its own data. `connect` makes a route,
 * `shakeHands` encrypts it, and only then can messages go out; `pair` and `open` do both
 * themselves. Whatever the desktop sends comes in through `#receive`, which finds the waiting call
 * or stream by its id. Some methods send raw or sealed content past these steps, so that a caller
 * can also say things out of turn.
 */
import { randomUUID } from 'node:crypto';
import { KeyPair } from './phone-noise.ts';
import { type DesktopAddress, encode, type Message, Route, type RouteOptions } from './phone-route.ts';

const ANSWER_LIMIT_MS = 30_000;
const PAIRING_LIMIT_MS = 360_000; // somebody has to agree at the desktop
const ACCEPT_MS = 30_000;
const OPENING = 'opening';

type Data = Record<string, unknown>;

export interface Entry {
  name: string;
  kind: 'read' | 'subscribe' | 'mutate';
  since: number;
}

export type SessionAnswer =
  | {
      type: 'session.ready';
      protocol: { major: number; minor: number };
      desktopTime: string;
      contractVersion: number;
      entries: Entry[];
    }
  | { type: 'session.reject'; reason: string; supportedMajor: number };

export type Result = { type: 'result'; requestId: string } & (
  | { outcome: 'ok'; data: Data }
  | { outcome: 'error'; error: { code: string; retryable: boolean; message?: string } }
);

export type StreamMessage =
  | Result
  | { type: 'event'; subscriptionId: string; seq: number; data: Data }
  | { type: 'resync'; subscriptionId: string };

export interface SourceRequest {
  requestId: string;
  action: string;
  args: Data;
  deadlineMs: number;
}

export type SourceAnswer = { outcome: 'ok'; data: Data } | { outcome: 'error'; code: string };

type AnswerSource = (request: SourceRequest) => SourceAnswer | Promise<SourceAnswer>;
type ConnectOptions = Partial<Pick<RouteOptions, 'desktop' | 'invitationId' | 'acknowledges'>>;

interface Call {
  resolve(answer: Message): void;
  reject(error: Error): void;
}

/** A phone as a desktop knows it. It holds one route at a time. */
export class Phone {
  readonly installationId: string;
  readonly #keyPair: KeyPair;
  /**
   * By request id, or under `OPENING` for pairing and the hello, whose answers carry no id. Two
   * questions under one id would replace each other, so only one opening question can be out at a
   * time.
   */
  readonly #calls = new Map<string, Call>();
  readonly #streams = new Map<string, (message: StreamMessage) => void>();
  #desktop: DesktopAddress | null = null;
  #route: Route | null = null;
  #mutations = new Set<string>();
  /**
   * Added to the phone's clock, it gives the desktop's. It is negative when the desktop is behind.
   */
  #desktopIsAheadMs = 0;
  #answerSource: AnswerSource = () => ({ outcome: 'error', code: 'unavailable' });

  constructor(installationId: string = randomUUID(), keyPair = new KeyPair()) {
    this.installationId = installationId;
    this.#keyPair = keyPair;
  }

  /** In base64url. */
  get publicKey(): string {
    return this.#keyPair.publicKey.toString('base64url');
  }

  /** As if the phone had been paired with this desktop earlier. */
  async know(desktop: DesktopAddress): Promise<void> {
    this.#desktop = desktop;
  }

  /** Says "approved", or why it was not. */
  async pair(qrText: string, relayUrl: string): Promise<string> {
    const { environment, accountId, desktopId, desktopKey, invitationId, secret } = JSON.parse(qrText);
    const desktop: DesktopAddress = { environment, accountId, desktopId, desktopKey, relayUrl };
    await this.connect({ desktop, invitationId });
    await this.shakeHands();
    const proof = { type: 'pair.secret', invitationId, phoneInstallationId: this.installationId, secret };
    const answer = await this.#ask(OPENING, proof, PAIRING_LIMIT_MS);
    const isApproved = answer.type === 'pair.approved';
    if (isApproved) {
      // `send` settles once the confirmation has been handed to the socket, so the close below
      // doesn't drop it from the queue. The desktop is remembered only after that, and an
      // unsuccessful pairing leaves the one known before.
      await this.#live.send({ type: 'pair.confirm' });
      this.#desktop = desktop;
    }
    await this.close();
    return isApproved ? 'approved' : String(answer.reason);
  }

  async open(options: { major?: number; minor?: number; acknowledges?: boolean } = {}): Promise<SessionAnswer> {
    const { major = 2, minor = 10, acknowledges } = options;
    await this.connect({ acknowledges });
    await this.shakeHands();
    const client = { platform: 'ios', appVersion: '1.0.0' };
    const hello = { type: 'session.hello', protocol: { major, minor }, client };
    const answer = (await this.#ask(OPENING, hello)) as unknown as SessionAnswer;
    // A rejection is returned like any answer, not thrown. It leaves the route open and the two
    // fields below as they were.
    if (answer.type === 'session.ready') {
      this.#mutations = new Set(answer.entries.filter(({ kind }) => kind === 'mutate').map(({ name }) => name));
      // If the desktop says 12:00:05 when the phone has 12:00:00, this is 5000. The time its
      // answer took on the way makes it a little smaller than the true difference.
      this.#desktopIsAheadMs = Date.parse(answer.desktopTime) - Date.now();
    }
    return answer;
  }

  /** What changes something is given half a minute to begin, unless `acceptBy` says otherwise. */
  async request(action: string, args: Data, options: { requestKey?: string; acceptBy?: string } = {}): Promise<Result> {
    // In the desktop's time, as the desktop is the one to compare it: with the phone at 12:00:00
    // and the desktop 5 s ahead, this is 12:00:35.
    const acceptBy = new Date(Date.now() + this.#desktopIsAheadMs + ACCEPT_MS).toISOString();
    // Spreading `false` adds nothing, so an action not listed as `mutate` gets no default. The
    // options come last and win, and their `acceptBy` is sent for any action.
    const effect = { ...(this.#mutations.has(action) && { acceptBy }), ...options };
    const call = { sessionId: this.#live.sessionId, requestId: randomUUID(), action, args };
    return (await this.#ask(call.requestId, { type: 'request', ...call, ...effect })) as unknown as Result;
  }

  /** Gives the id of the subscription. Its first value comes as a `result`, and so does an error that ends it. */
  async subscribe(action: string, args: Data, onMessage: (message: StreamMessage) => void): Promise<string> {
    const requestId = randomUUID();
    // Set before sending, so that no early message is missed. The request id serves as the
    // subscription id from then on.
    this.#streams.set(requestId, onMessage);
    await this.#live.send({ type: 'subscribe', requestId, action, args });
    return requestId;
  }

  async unsubscribe(subscriptionId: string): Promise<void> {
    // Removed first, so that events still on their way are dropped at once.
    this.#streams.delete(subscriptionId);
    await this.#live.send({ type: 'unsubscribe', subscriptionId });
  }

  /** Lets `answer` speak for the phone's own data. */
  async answerSources(answer: AnswerSource): Promise<void> {
    this.#answerSource = answer;
  }

  /** Why the route ended, once it has. */
  async ended(): Promise<string> {
    return this.#live.ended;
  }

  async close(): Promise<void> {
    this.#route?.close();
  }

  /** Opens a route and says nothing on it yet. Gives its id. */
  async connect(options: ConnectOptions = {}): Promise<string> {
    // Ends the earlier route, whose calls are then rejected and streams cleared before the new one
    // is up, as both share these maps.
    await this.close();
    const desktop = options.desktop ?? this.#desktop;
    if (!desktop) throw new Error('the phone knows no desktop');
    const identity = { installationId: this.installationId, keyPair: this.#keyPair };
    // The identity and the desktop come last, so nothing in the options can replace them, not even
    // a `desktop` that is there but undefined.
    const route = await Route.open({ ...options, ...identity, desktop });
    this.#route = route;
    // Rejecting is enough for the calls, since `#ask` removes its own entry. `#route` keeps the
    // ended route, which lets `ended` still give the reason afterwards.
    void route.ended.then((reason) => {
      for (const { reject } of this.#calls.values()) reject(new Error(reason));
      this.#streams.clear();
    });
    return route.id;
  }

  /** Gives the id of the session. */
  async shakeHands(): Promise<string> {
    await this.#live.shakeHands((message) => this.#receive(message));
    return this.#live.sessionId;
  }

  /** Sends any content encrypted, at once. */
  async sendSealed(content: string | Uint8Array): Promise<void> {
    this.#live.sendSealed(Buffer.from(content as string));
  }

  /** Sends a frame of the route with any kind and body. */
  async sendFrame(kind: number, body: Uint8Array): Promise<void> {
    this.#live.sendFrame(kind, body);
  }

  async sendRaw(frame: string | Uint8Array): Promise<void> {
    this.#live.sendRaw(frame);
  }

  /** Says to have received so much, whatever came. */
  async acknowledge(frames: number, bytes: number): Promise<void> {
    // Goes out whether the window has room or not, but still counts as a sent frame. The phone's
    // own record of what it received stays unchanged.
    this.#live.sendSealed(encode({ type: 'flow.ack', frames, bytes }));
  }

  get #live(): Route {
    if (!this.#route) throw new Error('the phone has no route');
    return this.#route;
  }

  async #ask(id: string, message: Message, limitMs = ANSWER_LIMIT_MS): Promise<Message> {
    const route = this.#live;
    const { promise, resolve, reject } = Promise.withResolvers<Message>();
    const timer = setTimeout(() => reject(new Error(`no answer to ${message.type}`)), limitMs);
    this.#calls.set(id, { resolve, reject });
    // Not awaited, so the time limit also covers the wait for room at the desktop. A failure to
    // send ends the question at once instead of at the limit.
    route.send(message).catch(reject);
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      // Happens on every outcome. An answer that comes after the limit finds no entry and is
      // dropped.
      this.#calls.delete(id);
    }
  }

  #receive(message: Message): void {
    const { type } = message;
    // A pending pairing is no answer yet: passed on, it would settle the question that waits for
    // the approval.
    if (type === 'pair.pending' || type === 'source.cancel') return;
    if (type === 'source.request') {
      this.#answer(message as unknown as SourceRequest).catch(() => {}); // the route has ended
      return;
    }
    // A `result` has a request id, an `event` or `resync` a subscription id, and `session.ready`
    // neither, so it goes to the opening question.
    const id = String(message.requestId ?? message.subscriptionId ?? OPENING);
    this.#calls.get(id)?.resolve(message);
    this.#streams.get(id)?.(message as unknown as StreamMessage);
  }

  async #answer(request: SourceRequest): Promise<void> {
    // Held before the source is asked. If its answer takes so long that the phone has a new route
    // by then, it still goes to the route and session that wanted it.
    const route = this.#live;
    const ids = { sessionId: route.sessionId, requestId: request.requestId };
    await route.send({ type: 'source.result', ...ids, ...(await this.#answerSource(request)) });
  }
}
