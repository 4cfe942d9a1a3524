/*
 * Plays phones and main against a connector and checks what a route lets through, what it holds
 * back and what ends it. What a phone says or sends comes out as messages to main in `posted`, and
 * what main tells a phone comes out in `heard`. Both give what is new since they were last asked,
 * so tests also call them just to discard what the set-up left behind. Deadlines are reached by
 * moving the desk's clock, and most tests end by comparing the exact list of messages that main
 * got.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toBase64Url } from '../protocol/bytes.ts';
import { keyFingerprint } from '../secure-session/secure-session.ts';
import type { CloseReason, ConnectorToMain } from './port-contract.ts';
import { Desk, type PlayedPhone } from './testing-connector.ts';

/**
 * An explicit null stays null, because the default replaces only undefined. That matters for
 * routes that end before a session exists.
 */
const closed = (phone: PlayedPhone, reason: CloseReason, sessionId: string | null = phone.sessionId) =>
  ({ t: 'session.closed', routeId: phone.routeId, sessionId, reason }) satisfies ConnectorToMain;
const credit = ({ routeId, sessionId }: PlayedPhone, available: boolean) =>
  ({ t: 'session.credit', routeId, sessionId, available }) satisfies ConnectorToMain;
const typesOf = (messages: { type: string }[]) => messages.map(({ type }) => type);

/**
 * Without `minor` the phone has yet to shake hands. With it, the session is already open and that
 * minor version agreed.
 */
function pairedPhone(minor?: number): { desk: Desk; phone: PlayedPhone } {
  const desk = Desk.connected();
  const [phone] = minor === undefined ? desk.pairedPhones(1) : desk.openPhones(1, minor);
  return { desk, phone: phone! };
}

test('a paired phone says hello, and main gets what it asks byte for byte', () => {
  const { desk, phone } = pairedPhone();
  const { routeId, installationId: phoneInstallationId } = phone;
  phone.shakeHands();
  phone.say(phone.messages.hello);
  const route = { routeId, sessionId: phone.sessionId };
  const fingerprint = keyFingerprint(phone.keyPair.publicKey);
  assert.deepEqual(desk.posted(), [
    { t: 'session.hello', generation: 3, ...route, phoneInstallationId, fingerprint, major: 2, minor: 10 },
  ]);

  // Main's answer is what moves the route to `open`. Before it, the request below would end the
  // route.
  phone.tell(phone.messages.ready(10));
  assert.deepEqual(typesOf(phone.heard()), ['session.ready']);
  // The indentation would be lost if the route parsed the message and wrote it anew. Equal bytes
  // at the end show that main gets the very plaintext that was opened.
  const spaced = Buffer.from(JSON.stringify(phone.messages.request, null, 1));
  phone.send('data', phone.session!.seal(spaced));
  assert.deepEqual(desk.posted(), [{ t: 'session.message', ...route, plaintext: toBase64Url(spaced) }]);
});

test('main gets what a phone that pairs claims beside what the relay said of it', () => {
  const desk = Desk.connected();
  const phone = desk.invitedPhone();
  // The claimed id differs on purpose from the one the route was opened with. The route does not
  // compare them but reports both, and leaves the judgement to main.
  const secret = { ...phone.messages.secret, phoneInstallationId: desk.config.accountId };
  phone.say(secret as typeof phone.messages.secret);
  phone.say(phone.messages.confirm);
  // A confirmation does not change the phase, so a second one is reported like the first.
  phone.say(phone.messages.confirm);
  const [candidate, ...confirmed] = desk.posted();
  assert.partialDeepStrictEqual(candidate, {
    ...{ t: 'pair.candidate', generation: 3, sessionId: phone.sessionId },
    ...{ routeInstallationId: phone.installationId, claimedInstallationId: desk.config.accountId },
    ...{ phoneKey: toBase64Url(phone.keyPair.publicKey), secret: 'A'.repeat(43) },
  });
  assert.deepEqual(
    confirmed,
    Array(2).fill({ t: 'pair.confirmed', routeId: phone.routeId, sessionId: phone.sessionId }),
  );
});

/**
 * The reason follows the kind of frame that failed, except for a wrong key, which has its own. A
 * repeated first message is taken for the third one, which is what the route expects by then, and
 * fails as such.
 */
const handshakeFaults: { name: string; reason: CloseReason; run(phone: PlayedPhone): void }[] = [
  { name: 'data first', reason: 'protocol', run: (phone) => phone.send('data', Buffer.alloc(40)) },
  {
    name: 'data in the midst of it',
    reason: 'protocol',
    run(phone) {
      phone.send('handshake', phone.startHandshake().message1);
      phone.send('data', Buffer.alloc(40));
    },
  },
  {
    name: 'the first message twice',
    reason: 'handshake',
    run(phone) {
      const { message1 } = phone.startHandshake();
      phone.send('handshake', message1);
      phone.send('handshake', message1);
    },
  },
  {
    name: 'another key than the paired one',
    reason: 'pin_mismatch',
    run(phone) {
      phone.keyPair = new Desk().identity;
      phone.shakeHands();
    },
  },
];
for (const { name, reason, run } of handshakeFaults) {
  test(`a handshake ends the route: ${name}`, () => {
    const { desk, phone } = pairedPhone();
    run(phone);
    // The session id is null even for the wrong key, since the session is stored only after the
    // handshake has finished without an error.
    assert.deepEqual(desk.posted(), [closed(phone, reason, null)]);
  });
}

type Messages = PlayedPhone['messages'];
/**
 * Most rows fail because no branch accepts the message in that phase. An acknowledgement is looked
 * at in any phase, and `ack(9, 9)` fails for another reason: just one frame was sent, so nine
 * match no boundary.
 */
const violations: { phase: 'hello' | 'await-ready' | 'open'; minor?: number; say: keyof Messages; reason: string }[] = [
  { phase: 'hello', say: 'request', reason: 'protocol' },
  { phase: 'hello', say: 'secret', reason: 'protocol' },
  { phase: 'await-ready', say: 'request', reason: 'protocol' },
  { phase: 'await-ready', say: 'hello', reason: 'protocol' },
  { phase: 'open', say: 'hello', reason: 'protocol' },
  { phase: 'open', say: 'ready', reason: 'protocol' },
  { phase: 'open', say: 'confirm', reason: 'protocol' },
  { phase: 'open', minor: 4, say: 'sourceResult', reason: 'protocol' },
  { phase: 'open', say: 'ack', reason: 'flow' },
];
for (const { phase, minor = 10, say, reason } of violations) {
  test(`a phone may not say ${say} in ${phase}, minor ${minor}`, () => {
    const { desk, phone } = pairedPhone(phase === 'open' ? minor : undefined);
    if (phase !== 'open') phone.shakeHands();
    if (phase === 'await-ready') phone.say(phone.messages.hello);
    // Drops the `session.hello` report that reaching `await-ready` has caused.
    desk.posted();
    const message = phone.messages[say];
    phone.say(typeof message === 'function' ? message(9, 9) : message);
    assert.deepEqual(desk.posted(), [closed(phone, reason as CloseReason)]);
    phone.send('data', Buffer.alloc(40));
    assert.deepEqual(desk.posted(), [], 'main hears of the end once');
  });
}

// These three fail at different depths: the handshake is over, the changed bit breaks the seal,
// and the last message opens properly but names the session of another phone.
test('a handshake message, a changed byte and an answer for another session end an open route', () => {
  const desk = Desk.connected();
  const [again, changed, foreign] = desk.openPhones(3) as [PlayedPhone, PlayedPhone, PlayedPhone];
  again.send('handshake', again.startHandshake().message1);
  const sealed = Buffer.from(changed.session!.seal(Buffer.from('{}')));
  sealed[0]! ^= 1;
  changed.send('data', sealed);
  foreign.say({ ...foreign.messages.sourceResult, sessionId: again.sessionId } as Messages['request']);
  const ends = [closed(again, 'handshake'), closed(changed, 'protocol'), closed(foreign, 'protocol')];
  assert.deepEqual(desk.posted(), ends);
});

test('main sends only what the phase and the agreed version allow', () => {
  const { phone } = pairedPhone();
  phone.shakeHands();
  const { messages } = phone;
  // `ready` stands last, so in the first round after the hello the messages before it still meet
  // `await-ready` and are dropped. In the second round the route is open: the result passes, the
  // source request is too new for minor 4, and another `ready` comes too late.
  const all = () => [messages.result(), messages.sourceRequest, messages.pending, messages.ready(4)];
  phone.tell(...all()); // the phone has not said hello
  assert.deepEqual(phone.heard(), []);
  phone.say(messages.hello);
  phone.tell(...all());
  phone.tell(...all());
  assert.deepEqual(typesOf(phone.heard()), ['session.ready', 'result']);

  const { phone: newer } = pairedPhone(5);
  // Minor 5 is enough for source requests, but the second one carries a foreign session id and is
  // dropped without ending the route.
  newer.tell(newer.messages.sourceRequest, { ...newer.messages.sourceRequest, sessionId: phone.sessionId });
  assert.deepEqual(typesOf(newer.heard()), ['source.request']);
});

/**
 * `leftMs` is what remains of the limit once `start` has returned. The first timer runs from the
 * opening of the route and the handshake does not renew it: 10,000 - 9,000 = 1,000. A hello or a
 * pairing secret starts a new limit, so the 9,000 ms before it do not count.
 */
const limits: { name: string; leftMs: number; start(desk: Desk): PlayedPhone }[] = [
  {
    name: 'a phone says hello 10 s after its route has opened, however late it shook hands',
    leftMs: 1_000,
    start(desk) {
      const [phone] = desk.pairedPhones(1);
      desk.clock.pass(9_000);
      phone!.shakeHands();
      return phone!;
    },
  },
  {
    name: 'main answers it within 10 s',
    leftMs: 10_000,
    start(desk) {
      const [phone] = desk.pairedPhones(1);
      desk.clock.pass(9_000);
      phone!.shakeHands();
      phone!.say(phone!.messages.hello);
      return phone!;
    },
  },
  {
    name: 'a phone pairs within 6 minutes',
    leftMs: 360_000,
    start(desk) {
      const phone = desk.invitedPhone();
      desk.clock.pass(9_000);
      phone.say(phone.messages.secret);
      phone.tell(phone.messages.approved); // after which it still has to confirm
      phone.say(phone.messages.ack(1, phone.frames[0]!.length));
      return phone;
    },
  },
];
for (const { name, leftMs, start } of limits) {
  test(name, () => {
    const desk = Desk.connected();
    const phone = start(desk);
    // One millisecond before the limit the route must still be there, and with the next it must be
    // gone.
    desk.clock.pass(leftMs - 1);
    const before = desk.posted();
    desk.clock.pass(1);
    assert.ok(!before.some(({ t }) => t === 'session.closed'));
    assert.deepEqual(desk.posted(), [closed(phone, 'timeout')]);
  });
}

// No timer ends an old session; its age is noticed when it is used. After 1,800,000 ms, main's
// message meets the check before sealing and gives `rollover`, while the phone's message fails on
// being opened and gives `protocol`. The wall clock jumps an hour ahead first, to no effect.
test('a session ends by its age when somebody speaks, and the clock on the wall does not count', () => {
  const desk = Desk.connected();
  const [told, speaking] = desk.openPhones(2) as [PlayedPhone, PlayedPhone];
  for (const phone of [told, speaking]) phone.say(phone.messages.ack(1, readySize(phone)));
  desk.clock.moveWall(3_600_000);
  desk.clock.pass(1_799_999);
  told.tell(told.messages.result());
  assert.deepEqual(desk.posted(), []);
  desk.clock.pass(1);
  told.tell(told.messages.result());
  speaking.say(speaking.messages.request);
  assert.deepEqual(desk.posted(), [closed(told, 'rollover'), closed(speaking, 'protocol')]);
});

test('messages wait for the phone in their order, and main hears whether there is room', () => {
  const { desk, phone } = pairedPhone(10);
  const results = Array.from({ length: 8 }, (_, index) => phone.messages.result(200 + index));
  phone.tell(...results); // beside the "session.ready" that the phone has not acknowledged
  // The unacknowledged `session.ready` and six results make seven frames, which is the limit for
  // ordinary messages. Two results wait.
  assert.deepEqual(phone.heard(), results.slice(0, 6));
  assert.deepEqual(desk.posted(), [credit(phone, false)]);
  phone.say(phone.messages.ack(1, readySize(phone)));
  assert.deepEqual(phone.heard(), results.slice(6, 7));
  // Totals count from the beginning of the route and must hit the end of a frame: the ready
  // message plus the first result of 200 bytes. The next one adds 201, hence 401 below.
  phone.say(phone.messages.ack(2, readySize(phone) + 200));
  assert.deepEqual(phone.heard(), results.slice(7));
  // The queue is empty now, but seven frames are still on their way, so there is no credit to
  // report yet.
  assert.deepEqual(desk.posted(), []);
  phone.say(phone.messages.ack(3, readySize(phone) + 401));
  assert.deepEqual(desk.posted(), [credit(phone, true)]);
});

// With seven frames outstanding and one result waiting, only the reserved eighth place is free.
// The acknowledgement takes it, and the result stays in the queue.
test('an acknowledgement has a place of its own ahead of what waits', () => {
  const { phone } = pairedPhone(10);
  phone.tell(...Array(7).fill(phone.messages.result()));
  phone.heard();
  for (let count = 0; count < 3; count++) phone.say(phone.messages.request);
  assert.deepEqual(typesOf(phone.heard()), ['flow.ack']); // the fourth frame, with its hello
});

/**
 * The bytes of the queue are counted before sealing. Sixteen large results stay just below
 * 1,048,576, and a seventeenth goes beyond.
 */
const overflows = [
  { name: '65 messages', fitting: 64, bytes: 200 },
  { name: 'more than 1 MiB', fitting: 16, bytes: 65_535 },
];
for (const { name, fitting, bytes } of overflows) {
  test(`no more waits for a phone: ${name}`, () => {
    const { desk, phone } = pairedPhone(10);
    // Fills the window first, so that what follows has to wait in the queue.
    phone.tell(...Array(6).fill(phone.messages.result()));
    phone.tell(...Array(fitting).fill(phone.messages.result(bytes)));
    assert.deepEqual(desk.posted(), [credit(phone, false)]);
    phone.tell(phone.messages.result(bytes));
    assert.deepEqual(desk.posted(), [closed(phone, 'overflow')]);
  });
}

test('a last message reaches the phone before its route ends, and nothing follows it', () => {
  const desk = Desk.connected();
  const phone = desk.invitedPhone();
  const { secret, pending, rejected, approved, ack } = phone.messages;
  phone.say(secret);
  // Seven pending messages fill the window, so the rejection waits. It is final, and therefore the
  // approval after it is dropped even though the route is still open.
  phone.tell(...Array(7).fill(pending), rejected, approved);
  const pendingBytes = phone.frames[0]!.length;
  assert.equal(phone.heard().length, 7);
  desk.posted();
  // Frees one place. The rejection goes out, the queue is empty, and only then does the route
  // close.
  phone.say(ack(1, pendingBytes));
  assert.deepEqual(phone.heard(), [rejected]);
  assert.deepEqual(desk.posted(), [closed(phone, 'rejected')]);

  const { desk: other, phone: unwanted } = pairedPhone();
  unwanted.shakeHands();
  unwanted.say(unwanted.messages.hello);
  other.posted();
  unwanted.tell(unwanted.messages.reject);
  assert.deepEqual(typesOf(unwanted.heard()), ['session.reject']);
  assert.deepEqual(other.posted(), [closed(unwanted, 'rejected')]);
});

test('acknowledgements wait 250 ms for more, and none answers another', () => {
  const { desk, phone } = pairedPhone(10);
  const { request, ack } = phone.messages;
  // Lets the acknowledgement of the hello go out, so that what is counted below starts from a
  // quiet route.
  desk.clock.pass(250);
  phone.heard();
  desk.link.acks.length = 0;

  phone.say(request);
  desk.clock.pass(200);
  phone.say(request);
  // 249 ms after the first request. The second has not restarted the timer, so one more
  // millisecond sends a single acknowledgement for both, with a total of 3 frames including the
  // hello.
  desk.clock.pass(49);
  assert.deepEqual([phone.heard(), desk.link.acks], [[], []]);
  desk.clock.pass(1);
  const [heard, ...more] = phone.heard();
  assert.partialDeepStrictEqual(heard, { type: 'flow.ack', frames: 3 });
  assert.deepEqual([more, desk.link.acks.map(({ frames }) => frames)], [[], [3]]);

  // Repeats the totals that already hold, so it is valid and changes nothing. The relay still
  // counts it as the fourth frame, but the phone gets no answer, or the two ends would go on
  // acknowledging each other.
  phone.say(ack(0, 0));
  desk.clock.pass(60_000);
  assert.deepEqual([phone.heard(), desk.link.acks.map(({ frames }) => frames)], [[], [3, 4]]);
});

test('a frame that could not be written ends its route, also when that is known late', () => {
  const desk = Desk.connected();
  const [phone, other] = desk.openPhones(2) as [PlayedPhone, PlayedPhone];
  const writes: ((ok: boolean) => void)[] = [];
  // Holds back the outcome of the writes, so both frames are under way before either fails. The
  // second failure finds the route closed and is not reported again.
  desk.link.written = (done) => void writes.push(done);
  phone.tell(phone.messages.result(), phone.messages.result());
  writes[0]!(false);
  writes[1]!(false);
  assert.deepEqual(desk.posted(), [closed(phone, 'send_failed')]);
  // Now the failure comes while the frame is still being sent. The route closes within that call,
  // so the second result is no longer accepted.
  desk.link.written = (done) => done(false);
  other.tell(other.messages.result(), other.messages.result());
  assert.deepEqual(desk.posted(), [closed(other, 'send_failed')]);
  assert.equal(other.frames.length, 1);
});

/**
 * The size of the sealed `session.ready`, with 16 bytes for the tag that sealing adds. It is
 * measured for minor 10, and an acknowledgement must match to the byte, so it suits phones opened
 * with that version.
 */
function readySize({ messages }: PlayedPhone): number {
  return JSON.stringify(messages.ready(10)).length + 16;
}
