/*
 * Drives the session bridge with the messages a connector would send and checks what it posts
 * back, how many phones are connected and which leases are held. Dispatcher and leases are the
 * real ones; clock, connector and stored bindings are played. Each test makes its own bridge,
 * changes the played desktop's fields to set the scene, greets with a hello and then speaks as the
 * phone. Reading the posted messages also empties them, so each check sees only what is new.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { closed } from '../../../../../shared/sdk/schemas.ts';
import { SessionLeases } from '../companion/session-leases.ts';
import type { ConnectorToMain, MainToConnector } from '../connector/port-contract.ts';
import { PlayedClock } from '../connector/testing-clock.ts';
import { Dispatcher } from '../policy/dispatcher.ts';
import type { PhoneEntry } from '../policy/phone-registry.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import { SessionBridge } from './session-bridge.ts';

const [ROUTE, PHONE, ACCOUNT] = [randomUUID(), randomUUID(), randomUUID()];
/**
 * 43 characters of base64url carry 258 bits, two more than 32 bytes need. The last character must
 * leave those two at zero: A is 0 and will do, while B is 1 and would not, hence 42 times B and
 * then A.
 */
const [FIRST, SECOND] = ['A'.repeat(43), 'B'.repeat(42).concat('A')] as [string, string];

/** A bridge between a played connector and the real dispatcher. */
class Bridged {
  readonly clock = new PlayedClock();
  readonly leases = new SessionLeases();
  /**
   * Read by the callbacks at each call, so a test can change a field in the middle of a session.
   */
  readonly desktop = { generation: 2, isReady: true, isPaired: true, accountId: ACCOUNT, canPost: true, changes: 0 };
  readonly bridge: SessionBridge;
  /** Of the calls that the phone makes. */
  answer: () => unknown = () => ({});
  #posted: MainToConnector[] = [];

  constructor() {
    const { desktop, clock, leases } = this;
    const limits = { maxPerMinute: 10, maxMessageBytes: 1_000 };
    const entry: PhoneEntry = {
      ...{ name: 'test.read', kind: 'read', since: 0, args: closed({}), result: closed({}), limits },
      // Looks the answer up at call time, so that a test can replace it after the bridge is built.
      read: () => this.answer(),
    };
    const dispatcher = new Dispatcher({
      ...{ registry: new Map([[entry.name, entry]]), clock, connectorGeneration: () => desktop.generation },
      warn() {},
      policy: { ready: () => desktop.isReady, peerActive: () => desktop.isPaired },
    });
    this.bridge = new SessionBridge({
      ...{ dispatcher, clock, leases, generation: () => desktop.generation },
      post: (message) => {
        if (!desktop.canPost) throw new Error('the connector is gone');
        this.#posted.push(message);
      },
      peerBinding: () => (desktop.isPaired ? { phoneInstallationId: PHONE, accountId: ACCOUNT } : null),
      owner: () => ({ environment: 'development', accountId: desktop.accountId, desktopId: 'd' }),
      onChange() {
        // Counts and then throws on purpose: every test thereby also shows that the bridge goes on
        // when its listener fails.
        desktop.changes++;
        throw new Error('who shows the status fails');
      },
    });
  }

  hello(more: Partial<Extract<ConnectorToMain, { t: 'session.hello' }>> = {}): unknown[] {
    const ids = { routeId: ROUTE, sessionId: FIRST, phoneInstallationId: PHONE, fingerprint: 'f'.repeat(64) };
    // The given fields come last and override the defaults. The 2 at the end is the generation
    // that delivers the message, which stays the current one even when the hello names another.
    this.bridge.handle({ t: 'session.hello', generation: 2, ...ids, major: 2, minor: 10, ...more }, 2);
    return this.posted();
  }

  async say(message: object | string, sessionId = FIRST): Promise<unknown[]> {
    // A string goes out as it is, so that a test can send an encoding that is not valid; an object
    // becomes JSON in base64url.
    const plaintext = typeof message === 'string' ? message : toBase64Url(Buffer.from(JSON.stringify(message)));
    this.bridge.handle({ t: 'session.message', routeId: ROUTE, sessionId, plaintext }, 2);
    // Lets the promises of the call settle before the posted messages are read.
    await setImmediate();
    return this.posted();
  }

  /** In short, since the last call. */
  posted(): unknown[] {
    const posted = this.#posted;
    this.#posted = [];
    return posted.map((it) => {
      if (it.t !== 'send') return it.t;
      const { type, reason } = it.message as { type: string; reason?: string };
      // A message with a reason is shown by it, one without by its type, and anything but a send
      // by its kind, such as 'close-route'.
      return reason ?? type;
    });
  }

  get connected(): number {
    return this.bridge.connectedFingerprints().size;
  }
}

const request = { v: 1, type: 'request', sessionId: FIRST, requestId: randomUUID(), action: 'test.read', args: {} };

/**
 * Each case changes one or two things about a greeting that would succeed. The old phone is not
 * paired either and still hears 'upgrade_required', so the version is looked at before the
 * pairing.
 */
const greetings: {
  name: string;
  hello?: Parameters<Bridged['hello']>[0];
  desktop?: Partial<Bridged['desktop']>;
  posted: string;
}[] = [
  { name: 'a paired phone', posted: 'session.ready' },
  { name: 'a phone of an earlier process', hello: { generation: 1 }, posted: 'close-route' },
  { name: 'an old phone', hello: { major: 1 }, desktop: { isPaired: false }, posted: 'upgrade_required' },
  { name: 'an unknown phone', desktop: { isPaired: false }, posted: 'unauthorized' },
  { name: "another phone's route", hello: { phoneInstallationId: randomUUID() }, posted: 'unauthorized' },
  { name: 'a phone of another account', desktop: { accountId: randomUUID() }, posted: 'unauthorized' },
  { name: 'any phone while remote access is off', desktop: { isReady: false }, posted: 'unavailable' },
];

for (const { name, hello, desktop, posted } of greetings) {
  test(`${name} hears "${posted}"`, () => {
    const phone = new Bridged();
    Object.assign(phone.desktop, desktop);
    assert.deepEqual(phone.hello(hello), [posted]);
    const isServed = posted === 'session.ready' ? 1 : 0;
    // A phone counts as connected and holds a lease together, or neither.
    assert.deepEqual([phone.connected, phone.leases.list().length], [isServed, isServed]);
  });
}

/**
 * Well formed, but its request id belongs to no question that was asked.
 */
const result = { v: 1, type: 'source.result', sessionId: FIRST, requestId: randomUUID(), outcome: 'ok', data: {} };
const messages: { name: string; message: object | string; minor?: number; posted: string[] }[] = [
  { name: 'a call', message: request, posted: ['result'] },
  { name: 'the answer to no question', message: result, posted: [] },
  { name: 'an answer of a phone that is never asked', message: result, minor: 4, posted: ['close-route'] },
  { name: 'an answer of another session', message: { ...result, sessionId: SECOND }, posted: ['close-route'] },
  { name: 'a message of a desktop', message: { v: 1, type: 'pair.pending' }, posted: ['close-route'] },
  { name: 'what is no message', message: { v: 1 }, posted: ['close-route'] },
  { name: 'bits beyond the last byte', message: 'QQQR', posted: ['close-route'] },
];

for (const { name, message, minor = 10, posted } of messages) {
  test(`${name} is met with ${posted[0] ?? 'silence'}`, async () => {
    const phone = new Bridged();
    phone.hello({ minor });
    assert.deepEqual(await phone.say(message), posted);
    // Silence leaves the session open; only a closed route ends it and gives back its lease.
    const isOver = posted[0] === 'close-route';
    assert.deepEqual([phone.connected, phone.leases.list().length], isOver ? [0, 0] : [1, 1]);
  });
}

test('another session on a route ends the one before, also when it is refused', async () => {
  const phone = new Bridged();
  // Holds the first session's call open until the second session has taken over the route.
  const answer = Promise.withResolvers();
  phone.answer = () => answer.promise;
  phone.hello();
  await phone.say(request);
  assert.deepEqual(phone.hello({ sessionId: SECOND }), ['session.ready']);
  answer.resolve({});
  // Nothing is posted for the first session any more, neither the late answer nor a reply to its
  // new call.
  assert.deepEqual(await phone.say(request), []);
  assert.deepEqual(await phone.say({ ...request, sessionId: SECOND }, SECOND), ['result']);
  // The refused hello opens nothing, yet the second session is over, so no phone is left.
  assert.deepEqual(phone.hello({ major: 1 }), ['upgrade_required']);
  assert.equal(phone.connected, 0);
});

test('a phone that is removed loses its route with its next call, and what was under way for it', async () => {
  const phone = new Bridged();
  phone.hello();
  // Nobody tells the bridge of the removal; it comes to light when the next call is checked.
  phone.desktop.isPaired = false;
  assert.deepEqual(await phone.say(request), ['close-route']);
  assert.deepEqual([phone.connected, phone.leases.list()], [0, []]);
});

test('a session ends with its route, and all of them with their process', () => {
  const phone = new Bridged();
  const close = (sessionId: string | null) =>
    phone.bridge.handle({ t: 'session.closed', routeId: ROUTE, sessionId, reason: 'timeout' }, 2);
  phone.hello();
  // A close that names another session than the one on the route changes nothing, while null below
  // ends whichever is there.
  close(SECOND);
  assert.equal(phone.connected, 1);
  close(null);
  assert.deepEqual([phone.connected, phone.leases.list(), phone.posted()], [0, [], []]);
  phone.hello();
  // Taken after the hello, so that only the changes of the two calls below count. The second finds
  // no session left and reports nothing, which makes one.
  const { changes } = phone.desktop;
  phone.bridge.endAll();
  phone.bridge.endAll();
  assert.deepEqual([phone.connected, phone.posted(), phone.desktop.changes - changes], [0, [], 1]);
});

test('a phone that was never greeted is never asked', () => {
  const phone = new Bridged();
  // The greeting cannot be posted, so the session must not leave a lease behind through which the
  // phone could be asked.
  phone.desktop.canPost = false;
  phone.hello();
  assert.deepEqual(phone.leases.list(), []);
});
