/*
 * Holds a phone and a desktop's connector to their link through one relay, while that relay
 * delays, spoils or drops what it carries. The relay, the phone and the desktop are started once
 * and shared by the tests, so each test has to leave a working connection behind. `openSession`
 * joins both ends, and `talk` then sends messages of given sizes in both directions and gives the
 * sizes that came. Nearly every check compares those sizes, so a lost, doubled or swapped message
 * shows as a different list.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { after, beforeEach, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { encodePairingQr } from '../src/platform/ingress/remote/internal/protocol/pairing-qr.ts';
import { Desktop, type DesktopSession, randomDesktop } from './phone-link/desktop.ts';
import { startPhone } from './phone-link/phone-process.ts';
import { control, type Faults, Relay } from './phone-link/relay.ts';

/** Of a message, in bytes. */
const LARGEST = 65_519;

const relay = await Relay.start();
after(() => relay[Symbol.asyncDispose]());
const phone = await startPhone();
after(() => phone[Symbol.asyncDispose]());
/**
 * Comes after the relay, since `Desktop.start` settles only when the relay has let it in. The
 * variable is assigned again when a connector is killed, and the `after` hook below reads it late,
 * so it ends the newest one.
 */
let desktop = await startDesktop();
after(() => desktop.kill());
// The pin is stored in the identity, so a connector that is started later with the same identity
// knows the phone too.
desktop.pin(phone.installationId, phone.publicKey);
await phone.know(desktop.address);
beforeEach(() => relay.misbehave({}));

test('a phone pairs, and then opens a session of each minor', async () => {
  const invitation = desktop.invite();
  // Not awaited yet: the answer comes only after the desktop has approved, further down.
  const answer = phone.pair(encodePairingQr(invitation), desktop.address.relayUrl);
  const { routeId, sessionId, ...candidate } = await desktop.next('pair.candidate');
  // Compares the whole message, so a field too many fails as well. The ids that the route states
  // and those that the phone claims have to agree.
  assert.deepEqual(candidate, {
    ...{ t: 'pair.candidate', generation: 1, phoneKey: phone.publicKey, secret: invitation.secret },
    ...{ routeInstallationId: phone.installationId, claimedInstallationId: phone.installationId },
    ...{ routeInvitationId: invitation.invitationId, claimedInvitationId: invitation.invitationId },
  });
  for (const type of ['pair.pending', 'pair.approved'])
    desktop.post({ t: 'send', routeId, sessionId, message: { v: 1, type } });
  await desktop.next('pair.confirmed');
  assert.equal(await answer, 'approved');

  const asked: number[] = [];
  for (let minor = 0; minor <= 10; minor++) {
    // Set anew in each round, so that an answer notes the minor of the session it belongs to.
    await phone.answerSources(() => {
      asked.push(minor);
      return { outcome: 'ok', data: {} };
    });
    // Both at once, because `desktop.open` waits for the phone's hello and the phone waits for the
    // ready message that follows it. One awaited alone would hang.
    const [ready, session] = await Promise.all([phone.open({ minor }), desktop.open()]);
    assert.deepEqual(ready.type === 'session.ready' && ready.protocol, { major: 2, minor });
    const source = { type: 'source.request', sessionId: session.sessionId, requestId: randomUUID() };
    await desktop.send(session, { ...source, action: 'health.status', args: {}, deadlineMs: 15_000 });
    // From minor 5 on the phone replies. The reply has to be taken out of the inbox here, or
    // `talk` would mistake it for the phone's first request.
    if (minor >= 5) await desktop.next('session.message');
    assert.deepEqual(await talk(session, [300]), { desktop: [300], phone: [300] });
  }
  assert.deepEqual(asked, [5, 6, 7, 8, 9, 10]); // older phones know of no such requests
});

test('messages of every size come whole and in order, both ways at once', async () => {
  // 300, 2,000, 3,700 and so on up to 63,200 (300 + 37 × 1,700), then the largest twice and a
  // small one: 41 messages.
  const sizes = [...Array.from({ length: 38 }, (_, index) => 300 + index * 1_700), LARGEST, LARGEST, 300];
  assert.deepEqual(await talk(await openSession(), sizes), { desktop: sizes, phone: sizes });
});

test('main hears how a connection to the relay ended, and a new one serves the phone', async (t) => {
  const { desktopId } = desktop.identity;
  let { socketId } = await desktop.connect();

  // The cases name helpers that are declared further down. That works because `end` runs only in
  // the loop at the bottom.
  const endings: { name: string; end(): unknown; code: number; status?: number; afterSeconds?: number }[] = [
    { name: 'another connection replaced it', end: () => relay.dropDesktop(desktopId, 4002), code: 4002 },
    { name: 'its lease ran out', end: () => connectFor(50), code: 4005 },
    { name: 'a text that is no answer', end: () => relay.say(desktopId, 'PONG'), code: 4003 },
    { name: 'a frame that nobody can read', end: () => relay.say(desktopId, Buffer.alloc(30)), code: 4003 },
    { name: 'a second welcome', end: () => relay.say(desktopId, welcome()), code: 4003 },
    { name: 'a frame without end', end: () => relay.say(desktopId, Buffer.alloc(100_000)), code: 1006 },
    { name: 'silence', end: () => relay.misbehave({ isSilent: true }), code: 4010, afterSeconds: 80 },
    { name: 'no welcome', end: () => dial({ hasNoWelcome: true }), code: 4010, afterSeconds: 20 },
    { name: 'a ticket that does not count', end: () => dial({ refusal: 401 }), code: 0, status: 401 },
    { name: 'a redirect', end: () => dial({ refusal: 302 }), code: 0, status: 302 },
    { name: 'a status that there is not', end: () => dial({ refusal: 799 }), code: 0, status: 0 },
  ];
  // Reads `socketId` when called, since every case finishes on a new connection with another id.
  const welcome = () =>
    control(socketId, { type: 'relay.welcome', socketId, generation: 1, leaseDeadline: Date.now() });
  // Doesn't wait for `relay.open`, which wouldn't come in these cases.
  const dial = (faults: Partial<Faults>) => {
    relay.misbehave(faults);
    desktop.post({ t: 'connect', ticket: desktop.ticket() });
  };
  // The short lease is for this one connection. The usual length is put back before the next case
  // connects.
  const connectFor = async (leaseMs: number) => {
    relay.access.leaseMs = leaseMs;
    await desktop.connect();
    relay.access.leaseMs = 900_000;
  };
  await t.test('a lease goes on with a new ticket only', async () => {
    const ticket = desktop.ticket();
    desktop.post({ t: 'renew', ticket });
    assert.ok((await desktop.next('relay.lease')).leaseDeadline > Date.now());
    // The same ticket a second time: it was used up by the renewal before, so this one is
    // rejected.
    desktop.post({ t: 'renew', ticket });
    await desktop.next('relay.renew-rejected');
  });
  for (const { name, end, code, status = 0, afterSeconds = 0 } of endings) {
    await t.test(name, async () => {
      const session = await openSession();
      await end();
      // Each signal moves the connector's clock by 20 seconds, so 80 takes four signals, 20 takes
      // one, and 0 skips the loop.
      for (let passed = 0; passed < afterSeconds; passed += 20) {
        // Lets the connector work through what was posted before its clock jumps, so that a timer
        // is already running when the time passes.
        await desktop.settled();
        process.kill(desktop.pid, 'SIGUSR2');
      }
      assert.deepEqual(await desktop.next('relay.closed'), { t: 'relay.closed', code, status });
      await session.ended; // the reason depends on what was on its way
      await phone.ended();
      // The fault has to go first, or it would hit the new connection as well.
      relay.misbehave({});
      ({ socketId } = await desktop.connect());
    });
  }
});

test('all comes whole and in order through a relay that takes 300 ms and carries 256 kbit a second', async () => {
  // At this rate the 10,000 bytes alone take about 0.3 seconds, on top of the delay.
  relay.misbehave({ delayMs: 300, bytesPerSecond: 32_000 });
  const sizes = [300, 10_000, 300];
  assert.deepEqual(await talk(await openSession(), sizes), { desktop: sizes, phone: sizes });
});

test('a frame that the relay gets wrong ends the route, and a new one works', async (t) => {
  // No two sizes are alike, so any gap, repeat or swap breaks the comparison with the start of
  // this list.
  const sizes = Array.from({ length: 12 }, (_, index) => 300 + index * 1_000);
  const reasons = { desktop: 'protocol', phone: 'relay_closed' } as const; // the phone ends the route itself
  for (const fault of ['lose', 'double', 'swap'] as const) {
    for (const to of ['desktop', 'phone'] as const) {
      await t.test(`${fault} one to the ${to}`, async () => {
        const session = await openSession();
        let frames = 0;
        // Counts only frames towards the chosen end, because `&&` stops before `++frames` for the
        // other. The fifth is hit once; the count then runs on, so the next session passes
        // unharmed although the fault is still set.
        relay.misbehave({ frame: (end) => (end === to && ++frames === 5 ? fault : undefined) });
        const came = await talk(session, sizes);
        assert.equal(await session.ended, reasons[to]);
        // How much came before the end varies, but it has to be an unbroken start of what was
        // sent.
        assert.deepEqual(came.desktop, sizes.slice(0, came.desktop.length));
        assert.deepEqual(came.phone, sizes.slice(0, came.phone.length));
        assert.deepEqual(await talk(await openSession(), [300]), { desktop: [300], phone: [300] });
      });
    }
  }
});

test('a connector is killed at any moment: main hears of it once, and a new one serves the phone', async () => {
  const sizes = Array.from({ length: 40 }, (_, index) => 300 + index * 500);
  for (let generation = 2; generation <= 4; generation++) {
    const killed = desktop;
    // `allSettled`, because the kill can come before either end has opened. If the desktop did
    // open, `talk` still returns, as the exit ends the session.
    const talking = Promise.allSettled([desktop.open(), phone.open()]).then(async ([session]) => {
      if (session.status === 'fulfilled') await talk(session.value, sizes);
    });
    // Up to 80 ms, so the kill may fall in the opening or amid the messages.
    await sleep(Math.random() * 80);
    await killed.kill();
    await talking;
    // The same identity with the next generation: the phone goes on without pairing again.
    desktop = await startDesktop(killed.identity, generation);
    assert.deepEqual(await talk(await openSession(), [300]), { desktop: [300], phone: [300] });
    // Checked last, so that a second report would have had time to come.
    assert.equal(killed.exits, 1);
  }
});

/** In this one, 20 seconds pass at each SIGUSR2. */
function startDesktop(identity = randomDesktop(), generation = 1): Promise<Desktop> {
  const env = { NODE_OPTIONS: `--import=${import.meta.dirname}/phone-link/jumping-clock.ts` };
  return Desktop.start(relay, identity, { generation, env });
}

async function openSession(): Promise<DesktopSession> {
  // Both sides have to run together, since each waits for a word from the other.
  const [session] = await Promise.all([desktop.open(), phone.open()]);
  return session;
}

/** The message with a text that makes it so many bytes long. */
function filled<Message extends object>(message: Message, size: number): Message {
  // Characters count as bytes here, because the messages are plain ASCII. One of 120 characters
  // that should have 300 gets 180 times "x". The size must not be below the bare length, or
  // `repeat` throws.
  const missing = size - JSON.stringify(message).length;
  return JSON.parse(JSON.stringify(message).replace('"text":""', `"text":"${'x'.repeat(missing)}"`));
}

/**
 * Both ends send each other messages of these sizes at once. Gives the sizes that came at either end, once all have come
 * or main has heard that the session ended.
 */
async function talk(session: DesktopSession, sizes: number[]) {
  const came = { desktop: [] as number[], phone: [] as number[] };
  const all = Promise.withResolvers<void>();
  // The callback gets the event without its `v`, which is put back to measure what was really
  // sent.
  const subscribed = phone.subscribe('test.watch', {}, (message) => {
    came.phone.push(Buffer.byteLength(JSON.stringify({ v: 1, ...message })));
    if (came.phone.length === sizes.length) all.resolve();
  });
  const next = async () => {
    const { plaintext } = await desktop.next('session.message', ({ sessionId }) => sessionId === session.sessionId);
    return Buffer.from(plaintext, 'base64url');
  };
  const ask = async () => {
    const ids = { sessionId: session.sessionId, requestId: randomUUID() };
    const request = { v: 1, type: 'request', ...ids, action: 'test.take', args: { text: '' } };
    await Promise.all(sizes.map((size) => phone.request('test.take', filled(request, size).args)));
  };
  // Each request needs its result, or the promises in `ask` would stay open.
  const answer = async () => {
    for (const _ of sizes) {
      const request = await next();
      came.desktop.push(request.length);
      const { requestId } = JSON.parse(request.toString());
      await desktop.send(session, { type: 'result', requestId, outcome: 'ok', data: {} });
    }
  };
  const tell = async (subscriptionId: string) => {
    for (const [index, size] of sizes.entries()) {
      const event = { v: 1, type: 'event', subscriptionId, seq: index + 1, data: { text: '' } };
      await desktop.send(session, filled(event, size));
    }
  };
  const talking = subscribed.then(async (id) => {
    // Takes the subscription request itself, which would otherwise be counted among the sizes.
    await next();
    await Promise.all([ask(), answer(), tell(id), all.promise]);
  });
  // What the phone still waited for fails once it knows of the end, which can be before main does.
  await Promise.race([talking.catch(() => session.ended), session.ended]);
  return came;
}
