/*
 * Tests Accounts together with its vault, access control and a test database; only the sealer, the
 * clock and the providers are made up. Most tests register a provider, connect an account and then
 * ask for a token or compare the connections that access control shows. `start()` builds a service
 * over the same database and sealer, so closing one and starting another acts as a restart that
 * keeps only what was stored. The clock stands still at NOW, which makes token lifetimes exact to
 * the millisecond.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { AccountsState } from '../../../shared/platform-contracts/accounts.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import type { AccessService, ConnectorManifest } from '../../access/index.ts';
import { createTestAccess } from '../../access/testing.ts';
import { type Connection, settingsFor, transaction } from '../../db/index.ts';
import type { AccountCredentials } from './account.ts';
import { Accounts, type AccountsOptions } from './accounts.ts';
import { accountEntries } from './entries.ts';
import { type ProviderAdapter, ReconnectRequired } from './provider.ts';
import { createMemorySealer } from './testing/memory-vault.ts';
import { AccountVault } from './vault.ts';

const NOW = 1_000_000;
const MINUTE = 60_000;

/**
 * A connector must allow multiple accounts, since registration refuses one that does not; a test
 * overrides that to see the refusal.
 */
const connector = (id: string, rest: Partial<ConnectorManifest> = {}): ConnectorManifest => ({
  id,
  name: id,
  description: '',
  icon: 'globe',
  group: 'account',
  multiple: true,
  add: 'sign-in',
  actions: [{ id: `${id}.read`, label: 'Read', kind: 'read', tools: [] }],
  ...rest,
});
/**
 * Two connectors give each account two connections, `mail:<id>` and `docs:<id>`, so tests can see
 * whether both are treated alike.
 */
const provider = (rest: Partial<ProviderAdapter> = {}): ProviderAdapter => ({
  id: 'example',
  connectors: [connector('mail'), connector('docs')],
  refresh: () => credentials('fresh'),
  ...rest,
});
/**
 * An hour is left by default, so a token is refreshed only in tests that shorten its life.
 */
const credentials = (accessToken: string, rest: Partial<AccountCredentials> = {}): AccountCredentials => ({
  accessToken,
  refreshToken: 'refresh',
  expiresAt: NOW + 60 * MINUTE,
  scopes: ['mail.read'],
  ...rest,
});
/**
 * Ends at 1,060,000 with the clock at 1,000,000. Exactly one minute left already counts as due, so
 * the next request for a token starts a refresh.
 */
const due = { expiresAt: NOW + MINUTE };

/**
 * Belongs to access control from the beginning, unlike `mail` and `docs`, which come and go with
 * the provider. Providers with a static catalog are compared against it.
 */
const known = connector('known');
let db: Connection;
let access: AccessService;
let sealer: ReturnType<typeof createMemorySealer>;
let accounts: Accounts;
beforeEach(() => {
  const reader = { id: 'reader', name: 'Reader', description: '', connectors: ['known'] };
  ({ access, db } = createTestAccess({ connectors: [known], apps: [reader], connections: [] }));
  // The vault stores its accounts here. The table has to exist before `start()`.
  db.exec('CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
  sealer = createMemorySealer();
  accounts = start();
});
// Closes whichever service the variable holds by then, so a test that starts another must close
// the earlier one itself.
afterEach(() => accounts.close());

/**
 * The options come last, so a test can replace even the clock.
 */
function start(options: AccountsOptions = {}): Accounts {
  const vault = new AccountVault(settingsFor(db, 'accounts'), sealer);
  return new Accounts(vault, access, (run) => transaction(db, run), { now: () => NOW, ...options });
}
/**
 * The subject doubles as the label. Calling it again with the same subject signs in the same
 * person and creates no second account.
 */
const connect = (subject = 'ann', given = credentials('first')) => accounts.connect('example', subject, subject, given);
const token = (id: string, isLive = () => true, scopes?: string[]) =>
  accounts.accessToken('example', id, isLive, scopes);
/**
 * Undefined when the account is not listed, which differs from an account that is listed as
 * unavailable.
 */
const stateOf = (id: string) => accounts.list().accounts.find((it) => it.id === id)?.state;
const refusal = (userMessage: string, code = 'unavailable') => ({ code, userMessage });

/**
 * Rows without a message expect the general refusal; the last two are told apart by messages of
 * their own.
 */
const providers: { name: string; adapter: Partial<ProviderAdapter>; message?: string }[] = [
  { name: 'a bad id', adapter: { id: 'Example' } },
  { name: 'a blank name', adapter: { name: ' ' } },
  { name: 'no connector', adapter: { connectors: [] } },
  { name: 'a connector for one account', adapter: { connectors: [connector('mail', { multiple: false })] } },
  {
    name: 'an address that is not an origin',
    adapter: { httpOrigins: ['https://example.com/'] },
    message: 'Use exact provider HTTPS origins',
  },
  {
    name: 'fixed connectors that differ from the known ones',
    adapter: { catalog: 'static', connectors: [{ ...known, description: 'Other' }] },
    message: 'Account provider does not match the static connector catalog',
  },
];

for (const { name, adapter, message = 'Invalid account provider' } of providers) {
  test(`a provider with ${name} is refused and leaves nothing behind`, () => {
    assert.throws(() => accounts.registerProvider(provider(adapter)), refusal(message, 'invalid_args'));
    assert.deepEqual(accounts.state().providers, []);
    assert.equal(access.action('mail.read'), undefined);
    // Succeeds only if the refused attempt holds neither the provider id nor a connector. The
    // clone shows that a static catalog is matched by content and not by identity.
    accounts.registerProvider(provider({ catalog: 'static', connectors: [structuredClone(known)] }));
  });
}

test('an account gets its connections, and keeps itself and them when its person signs in again', () => {
  accounts.registerProvider(provider());
  // The label is trimmed to 130 letters and stored so, while the connection name takes only the
  // first 120 and adds the account id.
  const { id } = accounts.connect('example', 'ann', ` ${'a'.repeat(130)} `, credentials('first'));
  const second = connect('bob');
  assert.deepEqual(
    access.connections('mail').map((it) => [it.id, it.name, it.isDefault, it.authKind]),
    [
      [`mail:${id}`, `${'a'.repeat(120)} · ${id}`, true, 'oauth'],
      [`mail:${second.id}`, `bob · ${second.id}`, false, 'oauth'],
    ],
  );

  // Moves the default away from the first account, so that signing in to it again would show if it
  // took the default back.
  access.setDefault(`mail:${second.id}`);
  const { refreshToken: _, ...withoutRefresh } = credentials('second', { expiresAt: null });
  const again = accounts.connect('example', 'ann', 'Another label', withoutRefresh);
  // The account keeps its first label; the one given at the second sign-in is dropped.
  assert.deepEqual([again.id, again.label, again.createdAt], [id, 'a'.repeat(130), NOW]);
  assert.deepEqual(
    access.connections('mail').map((it) => it.isDefault),
    [false, true],
  );
  assert.throws(
    () => accounts.connect('example', 'eve', ' ', credentials('x')),
    refusal('Invalid account identity', 'invalid_args'),
  );
  assert.throws(
    () => accounts.connect('other', 'eve', 'Eve', credentials('x')),
    refusal('Account provider is unavailable'),
  );
});

test('the user signs in through the browser, and no listing holds a secret', async () => {
  /** The provider's page, on which the user agrees at once. */
  async function openExternal(address: string): Promise<void> {
    // Stands for the browser: it takes the redirect address and the state out of the authorization
    // address and calls back with a code. The same state must return, as it ties the answer to
    // this sign-in.
    const { searchParams } = new URL(address);
    const callback = new URL(searchParams.get('redirect_uri')!);
    callback.search = new URLSearchParams({ code: 'secret-code', state: searchParams.get('state')! }).toString();
    assert.equal((await fetch(callback)).status, 200);
  }
  // The service from `beforeEach` was started without `openExternal`, so another takes its place.
  accounts.close();
  accounts = start({ openExternal });
  const authorization = {
    endpoint: 'https://accounts.example.com/authorize',
    clientId: 'zivra',
    scopes: ['mail.read'],
    exchange({ code }: { code: string }) {
      assert.equal(code, 'secret-code');
      return { subject: 'secret-subject', label: 'Ann', credentials: credentials('secret-access') };
    },
  };
  accounts.registerProvider(provider({ name: 'Example', authorization }));
  const ended = Promise.withResolvers<void>();
  // Listens only after the provider is registered. Before a sign-in exists its state is undefined,
  // so an earlier change would end the wait too soon.
  accounts.onChange(() => {
    if (accounts.signInStatus().signIn?.state !== 'waiting') ended.resolve();
  });
  const { sessionId } = accounts.signInStart('example');
  await ended.promise;

  const state = accounts.state();
  const { id } = state.accounts[0]!;
  // Comparing the whole state, not single fields, is what shows that subject, tokens and code are
  // absent: an additional field would fail the test.
  assert.deepEqual(state, {
    providers: [{ id: 'example', name: 'Example', connectorIds: ['mail', 'docs'], canSignIn: true }],
    accounts: [
      {
        id,
        providerId: 'example',
        label: 'Ann',
        state: 'connected',
        scopes: ['mail.read'],
        createdAt: NOW,
        updatedAt: NOW,
      },
    ],
    signIn: { sessionId, providerId: 'example', state: 'connected', accountId: id, message: null },
    storageAvailable: true,
    error: null,
  });
  assert.ok(matchesSchema(AccountsState, state));
});

test('a waiting sign-in ends with its provider, and when an account of it comes or goes', () => {
  const exchange = () => assert.fail('exchanged');
  const authorization = { endpoint: 'https://accounts.example.com/', clientId: 'zivra', scopes: ['mail'], exchange };
  const registration = accounts.registerProvider(provider({ authorization }));
  const { id } = connect();
  // The order matters: `disconnect` needs the account to be there, and `unregister` comes last
  // because each round starts a sign-in with this provider.
  for (const change of [() => connect('bob'), () => accounts.disconnect(id), () => registration.unregister()]) {
    accounts.signInStart('example');
    change();
    // Read without waiting, so the cancellation must be complete when the change returns.
    assert.equal(accounts.signInStatus().signIn?.state, 'canceled');
  }
});

test('accounts outlive their provider with all that the user decided on them', () => {
  const registration = accounts.registerProvider(provider());
  const { id } = connect();
  const app = { id: 'notes', name: 'Notes', description: '', connectors: ['mail'] };
  const reader = access.register({ apps: [app] });
  // A decision of the user that differs from the level an app would have anyway could get lost
  // with the connection; it is checked again after the restart.
  access.setLevel('notes', `mail:${id}`, 'mail.read', 'off');
  const before = access.connections();

  registration.unregister();
  assert.equal(stateOf(id), 'unavailable');
  // The connections are only hidden while the provider is gone. They come back unchanged once it
  // registers again.
  assert.deepEqual(access.connections(), []);
  accounts.close();
  accounts = start();
  accounts.registerProvider(provider());
  assert.equal(stateOf(id), 'connected');
  assert.deepEqual(access.connections(), before);
  assert.equal(access.check('notes', `mail:${id}`, 'mail.read'), 'off');
  registration.unregister(); // of the time before: it removes nothing now
  assert.equal(stateOf(id), 'connected');

  accounts.close();
  accounts = start();
  // Disconnects while no provider is registered, so the hidden connections have to go as well.
  accounts.disconnect(id);
  accounts.registerProvider(provider());
  // Counts the rows themselves, because access control would not list connections that are merely
  // hidden.
  const { n } = db.prepare<[], { n: number }>('SELECT count(*) AS n FROM connections').get()!;
  assert.equal(n, 0);
  reader.unregister();
});

test('an account that could not be disconnected keeps its connections', () => {
  accounts.registerProvider(provider());
  const { id } = connect();
  const before = access.connections();
  // Only the `docs` row refuses to go. The account and its `mail` connection must therefore be
  // restored too, which needs one transaction around the whole disconnect.
  db.exec(`CREATE TRIGGER full_disk BEFORE DELETE ON connections WHEN old.connector_id = 'docs'
           BEGIN SELECT RAISE(ABORT, 'the disk is full'); END`);
  assert.throws(() => accounts.disconnect(id), /the disk is full/);
  assert.equal(stateOf(id), 'connected');
  assert.deepEqual(access.connections(), before);
});

test('the hundredth account is the last new one', () => {
  accounts.registerProvider(provider({ connectors: [connector('mail')] }));
  const ids = Array.from({ length: 100 }, (_, index) => connect(`person ${index}`).id);
  assert.throws(() => connect('one more'), refusal('Account storage is full'));
  // Signing in again adds no account, so it works even when storage is full: person 50 gets the id
  // at index 50 back.
  assert.equal(connect('person 50').id, ids[50]);
});

/**
 * Pins the boundary: a token that ends at 1,060,000 is refreshed, one that ends at 1,060,001 is
 * handed out as it is.
 */
const lives: { name: string; expiresAt: number | null; token: string }[] = [
  { name: 'a token with a minute left is refreshed', expiresAt: NOW + MINUTE, token: 'fresh' },
  { name: 'a token with more than a minute left is not', expiresAt: NOW + MINUTE + 1, token: 'first' },
  { name: 'a token without an end is not', expiresAt: null, token: 'first' },
];

for (const { name, expiresAt, token: expected } of lives) {
  test(name, async () => {
    accounts.registerProvider(provider());
    const { id } = connect('ann', credentials('first', { expiresAt }));
    assert.equal(await token(id), expected);
    // Asks a second time, now with a scope. In the first row this returns the token that the first
    // call refreshed, as that one has an hour left.
    assert.equal(await token(id, undefined, ['mail.read']), expected);
  });
}

const BUSY = refusal('Account refresh is busy');
const FAILED = refusal('Account refresh failed');
const RECONNECT = refusal('Reconnect this account');

/**
 * Only a refusal for good marks the account as needing its person. The other failures may pass, so
 * they leave the state and the old credentials alone.
 */
const refreshes: { name: string; refresh: ProviderAdapter['refresh']; refused: object; state: string }[] = [
  {
    name: 'brings a token that soon ends',
    // The new token has just a minute left and would be due again at once, so it is refused
    // instead of handed out.
    refresh: () => credentials('short', due),
    refused: FAILED,
    state: 'connected',
  },
  {
    name: 'brings no credentials',
    refresh: () => ({ accessToken: 'x' }) as AccountCredentials,
    refused: FAILED,
    state: 'connected',
  },
  {
    name: 'fails',
    refresh: () => Promise.reject(new Error('503')),
    refused: FAILED,
    state: 'connected',
  },
  { name: 'never ends', refresh: () => new Promise(() => {}), refused: FAILED, state: 'connected' },
  {
    name: 'is refused for good',
    refresh: () => Promise.reject(new ReconnectRequired()),
    refused: RECONNECT,
    state: 'reconnect',
  },
];

for (const { name, refresh, refused, state } of refreshes) {
  test(`a refresh that ${name} leaves the account ${state}`, async () => {
    accounts.close();
    // Ten milliseconds are enough to give up on the refresh that never ends.
    accounts = start({ refreshLimitMs: 10 });
    const registration = accounts.registerProvider(provider({ refresh }));
    const { id } = connect('ann', credentials('first', due));
    await assert.rejects(token(id), refused);
    assert.equal(stateOf(id), state);

    registration.unregister();
    // This provider can refresh. An account still connected recovers with its old refresh token,
    // while one marked for reconnecting stays refused although the provider works again.
    accounts.registerProvider(provider()); // its old credentials are still there
    if (state === 'connected') assert.equal(await token(id), 'fresh');
    else await assert.rejects(token(id), refused);
    // Signing in again as the same person clears the mark.
    assert.equal(stateOf(connect().id), 'connected');
  });
}

test('an account that cannot be refreshed needs its person', async () => {
  accounts.registerProvider(provider());
  // A due token without a refresh token leaves nothing to refresh with, so the account is marked
  // without asking the provider.
  const { id } = connect('ann', { accessToken: 'first', scopes: [], ...due });
  await assert.rejects(token(id), RECONNECT);
  assert.equal(stateOf(id), 'reconnect');
});

test('a scope that is missing is refused before anything is refreshed', async () => {
  // Any refresh would fail the test, although the token is due: scopes are checked first.
  accounts.registerProvider(provider({ refresh: () => assert.fail('refreshed') }));
  const { id } = connect('ann', credentials('first', due));
  await assert.rejects(token(id, undefined, ['mail.send']), { code: 'denied' });
  assert.equal(stateOf(id), 'connected');
});

/** Refreshes that end when the test says so. */
function slowProvider() {
  // Holds one entry for each refresh that was started, so its length shows how many calls reached
  // the provider.
  const running: { finish(fresh: AccountCredentials): void; signal: AbortSignal }[] = [];
  const refresh = (_old: AccountCredentials, signal: AbortSignal) =>
    new Promise<AccountCredentials>((finish) => running.push({ finish, signal }));
  accounts.registerProvider(provider({ refresh }));
  return running;
}

test('callers of one account share its refresh, and four accounts refresh at once', async () => {
  const running = slowProvider();
  const ids = ['a', 'b', 'c', 'd', 'e'].map((it) => connect(it, credentials('first', due)).id);
  // Five requests for four accounts: the first account is asked for twice, and both callers wait
  // for one refresh.
  const tokens = [...ids.slice(0, 4), ids[0]!].map((id) => token(id));
  // The fifth account is refused at once and not queued, while the four refreshes are still
  // running.
  await assert.rejects(token(ids[4]!), BUSY);
  assert.equal(running.length, 4);
  for (const { finish } of running) finish(credentials('fresh'));
  assert.deepEqual(await Promise.all(tokens), Array(5).fill('fresh'));
});

test('a caller that loses its authority stops waiting, and the others go on', async () => {
  const running = slowProvider();
  const { id } = connect('ann', credentials('first', due));
  let isLive = true;
  const lost = token(id, () => isLive);
  const kept = token(id);
  // No event announces this change. The first caller must be turned away while the refresh is
  // still open, since it finishes only further down.
  isLive = false;
  await assert.rejects(lost, { code: 'unauthorized', userMessage: undefined });
  running[0]!.finish(credentials('fresh'));
  assert.equal(await kept, 'fresh');
});

test('what a late refresh brings is not stored once the account is gone or signed in anew', async () => {
  const running = slowProvider();
  const { id } = connect('ann', credentials('first', due));
  // The rejection is expected before the account changes, so that it has a handler by the time it
  // happens.
  const replaced = assert.rejects(token(id), FAILED);
  connect('ann', credentials('second'));
  await replaced;
  // This token has an hour left and needs no refresh, so `running` still holds one entry here.
  assert.equal(await token(id), 'second');

  connect('ann', credentials('third', due));
  const gone = assert.rejects(token(id), FAILED);
  accounts.disconnect(id);
  await gone;
  // Two refreshes were started, one for the first token and one for the third. Both were aborted,
  // and both now answer as if the provider had ignored that.
  for (const { signal, finish } of running) {
    assert.equal(signal.aborted, true);
    finish(credentials('late'));
  }
  // Lets the late answers be processed before checking that they brought nothing back.
  await new Promise(setImmediate);
  assert.deepEqual(accounts.list().accounts, []);
  assert.deepEqual(access.connections(), []);
});

test('accounts that cannot be read are reported, kept, and gone only with all data', () => {
  accounts.registerProvider(provider());
  connect();
  const read = () => db.prepare<[], { value: string }>('SELECT value FROM settings').get()?.value;
  // Damages the stored text behind the back of the service, which must notice it at the next read.
  db.exec("UPDATE settings SET value = 'v1:damaged'");
  const { accounts: shown, error, storageAvailable } = accounts.state();
  assert.deepEqual([shown, storageAvailable], [[], true]);
  assert.equal(error, 'Saved accounts could not be read. They have been kept.');
  // No new sign-in begins while the stored accounts are unreadable, and the damaged value stays as
  // it was.
  assert.throws(() => accounts.signInStart('example'), refusal('Account storage is unreadable'));
  assert.equal(read(), 'v1:damaged');
  // Clearing is the deliberate way out: it removes the value, the connections and the error
  // together.
  accounts.clear();
  assert.equal(read(), undefined);
  assert.deepEqual(access.connections(), []);
  assert.equal(accounts.state().error, null);
});

test('without protection no sign-in starts, and nothing is wrong while nothing is stored', () => {
  accounts.registerProvider(provider());
  // Replaced after the service has started, so availability has to be asked for anew. With nothing
  // stored this is no error, but a sign-in is still refused.
  sealer.available = () => false;
  const { storageAvailable, error } = accounts.state();
  assert.deepEqual({ storageAvailable, error }, { storageAvailable: false, error: null });
  assert.throws(() => accounts.signInStart('example'), refusal('Account protection is unavailable'));
});

test('a reset of access control keeps the connections of stored accounts alone', () => {
  accounts.registerProvider(provider());
  const { id } = connect();
  access.reset();
  assert.deepEqual(
    access.connections().map((it) => it.id),
    [`mail:${id}`, `docs:${id}`],
  );
  // Removes the stored accounts without telling the service. The second reset must look at storage
  // again and finds no account to keep connections for.
  db.exec('DELETE FROM settings');
  access.reset();
  assert.deepEqual(access.connections(), []);
});

test('a listener that fails keeps no other from hearing', () => {
  let heard = 0;
  accounts.onChange(() => {
    // Registered before the counting listener and throws at the same change that the other must
    // hear.
    throw new Error('a fault of its own');
  });
  const stop = accounts.onChange(() => {
    heard += 1;
  });
  accounts.registerProvider(provider());
  stop();
  connect();
  // One for the registration and none for the account connected after `stop()`.
  assert.equal(heard, 1);
});

test('only the user interface itself reaches the entries, and a closed service refuses it', async () => {
  const entries = accountEntries(accounts);
  // Being async, it turns an entry that throws straight away into a rejection, which the checks
  // below can await.
  const call = async (entry: (typeof entries)[number], appId: string | null) => {
    // Carries the arguments of the different entries at once, so one object serves them all.
    const args = { id: 'x', providerId: 'example', sessionId: 'x' };
    const caller = { kind: 'ui', appId } as const;
    if (entry.kind === 'read') return entry.read(args, caller);
    if (entry.kind === 'mutate') return entry.run(args, caller, 'x');
    return entry.open(args, caller, () => {});
  };
  // Closed first, so the two refusals show their order: an app is told it is unauthorized, and
  // only the user interface itself learns that the service is closed.
  accounts.close();
  // Fails when an entry is added or dropped, and keeps the loop from passing over an empty list.
  assert.equal(entries.length, 6);
  for (const entry of entries) {
    await assert.rejects(call(entry, 'chat'), { code: 'unauthorized' }, entry.name);
    await assert.rejects(call(entry, null), refusal('Accounts is closed'), entry.name);
  }
});
