/*
 * Makes a phone break the rules of the link in many ways and checks that it loses its own route,
 * for the right reason, while another phone on the same connector notices nothing. Relay, desktop
 * and both phones are started once and shared by the tests. The other phone keeps one session
 * throughout and has to answer through it after the offences. Ends of sessions are taken in the
 * order of their arrival, so each test must use up those that it causes.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readdirSync, readlinkSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { Desktop, type DesktopSession } from './phone-link/desktop.ts';
import { Phone } from './phone-link/phone.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';

const HANDSHAKE = 1;

/**
 * Disposes in reverse order: the phones first, then the desktop, and last the relay that they talk
 * through.
 */
const opened = new AsyncDisposableStack();
after(() => opened.disposeAsync());
let desktop: Desktop;
let hostile: RemotePhone;
/** It uses the same connector, and must not notice. */
let other: RemotePhone;
let otherSession: DesktopSession;

before(async () => {
  const relay = opened.use(await Relay.start());
  desktop = opened.use(await Desktop.start(relay));
  [hostile, other] = await Promise.all([startPhone(), startPhone()]);
  for (const phone of [hostile, other]) {
    opened.use(phone);
    // Both sides need to know each other before a session: the desktop the phone's key, the phone
    // the desktop's address.
    desktop.pin(phone.installationId, phone.publicKey);
    await phone.know(desktop.address);
  }
  otherSession = await open(other);
});

async function open(phone: Phone | RemotePhone, acknowledges = true): Promise<DesktopSession> {
  // A session takes both ends, so they are started together. What comes back is the desktop's side
  // of it.
  const [session] = await Promise.all([desktop.open(phone.installationId), phone.open({ acknowledges })]);
  return session;
}

/** The first end that main has not heard of yet: an end that nobody expects fails the next test. */
async function nextEnd() {
  const { routeId, reason } = await desktop.next('session.closed');
  return { routeId, reason };
}

async function otherPhoneGoesOn(): Promise<void> {
  // Not awaited yet, because the answer depends on the reply that this function sends a few steps
  // later.
  const answer = other.request('test.echo', {});
  // Messages on other routes are passed over, as the hostile phone may have left some.
  const { plaintext } = await desktop.next('session.message', ({ routeId }) => routeId === otherSession.routeId);
  const { requestId } = JSON.parse(Buffer.from(plaintext, 'base64url').toString());
  send(otherSession, 'still here', requestId);
  assert.partialDeepStrictEqual(await answer, { data: { text: 'still here' } });
}

/**
 * Without a request id the result answers nothing that was asked, which is enough to fill a route.
 */
function send({ routeId, sessionId }: DesktopSession, text: string, requestId: string = randomUUID()): void {
  const message = { v: 1, type: 'result', requestId, outcome: 'ok', data: { text } };
  desktop.post({ t: 'send', routeId, sessionId, message });
}

const client = { platform: 'ios', appVersion: '1.0.0' };
const hello = { v: 1, type: 'session.hello', protocol: { major: 2, minor: 10 }, client };

/** A request that is right but for the arguments. */
function request(sessionId: string, args: string): string {
  // The arguments are put in as raw text, since an object could not hold the same name twice. The
  // only `{}` in the text is that of `args`, so `{"a":1,"a":1}` lands exactly there.
  const call = { v: 1, type: 'request', sessionId, requestId: randomUUID(), action: 'test.echo', args: {} };
  return JSON.stringify(call).replace('{}', args);
}

/**
 * `commit` gives the route that has to end and leaves the waiting for that end to the test.
 */
const offences: { name: string; reason: string; commit(): Promise<string> }[] = [
  {
    name: 'speaks before its hello',
    reason: 'protocol',
    async commit() {
      const routeId = await hostile.connect();
      const sessionId = await hostile.shakeHands();
      // The request itself is in order and the handshake is done; only the hello is missing.
      await hostile.sendSealed(request(sessionId, '{}'));
      return routeId;
    },
  },
  {
    name: 'skips the handshake',
    reason: 'protocol',
    async commit() {
      const routeId = await hostile.connect();
      await hostile.sendFrame(2, Buffer.alloc(100));
      return routeId;
    },
  },
  ...[
    { name: 'says hello twice', content: () => JSON.stringify(hello) },
    { name: 'pairs once more', content: () => '{"v":1,"type":"pair.confirm"}' },
    {
      name: 'nests 17 lists',
      // The brackets are balanced, so the text is valid JSON and only its depth can offend.
      content: (sessionId: string) => request(sessionId, `{"a":${'['.repeat(17)}${']'.repeat(17)}}`),
    },
    { name: 'gives a name twice', content: (sessionId: string) => request(sessionId, '{"a":1,"a":1}') },
    { name: 'sends half a character', content: (sessionId: string) => request(sessionId, '{"a":"\\ud83d"}') },
  ].map(({ name, content }) => ({
    ...{ name, reason: 'protocol' },
    // The session is opened properly first, so the content of this one message is the sole
    // offence.
    async commit() {
      const session = await open(hostile);
      await hostile.sendSealed(content(session.sessionId));
      return session.routeId;
    },
  })),
  {
    name: 'acknowledges what was never sent',
    reason: 'flow',
    async commit() {
      const { routeId } = await open(hostile);
      await hostile.acknowledge(100, 100_000);
      return routeId;
    },
  },
  {
    name: 'never acknowledges, while main goes on',
    reason: 'overflow',
    async commit() {
      const session = await open(hostile, false);
      // That makes 800,000 characters of text with no acknowledgement for any of it.
      for (let count = 0; count < 80; count++) send(session, 'x'.repeat(10_000));
      return session.routeId;
    },
  },
  {
    name: 'has another key than the one that was paired',
    reason: 'pin_mismatch',
    async commit() {
      const { installationId } = hostile;
      // It shares the installation id with the hostile phone, but the desktop has pinned the
      // public key of that one.
      const impostor = new Phone(installationId);
      await impostor.know(desktop.address);
      const routeId = await impostor.connect();
      await impostor.shakeHands();
      return routeId;
    },
  },
];
for (const { name, reason, commit } of offences) {
  test(`a phone that ${name} loses its route`, async () => {
    const routeId = await commit();
    // Route and reason are compared together, so the end of a wrong route fails as well.
    assert.deepEqual(await nextEnd(), { routeId, reason });
    await otherPhoneGoesOn();
  });
}

test('nobody answers a phone with an old invitation', async () => {
  const { invitationId } = desktop.invite();
  const { invitationId: expired } = desktop.invite(0);
  for (const id of [invitationId, expired]) {
    await hostile.connect({ desktop: desktop.address, invitationId: id });
    await hostile.sendFrame(HANDSHAKE, Buffer.alloc(1)); // it would end a route
  }
  // Silence cannot be awaited, so a session is closed on purpose: had one of the attempts caused
  // an end, it would come out here before this one.
  const { routeId } = await open(hostile);
  desktop.post({ t: 'close-route', routeId });
  assert.deepEqual(await nextEnd(), { routeId, reason: 'closed_by_main' });
});

test('62 phones that acknowledge nothing lose their routes at once', async () => {
  const phones = Array.from({ length: 62 }, () => new Phone());
  for (const { installationId, publicKey } of phones) desktop.pin(installationId, publicKey);
  const sessions = await Promise.all(
    phones.map(async (phone) => {
      await phone.know(desktop.address);
      return open(phone, false);
    }),
  );
  for (let count = 0; count < 80; count++) {
    for (const session of sessions) send(session, 'x'.repeat(10_000));
    // Each round gives every session one message and lets the desktop settle, so the sessions fill
    // up side by side, not one after another.
    await desktop.settled();
  }
  // The ends may come in any order, hence the map by route. A route that ended twice would leave
  // another one missing.
  const ends = new Map<string, string>();
  for (const _ of sessions) {
    const { routeId, reason } = await nextEnd();
    ends.set(routeId, reason);
  }
  assert.deepEqual(ends, new Map(sessions.map(({ routeId }) => [routeId, 'overflow'])));
  await otherPhoneGoesOn();
});

test('the connector writes to no file and to no screen', { skip: process.platform !== 'linux' }, () => {
  const folder = `/proc/${desktop.pid}/fd`;
  const files = readdirSync(folder).map((name) => readlinkSync(`${folder}/${name}`));
  // Sockets and pipes have links such as `socket:[1]`, without a leading slash, so what remains
  // are real paths. Many descriptors on /dev/null count as one.
  assert.deepEqual([...new Set(files.filter((file) => file.startsWith('/')))], ['/dev/null']);
});
