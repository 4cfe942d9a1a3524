import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { encodePairingQr } from '../src/platform/ingress/remote/internal/protocol/pairing-qr.ts';
import { Desktop, type DesktopSession, randomDesktop } from './phone-link/desktop.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { control, type Faults, Relay } from './phone-link/relay.ts';

/** Of a message, in bytes. */
const LARGEST = 65_519;

test('a phone pairs, and then opens a session of each minor', async () => {
  await using relay = await Relay.start();
  await using desktop = await Desktop.start(relay);
  await using phone = await startPhone();
  const invitation = desktop.invite();
  const answer = phone.pair(encodePairingQr(invitation), desktop.address.relayUrl);
  const { routeId, sessionId, phoneKey, ...candidate } = await desktop.next('pair.candidate');
  assert.deepEqual(candidate, {
    ...{ t: 'pair.candidate', generation: 1, secret: invitation.secret },
    ...{ routeInstallationId: phone.installationId, claimedInstallationId: phone.installationId },
    ...{ routeInvitationId: invitation.invitationId, claimedInvitationId: invitation.invitationId },
  });
  for (const type of ['pair.pending', 'pair.approved'])
    desktop.post({ t: 'send', routeId, sessionId, message: { v: 1, type } });
  await desktop.next('pair.confirmed');
  assert.equal(await answer, 'approved');

  desktop.pin(phone.installationId, phoneKey);
  for (let minor = 0; minor <= 10; minor++) {
    const [ready, session] = await Promise.all([phone.open({ minor }), desktop.open()]);
    assert.deepEqual(ready.type === 'session.ready' && ready.protocol, { major: 2, minor });
    assert.deepEqual(await talk(desktop, phone, session, [300]), { desktop: [300], phone: [300] });
  }
});

test('messages of every size come whole and in order, both ways at once', async () => {
  await using ends = await pairedEnds();
  const sizes = [...Array.from({ length: 38 }, (_, index) => 300 + index * 1_700), LARGEST, LARGEST, 300];
  assert.deepEqual(await talk(ends.desktop, ends.phone, await ends.open(), sizes), { desktop: sizes, phone: sizes });
});

test('main hears how a connection to the relay ended, and a new one serves the phone', async (t) => {
  await using ends = await pairedEnds({ NODE_OPTIONS: `--import=${import.meta.dirname}/phone-link/jumping-clock.ts` });
  const { relay, desktop, phone } = ends;
  const { desktopId } = desktop.identity;
  let { socketId } = await desktop.connect();

  const endings: { name: string; end(): unknown; code: number; status?: number }[] = [
    { name: 'another connection replaced it', end: () => relay.dropDesktop(desktopId, 4002), code: 4002 },
    { name: 'its lease ran out', end: () => connectFor(50), code: 4005 },
    { name: 'a text that is no answer', end: () => relay.say(desktopId, 'PONG'), code: 4003 },
    { name: 'a frame that nobody can read', end: () => relay.say(desktopId, Buffer.alloc(30)), code: 4003 },
    { name: 'a second welcome', end: () => relay.say(desktopId, welcome()), code: 4003 },
    { name: 'a frame without end', end: () => relay.say(desktopId, Buffer.alloc(100_000)), code: 1006 },
    { name: 'silence', end: () => relay.misbehave({ isSilent: true }), code: 4010 },
    { name: 'no welcome', end: () => dial({ hasNoWelcome: true }), code: 4010 },
    { name: 'a ticket that does not count', end: () => dial({ refusal: 401 }), code: 0, status: 401 },
    { name: 'a redirect', end: () => dial({ refusal: 302 }), code: 0, status: 302 },
    { name: 'a status that there is not', end: () => dial({ refusal: 799 }), code: 0, status: 0 },
  ];
  const welcome = () =>
    control(socketId, { type: 'relay.welcome', socketId, generation: 1, leaseDeadline: Date.now() });
  const dial = (faults: Partial<Faults>) => {
    relay.misbehave(faults);
    desktop.post({ t: 'connect', ticket: desktop.ticket() });
  };
  const connectFor = async (leaseMs: number) => {
    relay.access.leaseMs = leaseMs;
    await desktop.connect();
    relay.access.leaseMs = 900_000;
  };
  for (const { name, end, code, status = 0 } of endings) {
    await t.test(name, async () => {
      const session = await ends.open();
      await end();
      await desktop.settled();
      if (code === 4010) process.kill(desktop.pid, 'SIGUSR2'); // 90 seconds pass
      assert.deepEqual(await desktop.next('relay.closed'), { t: 'relay.closed', code, status });
      assert.equal(await session.ended, 'relay_closed');
      await phone.ended();
      relay.misbehave({});
      ({ socketId } = await desktop.connect());
    });
  }
});

test('a relay that is slow or makes mistakes', { concurrency: true }, async (t) => {
  const sizes = [300, 2_000, 20_000, 300, 10_000, 300, 300, 300, 300, 300, 300, 300];
  const slow: { name: string; faults: Partial<Faults>; sizes: number[] }[] = [
    { name: '300 ms late', faults: { delayMs: 300 }, sizes: [300, LARGEST, 300] },
    { name: '256 kbit a second', faults: { bytesPerSecond: 32_000 }, sizes: [300, 2_000, 20_000, 300] },
  ];
  const wrong = (['lose', 'double', 'swap'] as const).flatMap((fault) => [
    { fault, to: 'desktop', reason: 'protocol' } as const,
    { fault, to: 'phone', reason: 'relay_closed' } as const, // the phone ends the route
  ]);
  await Promise.all([
    ...slow.map(({ name, faults, sizes }) =>
      t.test(`${name}: all comes whole and in order`, async () => {
        await using ends = await pairedEnds();
        ends.relay.misbehave(faults);
        const session = await ends.open();
        assert.deepEqual(await talk(ends.desktop, ends.phone, session, sizes), { desktop: sizes, phone: sizes });
      }),
    ),
    ...wrong.map(({ fault, to, reason }) =>
      t.test(`${fault} a frame to the ${to}: the route ends, and a new one works`, async () => {
        await using ends = await pairedEnds();
        const session = await ends.open();
        let frames = 0;
        ends.relay.misbehave({ frame: (end) => (end === to && ++frames === 5 ? fault : undefined) });
        const got = await talk(ends.desktop, ends.phone, session, sizes);
        assert.equal(await session.ended, reason);
        for (const came of [got.desktop, got.phone]) assert.deepEqual(came, sizes.slice(0, came.length));
        assert.ok(got[to].length < sizes.length);
        assert.deepEqual(await talk(ends.desktop, ends.phone, await ends.open(), [300]), {
          desktop: [300],
          phone: [300],
        });
      }),
    ),
  ]);
});

test('a connector that is killed at any moment: main hears of it once, and a new one serves the phone', async () => {
  await using ends = await pairedEnds();
  const sizes = Array.from({ length: 40 }, (_, index) => 300 + index * 500);
  for (let round = 0; round < 6; round++) {
    const { desktop, phone } = ends;
    const talking = ends.open().then((session) => talk(desktop, phone, session, sizes));
    talking.catch(() => {}); // it may end before there is a session
    await sleep(Math.random() * 80);
    await desktop.kill();
    ends.desktop = await Desktop.start(ends.relay, desktop.identity, { generation: round + 2 });
    const session = await ends.open();
    assert.deepEqual(await talk(ends.desktop, phone, session, [300]), { desktop: [300], phone: [300] });
    assert.equal(desktop.exits, 1);
  }
});

/** A relay, a desktop and a phone that is paired with it. */
async function pairedEnds(env: Record<string, string> = {}) {
  await using opened = new AsyncDisposableStack();
  const relay = opened.use(await Relay.start());
  const phone = opened.use(await startPhone());
  const ends = {
    ...{ relay, phone, desktop: await Desktop.start(relay, randomDesktop(), { env }) },
    async open(): Promise<DesktopSession> {
      const [session] = await Promise.all([ends.desktop.open(), phone.open()]);
      return session;
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  };
  opened.defer(() => ends.desktop.kill());
  ends.desktop.pin(phone.installationId, phone.publicKey);
  await phone.know(ends.desktop.address);
  const owned = opened.move();
  return ends;
}

/** The message with a text that makes it so many bytes long. */
function filled<Message extends object>(message: Message, size: number): Message {
  const missing = size - JSON.stringify(message).length;
  return JSON.parse(JSON.stringify(message).replace('"text":""', `"text":"${'x'.repeat(missing)}"`));
}

/**
 * Both ends send each other messages of these sizes at once. Gives the sizes that came at either end, once all have come
 * or main has heard that the session ended.
 */
async function talk(desktop: Desktop, phone: RemotePhone, session: DesktopSession, sizes: number[]) {
  const came = { desktop: [] as number[], phone: [] as number[] };
  const all = Promise.withResolvers<void>();
  const subscribed = phone.subscribe('test.watch', {}, (message) => {
    came.phone.push(Buffer.byteLength(JSON.stringify({ v: 1, ...message })));
    if (came.phone.length === sizes.length) all.resolve();
  });
  const next = async () => {
    const { plaintext } = await desktop.next('session.message', ({ sessionId }) => sessionId === session.sessionId);
    return Buffer.from(plaintext, 'base64url');
  };
  const ask = async () => {
    const ids = { sessionId: session.sessionId, requestId: session.routeId };
    const request = { v: 1, type: 'request', ...ids, action: 'test.take', args: { text: '' } };
    await Promise.all(sizes.map((size) => phone.request('test.take', filled(request, size).args)));
  };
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
    await next();
    await Promise.all([ask(), answer(), tell(id), all.promise]);
  });
  // What the phone still waited for fails once it knows of the end, which can be before main does.
  await Promise.race([talking.catch(() => session.ended), session.ended]);
  return came;
}
