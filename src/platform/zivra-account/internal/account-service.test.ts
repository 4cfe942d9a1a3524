import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import type { ScopedSettings } from '../../db/index.ts';
import { createTestSettings } from '../../db/testing.ts';
import type { Logger } from '../../logging/index.ts';
import { ZivraAccountService } from './account-service.ts';
import { AccountStore } from './account-store.ts';
import { AccountError, type AccountTokens } from './issuer-client.ts';

const MAIL = 'a@b.test';
const TOKENS: AccountTokens = {
  accessToken: 'access-secret',
  refreshToken: 'refresh-secret',
  accountId: '3f2b8a54-9c1d-4e7f-8a6b-1c2d3e4f5a6b',
  email: MAIL,
  expiresAt: 1_000_000,
};
const SIGNED_OUT = { signedIn: false, email: null, done: false };
const WAITING = { pending: 'email', email: MAIL, error: null };
const IDLE = { pending: null, email: null, error: null };

type Waiting<Value> = PromiseWithResolvers<Value> & { email: string; isCancelled: boolean };

const secrets = createMemoryShell().secrets;
let settings: ScopedSettings;
let warnings: string[];
let changes: number;
let calls: string[];
/** The started sign-ins, each to be answered by its link. */
let links: Waiting<AccountTokens>[];
/** Runs while the service is asked, so that a test can let something else happen meanwhile. */
let duringStart: () => unknown;
let duringVerify: () => unknown;
let service: ZivraAccountService;

beforeEach(() => {
  secrets.state = 'available';
  settings = createTestSettings('zivra-account');
  warnings = [];
  calls = [];
  links = [];
  duringStart = duringVerify = () => {};
  service = startProgram();
});

function startProgram(): ZivraAccountService {
  const issuer = {
    async startEmail(email: string) {
      await duringStart();
      const link: Waiting<AccountTokens> = { ...Promise.withResolvers<AccountTokens>(), email, isCancelled: false };
      link.promise.catch(() => {});
      links.push(link);
      const cancel = () => {
        link.isCancelled = true;
        link.reject(new AccountError('cancelled'));
      };
      return { session: link.promise, cancel };
    },
    async verifyCode(email: string, code: string) {
      await duringVerify();
      if (code !== '123456') throw new AccountError('invalid_code');
      return { ...TOKENS, email };
    },
    async refresh(refreshToken: string) {
      calls.push(`refresh ${refreshToken}`);
      return { ...TOKENS, accessToken: 'fresh' };
    },
    async signOut(accessToken: string) {
      calls.push(`sign out ${accessToken}`);
    },
  };
  const log = { warn: (text: string) => warnings.push(text) } as unknown as Logger;
  const started = new ZivraAccountService(issuer, new AccountStore(settings, secrets, 'linux'), log, () => 0);
  changes = 0;
  started.listen(() => {
    changes += 1;
  });
  return started;
}

const linkEnds = () => new Promise(setImmediate);

async function signIn(): Promise<void> {
  await service.startEmailSignIn(MAIL);
  assert.deepEqual(await service.verifyCode('123456'), IDLE);
}

test('a code signs in, for the next run too, and a wrong one may be followed by the right one', async () => {
  assert.deepEqual(service.status(), SIGNED_OUT);
  assert.deepEqual(await service.startEmailSignIn(` ${MAIL} `), WAITING);
  assert.deepEqual(await service.verifyCode('000000'), { ...WAITING, error: 'invalid_code' });
  assert.deepEqual(await service.verifyCode('123456'), IDLE);
  assert.equal(changes, 3);
  assert.equal(links[0]!.isCancelled, true, 'nobody listens for the link any more');
  assert.deepEqual(service.complete(), { signedIn: true, email: MAIL, done: true });
  assert.deepEqual(startProgram().status(), { signedIn: true, email: MAIL, done: true });

  const row = settings.get('zivra-account.session')!;
  const stored = { v: 1, accountId: TOKENS.accountId, email: MAIL, refreshToken: TOKENS.refreshToken };
  assert.equal(secrets.decrypt(Buffer.from(row, 'base64')), JSON.stringify(stored));
  assert.ok(!Buffer.from(row, 'base64').includes('refresh-secret'));
});

test('a link signs in, with the typed address when the service names none', async () => {
  await service.startEmailSignIn(MAIL);
  links[0]!.resolve({ ...TOKENS, email: null });
  await linkEnds();
  assert.deepEqual([service.signInState(), service.status().email], [IDLE, MAIL]);
});

test('the first of code and link wins', async () => {
  await service.startEmailSignIn(MAIL);
  duringVerify = async () => {
    links[0]!.resolve({ ...TOKENS, email: 'link@b.test' });
    await linkEnds();
  };
  await service.verifyCode('123456');
  assert.equal(service.status().email, 'link@b.test');
  assert.deepEqual(await service.verifyCode('123456'), { ...IDLE, error: 'timeout' });
});

const linkFailures = [
  { name: 'that nobody visits', error: new AccountError('timeout'), code: 'timeout' },
  { name: 'that fails in an unknown way', error: new Error('any'), code: 'callback_failed' },
];

for (const { name, error, code } of linkFailures) {
  test(`a link ${name} ends the sign-in`, async () => {
    await service.startEmailSignIn(MAIL);
    links[0]!.reject(error);
    await linkEnds();
    assert.deepEqual(service.signInState(), { ...IDLE, error: code });
  });
}

test('a start that fails says why', async () => {
  assert.deepEqual(await service.startEmailSignIn('nobody'), { ...IDLE, error: 'invalid_email' });
  duringStart = () => Promise.reject(new Error('any'));
  assert.deepEqual(await service.startEmailSignIn(MAIL), { ...IDLE, error: 'send_failed' });
});

test('asked for again, the old code works until the new one is on its way', async () => {
  await service.startEmailSignIn(MAIL);
  duringStart = () => {
    assert.deepEqual([links[0]!.isCancelled, service.signInState()], [false, WAITING]);
    throw new AccountError('send_failed');
  };
  assert.deepEqual(await service.startEmailSignIn(MAIL), { ...WAITING, error: 'send_failed' });
  assert.equal(links[0]!.isCancelled, false);

  duringStart = async () => {
    links[0]!.reject(new AccountError('timeout'));
    await linkEnds();
  };
  assert.deepEqual(await service.startEmailSignIn(MAIL), WAITING);

  duringStart = () => service.verifyCode('123456');
  assert.deepEqual(await service.startEmailSignIn(MAIL), IDLE);
  assert.deepEqual([service.status().signedIn, links[2]!.isCancelled], [true, true]);
});

test('another address ends the old sign-in at once', async () => {
  await service.startEmailSignIn(MAIL);
  duringStart = () => assert.equal(links[0]!.isCancelled, true);
  assert.deepEqual(await service.startEmailSignIn('c@d.test'), { ...WAITING, email: 'c@d.test' });
});

for (const end of ['cancelSignIn', 'reset', 'close'] as const) {
  test(`a start that returns after ${end} is dropped`, async () => {
    duringStart = () => service[end]();
    assert.deepEqual(await service.startEmailSignIn(MAIL), IDLE);
    assert.equal(links[0]!.isCancelled, true);
  });
}

test('without a refresh token nobody is signed in', async () => {
  await service.startEmailSignIn(MAIL);
  links[0]!.resolve({ ...TOKENS, refreshToken: null });
  await linkEnds();
  assert.deepEqual([service.signInState(), service.status()], [{ ...IDLE, error: 'exchange_failed' }, SIGNED_OUT]);
});

test('signing out forgets everything here and tells the service', async () => {
  await signIn();
  service.complete();
  const atService = service.signOut();
  assert.deepEqual(service.status(), SIGNED_OUT);
  assert.throws(() => service.complete());
  await atService;
  assert.deepEqual(calls, ['sign out access-secret']);

  await signIn();
  service = startProgram(); // the access token lives in memory only
  await service.signOut();
  assert.deepEqual(calls.slice(1), ['refresh refresh-secret', 'sign out fresh']);
  assert.deepEqual(startProgram().status(), SIGNED_OUT);
});

test('whoever cannot be signed out for good stays signed in', async () => {
  await signIn();
  const { delete: remove } = settings;
  settings.delete = () => {
    throw new Error('disk full');
  };
  assert.throws(() => service.signOut());
  assert.deepEqual([service.status().signedIn, startProgram().status().signedIn, calls], [true, true, []]);
  settings.delete = remove;
  await service.signOut();
  assert.deepEqual([service.status(), calls], [SIGNED_OUT, ['sign out access-secret']]);
});

test('without a secret store the session lives for this run, with one warning', async () => {
  await signIn();
  secrets.state = 'unavailable';
  assert.deepEqual(startProgram().status(), { ...SIGNED_OUT, keyring: 'missing' });
  secrets.state = 'locked';
  assert.deepEqual(startProgram().status(), { ...SIGNED_OUT, keyring: 'locked' });
  secrets.state = 'available';
  service = startProgram();
  assert.equal(service.status().signedIn, true, 'the stored session waits for the store');

  secrets.state = 'unavailable';
  await signIn();
  await signIn();
  assert.equal(service.status().signedIn, true);
  assert.deepEqual(warnings, ['Zivra account session kept in memory only: OS encryption is not available or failed']);
  secrets.state = 'available';
  assert.deepEqual(startProgram().status(), SIGNED_OUT);
});

const session = { v: 1, accountId: TOKENS.accountId, email: null, refreshToken: 'r' };
const unusable: { name: string; row: () => string }[] = [
  { name: 'sealed by another user', row: () => Buffer.from('other').toString('base64') },
  { name: 'of another version', row: () => seal({ ...session, v: 2 }) },
  { name: 'with an id in capitals', row: () => seal({ ...session, accountId: TOKENS.accountId.toUpperCase() }) },
  { name: 'without a refresh token', row: () => seal({ ...session, refreshToken: '' }) },
];
const seal = (value: object) => secrets.encrypt(JSON.stringify(value)).toString('base64');

for (const { name, row } of unusable) {
  test(`a stored session ${name} is dropped`, () => {
    settings.set('zivra-account.session', seal(session));
    assert.equal(startProgram().status().signedIn, true);
    settings.set('zivra-account.session', row());
    assert.equal(startProgram().status().signedIn, false);
    assert.equal(settings.get('zivra-account.session'), null);
  });
}
