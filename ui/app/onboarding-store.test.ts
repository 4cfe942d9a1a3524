/*
 * Runs the onboarding store against a fake `platform` global that records each watch and answers
 * calls by the `isReachable` flag. The tests share that flag and the one store of the module, so
 * each sets the flag before the calls that depend on it.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { OnboardingStore, onboardingActions, startOnboarding } from './onboarding-store.ts';

const watches: { name: string; end(reason: string): void }[] = [];
let isReachable = false;
Object.assign(globalThis, {
  platform: {
    watch: (name: string, _args: object, _onEvent: unknown, end: (reason: string) => void) =>
      watches.push({ name, end }),
    call: async () => (isReachable ? { ok: true, result: { codeMinutes: 5 } } : { ok: false, code: 'unavailable' }),
  },
});
after(() => Reflect.deleteProperty(globalThis, 'platform'));

test('a start opens only the streams that are not open, and reads the configuration until it has it', async () => {
  // The start does not return the promise of its configuration call, so the test lets one turn of
  // the event loop pass for it to finish.
  const settle = () => new Promise(setImmediate);
  isReachable = false;
  startOnboarding();
  startOnboarding();
  assert.deepEqual(
    watches.map(({ name }) => name),
    ['onboarding.status', 'zivraAccount.signInState'],
  );
  await settle();
  assert.equal(OnboardingStore.getState().config, null);

  // Ending one watch frees its name alone, so the next start opens one stream, not two.
  watches[0]!.end('closed');
  isReachable = true;
  startOnboarding();
  assert.deepEqual(
    watches.slice(2).map(({ name }) => name),
    ['onboarding.status'],
  );
  await settle();
  assert.deepEqual(OnboardingStore.getState().config, { codeMinutes: 5 });
});

test('a sign-in that cannot be cancelled stays', async () => {
  const signIn = { pending: 'email', email: 'ada@example.com', error: null } as const;
  OnboardingStore.setState({ signIn });
  isReachable = false;
  await assert.rejects(onboardingActions.cancelSignIn());
  // Comparing the reference shows that the refused call did not write to the store.
  assert.equal(OnboardingStore.getState().signIn, signIn);
  isReachable = true;
  await onboardingActions.cancelSignIn();
  assert.equal(OnboardingStore.getState().signIn.email, null);
});
