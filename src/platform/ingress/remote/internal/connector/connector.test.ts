/*
 * Drives a Connector with played phones and a played link, and compares what it posts to main.
 * Most of it concerns how routes end: by main, by the relay, by replacement, by time or by a
 * failed write, and which reason main then hears. A second group fills the sending room that all
 * routes share and checks who waits, who goes on and who loses a route. Zero-length steps of the
 * clock matter there, since the connector lets other routes go on from a timer.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { Connector } from './connector.ts';
import type { ConnectorToMain, MainToConnector } from './port-contract.ts';
import { Desk, PlayedPhone } from './testing-connector.ts';

/**
 * Reduces the messages to pairs of route and reason for the sessions that ended, and leaves out
 * all other kinds.
 */
const endsOf = (messages: ConnectorToMain[]) =>
  messages.flatMap((it) => (it.t === 'session.closed' ? [[it.routeId, it.reason]] : []));
const fault = (code: string) => [{ t: 'fault', code }];

test('a process is configured once, and connects only then', () => {
  const desk = new Desk();
  const { config } = desk;
  const connect = { t: 'connect', ticket: 'one' } as const;
  // The steps share one desk, so their order counts: connecting fails before the configuration, a
  // bad key does not use up the one chance, and a second configuration fails although it is well
  // formed.
  const steps: [MainToConnector, unknown[]][] = [
    [connect, fault('invalid_config')],
    [{ ...config, identityKey: `${'A'.repeat(42)}B` }, fault('invalid_config')], // bits beyond the 32 bytes
    [config, [{ t: 'ready' }]],
    [{ ...config, relayUrl: 'wss://other.test' }, fault('invalid_config')],
    [{ t: 'pins', more: true } as never, fault('invalid_message')],
    [connect, []],
  ];
  for (const [message, answer] of steps) {
    desk.tell(message);
    assert.deepEqual(desk.posted(), answer);
  }
  // Two connects were told, but only the one after the configuration opened a link.
  const [{ url, ticket }, ...more] = desk.links as [(typeof desk.links)[0]];
  assert.deepEqual([url, ticket, more], [`wss://relay.test/v1/relay/${config.desktopId}`, 'one', []]);
});

test('a ticket that cannot be sent ends the connection, not the process', () => {
  const posted: ConnectorToMain[] = [];
  // Without openLink the connector makes a real RelayLink. The line feed cannot go in a header, so
  // opening throws, and main hears of a closed connection with code 0.
  const connector = new Connector({ post: (message) => void posted.push(message) });
  connector.receive(new Desk().config);
  connector.receive({ t: 'connect', ticket: 'line\nfeed' });
  assert.deepEqual(posted, [{ t: 'ready' }, { t: 'relay.closed', code: 0, status: 0 }]);
});

test('another connection ends the routes of the one before, which is heard no more', () => {
  const desk = Desk.connected();
  const [phone] = desk.openPhones(1) as [PlayedPhone];
  const old = desk.link;
  desk.tell({ t: 'connect', ticket: 'second' });
  assert.ok(old.isClosed);
  assert.deepEqual(endsOf(desk.posted()), [[phone.routeId, 'relay_closed']]);
  // These events come from the replaced link. Neither may post anything, so the list below holds
  // only the welcome of the new one.
  old.events.closed(4002, 0);
  old.events.routeOpen(phone.routeId, {
    type: 'relay.route.open',
    installationId: phone.installationId,
    mode: 'paired',
  });
  desk.link.events.welcome(phone.routeId, 5);
  desk.tell({ t: 'renew', ticket: 'third' });
  assert.deepEqual(desk.posted(), [{ t: 'relay.open', socketId: phone.routeId, leaseDeadline: 5 }]);
  assert.deepEqual(desk.link.renewals, ['third']);
});

test('when the connection ends, main hears of each route and then of the connection, unless it asked for the end', () => {
  const desk = Desk.connected();
  const [phone] = desk.openPhones(1) as [PlayedPhone];
  desk.link.events.closed(4005, 0);
  const [route, ...link] = desk.posted();
  assert.deepEqual(endsOf([route!]), [[phone.routeId, 'relay_closed']]);
  assert.deepEqual(link, [{ t: 'relay.closed', code: 4005, status: 0 }]);

  desk.tell({ t: 'connect', ticket: 'second' });
  const [next] = desk.openPhones(1) as [PlayedPhone];
  // The renewal comes when there is no link any more and must be dropped without a fault.
  desk.tell({ t: 'disconnect' }, { t: 'renew', ticket: 'third' });
  assert.deepEqual(endsOf(desk.posted()), [[next.routeId, 'relay_closed']]);
  assert.ok(desk.link.isClosed);
  assert.deepEqual([desk.posted(), desk.link.renewals], [[], []]);
});

test('only the phones that main names keep their routes', () => {
  const desk = Desk.connected();
  const [kept, dropped, changed] = desk.openPhones(3) as [PlayedPhone, PlayedPhone, PlayedPhone];
  const invited = desk.invitedPhone();
  // The list leaves out `dropped` and gives `changed` the key of another phone. Both must lose
  // their routes, as a known id with a different key is not the same pin.
  const pins = [kept.pin, { ...changed.pin, publicKey: kept.pin.publicKey }];
  // One key that cannot be decoded refuses the whole list. The earlier pins stay in force, so no
  // route ends.
  desk.tell({ t: 'pins', pins: [{ ...kept.pin, publicKey: `${'A'.repeat(42)}B` }] });
  assert.deepEqual(desk.posted(), fault('invalid_message'));

  // Clearing the invitation stops new routes only. The invited phone keeps its open one until main
  // closes it by id below.
  desk.tell({ t: 'pins', pins }, { t: 'invitation-clear' });
  const ends = [dropped, changed].map(({ routeId }) => [routeId, 'closed_by_main']);
  assert.deepEqual(endsOf(desk.posted()), ends);

  dropped.openRoute(); // an unknown phone gets no answer
  dropped.send('handshake', dropped.startHandshake().message1);
  assert.deepEqual([dropped.frames, desk.posted()], [[], []]);
  desk.tell({ t: 'close-route', routeId: invited.routeId });
  assert.deepEqual(endsOf(desk.posted()), [[invited.routeId, 'closed_by_main']]);
});

const invitations = [
  { name: 'until it expires', passed: 999, isAdmitted: true },
  { name: 'not from then on', passed: 1_000, isAdmitted: false },
  { name: 'not under another one', passed: 0, invitationId: 'other', isAdmitted: false },
  { name: 'not once it is cleared', passed: 0, isCleared: true, isAdmitted: false },
];
// The invitation lasts 1,000 ms from the desk's wall time: after 999 it still admits a phone, at
// exactly 1,000 it does not.
for (const { name, passed, invitationId, isCleared, isAdmitted } of invitations) {
  test(`an invited phone is answered: ${name}`, () => {
    const desk = Desk.connected();
    const armed = desk.config.accountId;
    // The value 'other' is only a switch. The phone then comes with the desktop's id, which
    // differs from the armed one.
    const phone = new PlayedPhone(desk, invitationId ? desk.config.desktopId : armed);
    desk.tell({ t: 'invitation', invitationId: armed, expiresAt: desk.clock.wallMs() + 1_000 });
    if (isCleared) desk.tell({ t: 'invitation-clear' });
    desk.clock.moveWall(passed); // both ends compare this time
    phone.openRoute();
    phone.send('handshake', phone.startHandshake().message1);
    assert.equal(phone.frames.length, isAdmitted ? 1 : 0);
  });
}

test('a route with the id of another one replaces it, also when its phone is unknown', () => {
  const desk = Desk.connected();
  const [phone] = desk.openPhones(1) as [PlayedPhone];
  phone.openRoute();
  assert.deepEqual(endsOf(desk.posted()), [[phone.routeId, 'replaced']]);
  phone.shakeHands();
  phone.say(phone.messages.hello);
  assert.deepEqual(
    desk.posted().map(({ t }) => t),
    ['session.hello'],
  );
  // No pin has this installation id. The old route must end all the same, and the request sent
  // after it must reach no session.
  desk.link.events.routeOpen(phone.routeId, {
    type: 'relay.route.open',
    installationId: phone.routeId,
    mode: 'paired',
  });
  assert.deepEqual(endsOf(desk.posted()), [[phone.routeId, 'replaced']]);
  phone.say(phone.messages.request);
  assert.deepEqual(desk.posted(), []);
});

test('what main sends is checked, unless its session is over', () => {
  const desk = Desk.connected();
  const [phone] = desk.openPhones(1) as [PlayedPhone];
  const { routeId, sessionId } = phone;
  // Nothing at all, a bigint that JSON cannot write, a field too many and a result just above the
  // largest size. The size below it, 65,535, is accepted further down.
  const wrong = [undefined, 1n, { ...phone.messages.result(), extra: 1 }, phone.messages.result(65_536)];
  phone.tell(...wrong);
  assert.deepEqual(
    desk.posted(),
    wrong.flatMap(() => fault('invalid_message')),
  );
  const { accountId: unknown } = desk.config;
  const message = 'wrong too';
  // Neither message could be decoded, yet no fault follows: route and session are compared first,
  // and a message for a session that is over is dropped unread.
  desk.tell({ t: 'send', routeId, sessionId: `${sessionId.slice(1)}A`, message });
  desk.tell({ t: 'send', routeId: unknown, sessionId, message });
  phone.tell(phone.messages.result(65_535));
  assert.deepEqual([phone.heard().length, desk.posted()], [1, []]);
});

/** Together they fill the room that all routes share, and the last one waits for it. */
function crowdedDesk(): { desk: Desk; phones: PlayedPhone[]; first: PlayedPhone; waiting: PlayedPhone } {
  const desk = Desk.connected();
  const phones = desk.openPhones(6);
  // Six phones with three results each make 18 × 65,535 = 1,179,630 bytes, more than the 1,048,576
  // that the routes share. The first five phones take 983,025. One more result would bring that to
  // 1,048,560, and the six ready messages no longer fit beside it.
  for (const phone of phones) phone.tell(...Array(3).fill(phone.messages.result(65_535)));
  const [first, waiting] = [phones[0]!, phones[5]!];
  assert.equal(waiting.frames.length, 0);
  desk.posted();
  return { desk, phones, first, waiting };
}

test('a route that waits for the room of all goes on when another one ends', () => {
  const { desk, first, waiting } = crowdedDesk();
  desk.tell({ t: 'close-route', routeId: first.routeId });
  // Runs the timer of length zero that the closed route left behind, and with it the sending of
  // the others.
  desk.clock.pass(0);
  assert.equal(waiting.heard().length, 3);
});

test('an acknowledgement that found no room follows as soon as there is some', () => {
  const { desk, phones, first, waiting } = crowdedDesk();
  const readyBytes = JSON.stringify(first.messages.ready(10)).length + 16;
  // What remains after 15 full results and six ready messages. The next two sends use it up to the
  // last byte, so not even a small acknowledgement fits.
  const left = 1_048_576 - 15 * 65_535 - 6 * readyBytes;
  first.tell(first.messages.result(left - 30_000));
  phones[1]!.tell(first.messages.result(30_000));
  // Enough requests to make the desk owe the waiting phone an acknowledgement, which cannot be
  // sent yet.
  for (let count = 0; count < 4; count++) waiting.say(waiting.messages.request);
  assert.equal(waiting.frames.length, 0);
  desk.tell({ t: 'close-route', routeId: first.routeId });
  desk.clock.pass(0);
  const types = waiting.heard().map(({ type }) => type);
  assert.deepEqual(types, ['result', 'result', 'result', 'flow.ack']);
});

/**
 * Each of these ends all six routes in one go. The room that the first ones free must not let the
 * last one send in between.
 */
const commonEnds: { name: string; reason: string; end(desk: Desk): void }[] = [
  { name: 'connection', reason: 'relay_closed', end: (desk) => desk.link.events.closed(1006, 0) },
  { name: 'pairing', reason: 'closed_by_main', end: (desk) => desk.tell({ t: 'pins', pins: [] }) },
];
for (const { name, reason, end } of commonEnds) {
  test(`a route that waits for the room of all sends nothing when its own ${name} ends too`, () => {
    const { desk, phones, waiting } = crowdedDesk();
    end(desk);
    desk.clock.pass(0);
    assert.deepEqual(
      endsOf(desk.posted()),
      phones.map(({ routeId }) => [routeId, reason]),
    );
    assert.equal(waiting.frames.length, 0);
  });
}

test('a phone that opens more than eight routes loses the oldest ones, and the others keep theirs', () => {
  const desk = Desk.connected();
  const [phone, other] = desk.openPhones(2) as [PlayedPhone, PlayedPhone];
  const open = { type: 'relay.route.open', installationId: phone.installationId, mode: 'paired' } as const;
  const more = Array.from({ length: 9 }, () => randomUUID());
  for (const routeId of more) desk.link.events.routeOpen(routeId, open);
  // With the route it had, the phone opens ten in all. Eight may stay, so the two oldest go: its
  // first route and the first of the new ones.
  assert.deepEqual(endsOf(desk.posted()), [
    [phone.routeId, 'replaced'],
    [more[0], 'replaced'],
  ]);
  other.tell(other.messages.result());
  assert.equal(other.heard().length, 1);
});

test('a phone that acknowledges nothing, or too little, leaves its room to those who need it', () => {
  const { desk, phones, waiting } = crowdedDesk();
  const [slow, ...silent] = phones.slice(0, 5) as [PlayedPhone, ...PlayedPhone[]];
  const readyBytes = JSON.stringify(slow.messages.ready(10)).length + 16;
  // Both acknowledge only their ready message. For the slow phone that is progress, but it frees
  // hardly any room.
  for (const phone of [slow, waiting]) phone.say(phone.messages.ack(1, readyBytes));
  desk.clock.pass(60_000);
  // The first minute costs two of the silent phones their routes. The small acknowledgement spares
  // the slow one until the second minute.
  assert.deepEqual(
    endsOf(desk.posted()),
    silent.slice(0, 2).map(({ routeId }) => [routeId, 'timeout']),
  );
  assert.equal(waiting.heard().filter(({ type }) => type === 'result').length, 3);
  desk.clock.pass(60_000);
  assert.deepEqual(endsOf(desk.posted()), [[slow.routeId, 'timeout']]);
});

test('a phone that sleeps, or owes no acknowledgement yet, keeps its route while there is room', () => {
  const desk = Desk.connected();
  const [phone] = desk.openPhones(1) as [PlayedPhone];
  phone.tell(phone.messages.result());
  // Four hours without an acknowledgement end nothing, because no other route waits for the room.
  desk.clock.pass(4 * 3_600_000);
  assert.deepEqual(desk.posted(), []);
});

test('a broken socket that refuses a frame before it closes takes the other routes with it unsent', () => {
  const desk = Desk.connected();
  const writes: ((ok: boolean) => void)[] = [];
  const phones = desk.openPhones(6);
  // Holds back the outcome of each write, so the test decides when a frame counts as sent or
  // refused.
  desk.link.written = (done) => void writes.push(done);
  for (const phone of phones) phone.tell(...Array(3).fill(phone.messages.result(65_535)));
  desk.posted();
  // The refusal ends the first route and sets the timer for the others. The link closes before
  // that timer runs, so the sixth phone finds its route ended and never gets a frame.
  writes[0]!(false);
  desk.link.events.closed(1006, 0);
  for (const done of writes) done(false);
  desk.clock.pass(0);
  const reasons = endsOf(desk.posted()).map(([, reason]) => reason);
  assert.deepEqual(reasons, ['send_failed', ...Array(5).fill('relay_closed')]);
  assert.equal(phones[5]!.frames.length, 0);
});
