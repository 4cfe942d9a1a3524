/*
 * Tests the installed module through its registry entries, as the user interface would use it.
 * `installModule` sets the context that `call` reads, so it has to run first in each test.
 * Settings are new for each test but shared by all installs within it, so a second install finds
 * what the first one stored.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import { createTestContext, type TestContext } from '../../context/testing.ts';
import { diskState, type ScopedSettings } from '../../db/index.ts';
import { createTestSettings } from '../../db/testing.ts';
import type { EntryCaller } from '../../registry/index.ts';
import { install, type ZivraAccountConfig } from './install.ts';
import { TEST_SESSION } from './testing/test-mode.ts';

const UI: EntryCaller = { kind: 'ui', appId: null };
const onboarding = { codeMinutes: 60, supportEmail: 's@a.test', termsUrl: 'terms', privacyUrl: 'privacy' };
const SEEDED = { signedIn: true, email: TEST_SESSION.email, done: true };
const SIGNED_OUT = { signedIn: false, email: null, done: false };

let settings: ScopedSettings;
let ctx: TestContext<ZivraAccountConfig>;
let shownCode: string | null;

/**
 * Outside test mode the issuer always rejects, so whatever needs the service fails without a
 * network. The code that test mode would show to the user lands in `shownCode`.
 */
function installModule(isTestMode: boolean) {
  const config = { issuer: () => Promise.reject(new Error('unreachable')), onboarding };
  ctx = createTestContext('zivra-account', { config, settings, isTestMode });
  return install(ctx, { secrets: createMemoryShell().secrets, showTestCode: (code) => (shownCode = code) });
}

async function call(name: string, args: object = {}, caller = UI): Promise<unknown> {
  const entry = ctx.entries.platform.get(name)!;
  if (entry.kind === 'read') return entry.read(args, caller);
  if (entry.kind === 'mutate') return entry.run(args, caller, 'request');
  // A stream is opened for its initial value alone and closed at once, so that no listener stays
  // behind.
  const { initial, close } = entry.open(args, caller, () => {});
  close();
  return initial;
}

beforeEach(() => {
  settings = createTestSettings('zivra-account');
  shownCode = null;
});

test('the entries serve the user interface alone, and say no more than that they failed', async () => {
  installModule(false);
  const entries = ctx.entries.platform.list();
  assert.equal(entries.length, 8);
  // The arguments are empty even for entries that need an address or a code, and the answer is
  // still `unauthorized`.
  for (const { name } of entries) {
    await assert.rejects(call(name, {}, { kind: 'ui', appId: 'chat' }), { code: 'unauthorized' });
  }
  // Nobody is signed in, so the service throws an error with a message; the undefined
  // `userMessage` shows that it is not passed on.
  await assert.rejects(call('onboarding.complete'), { code: 'unavailable', userMessage: undefined });
  assert.deepEqual(await call('onboarding.config'), onboarding);
  // A failed send does not reject the command: the service catches it and puts it in the state.
  // The issuer's plain `Error` has no code of its own, hence the fallback `send_failed`.
  assert.partialDeepStrictEqual(await call('zivraAccount.startEmailSignIn', { email: 'a@b.test' }), {
    error: 'send_failed',
  });
});

test('the user hears that a full disk keeps them in the first screens', async () => {
  installModule(true);
  // Replaced only after the install, because test mode itself writes its seeded account to the
  // settings.
  settings.set = () => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  };
  // Compared with its earlier value instead of a fixed number, since this state does not belong to
  // the settings of one test.
  const { lost } = diskState();
  await assert.rejects(call('onboarding.complete'), { code: 'unavailable' });
  assert.equal(diskState().lost, lost + 1);
});

test('every change reaches both streams', async () => {
  installModule(true);
  const seen: unknown[] = [];
  for (const name of ['onboarding.status', 'zivraAccount.signInState']) {
    const entry = ctx.entries.platform.get(name)!;
    assert.ok(entry.kind === 'subscribe');
    entry.open({}, UI, (value) => seen.push(value));
  }
  assert.deepEqual(await call('zivraAccount.signOut'), {});
  // The service resets itself before `signOut` returns and emits once for it, so each stream has
  // exactly one value by now.
  assert.deepEqual(seen, [SIGNED_OUT, { pending: null, email: null, error: null }]);
});

test('test mode starts signed in, shows the one code that it knows, and comes back to that with every reset', async () => {
  installModule(true);
  assert.deepEqual(await call('onboarding.status'), SEEDED);

  ctx.drive('test:onboarding_reset');
  assert.deepEqual(await call('onboarding.status'), SIGNED_OUT);
  const waiting = { pending: 'email', email: 'a@b.test', error: null };
  assert.deepEqual(await call('zivraAccount.startEmailSignIn', { email: 'a@b.test' }), waiting);
  // A wrong code leaves the attempt pending and only adds the error, so the right code can still
  // follow.
  assert.deepEqual(await call('zivraAccount.verifyCode', { code: '000000' }), { ...waiting, error: 'invalid_code' });
  await call('zivraAccount.verifyCode', { code: shownCode });
  // Signing in does not end the first screens: `done` stays false until `onboarding.complete`
  // runs.
  assert.deepEqual(await call('onboarding.status'), { ...SIGNED_OUT, signedIn: true, email: 'a@b.test' });

  // The driven reset above ends signed out, whereas this one ends with the seeded account again.
  await ctx.reset();
  assert.deepEqual(await call('onboarding.status'), SEEDED);
  installModule(false); // the real store opens nothing that test mode has sealed
  assert.equal(((await call('onboarding.status')) as typeof SEEDED).signedIn, false);
});
