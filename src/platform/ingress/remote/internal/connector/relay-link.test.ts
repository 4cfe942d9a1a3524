/*
 * Tests how a RelayLink starts, stays alive, limits what it sends and ends. Dialled opens a link
 * with a played clock and records its events in order, so minutes of silence pass at once while
 * the bytes still travel over real local sockets. Tests of normal traffic use the Relay helper;
 * those that need a relay to break rules or stay mute use a bare WebSocket server. Since clock and
 * network run apart, a test has to wait for the network before it moves the clock or looks at what
 * arrived.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Faults, Relay } from '../../../../../../test/phone-link/relay.ts';
import { encodeFrame, type FrameKind } from '../protocol/frames.ts';
import { RelayLink, type RelayLinkEvents } from './relay-link.ts';
import { PlayedClock } from './testing-clock.ts';

const DESKTOP = randomUUID();
const [SOCKET, ROUTE] = [randomUUID(), randomUUID()];

/** A link with what it told, in order. */
class Dialled {
  readonly clock = new PlayedClock();
  readonly told: unknown[][] = [];
  readonly link: RelayLink;

  constructor(url: string, ticket: string, backlog?: () => Promise<void>) {
    // Any event name yields a recorder, so an event that a test does not expect also lands in the
    // list and fails the comparison.
    const events = new Proxy({} as RelayLinkEvents, {
      get:
        (_, name) =>
        (...values: unknown[]) =>
          this.told.push([name, ...values]),
    });
    this.link = new RelayLink(`${url.replace('http', 'ws')}/v1/relay/${DESKTOP}`, ticket, events, {
      clock: this.clock,
      backlog,
    });
  }

  /** The next event, once there is one. */
  async next(): Promise<unknown[]> {
    // This polls in real time, as the played clock does not move the network.
    while (this.told.length === 0) await sleep(2);
    return this.told.shift()!;
  }

  /** Once the relay has taken all that was sent, and the link its answers. */
  async settled(relay: Relay): Promise<void> {
    // Messages on one connection keep their order, so the lease that answers this renewal shows
    // that everything sent before it has arrived. The next assertion also fails if the link told
    // anything else first.
    assert.ok(this.link.renew(relay.access.ticketFor(DESKTOP)));
    assert.equal((await this.next())[0], 'lease');
  }
}

async function connect(relay: Relay): Promise<Dialled> {
  const dialled = new Dialled(relay.url, relay.access.ticketFor(DESKTOP));
  // The welcome is taken off the list here, so a test starts with an empty one.
  assert.equal((await dialled.next())[0], 'welcome');
  return dialled;
}

for (const [answered, status] of [
  [401, 401],
  [599, 599],
  [700, 0], // main would not take it
] as const) {
  test(`an answer with status ${answered} ends the link before its body does`, async () => {
    await using relay = await Relay.start();
    relay.misbehave({ refusal: answered });
    const dialled = new Dialled(relay.url, relay.access.ticketFor(DESKTOP));
    assert.deepEqual(await dialled.next(), ['closed', 0, status]);
  });
}

// The address is noted while the relay runs and dialled once it is gone. No close frame was
// received, which ws reports as 1006.
test('a relay that is not there ends the link', async () => {
  const relay = await Relay.start();
  const { url } = relay;
  await relay[Symbol.asyncDispose]();
  assert.deepEqual(await new Dialled(url, 'ticket').next(), ['closed', 1006, 0]);
});

/**
 * The link looks every 30 s and allows 75 s without an answer, so silence shows at the third look,
 * after 90 s. With the wall clock an hour back, the steady one still counts these 90 s. With it an
 * hour ahead, the first look already finds 3,630 s.
 */
const silences: { name: string; faults: Partial<Faults>; wallMs?: number; endsAfter: number | null }[] = [
  { name: 'a relay that answers', faults: {}, endsAfter: null },
  { name: 'a silent relay', faults: { isSilent: true }, endsAfter: 90_000 },
  { name: 'with the clock set back', faults: { isSilent: true }, wallMs: -3_600_000, endsAfter: 90_000 },
  { name: 'after the computer has slept', faults: {}, wallMs: 3_600_000, endsAfter: 30_000 },
];
for (const { name, faults, wallMs = 0, endsAfter } of silences) {
  test(`a link without answers ends: ${name}`, async () => {
    await using relay = await Relay.start();
    const dialled = await connect(relay);
    relay.misbehave(faults);
    dialled.clock.moveWall(wallMs);
    for (let passed = 30_000; passed <= (endsAfter ?? 120_000); passed += 30_000) {
      // Checked before each step, so a link that ends a round too early fails as well.
      assert.deepEqual(dialled.told, []);
      dialled.clock.pass(30_000);
      // Lets the pong arrive before the clock moves on; otherwise a relay that answers would look
      // silent too.
      if (endsAfter === null) await dialled.settled(relay);
    }
    assert.deepEqual(dialled.told, endsAfter === null ? [] : [['closed', 4010, 0]]);
  });
}

test('main hears with which code the relay has ended the link', async () => {
  await using relay = await Relay.start();
  // A link that has ended cannot be used again, so each code gets its own.
  for (const code of [4002, 4005]) {
    const dialled = await connect(relay);
    relay.dropDesktop(DESKTOP, code);
    assert.deepEqual(await dialled.next(), ['closed', code, 0]);
    assert.equal(dialled.link.renew('late'), false);
  }
});

test('a link ends when the network takes less than is sent, and each frame hears once what became of it', async () => {
  await using relay = await Relay.start();
  const dialled = await connect(relay);
  const written = Array.from({ length: 300 }, () => [] as boolean[]);
  // 300 frames of 65,535 bytes are 19,660,500 bytes, over nine times what the link lets wait. The
  // loop never yields, so the event is already there on the next line.
  for (const outcome of written) dialled.link.send('data', ROUTE, Buffer.alloc(65_535), (ok) => outcome.push(ok));
  assert.deepEqual(dialled.told, [['closed', 4012, 0]]);
  while (written.some(({ length }) => length === 0)) await sleep(2);
  // A frame that heard twice would appear here as a pair such as "true,false". The order also
  // shows that the first frame went out before any was refused.
  assert.deepEqual([...new Set(written.map(String))], ['true', 'false']);
});

test('30 acknowledgements go out in a second, and of those that wait the newest of each route', async () => {
  await using relay = await Relay.start();
  const dialled = await connect(relay);
  const routes = Array.from({ length: 31 }, () => randomUUID());
  const [first = '', last = ''] = [routes[0], routes[30]];
  // The first 30 go out at once and the 31st waits. Then the first route gets a second report that
  // has to wait too, while the newer report of the last route replaces the one still waiting.
  for (const routeId of routes) dialled.link.ack(routeId, { frames: 1, bytes: 20 });
  for (const routeId of [first, last]) dialled.link.ack(routeId, { frames: 2, bytes: 40 });
  dialled.clock.pass(999);
  await dialled.settled(relay);
  assert.deepEqual([...relay.acks.keys()], routes.slice(0, 30));
  assert.equal(relay.acks.get(first)?.frames, 1);
  // The window is measured by the steady clock. By the wall clock, the second would not be over
  // for another hour.
  dialled.clock.moveWall(-3_600_000); // does not hold them back
  dialled.clock.pass(1);
  await dialled.settled(relay);
  assert.deepEqual([relay.acks.get(first)?.frames, relay.acks.get(last)?.frames], [2, 2]);
});

/** A relay whose every word a test says. */
async function startBareRelay(): Promise<{ url: string; socket: Promise<WebSocket> } & AsyncDisposable> {
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(sockets, 'listening');
  return {
    url: `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}`,
    socket: once(sockets, 'connection').then(([socket]) => socket),
    async [Symbol.asyncDispose]() {
      // The server's close does not end its clients, and its callback waits until they are gone.
      for (const socket of sockets.clients) socket.terminate();
      await new Promise((resolve) => sockets.close(resolve));
    },
  };
}

const frame = (kind: FrameKind, connectionId: string, body: string) =>
  encodeFrame({ kind, connectionId, body: Buffer.from(body) });
const control = (connectionId: string, message: object) => frame('control', connectionId, JSON.stringify(message));
/**
 * The socket id stands both in the header and in the body, and the link accepts the welcome only
 * if the two agree.
 */
const welcome = control(SOCKET, { type: 'relay.welcome', socketId: SOCKET, generation: 0, leaseDeadline: 7 });
const routeOpen = control(ROUTE, { type: 'relay.route.open', installationId: ROUTE, mode: 'paired' });

/**
 * Each list ends with the message that breaks a rule; those before it are allowed. The welcome for
 * another socket is made of the first 20 bytes of routeOpen, which hold the other id, and the body
 * of the real welcome.
 */
const violations: { name: string; said: (string | Buffer)[] }[] = [
  { name: 'a text that is no "pong"', said: ['pong', 'ping'] },
  { name: 'a blank behind it', said: [welcome, 'pong '] },
  { name: 'data before the welcome', said: [frame('data', ROUTE, 'x')] },
  { name: 'a route before the welcome', said: [routeOpen] },
  { name: 'a welcome for another socket', said: [Buffer.concat([routeOpen.subarray(0, 20), welcome.subarray(20)])] },
  { name: 'a second welcome', said: [welcome, welcome] },
  { name: 'the lease of another socket', said: [welcome, control(ROUTE, { type: 'relay.lease', leaseDeadline: 8 })] },
  { name: 'what only a desktop says', said: [welcome, control(ROUTE, { type: 'relay.ack', frames: 1, bytes: 1 })] },
  { name: 'no frame', said: [welcome, Buffer.alloc(30)] },
];
for (const { name, said } of violations) {
  test(`a relay that breaks the rules is left: ${name}`, async () => {
    await using relay = await startBareRelay();
    const dialled = new Dialled(relay.url, 'ticket');
    const socket = await relay.socket;
    for (const message of [...said, welcome]) socket.send(message); // after the end nothing counts
    const [code] = await once(socket, 'close');
    assert.equal(code, 4003);
    // Compared by identity, so the welcome pieced together with a foreign header does not count as
    // one.
    const welcomed = said[0] === welcome ? [['welcome', SOCKET, 7]] : [];
    assert.deepEqual(dialled.told, [...welcomed, ['closed', 4003, 0]]);
  });
}

test('a relay has 15 s for its welcome, however far it lets the link come', async () => {
  await using relay = await startBareRelay();
  // Accepts the TCP connection but never answers the upgrade, so this link stays in its handshake,
  // while the other one is open and lacks only the welcome.
  const mute = createServer((socket) => socket.resume()).listen(0, '127.0.0.1');
  await once(mute, 'listening');
  const upgraded = new Dialled(relay.url, 'ticket');
  const waiting = new Dialled(`ws://127.0.0.1:${(mute.address() as AddressInfo).port}`, 'ticket');
  await once(mute, 'connection');
  const socket = await relay.socket;
  // The pong shows that the link's side of the WebSocket is open before its clock moves.
  socket.ping();
  await once(socket, 'pong');
  for (const { clock, told } of [upgraded, waiting]) {
    clock.pass(14_999);
    assert.deepEqual(told, []);
    clock.pass(1);
    assert.deepEqual(told, [['closed', 4010, 0]]);
  }
  await new Promise((resolve) => mute.close(resolve)); // the link has let go of it
});

test('a link that waits for its owner does not take the relay for silent', async () => {
  await using relay = await startBareRelay();
  const behind = Promise.withResolvers<void>();
  const dialled = new Dialled(relay.url, 'ticket', () => behind.promise);
  (await relay.socket).send(welcome);
  await dialled.next();
  dialled.clock.pass(120_000);
  behind.resolve();
  // The link registered its callback on this promise first, so its silence starts anew before the
  // test goes on. From there 60 s pass, and at 90 s the limit of 75 s is exceeded.
  await behind.promise;
  dialled.clock.pass(60_000);
  assert.deepEqual(dialled.told, []);
  dialled.clock.pass(30_000);
  assert.deepEqual(dialled.told, [['closed', 4010, 0]]);
});

test('a link that its owner has closed tells nothing more', async () => {
  await using relay = await startBareRelay();
  const dialled = new Dialled(relay.url, 'ticket');
  const socket = await relay.socket;
  // Before the welcome there is no socket id under which a renewal could go out.
  assert.equal(dialled.link.renew('early'), false);
  socket.send(welcome);
  await dialled.next();
  dialled.link.close();
  socket.send(routeOpen);
  const outcomes: boolean[] = [];
  // The refusal is reported at once, within the call, so the outcome can be checked on the next
  // line.
  dialled.link.send('data', ROUTE, Buffer.from('x'), (ok) => outcomes.push(ok));
  assert.deepEqual(outcomes, [false]);
  assert.deepEqual((await once(socket, 'close'))[0], 1000);
  dialled.clock.pass(120_000);
  assert.deepEqual(dialled.told, []);
});

test('an acknowledgement that waits for its second does not outlive its route', async () => {
  await using relay = await startBareRelay();
  const dialled = new Dialled(relay.url, 'ticket');
  const socket = await relay.socket;
  const heard: string[] = [];
  socket.on('message', (data: Buffer) => heard.push(data.subarray(20).toString()));
  socket.send(welcome);
  await dialled.next();
  // Reports 1 to 30 use up the second and report 31 waits, until the reopened route discards it.
  for (let frames = 1; frames <= 31; frames++) dialled.link.ack(ROUTE, { frames, bytes: frames });
  socket.send(routeOpen); // the same id again
  await dialled.next();
  dialled.clock.pass(1_000);
  dialled.link.renew('last');
  while (!heard.at(-1)?.includes('last')) await sleep(2);
  // 30 acknowledgements and the renewal. Had the waiting one survived, there would be 32.
  assert.equal(heard.length, 31);
});
