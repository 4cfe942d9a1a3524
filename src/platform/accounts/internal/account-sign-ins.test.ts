/*
 * Takes AccountSignIns through success, failure, interruption and timeout with a broker, provider
 * and account store made up in memory, so no browser or network takes part. Three promises,
 * renewed before each test, hold a sign-in at a chosen point: `browser` delivers the code,
 * `exchange` delivers the person, and `exchanging` tells a test that the exchange has begun and
 * hands over its abort signal. Tests settle them and read the end through `outcome()`, while
 * `stored` and `heard` record what was connected and which states were announced.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { EntryError } from '../../registry/index.ts';
import { AccountSignIns } from './account-sign-ins.ts';
import type { AuthorizationCode, ProviderAdapter, SignedInAs } from './provider.ts';

const CODE: AuthorizationCode = { code: 'code', codeVerifier: 'verifier', redirectUri: 'http://127.0.0.1/' };
const ANN: SignedInAs = { subject: '1', label: 'ann', credentials: { accessToken: 'a', expiresAt: null, scopes: [] } };
const UNFINISHED = { state: 'failed', accountId: null, message: 'Sign-in could not finish. Try again.' };
const STOPPED = { state: 'canceled', accountId: null, message: 'Sign-in was stopped' };

let browser: PromiseWithResolvers<AuthorizationCode>;
let exchange: PromiseWithResolvers<SignedInAs>;
let exchanging: PromiseWithResolvers<AbortSignal>;
let providers: Map<string, ProviderAdapter>;
let stored: string[];
let heard: (string | undefined)[];
let signIns: AccountSignIns;

beforeEach(() => {
  browser = Promise.withResolvers();
  exchange = Promise.withResolvers();
  exchanging = Promise.withResolvers();
  providers = new Map([adapter('example'), adapter('other')].map((it) => [it.id, it]));
  stored = [];
  heard = [];
  signIns = start();
});
afterEach(() => signIns.close());

function adapter(id: string): ProviderAdapter {
  const authorization = {
    endpoint: '',
    clientId: '',
    scopes: [],
    exchange(code: AuthorizationCode, signal: AbortSignal) {
      // Strict equality on an object compares identity, so the code must arrive as the very object
      // the broker gave.
      assert.equal(code, CODE);
      exchanging.resolve(signal);
      return exchange.promise;
    },
  };
  return { id, connectors: [], authorization, refresh: () => assert.fail() };
}

function start(limitMs?: number): AccountSignIns {
  return new AccountSignIns({
    broker: {
      authorize(_config, signal) {
        // Reads `browser` when the abort comes, so a test may swap the variable only after
        // cancelling the sign-in that used the old one.
        signal.addEventListener('abort', () => browser.reject(new EntryError('unavailable')));
        return browser.promise;
      },
    },
    // Works during `close()` too, because that cancels a waiting sign-in before `status()` begins
    // to refuse.
    changed: () => heard.push(signIns.status().signIn?.state),
    provider(id) {
      const found = providers.get(id);
      if (!found) throw new EntryError('unavailable', 'Account provider is unavailable');
      return found;
    },
    http: () => ({ request: () => assert.fail() }),
    connect(_providerId, subject, label) {
      if (label === '') throw new EntryError('invalid_args', 'Invalid account identity');
      stored.push(subject);
      return { id: `account-${subject}` };
    },
    ...(limitMs !== undefined && { limitMs }),
  });
}

/** How the sign-in ended, once all that was under way has settled. */
async function outcome() {
  // Callbacks of settled promises run before the next immediate, so one turn lets the sign-in
  // finish.
  await setImmediate();
  const { signIn } = signIns.status();
  // Leaves out the random session id; after a reset there is no sign-in and this gives null.
  return signIn && { state: signIn.state, accountId: signIn.accountId, message: signIn.message };
}

test('a sign-in stores the account of whoever consented', async () => {
  const { sessionId } = signIns.start('example');
  const waiting = { sessionId, providerId: 'example', state: 'waiting', accountId: null, message: null };
  assert.deepEqual(signIns.status(), { signIn: waiting });
  assert.throws(() => signIns.start('other'), { userMessage: 'A sign-in is already waiting' });
  browser.resolve(CODE);
  exchange.resolve(ANN);
  assert.deepEqual(await outcome(), { state: 'connected', accountId: 'account-1', message: null });
  assert.deepEqual([stored, heard], [['1'], ['waiting', 'connected']]);
  // A sign-in that has ended no longer blocks the next, even for another provider.
  signIns.start('other');
  assert.equal(signIns.status().signIn?.state, 'waiting');
});

const failures: { name: string; fail(): void; message?: string }[] = [
  {
    name: 'the user refuses',
    fail: () => browser.reject(new EntryError('denied', 'x')),
    message: 'Sign-in was refused',
  },
  { name: 'the browser does not open', fail: () => browser.reject(new EntryError('unavailable', 'x')) },
  { name: 'the exchange fails', fail: () => exchange.reject(new Error('token=secret')) },
  { name: 'the account has no name', fail: () => exchange.resolve({ ...ANN, label: '' }) },
];

for (const { name, fail, message = UNFINISHED.message } of failures) {
  test(`a sign-in fails when ${name}`, async () => {
    signIns.start('example');
    // Failing comes first: a rejected `browser` ignores the code that follows, while for a failing
    // exchange that code is what leads to it.
    fail();
    browser.resolve(CODE);
    assert.deepEqual(await outcome(), { ...UNFINISHED, message });
    assert.deepEqual(stored, []);
  });
}

/**
 * A new registration has the same id but another adapter object. Nobody cancels there, so the
 * identity check after the exchange ends the sign-in as failed, not canceled.
 */
const interruptions: { name: string; interrupt(sessionId: string): void; end: object | null }[] = [
  { name: 'a cancellation', interrupt: (id) => signIns.cancel(id), end: STOPPED },
  { name: 'the removal of its provider', interrupt: () => signIns.cancel(undefined, 'example'), end: STOPPED },
  { name: 'a reset', interrupt: () => signIns.reset(), end: null },
  { name: 'a new registration', interrupt: () => providers.set('example', adapter('example')), end: UNFINISHED },
];

for (const { name, interrupt, end } of interruptions) {
  test(`${name} during the exchange wins over its late result`, async () => {
    const { sessionId } = signIns.start('example');
    browser.resolve(CODE);
    // Makes the interruption fall after the first validity check and before the second, the one
    // that guards storing.
    await exchanging.promise;
    interrupt(sessionId);
    exchange.resolve(ANN);
    assert.deepEqual(await outcome(), end);
    assert.deepEqual(stored, []);
  });
}

test('only a matching cancellation stops a sign-in', async () => {
  const old = signIns.start('example');
  signIns.cancel();
  // The cancellation rejected the old promise, which would make the second sign-in fail at once.
  browser = Promise.withResolvers();
  signIns.start('example');
  signIns.cancel(old.sessionId);
  signIns.cancel(undefined, 'other');
  assert.equal((await outcome())?.state, 'waiting');
});

test('a provider that never answers is given up', async () => {
  signIns = start(20);
  signIns.start('example');
  browser.resolve(CODE);
  const signal = await exchanging.promise;
  // The exchange never settles here; only the timer of 20 ms ends it, by aborting the signal.
  await new Promise((resolve) => signal.addEventListener('abort', resolve));
  assert.deepEqual(await outcome(), UNFINISHED);
});

test('nothing starts without a provider that can, or after the end', () => {
  providers.set('silent', { ...adapter('silent'), authorization: undefined } as unknown as ProviderAdapter);
  assert.throws(() => signIns.start('silent'), { userMessage: 'This provider has no browser sign-in' });
  assert.throws(() => signIns.start('gone'), { userMessage: 'Account provider is unavailable' });
  signIns.close();
  assert.throws(() => signIns.start('example'), { userMessage: 'Account sign-in is closed' });
});
