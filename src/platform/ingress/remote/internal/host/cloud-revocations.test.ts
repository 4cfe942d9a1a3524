/*
 * Checks how removals are sent to the cloud, with a played clock and an object of answers in place
 * of the store and the service. A grant is pending as long as it has a key in `answers`, and
 * `done` deletes that key, so the keys left over are what the cloud has not yet removed. `asked`
 * keeps the order of the requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { PlayedClock } from '../connector/testing-clock.ts';
import { CloudRevocations } from './cloud-revocations.ts';
import { ControlError } from './control-client.ts';

/** What awaits its removal in the cloud, by the grant, with the answers that the cloud gives. */
function createRevocations(answers: Record<string, (() => Promise<void>) | undefined>) {
  const clock = new PlayedClock();
  const asked: string[] = [];
  const credential = { installationId: 'desktop', credential: 'secret' };
  const state = { credential: credential as typeof credential | null };
  const revocations = new CloudRevocations({
    clock,
    // Read anew at each call, so a test adds a removal by adding a key.
    pending: () => Object.keys(answers).map((grantId) => ({ fingerprint: `phone of ${grantId}`, grantId })),
    credential: () => state.credential,
    revoke: (_credential, grantId) => {
      asked.push(grantId);
      return answers[grantId]!();
    },
    done: ({ grantId }) => delete answers[grantId],
  });
  const run = () => {
    revocations.run();
    // Waits one turn of the event loop, so that promises already settled have run their course
    // before the test looks.
    return setImmediate();
  };
  const pass = (ms: number) => {
    clock.pass(ms);
    return setImmediate();
  };
  return { revocations, answers, asked, clock, state, run, pass };
}

const works = async () => {};
const fails = (code: ControlError['code']) => () => Promise.reject(new ControlError(code));

test('a grant that is gone counts as removed, and one that the cloud keeps is tried again', async () => {
  const { answers, asked, run, pass } = createRevocations({ gone: fails('not_found'), kept: fails('unauthorized') });
  await run();
  assert.deepEqual(Object.keys(answers), ['kept']);
  answers.kept = works;
  // One millisecond short of the first wait. The two requests so far are the one for `gone`, which
  // did not end the round, and the one for `kept`.
  await pass(29_999);
  assert.equal(asked.length, 2);
  await pass(1);
  assert.deepEqual(answers, {});
});

test('the cloud is asked ever less often, but at least every ten minutes', async () => {
  const { asked, clock, run, pass } = createRevocations({ kept: fails('unavailable') });
  const start = clock.steadyMs();
  const askedAt: number[] = [];
  await run();
  while (askedAt.length < 7) {
    const before = asked.length;
    await pass(30_000);
    if (asked.length > before) askedAt.push((clock.steadyMs() - start) / 1_000);
  }
  // The waits are 30, 60, 120, 240 and 480 seconds, then 600 where doubling would give 960. The
  // request at 0 is missing from the list, as it was made before the loop began to note times.
  assert.deepEqual(askedAt, [30, 90, 210, 450, 930, 1_530, 2_130]);
});

test('a phone removed while others are worked on has its turn at once', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const { answers, asked, run } = createRevocations({ first: () => promise });
  await run();
  answers.second = works;
  await run();
  // The second `run` sends nothing itself. It leaves a mark, and the round under way reads the
  // pending grants again when it is done.
  assert.deepEqual(asked, ['first']);
  resolve();
  await setImmediate();
  assert.deepEqual(asked, ['first', 'second']);
  assert.deepEqual(answers, {});
});

test('nothing is sent after a stop until it runs again, and nothing without a credential', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const { revocations, answers, asked, state, run, pass } = createRevocations({
    first: () => promise,
    second: fails('unavailable'),
  });
  await run();
  revocations.stop();
  resolve();
  await setImmediate();
  // The request that was under way at the stop still counts as done, but `second` is not begun.
  assert.deepEqual(Object.keys(answers), ['second']);
  state.credential = null;
  await run();
  // Without a credential the round ends and sets no timer, so even the longest wait brings no
  // request.
  await pass(600_000);
  assert.deepEqual(asked, ['first']);

  state.credential = { installationId: 'desktop', credential: 'secret' };
  await run();
  // The failure of `second` has set a timer by now, and the stop has to cancel it.
  revocations.stop();
  await pass(600_000);
  assert.deepEqual(asked, ['first', 'second']);
  answers.second = works;
  await run();
  assert.deepEqual(answers, {});
});
