import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { createTestAccess } from '../../access/testing.ts';
import { settingsFor, transaction } from '../../db/index.ts';
import { type LocalInternet, localInternet } from '../../network/testing.ts';
import type { Invocation } from '../../registry/index.ts';
import type { AccountOperation } from './account-requests.ts';
import { Accounts } from './accounts.ts';
import type { ProviderRequest } from './provider.ts';
import { ProviderHttpTransport } from './provider-http-transport.ts';
import { createMemorySealer } from './testing/memory-vault.ts';
import { AccountVault } from './vault.ts';

const MAIL = 'https://api.example.com/mail';
const DUE = { accessToken: 'old', refreshToken: 'r', expiresAt: 1, scopes: ['mail'] };

let accounts: Accounts;
let internet: LocalInternet;
let tokens: (string | undefined)[];
let arrived: PromiseWithResolvers<void>;
let refreshes: number;
let connectionId: string;
let caller: AbortController;

beforeEach(async () => {
  tokens = [];
  refreshes = 0;
  arrived = Promise.withResolvers();
  caller = new AbortController();
  internet = await localInternet({ 'api.example.com': ['8.8.8.8'] }, ({ headers, url }, response) => {
    tokens.push(headers.authorization);
    arrived.resolve();
    if (headers.authorization === 'Bearer revoked') response.statusCode = 401;
    if (url === '/mail') response.setHeader('Content-Type', 'text/plain').end('Hi');
  });
  const { access, db } = createTestAccess({ connectors: [], apps: [], connections: [] });
  db.exec('CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
  const vault = new AccountVault(settingsFor(db, 'accounts'), createMemorySealer());
  const http = new ProviderHttpTransport({ internet, timeoutMs: 60_000 });
  accounts = new Accounts(vault, access, (run) => transaction(db, run), { http, openExternal: consent });
  const action = (id: string, kind: 'read' | 'write') => ({ id, label: id, kind, tools: [] });
  accounts.registerProvider({
    id: 'example',
    httpOrigins: ['https://api.example.com'],
    connectors: [
      {
        id: 'mail',
        name: 'Mail',
        description: '',
        icon: 'mail',
        group: 'account',
        multiple: true,
        add: 'sign-in',
        actions: [action('mail.read', 'read'), action('mail.send', 'write')],
      },
    ],
    authorization: {
      endpoint: 'https://id.example.com/authorize',
      clientId: 'zivra',
      scopes: ['mail'],
      async exchange({ code }, signal, port) {
        const { body } = await port.request({ url: MAIL, bearerToken: code }, signal);
        return { subject: body, label: body, credentials: { accessToken: 'new', expiresAt: null, scopes: ['mail'] } };
      },
    },
    refresh() {
      refreshes += 1;
      return { accessToken: 'fresh', expiresAt: null, scopes: ['mail'] };
    },
  });
  connectionId = `mail:${accounts.connect('example', 'ann', 'ann', DUE).id}`;
  access.addConnection({ id: 'mail:x', connectorId: 'mail', name: 'x', owner: 'app', ref: 'x', isDefault: false });
});

afterEach(async () => {
  accounts.close();
  await internet[Symbol.asyncDispose]();
});

/** What the user does on the provider's page. */
async function consent(url: string): Promise<void> {
  const { redirect_uri: back, state } = Object.fromEntries(new URL(url).searchParams);
  await fetch(`${back}?code=consent&state=${state}`);
}

function send(rest: Partial<AccountOperation> = {}, invocation: Partial<Invocation> = {}) {
  return accounts.request({
    providerId: 'example',
    action: 'mail.read',
    scopes: ['mail'],
    request: { url: MAIL },
    invocation: {
      resource: { action: 'mail.read', connectionId },
      signal: caller.signal,
      isLive: () => true,
      ...invocation,
    },
    ...rest,
  });
}

test('a request carries the token of the admitted account, refreshed in time', async () => {
  accounts.connect('example', 'bob', 'bob', { ...DUE, accessToken: 'of-bob', expiresAt: null });
  assert.deepEqual(await send(), { status: 200, contentType: 'text/plain', body: 'Hi', bytes: 2 });
  assert.deepEqual(tokens, ['Bearer fresh']);
});

test('a token that the provider refuses is refreshed once, or the account needs a new sign-in', async () => {
  const revoked = { accessToken: 'revoked', expiresAt: null, scopes: ['mail'] };
  accounts.connect('example', 'ann', 'ann', { ...revoked, refreshToken: 'r' });
  assert.equal((await send()).status, 200);
  assert.deepEqual([refreshes, tokens], [1, ['Bearer revoked', 'Bearer fresh']]);

  const { id } = accounts.connect('example', 'bob', 'bob', revoked);
  const ofBob = { resource: { action: 'mail.read', connectionId: `mail:${id}` } };
  await assert.rejects(send({}, ofBob), { userMessage: 'Reconnect this account' });
  await assert.rejects(send({}, ofBob), { userMessage: 'Reconnect this account' }, 'also from then on');
  assert.equal(accounts.list().accounts.find((it) => it.id === id)?.state, 'reconnect');
  assert.equal(tokens.length, 3);
});

test('an account that signs in with the browser can be used', async () => {
  const signedIn = Promise.withResolvers<string | null>();
  accounts.onChange(() => {
    const { signIn } = accounts.signInStatus();
    if (signIn?.state !== 'waiting') signedIn.resolve(signIn?.accountId ?? null);
  });
  accounts.signInStart('example');
  await send({}, { resource: { action: 'mail.read', connectionId: `mail:${await signedIn.promise}` } });
  assert.deepEqual(tokens, ['Bearer consent', 'Bearer new']);
});

test('what was not admitted gets no token', async () => {
  const unauthorized = { code: 'unauthorized', userMessage: undefined };
  const foreign = (id: string, action = 'mail.read') => ({ resource: { action, connectionId: id } });
  const invalid = { code: 'invalid_args', userMessage: 'Invalid account operation request' };
  const refused: [object, Promise<unknown>][] = [
    [unauthorized, send({ invocation: undefined })],
    [unauthorized, send({}, { resource: null })],
    [unauthorized, send({ action: 'mail.send' })],
    [unauthorized, send({ action: 'other.read' }, foreign(connectionId, 'other.read'))],
    [unauthorized, send({}, foreign('mail:gone'))],
    [unauthorized, send({}, foreign('mail:x'))],
    [unauthorized, send({}, { isLive: () => false })],
    [unauthorized, send({}, { signal: AbortSignal.abort() })],
    [invalid, send({ request: { url: MAIL, bearerToken: undefined } as ProviderRequest })],
    [invalid, send({ request: { url: MAIL, method: 'POST' } })],
    [{ code: 'denied' }, send({ scopes: ['mail', 'files'] })],
    [{ userMessage: 'Account changed during the operation' }, send({ providerId: 'gone' })],
  ];
  for (const [error, request] of refused) await assert.rejects(request, error);
  assert.deepEqual([refreshes, tokens], [0, []]);
});

const changes: { name: string; change(): void }[] = [
  { name: 'the account is disconnected', change: () => accounts.disconnect(connectionId.slice('mail:'.length)) },
  { name: 'the account signs in again', change: () => accounts.connect('example', 'ann', 'ann', DUE) },
  { name: 'the caller loses its authority', change: () => caller.abort() },
];

for (const { name, change } of changes) {
  test(`a request under way ends when ${name}`, async () => {
    const request = send({ request: { url: `${MAIL}/slow` } });
    request.catch(() => {});
    await arrived.promise;
    change();
    await assert.rejects(request, { code: 'unavailable', userMessage: 'Provider request failed' });
  });
}
