/*
 * Runs the installed module in test mode and steers a made-up provider through the
 * `test:account_*` channels. Each test starts with a fresh context, access control and service,
 * and scripts an outcome before it signs in. The assertions then compare what the service reports
 * with what access control shows.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import type { AccountsState } from '../../../shared/platform-contracts/accounts.ts';
import type { AccessService } from '../../access/index.ts';
import { createTestAccess } from '../../access/testing.ts';
import { createTestContext, type TestContext } from '../../context/testing.ts';
import type { Accounts } from './accounts.ts';
import { install } from './install.ts';

/**
 * Stands in for the settings, the sealer and the browser, so touching one of them fails the test.
 */
const forbidden = () => assert.fail('test mode reaches nothing outside');

let ctx: TestContext;
let access: AccessService;
let service: Accounts;
let close: () => void;
beforeEach(() => {
  const test = createTestAccess({ connectors: [], apps: [], connections: [] });
  access = test.access;
  const settings = { get: forbidden, set: forbidden, delete: forbidden };
  ctx = createTestContext('accounts', { db: () => test.db, settings, isTestMode: true });
  const sealer = { available: forbidden, seal: forbidden, open: forbidden };
  ({ service, close } = install(ctx, { access, sealer, openExternal: forbidden }));
});
afterEach(() => close());

/**
 * Being async, it turns a throw from the driver into a rejection, which `assert.rejects` needs.
 */
const drive = async (channel: string, value?: unknown) => ctx.drive(`test:account_${channel}`, value);
const script = (outcome: string, subject = 'ann') =>
  drive('script', { outcome, subject, label: `Label of ${subject}` });
const states = () => service.list().accounts.map((it) => it.state);

/** Starts a sign-in and waits for its end. */
async function signIn(): Promise<AccountsState['signIn']> {
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  // Listens before the start, so that an end which comes at once is not missed.
  const stop = service.onChange(() => {
    if (service.signInStatus().signIn?.state !== 'waiting') resolve();
  });
  service.signInStart('example-accounts');
  await ended;
  stop();
  return service.signInStatus().signIn;
}

test('the driver decides how the sign-ins of a made-up provider end', async () => {
  // No script has run yet, and the provider is registered by the first valid one.
  assert.throws(() => service.signInStart('example-accounts'), { userMessage: 'Account provider is unavailable' });
  await assert.rejects(script('success', ' '), /Invalid test account script/);
  await script('failure');
  assert.equal((await signIn())?.message, 'Sign-in was refused');
  await script('success');
  const first = await signIn();
  assert.equal(first?.state, 'connected');
  assert.equal((await signIn())?.accountId, first?.accountId, 'one person has one account');
  assert.deepEqual(
    access.connections().map((it) => [it.connectorId, it.account]),
    [
      ['example-mail', 'Label of ann'],
      ['example-docs', 'Label of ann'],
    ],
  );
  assert.equal(access.check('test-account-reader', `example-mail:${first!.accountId}`, 'example-mail.read'), 'ask');
});

test('a sign-in that waits ends by the driver or by a cancellation', async () => {
  await script('wait');
  await assert.rejects(drive('complete'), /No test sign-in is waiting/);
  // Not awaited yet: the function runs up to its first `await` at once, so the sign-in has already
  // started when the driver completes it.
  const ended = signIn();
  await drive('complete');
  assert.equal((await ended)?.state, 'connected');

  const canceled = signIn();
  service.signInCancel(service.signInStatus().signIn!.sessionId);
  assert.equal((await canceled)?.state, 'canceled');
  await assert.rejects(drive('complete'), /No test sign-in is waiting/);
});

test('an account can expire, lose its provider and be reset', async () => {
  await script('success');
  const { accountId } = (await signIn())!;
  await assert.rejects(drive('expire', 'unknown'), /Unknown test account/);
  await drive('expire', accountId);
  assert.deepEqual(states(), ['reconnect']);
  const token = () => service.accessToken('example-accounts', accountId!, () => true);
  await assert.rejects(token(), { userMessage: 'Reconnect this account' });
  // The script still says success for the same subject, so this renews the existing account and
  // the old id works again below.
  await signIn();
  assert.equal(await token(), 'isolated-test-access');

  await drive('remove_provider');
  assert.deepEqual(states(), ['unavailable']);
  // The script brings the provider back, and the stored account is connected again without a new
  // sign-in.
  await script('success');
  assert.deepEqual(states(), ['connected']);

  await ctx.reset();
  const { providers, accounts, signIn: last } = service.state();
  // `clear()` alone would keep the providers; their absence shows that the test control was reset
  // as well.
  assert.deepEqual([providers, accounts, last], [[], [], null]);
  assert.equal(access.available('test-account-reader'), false);
});
