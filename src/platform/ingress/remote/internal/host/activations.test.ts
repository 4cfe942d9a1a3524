/*
 * Takes phones through whole pairings on a played desk and follows the activation that comes after
 * the approval: which errors end it, how the waits grow, and what a stop or a new pairing does to
 * a request under way. `beforeGrant` delays or fails the cloud's answer, `desk.pass` moves time,
 * and the stored `activation` shows how it ended.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listPhones } from '../sqlite/paired-phones.ts';
import { ENVIRONMENT } from '../sqlite/testing-phones.ts';
import { ControlError } from './control-client.ts';
import { PairingDesk, PlayedCloud } from './testing-pairing.ts';

const activationOf = ({ db }: PairingDesk) => listPhones(db, ENVIRONMENT).map((it) => it.activation);

/** Pairs a phone, whose activation begins with it. */
async function pair(desk: PairingDesk, phone: { routeInstallationId?: string } = {}) {
  const candidate = await desk.present(await desk.invite(), phone);
  await desk.answer(true);
  await desk.confirm(candidate);
  return candidate;
}

/**
 * The codes that are final here mirror `FINAL` in activations.ts. The `TypeError` stands for
 * errors that are no `ControlError`: they are logged as `error`, so their text stays out of the
 * log.
 */
const failures = [
  { error: new ControlError('conflict'), isFinal: true },
  { error: new ControlError('not_found'), isFinal: true },
  { error: new ControlError('invalid_request'), isFinal: true },
  { error: new ControlError('unauthorized'), isFinal: false },
  { error: new ControlError('rate_limited'), isFinal: false },
  { error: new ControlError('unavailable'), isFinal: false },
  { error: new ControlError('invalid_response'), isFinal: false },
  { error: new TypeError('secret'), isFinal: false },
];

for (const { error, isFinal } of failures) {
  const code = error instanceof ControlError ? error.code : 'error';
  test(`an activation that fails with ${code} is ${isFinal ? 'given up' : 'tried again'}`, async () => {
    const desk = new PairingDesk();
    desk.cloud.beforeGrant = () => Promise.reject(error);
    await pair(desk);
    assert.equal(desk.log.at(-1), `pairing: activation failed (code=${code}, attempt=0, final=${isFinal})`);
    assert.deepEqual(activationOf(desk), [isFinal ? 'expired' : 'pending']);
    desk.cloud.beforeGrant = async () => {};
    // As long as the first wait. One that was given up stays `expired` although the cloud would
    // now agree, because no timer was set for it.
    await desk.pass(5_000);
    assert.deepEqual(activationOf(desk), [isFinal ? 'expired' : 'activated']);
  });
}

test('a service that is away is asked ever less often, but at least every five minutes', async () => {
  const desk = new PairingDesk();
  const start = desk.clock.steadyMs();
  const askedAt: number[] = [];
  desk.cloud.beforeGrant = () => {
    askedAt.push((desk.clock.steadyMs() - start) / 1_000);
    return Promise.reject(new ControlError('unavailable'));
  };
  await pair(desk);
  while (askedAt.length < 9) await desk.pass(5_000);
  // The waits are 5, 10, 20, 40, 80 and 160 seconds. The next would be 320 and is cut to 300, as
  // are all after it.
  assert.deepEqual(askedAt, [0, 5, 15, 35, 75, 155, 315, 615, 915]);
});

test('what was asked before a stop counts no longer, and is asked again', async () => {
  const cloud = new PlayedCloud();
  const desk = new PairingDesk({ cloud });
  const { promise, resolve } = Promise.withResolvers<void>();
  cloud.beforeGrant = () => promise;
  await pair(desk);
  desk.pairing.stop();
  // The cloud agrees only after the stop. The attempt is no longer in the map by then, so its
  // grant is not stored.
  resolve();
  await desk.pass(0);
  assert.deepEqual(activationOf(desk), ['pending']);
  desk.pairing.resumeActivations();
  // The second call finds the attempt of the first and starts nothing, which is why the cloud
  // counts two requests and not three.
  desk.pairing.resumeActivations();
  await desk.pass(0);
  assert.deepEqual(activationOf(desk), ['activated']);
  assert.equal(cloud.activations, 2);
});

test('a phone that pairs again is activated for its newest key alone', async () => {
  const desk = new PairingDesk();
  const { promise, reject } = Promise.withResolvers<void>();
  desk.cloud.beforeGrant = () => promise;
  const { routeInstallationId } = await pair(desk);
  desk.cloud.beforeGrant = async () => {};
  await pair(desk, { routeInstallationId });
  // The older request fails once the newer pairing has replaced it. It must not be tried again,
  // and ten minutes would be enough to show a retry.
  reject(new ControlError('unavailable'));
  await desk.pass(600_000);
  assert.deepEqual(activationOf(desk), ['activated']);
  assert.equal(desk.cloud.activations, 2);
});
