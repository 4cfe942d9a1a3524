/*
 * Stands in for a phone by feeding calls straight into a PhoneSession and keeping what its outbox
 * sends. Reads and changes wait for the session to handle the call, then look up the result by
 * request id, and a refusal is thrown as an error. A watched stream is a view on the same list of
 * messages, so its values, resyncs and end follow what arrives later. Tests move time through the
 * clock and hold back events through the credit.
 */
import { randomUUID } from 'node:crypto';
import { PlayedClock } from '../connector/testing-clock.ts';
import type { PhoneEntryTypes } from '../phone-entries/bundle.ts';
import { type ApplicationMessage, PROTOCOL_VERSION } from '../protocol/messages.ts';
import type { RemoteHandlers } from './handlers.ts';
import { phoneRegistry } from './phone-registry.ts';
import { PhoneSession } from './phone-session.ts';

type Name = keyof PhoneEntryTypes;
type Args<Entry extends Name> = PhoneEntryTypes[Entry]['args'];
type Result<Entry extends Name> = PhoneEntryTypes[Entry]['result'];

interface Stream<Value> {
  /** Every value that came. */
  readonly values: Value[];
  /** How often the phone was told to read again. */
  readonly resyncs: number;
  /** The code with which the stream has ended. */
  readonly end: string | undefined;
  /** The phone no longer wants it. */
  stop(): Promise<void>;
}

/** A phone in a session of its own. It gets what passes the schemas and the link, as a real one does. */
export class PlayedPhone {
  readonly clock: PlayedClock;
  /**
   * Requests must carry the same id as the peer below, or the session refuses them as
   * unauthorized.
   */
  readonly #sessionId = 'A'.repeat(43);
  readonly #session: PhoneSession;
  readonly #received: ApplicationMessage[] = [];
  #hasCredit = true;

  constructor(
    handlers: Partial<RemoteHandlers>,
    {
      minor = PROTOCOL_VERSION.minor as number,
      clock = new PlayedClock(),
      fingerprint = 'f',
      phoneInstallationId = randomUUID() as string,
    } = {},
  ) {
    this.clock = clock;
    this.#session = new PhoneSession({
      peer: {
        fingerprint,
        phoneInstallationId,
        routeId: 'r',
        sessionId: this.#sessionId,
        generation: 1,
      },
      ...{ minor, clock, registry: phoneRegistry(handlers as RemoteHandlers) },
      outbox: {
        // Messages are kept in the order of sending and none is removed, so lookups from the end
        // find the latest.
        send: (message) => void this.#received.push(message),
        hasCredit: () => this.#hasCredit,
        close() {},
      },
      // Access is not withdrawn here, so the session lasts until end() is called.
      isAllowed: () => true,
      ended() {},
      warn() {},
    });
  }

  /** The network takes nothing, until it does again. */
  set hasCredit(hasCredit: boolean) {
    this.#hasCredit = hasCredit;
    if (hasCredit) this.#session.creditAvailable();
  }

  async read<Entry extends Name>(action: Entry, args: Args<Entry>): Promise<Result<Entry>> {
    const requestId = randomUUID();
    const call = { sessionId: this.#sessionId, requestId, action, args };
    await this.#session.handle({ v: 1, type: 'request', ...call } as never);
    return this.#answer(requestId) as Result<Entry>;
  }

  async change<Entry extends Name>(
    action: Entry,
    args: Args<Entry>,
    requestKey: string = randomUUID(),
  ): Promise<Result<Entry>> {
    const requestId = randomUUID();
    // Thirty seconds ahead by the clock that the session also uses, well within the 65 seconds
    // that it accepts.
    const acceptBy = new Date(this.clock.wallMs() + 30_000).toISOString();
    const call = { sessionId: this.#sessionId, requestId, action, args, acceptBy, requestKey };
    await this.#session.handle({ v: 1, type: 'request', ...call } as never);
    return this.#answer(requestId) as Result<Entry>;
  }

  async watch<Entry extends Name>(action: Entry, args: Args<Entry>): Promise<Stream<Result<Entry>>> {
    const id = randomUUID();
    await this.#session.handle({ v: 1, type: 'subscribe', requestId: id, action, args } as never);
    // Throws if the subscription was refused, so a caller that gets a Stream has had a first
    // value.
    const first = this.#answer(id);
    const received = this.#received;
    // Filters anew at each use, which is why the getters show messages that came after watch
    // returned. Events and resyncs bear the subscription's id; results bear it as their request id
    // and are left out.
    const later = () => received.filter((it) => 'subscriptionId' in it && it.subscriptionId === id);
    return {
      get values() {
        const events = later().flatMap((it) => (it.type === 'event' ? [it.data] : []));
        return [first, ...events] as Result<Entry>[];
      },
      get resyncs() {
        return later().filter(({ type }) => type === 'resync').length;
      },
      get end() {
        // The first result under this id was the accepted one. A later error result under it means
        // that the stream has ended; after stop() the session sends none, so this stays undefined.
        const last = received.findLast((it) => it.type === 'result' && it.requestId === id);
        return last?.type === 'result' && last.outcome === 'error' ? last.error.code : undefined;
      },
      stop: () => this.#session.handle({ v: 1, type: 'unsubscribe', subscriptionId: id } as never),
    };
  }

  end(): void {
    // Calls made after this get no result, and #answer then throws that the phone got none.
    this.#session.end();
  }

  /** Throws a refusal as the phone reads it. */
  #answer(id: string): unknown {
    const answer = this.#received.findLast((it) => it.type === 'result' && it.requestId === id);
    if (answer?.type !== 'result') throw new Error('the phone got no answer');
    if (answer.outcome === 'ok') return answer.data;
    // The fields of the refusal are copied onto the error, so a test can check code and retryable.
    // If the refusal has a text, it replaces the code as the message.
    throw Object.assign(new Error(answer.error.code), answer.error);
  }
}
