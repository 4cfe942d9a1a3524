/*
 * Plays pairings from the first code to the activated grant on a PairingDesk, which records what
 * was posted, logged and asked. A typical test invites, presents a candidate, answers the dialog
 * and confirms, then compares what the phone heard, the phase in view and the stored phones.
 * Tables of cases share one test body for frauds, interruptions, refusals and failures. Time moves
 * when a test moves it, either the wall clock alone or together with the timers. The last tests
 * kill the program after a growing number of steps and start again on the same database.
 */
import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { ConnectorToMain } from '../connector/port-contract.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';
import { activePhonePins, listPhones } from '../sqlite/paired-phones.ts';
import { ACCOUNT, DESKTOP, ENVIRONMENT } from '../sqlite/testing-phones.ts';
import { ControlError } from './control-client.ts';
import { PairingDesk, PlayedCloud } from './testing-pairing.ts';

type Candidate = Extract<ConnectorToMain, { t: 'pair.candidate' }>;

/**
 * Gives for example 'active pending': the phone is trusted here, but the cloud has not yet
 * activated its grant.
 */
const phonesOf = ({ db }: PairingDesk) =>
  listPhones(db, ENVIRONMENT).map(({ status, activation }) => `${status} ${activation}`);
const phaseOf = ({ pairing }: PairingDesk) => pairing.view()?.phase ?? null;

test('a phone that knows the secret and that the user approves is trusted, told, and then let in by the cloud', async () => {
  const desk = new PairingDesk();
  const qr = await desk.invite();
  const { invitationId } = qr;
  const expiresAt = desk.clock.wallMs() + 300_000;
  assert.partialDeepStrictEqual(qr, {
    accountId: ACCOUNT,
    desktopId: DESKTOP,
    expiresAt: new Date(expiresAt).toISOString(),
  });
  assert.equal(desk.pairing.view()!.qrSvgDataUrl, `image of ${JSON.stringify(qr)}`);

  const phone = await desk.present(qr);
  const { fingerprint } = desk.dialog!;
  assert.deepEqual(desk.pairing.view(), {
    ...{ phase: 'awaiting_approval', expiresAt: qr.expiresAt, qrSvgDataUrl: null, code: null },
    candidate: { fingerprint },
  });
  // A proven secret alone stores nothing; the row comes with the user's answer.
  assert.deepEqual(phonesOf(desk), []);
  await desk.answer(true);
  assert.deepEqual(phonesOf(desk), ['active pending']);
  // Nothing is asked of the cloud while the phone's route is still open.
  assert.equal(desk.cloud.activations, 0);
  await desk.confirm(phone);
  // The second confirmation must change nothing: one close-route and one activation are expected
  // below.
  await desk.confirm(phone);

  const pins = [{ phoneInstallationId: phone.routeInstallationId, publicKey: phone.phoneKey }];
  const { routeId, sessionId } = phone;
  const send = (type: string) => ({ t: 'send', routeId, sessionId, message: { v: 1, type } });
  // The order matters: the connector gets the phone's key before the phone hears of its approval,
  // and the route closes last.
  assert.deepEqual(desk.posted, [
    ...[{ t: 'invitation', invitationId, expiresAt }, { t: 'invitation-clear' }, send('pair.pending')],
    ...[{ t: 'pins', pins }, send('pair.approved'), { t: 'close-route', routeId }],
  ]);
  assert.deepEqual(phonesOf(desk), ['active activated']);
  assert.equal(desk.cloud.activations, 1);
  assert.equal(phaseOf(desk), 'approved');
  assert.deepEqual(desk.log, [
    'pairing: phone proved the code; waiting for approval',
    'pairing: approved and sent to the phone',
    'pairing: grant activated',
  ]);
});

/**
 * Each claim replaces one field of an honest candidate, so every case fails for its own reason.
 */
const frauds: { name: string; claim: Partial<Candidate> }[] = [
  { name: 'another secret', claim: { secret: toBase64Url(randomBytes(32)) } },
  { name: 'a secret that is too short', claim: { secret: 'AAAA' } },
  { name: 'another invitation', claim: { claimedInvitationId: randomUUID() } },
  { name: 'another phone than its own', claim: { claimedInstallationId: randomUUID() } },
];

for (const { name, claim } of frauds) {
  test(`a phone that claims ${name} is denied, and nobody pairs with this code`, async () => {
    const desk = new PairingDesk();
    const qr = await desk.invite();
    assert.deepEqual(desk.heard(await desk.present(qr, claim)), ['pair.rejected denied']);
    assert.equal(phaseOf(desk), 'ended');
    assert.equal(desk.dialog, null);
    // The failed proof has used up the code. Even honest claims come too late now, so a secret can
    // be guessed at no more than once per code.
    assert.deepEqual(desk.heard(await desk.present(qr)), ['pair.rejected superseded']);
  });
}

test('a code serves one phone, and only as long as it lasts', async () => {
  const desk = new PairingDesk();
  const qr = await desk.invite();
  const [other, invitationId] = [randomUUID(), qr.invitationId];
  // Naming an invitation that is not on show uses nothing up: the real one still works on the next
  // line.
  assert.deepEqual(desk.heard(await desk.present({ ...qr, invitationId: other })), ['pair.rejected expired']);
  await desk.present(qr);
  assert.deepEqual(desk.heard(await desk.present(qr)), ['pair.rejected superseded']);
  await desk.answer(true);
  assert.deepEqual(desk.heard(await desk.present(qr)), ['pair.rejected superseded']);
  assert.equal(phonesOf(desk).length, 1);

  const next = await desk.invite();
  assert.notEqual(next.invitationId, invitationId);
  desk.clock.moveWall(300_000); // as after a sleep, in which no timer runs
  // The timer has not fired, so the refusal comes from the comparison with the wall clock in
  // #consider, which also sets the phase.
  assert.deepEqual(desk.heard(await desk.present(next)), ['pair.rejected expired']);
  assert.equal(phaseOf(desk), 'expired');
});

interface Interruption {
  name: string;
  happens(desk: PairingDesk, phone: Candidate): unknown;
  /**
   * What the phone hears after 'pair.pending'.
   */
  told: string[];
  /**
   * Null where no invitation is left in view.
   */
  phase: string | null;
}

/**
 * The phone is told as long as it can be reached; with the phone or the connector gone, there is
 * nobody to tell.
 */
const interruptions: Interruption[] = [
  { name: 'the user cancels', happens: (it) => it.pairing.cancel(), told: ['pair.rejected denied'], phase: null },
  { name: 'all stops', happens: (it) => it.pairing.stop(), told: ['pair.rejected denied'], phase: null },
  { name: 'a new code is shown', happens: (it) => it.invite(), told: ['pair.rejected denied'], phase: 'waiting' },
  { name: 'the code expires', happens: (it) => it.pass(300_000), told: ['pair.rejected expired'], phase: 'expired' },
  {
    name: 'the code expires by a clock set back',
    happens(desk) {
      // When the 300,000 ms have passed, the wall clock still stands 3,600,000 ms before the
      // expiry, so the timer has to end the pairing.
      desk.clock.moveWall(-3_600_000);
      return desk.pass(300_000);
    },
    ...{ told: ['pair.rejected expired'], phase: 'expired' },
  },
  {
    name: 'the phone leaves',
    happens: ({ pairing }, { routeId, sessionId }) =>
      pairing.handle({ t: 'session.closed', routeId, sessionId, reason: 'relay_closed' }),
    ...{ told: [], phase: 'ended' },
  },
  { name: 'the connector ends', happens: (it) => it.pairing.connectorChanged(), told: [], phase: 'ended' },
];

for (const { name, happens, told, phase } of interruptions) {
  test(`no phone is approved after ${name} while the user is asked`, async () => {
    const desk = new PairingDesk();
    const phone = await desk.present(await desk.invite());
    const { signal, answer } = desk.dialog!;
    await happens(desk, phone);
    assert.ok(signal.aborted);
    // The user's yes comes after the question was settled, and #decide must drop it without a
    // further message.
    answer(true);
    await desk.pass(0);
    assert.deepEqual(desk.heard(phone), ['pair.pending', ...told]);
    assert.equal(phaseOf(desk), phase);
    assert.deepEqual(phonesOf(desk), []);
  });
}

const refusals: { name: string; refuse(desk: PairingDesk): unknown; told: string; phase: string }[] = [
  { name: 'is denied', refuse: (it) => it.answer(false), told: 'denied', phase: 'ended' },
  {
    name: 'is approved too late',
    refuse(desk) {
      // The timer does not run here, so #decide has to find the expiry itself.
      desk.clock.moveWall(300_000);
      return desk.answer(true);
    },
    ...{ told: 'expired', phase: 'expired' },
  },
  {
    name: 'is approved by a desktop that has lost its key',
    refuse(desk) {
      // The binding is read again when the approval is to be stored, so a loss since the
      // invitation counts.
      desk.binding = null;
      return desk.answer(true);
    },
    ...{ told: 'denied', phase: 'ended' },
  },
  {
    name: 'is approved while nothing can be stored',
    refuse(desk) {
      // SQLite then refuses to write, the commit throws, and the approval turns into a denial.
      desk.db.pragma('query_only = ON');
      return desk.answer(true);
    },
    ...{ told: 'denied', phase: 'ended' },
  },
];

for (const { name, refuse, told, phase } of refusals) {
  test(`a phone that ${name} hears so, and is not trusted`, async () => {
    const desk = new PairingDesk();
    const phone = await desk.present(await desk.invite());
    await refuse(desk);
    assert.deepEqual(desk.heard(phone), ['pair.pending', `pair.rejected ${told}`]);
    assert.equal(phaseOf(desk), phase);
    assert.deepEqual(activePhonePins(desk.db, ENVIRONMENT), []);
  });
}

const failures: { name: string; code: string; prepare(desk: PairingDesk): void }[] = [
  {
    name: 'a desktop without an account',
    code: 'unavailable',
    prepare(desk) {
      desk.binding = null;
    },
  },
  {
    name: 'a desktop that is offline',
    code: 'offline',
    prepare(desk) {
      desk.isOnline = false;
    },
  },
  {
    name: 'too many codes',
    code: 'rate_limited',
    prepare({ cloud }) {
      cloud.invite = () => Promise.reject(new ControlError('rate_limited'));
    },
  },
  {
    name: 'a service that is away',
    code: 'unavailable',
    prepare({ cloud }) {
      // Only 'rate_limited' keeps its own code; other errors of the service become 'unavailable'.
      cloud.invite = () => Promise.reject(new ControlError('unauthorized'));
    },
  },
  {
    name: 'an invitation that is over',
    code: 'unavailable',
    prepare({ cloud, clock }) {
      // An expiry equal to the present moment already counts as over.
      cloud.invite = async () => ({ invitationId: randomUUID(), expiresAt: clock.wallMs() });
    },
  },
];

for (const { name, code, prepare } of failures) {
  test(`no code is shown with ${name}`, async () => {
    const desk = new PairingDesk();
    prepare(desk);
    await assert.rejects(desk.pairing.start(), { name: 'PairingError', code });
    assert.equal(desk.pairing.view(), null);
    assert.deepEqual(desk.posted, []);
  });
}

test('a code that the user no longer waits for is not shown, nor is its failure', async () => {
  for (const comes of [true, false]) {
    const desk = new PairingDesk();
    const { invite } = desk.cloud;
    const { promise, resolve } = Promise.withResolvers<void>();
    // Holds the answer back until the user has cancelled, then lets it arrive or fail.
    desk.cloud.invite = () => promise.then(() => (comes ? invite() : Promise.reject(new ControlError('unavailable'))));
    const started = desk.pairing.start();
    desk.pairing.cancel();
    resolve();
    // start() must resolve in both cases; a late failure that it threw would fail the test here.
    await started;
    assert.equal(desk.pairing.view(), null);
    assert.deepEqual(desk.posted, []);
  }
});

test('an approved phone that says nothing more is let in after ten seconds', async () => {
  const desk = new PairingDesk();
  const { routeId } = await desk.present(await desk.invite());
  await desk.answer(true);
  await desk.pass(9_999);
  // One millisecond before the grace time ends, resuming must leave out the activation whose route
  // is still open.
  desk.pairing.resumeActivations();
  assert.equal(desk.cloud.activations, 0);
  await desk.pass(1);
  assert.deepEqual(desk.posted.at(-1), { t: 'close-route', routeId });
  assert.deepEqual(phonesOf(desk), ['active activated']);
});

test('what stops before the cloud was asked is asked for later', async () => {
  const desk = new PairingDesk();
  await desk.present(await desk.invite());
  await desk.answer(true);
  // The activation is taken away before the route closes, so nothing is scheduled however long the
  // test waits. The stored row stays pending for the next resume.
  desk.pairing.stop();
  await desk.pass(600_000);
  assert.equal(desk.cloud.activations, 0);
  desk.pairing.resumeActivations();
  await desk.pass(0);
  assert.deepEqual(phonesOf(desk), ['active activated']);
});

/** Pairs as far as the program lives, and gives what the phone heard. */
async function tryToPair(desk: PairingDesk, phone: Partial<Candidate>, isApproved: boolean): Promise<string[]> {
  // A desk killed during the invitation shows no code, and then the phone has heard nothing.
  const qr: PairingQr | null = await desk.invite().catch(() => null);
  if (!qr) return [];
  const candidate = await desk.present(qr, phone);
  await desk.answer(isApproved);
  const heard = desk.heard(candidate);
  if (heard.includes('pair.approved')) await desk.confirm(candidate);
  return heard;
}

for (const isApproved of [true, false]) {
  test(`a kill at any moment of a pairing that is ${isApproved ? 'approved' : 'denied'} leaves what the phone was told`, async () => {
    // Each round lets the program live one step longer, until a round gets through without a kill.
    // That last round checks the undisturbed pairing.
    for (let steps = 0, isWhole = false; !isWhole; steps++) {
      const cloud = new PlayedCloud();
      const phone = { routeInstallationId: randomUUID(), phoneKey: toBase64Url(randomBytes(32)) };
      const killed = new PairingDesk({ cloud, steps });
      const heard = await tryToPair(killed, phone, isApproved);
      isWhole = !killed.isKilled;

      // The restart: a new desk on the same database and cloud, with nothing kept in memory.
      const desk = new PairingDesk({ db: killed.db, cloud });
      desk.pairing.resumeActivations();
      await desk.pass(0);
      const isTrusted = phonesOf(desk).length === 1;
      // The opposite is not demanded: a kill between storing and telling may leave a trusted phone
      // that has heard nothing.
      if (heard.includes('pair.approved')) assert.deepEqual(phonesOf(desk), ['active activated'], `${steps} steps`);
      if (!isApproved) assert.equal(isTrusted, false, `${steps} steps`);
      assert.equal(cloud.grants.size, isTrusted ? 1 : 0);

      // With its old key or with a new one, the phone pairs again.
      if (steps % 2) phone.phoneKey = toBase64Url(randomBytes(32));
      assert.deepEqual(await tryToPair(desk, phone, true), ['pair.pending', 'pair.approved']);
      const pins = [{ phoneInstallationId: phone.routeInstallationId, publicKey: phone.phoneKey }];
      // One pin with the latest key: pairing again replaces the phone's entry instead of adding
      // another.
      assert.deepEqual(activePhonePins(desk.db, ENVIRONMENT), pins);
      // The grant must follow the new pairing and not keep the fingerprint of the interrupted one.
      assert.equal(cloud.grants.get(phone.routeInstallationId)?.fingerprint, desk.dialog!.fingerprint);
    }
  });
}
