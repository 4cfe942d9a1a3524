/*
 * Drives the models module from outside: tests call its registry entries and its access object,
 * then compare the connection list, the credential files and the messages that a sign-in sends. A
 * replaced global fetch leads provider requests to one local server, which tells `onRequest` the
 * path and then looks in `answers`. Before each test there is a new data folder, an empty settings
 * map and a fresh `start`, which installs the module and collects its messages for `message` to
 * wait on. This state lives in variables of the module, so the tests must run one after another.
 */
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, beforeEach, test } from 'node:test';
import type { AccessService } from '../../../platform/access/index.ts';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import type { EntryCaller, EntryRegistry } from '../../../platform/registry/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import type { LoginEvent, LoginMessage } from '../../../shared/platform-contracts/models.ts';
import { MemorySecrets } from '../../../shell/memory/services.ts';
import { AI_CONNECTOR } from '../connector.ts';
import { createEncryptedCredentialStore } from './credential-store.ts';
import { install, type ModelsModule } from './install.ts';

// The whole module with the real provider library. Only the providers' own servers are replaced, by one of the test's.

const user: EntryCaller = { kind: 'ui', appId: null };
/**
 * Tests look for this text in stored files and in failures, where it must not turn up.
 */
const TOKEN = 'secret-token-0123456789-0123456789-0123456789';
/**
 * Has the three parts of a JWT. The middle one carries the email that ends up in the account's
 * label, and the last one is TOKEN, so a search for TOKEN finds a leaked access token as well as a
 * refresh token.
 */
const jwt = `h.${Buffer.from('{"email":"ann@example.com"}').toString('base64url')}.${TOKEN}`;
const tokens = { access_token: jwt, refresh_token: TOKEN, expires_in: 3600 };
/**
 * The fields of a Grok connection without its id; tests spread them beside an id of their own.
 */
const grok = { connectorId: 'ai', name: 'Grok', owner: 'user', ref: 'xai', isDefault: false };
const device = {
  device_code: 'd',
  user_code: 'ABCD',
  verification_uri: 'https://x.ai/device',
  expires_in: 60,
  interval: 1,
};

/** What the providers' servers answer, by path. Whoever asks for anything else loses the connection. */
let answers: Record<string, { status?: number; body: object } | 'silence' | null>;
let onRequest: (path: string) => void;
const provider = createServer((request, response) => {
  // Runs before the answer is looked up, so a test can set or change the answer to the very
  // request that it is told of.
  onRequest(request.url!);
  const answer = answers[request.url!];
  if (!answer) return request.destroy();
  // The connection stays open without a response, so the request hangs until the caller gives up
  // or the server is closed.
  if (answer === 'silence') return;
  const headers = { 'content-type': 'application/json', connection: 'close' };
  response.writeHead(answer.status ?? 200, headers).end(JSON.stringify(answer.body));
});

/**
 * Lives through the whole file; beforeEach puts back only its state.
 */
const secrets = new MemorySecrets();
const stored = new Map<string, string>();
/**
 * Settings over a map, where an absent key reads as null. The map outlives a single `start`, so a
 * second one finds what the first has stored.
 */
const settings = {
  get: (key: string) => stored.get(key) ?? null,
  set: stored.set.bind(stored),
  delete: stored.delete.bind(stored),
};
let userData: string;
let access: AccessService;
let models: ModelsModule;
let platform: EntryRegistry;
let messages: LoginMessage[];
let opened: string[];
/**
 * Resolved and replaced at each message. Whoever waits takes the promise of the moment, then looks
 * through `messages` again.
 */
let heard = Promise.withResolvers<void>();
const warnings: unknown[] = [];

/** Some sign-ins come back to a fixed port. With a host of their own, tests that run at once do not meet there. */
const callbackHost = process.platform === 'linux' ? `127.1.${randomInt(256)}.${randomInt(1, 255)}` : '127.0.0.1';
// Linux treats the whole 127.x.x.x range as loopback, so a random host works there without any
// set-up; elsewhere only the usual one can be counted on. The last number runs from 1 to 254,
// because randomInt leaves out its upper bound.
process.env.PI_OAUTH_CALLBACK_HOST = callbackHost;

before(async () => {
  // Taken before the global is replaced. If the replacement looked up the global fetch instead, it
  // would call itself without end.
  const { fetch } = globalThis;
  await new Promise<void>((listening) => provider.listen(0, '127.0.0.1', listening));
  const site = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  // Only the path of the address survives: host and query are dropped, so all providers share the
  // one table of paths in `answers`. Method, headers, body and abort signal pass through in
  // `init`.
  globalThis.fetch = (url, init) => fetch(site + new URL(String(url)).pathname, init);
});
after(() => {
  provider.close();
  // `close` only stops new connections. Those that 'silence' has left hanging must be cut, or the
  // server would stay open.
  provider.closeAllConnections();
});

beforeEach(async () => {
  userData = mkdtempSync(join(tmpdir(), 'zivra-'));
  ({ access } = createTestAccess({ connectors: [AI_CONNECTOR], apps: [], connections: [] }));
  // Cleared here and not in `start`, so that a second start within a test sees the settings of the
  // first. The answers and the secret store are also put in order before the module is installed.
  stored.clear();
  answers = {};
  onRequest = () => {};
  secrets.state = 'available';
  await start();
});
afterEach(() => rmSync(userData, { recursive: true }));

/** Also a second time over the same data, like the next start of the program. */
async function start(isTestMode = false) {
  // Flattens the values of each warning into one list, so the last entry is the last value that
  // was logged.
  const log = { warn: (...values: unknown[]) => warnings.push(...values) };
  const ctx = createTestContext('models', { settings, isTestMode, log });
  ({ platform } = ctx.entries);
  opened = [];
  // `opened` and `messages` are new for each start. Opening a page or the folder is only noted
  // down, and the sign-in tests read the callback address from the noted URL.
  models = await install(ctx, {
    access,
    secrets,
    openExternal: (url) => opened.push(url),
    dataDir: userData,
    revealDataDir: () => opened.push('the folder'),
  });
  messages = [];
  const stream = platform.get('models.loginMessages');
  assert.ok(stream?.kind === 'subscribe');
  // The message is in the list before the promise resolves, so a woken waiter finds it. The new
  // promise then serves those who have to wait longer.
  const { initial } = stream.open({}, user, (message: LoginMessage) => {
    messages.push(message);
    heard.resolve();
    heard = Promise.withResolvers();
  });
  // A module that was just installed has no sign-in under way, even over the data of an earlier
  // start.
  assert.deepEqual(initial, { kind: 'none' });
  return ctx;
}

/**
 * The subscription is left out because `call` handles only entries that are read or run; `start`
 * opens the stream itself.
 */
type ModelsEntry = Exclude<keyof PlatformEntries & `models.${string}`, 'models.loginMessages'>;

async function call<Name extends ModelsEntry>(
  name: Name,
  args: PlatformEntries[Name]['args'],
): Promise<PlatformEntries[Name]['result']> {
  const entry = platform.get(name);
  assert.ok(entry && entry.kind !== 'subscribe');
  return entry.kind === 'read' ? entry.read(args, user) : entry.run(args, user, 'request');
}

/** The first message of the session that fits. */
async function message<Kind extends LoginMessage['kind']>(sessionId: string, kind: Kind, event?: LoginEvent['type']) {
  // The event type counts only for messages of kind 'event'; for a prompt or the end of a sign-in
  // it is ignored.
  const fits = (it: LoginMessage): it is Extract<LoginMessage, { kind: Kind }> =>
    it.sessionId === sessionId && it.kind === kind && (it.kind !== 'event' || it.event.type === event);
  for (;;) {
    // Searches from the beginning, so a message that came earlier is found at once, and asking
    // twice for the same kind gives the same message. Nothing is awaited between this search and
    // taking the promise below, so no message can slip through in between.
    const found = messages.find(fits);
    if (found) return found;
    await heard.promise;
  }
}

/** Why the session failed, or null. */
async function failure(sessionId: string): Promise<string | null> {
  const done = await message(sessionId, 'done');
  return done.ok ? null : done.error;
}

async function status(id: string) {
  // Reads the list anew on each call, so tests see the state after the latest change.
  const { providers } = await call('models.providers', {});
  return providers.find((it) => it.id === id)!;
}

/** Follows the provider's way back to this computer, as a browser does. */
function browse(url: string): Promise<number | undefined> {
  // Uses node:http because the global fetch leads to the provider server, while this request must
  // reach the module's own callback server. `agent: false` gives it a connection of its own, and
  // `resume` drains the body that nobody reads.
  return new Promise((done, fail) => {
    get(url, { agent: false }, (response) => done(response.resume().statusCode)).on('error', fail);
  });
}

/** The first model's answer to a run on the connection. */
async function ask(connection: string, signal?: AbortSignal) {
  // Takes the model from the list that the user would see. A failure in `resolve` rejects, whereas
  // a refusal by the provider during the run comes back in the answer's `errorMessage`; tests rely
  // on that difference.
  const modelId = (await models.access.workloadModels()).find((it) => it.connection === connection)!.models[0]!.id;
  const { model, models: registry } = await models.access.resolve({ connection, modelId });
  return registry.completeSimple(model, { messages: [{ role: 'user', content: 'Hello', timestamp: 0 }] }, { signal });
}

const ids = () => access.connections('ai').map(({ id }) => id);
/**
 * The folder may not exist before the first credential is stored, which counts as no files.
 */
const files = () => (existsSync(join(userData, 'pi-credentials')) ? readdirSync(join(userData, 'pi-credentials')) : []);

test('a sign-in by device code connects the account, sealed, with a model for runs', async () => {
  answers = { '/oauth2/device/code': { body: device }, '/oauth2/token': { body: tokens } };
  const { sessionId } = await call('models.loginStart', { provider: 'xai' });
  await message(sessionId, 'event', 'device_code');
  const done = await message(sessionId, 'done');
  // A connection id is 'ai', the provider and a number, joined by colons. The first account of a
  // provider gets number 1.
  assert.deepEqual(done, { kind: 'done', sessionId, ok: true, connectionId: 'ai:xai:1' });

  const { status: state, authType, connections } = await status('xai');
  assert.deepEqual({ state, authType, connections }, { state: 'connected', authType: 'oauth', connections: 1 });
  const [group] = await models.access.workloadModels();
  assert.equal(group?.label, 'Grok · ann@example.com');
  const { id: modelId, ref } = group.models[0]!;
  // The ref puts the connection before the model id, with a slash between them.
  assert.equal(ref, `ai:xai:1/${modelId}`);
  const selection = await models.access.resolve({ connection: 'ai:xai:1', modelId });
  assert.equal((await selection.models.getAuth(selection.model))?.auth.apiKey, jwt);
  // The file is named after the connection, with underscores for the colons. Reading it as latin1
  // maps each byte to one character, so the search also works on binary content.
  assert.equal(readFileSync(join(userData, 'pi-credentials/ai_xai_1.bin'), 'latin1').includes(TOKEN), false);
});

test('a sign-in in the browser comes back to this computer, and a second one ends the first', async () => {
  answers = { '/api/v1/auth/keys': { body: { key: TOKEN } } };
  const first = await call('models.loginStart', { provider: 'openrouter' });
  // The first sign-in must have come as far as its prompt, or the second would not interrupt
  // anything.
  await message(first.sessionId, 'prompt');
  const second = await call('models.loginStart', { provider: 'openrouter' });
  assert.equal(await failure(first.sessionId), 'Sign-in was cancelled');

  await message(second.sessionId, 'event', 'auth_url');
  const { prompt } = await message(second.sessionId, 'prompt');
  // The prompt reaches the listener with exactly these fields, in this order.
  assert.deepEqual(Object.keys(prompt), ['type', 'message', 'placeholder']);
  // The page that was opened names the way back in `callback_url`. The test goes there with a
  // code, which the module exchanges for the key at '/api/v1/auth/keys'.
  assert.equal(await browse(`${new URL(opened.at(-1)!).searchParams.get('callback_url')}?code=c`), 200);
  assert.equal(await failure(second.sessionId), null);
  assert.deepEqual(ids(), ['ai:openrouter:2']); // the first one has spent its number
  assert.deepEqual(files(), ['ai_openrouter_2.bin']);

  const { models: offered } = (await models.access.workloadModels())[0]!;
  // A router's model ids contain a slash of their own. It must survive, although the ref also uses
  // a slash to part the connection from the model.
  const routed = offered.find(({ id }) => id.includes('/'))!;
  assert.equal((await models.access.resolve({ connection: 'ai:openrouter:2', modelId: routed.id })).modelId, routed.id);
});

test('a sign-in that is cancelled at the last moment, or to an account without models, leaves nothing', async () => {
  answers = {
    '/login/device/code': { body: device },
    '/login/oauth/access_token': { body: { access_token: TOKEN } },
    '/copilot_internal/v2/token': { body: { token: TOKEN, expires_at: 9_999_999_999 } },
    '/models': { body: { data: [] } },
    '/user': { body: { login: 'ann' } },
  };
  const signIn = async (isCancelled: boolean) => {
    const { sessionId } = await call('models.loginStart', { provider: 'github-copilot' });
    // The request for '/user' marks the narrow gap that this test is about. Cancelling at that
    // point means that the file, already written, has to be removed again.
    onRequest = (path) => {
      if (path !== '/user') return; // the credential is stored, the connection not yet
      assert.equal(files().length, 1);
      // Not awaited: the hook is synchronous, and the server goes on to answer '/user' while the
      // cancel takes effect.
      if (isCancelled) call('models.loginCancel', { sessionId });
    };
    const { promptId } = await message(sessionId, 'prompt');
    await call('models.loginAnswer', { sessionId, promptId, value: '' });
    return failure(sessionId);
  };
  assert.equal(await signIn(true), 'Sign-in was cancelled');
  assert.match((await signIn(false))!, /^This account has no model/);
  // Covers both runs, the cancelled one and the one whose list of models came back empty.
  assert.deepEqual([ids(), files()], [[], []]);
});

// Each case breaks the sign-in at another point: the provider answers with an error, the
// connection drops, or the key arrives and cannot be stored. In the first, both the token and the
// page behind it are gone from the text, which ends in 'Unknown: …'.
for (const { name, answer, state, error } of [
  {
    name: 'a provider that quotes a token and a page',
    answer: { status: 400, body: { message: `Unknown: ${TOKEN}\n<html>` } },
    state: 'available',
    error: 'OpenRouter OAuth key exchange failed (HTTP 400): Unknown: …',
  },
  {
    name: 'a lost connection',
    answer: null,
    state: 'available',
    error: 'The provider could not be reached. Check your connection, then try again.',
  },
  {
    name: 'a missing secret store',
    answer: { body: { key: TOKEN } },
    state: 'unavailable',
    error: 'Secure storage is unavailable; credentials were not stored',
  },
] as const) {
  test(`${name} fails a sign-in with a text for the user`, async () => {
    answers = { '/api/v1/auth/keys': answer };
    // Set after `start`, so the module was installed with a working store and meets the failure
    // only when it saves.
    secrets.state = state;
    const { sessionId } = await call('models.loginStart', { provider: 'openrouter' });
    const { promptId } = await message(sessionId, 'prompt');
    // Answering the prompt takes the place of the browser's way back, so no callback is needed
    // here.
    await call('models.loginAnswer', { sessionId, promptId, value: 'the code, by hand' });
    assert.equal(await failure(sessionId), error);
    assert.deepEqual([ids(), files()], [[], []]);
  });
}

test('a sign-in that cannot be refreshed is marked until it can be again', async () => {
  // A second store over the same folder and secrets writes what a sign-in would have left. With
  // `expires: 0` the token counts as run out, so the first use has to refresh it.
  const store = createEncryptedCredentialStore(userData, secrets);
  await store.modify('ai:xai:1', async () => ({ type: 'oauth', access: jwt, refresh: TOKEN, expires: 0 }));
  access.addConnection({ id: 'ai:xai:1', ...grok, account: 'ann@example.com' });
  const changes: boolean[] = [];
  // Notes the mark as it stands at each change, which shows both how often listeners are told and
  // what they see.
  models.access.onChange(() => changes.push(models.access.needsReconnect('ai:xai:1')));
  const [group] = await models.access.workloadModels();
  const resolve = () => models.access.resolve({ connection: 'ai:xai:1', modelId: group!.models[0]!.id });

  const { fetch } = globalThis;
  // Node's fetch reports a network failure as a TypeError with the real reason in `cause`. The
  // `fetch` put back afterwards is the one that leads to the test's server.
  globalThis.fetch = () => Promise.reject(new TypeError('fetch failed', { cause: new Error('no network') }));
  await assert.rejects(resolve, { kind: 'connection', message: /^The provider could not be reached/ });
  globalThis.fetch = fetch;
  assert.deepEqual(changes, [], 'without a network nothing is known of the sign-in');

  answers['/oauth2/token'] = { status: 400, body: { error: 'invalid_grant' } };
  const expired = 'Grok · ann@example.com sign-in expired. Reconnect it in Access.';
  await assert.rejects(resolve, { kind: 'sign-in', message: expired });
  // The second refusal gives the same text but tells the listeners nothing new: `changes` ends
  // with one true, not two.
  await assert.rejects(resolve, { message: expired });
  assert.equal((await status('xai')).errorReason, expired);

  answers['/oauth2/token'] = { body: tokens };
  // The token endpoint now gives new tokens, so the refresh succeeds, the mark goes away and the
  // listeners hear false.
  await resolve();
  assert.equal((await status('xai')).status, 'connected');
  assert.deepEqual(changes, [true, false]);

  // The refresh above gave a token that lasts an hour, so it is made to run out again.
  await store.modify('ai:xai:1', async () => ({ type: 'oauth', access: jwt, refresh: TOKEN, expires: 0 }));
  answers['/oauth2/token'] = { status: 400, body: { error: 'invalid_grant' } };
  // Takes the account away while its refresh is under way. The refusal that arrives afterwards
  // must not mark a connection that is gone, and the user reads that the account is not connected,
  // not that it expired.
  onRequest = () => {
    access.reset();
    models.clearCredentials();
  };
  await assert.rejects(resolve, { message: 'This AI account is not connected. Choose another model.' });
  assert.equal(models.access.needsReconnect('ai:xai:1'), false);
});

const refusal = (text: string) => ({ status: 401, body: { error: { message: text } } });

// The second refresh fails with an error, and the third gives back the very token that was just
// refused. Neither sends the request again, so two paths are asked. Only the first case brings a
// different token, ending in '-new', and goes on to a third request.
for (const { name, refreshed, asked, reason } of [
  {
    name: 'is refreshed once, and the request goes out again',
    refreshed: { body: { ...tokens, access_token: `${jwt}-new` } },
    asked: ['/v1/responses', '/oauth2/token', '/v1/responses'],
    reason: undefined,
  },
  {
    name: 'that cannot be refreshed marks the account until it can',
    refreshed: { status: 400, body: { error: 'invalid_grant' } },
    asked: ['/v1/responses', '/oauth2/token'],
    reason: 'Grok · ann@example.com sign-in expired. Reconnect it in Access.',
  },
  {
    name: 'that is refused when it is fresh marks the account, too',
    refreshed: { body: tokens },
    asked: ['/v1/responses', '/oauth2/token'],
    reason: 'Grok · ann@example.com sign-in expired. Reconnect it in Access.',
  },
]) {
  test(`a sign-in that the provider refuses and ${name}`, async () => {
    const store = createEncryptedCredentialStore(userData, secrets);
    // Far enough ahead that nothing is refreshed beforehand; the refresh comes from the provider's
    // 401 alone.
    const expires = Date.now() + 9_999_999;
    await store.modify('ai:xai:1', async () => ({ type: 'oauth', access: jwt, refresh: TOKEN, expires }));
    access.addConnection({ id: 'ai:xai:1', ...grok, account: 'ann@example.com' });
    const requests: string[] = [];
    answers = { '/v1/responses': refusal('no'), '/oauth2/token': refreshed };
    onRequest = (path) => {
      // `push` returns the new length, so 3 is the repeated request. It gets 402 instead of 401,
      // which shows in the error that the second attempt got through, and which must not mark the
      // account.
      if (requests.push(path) === 3) answers['/v1/responses'] = { status: 402, body: {} };
    };
    const { errorMessage } = await ask('ai:xai:1');
    assert.deepEqual(requests, asked);
    assert.equal((await status('xai')).errorReason, reason);
    assert.equal(models.access.needsReconnect('ai:xai:1'), reason !== undefined);
    assert.match(errorMessage!, reason ? /sign-in expired|401/ : /402/);

    onRequest = () => {};
    // A token that differs from the refused one clears the mark. The result of this run is not
    // looked at, only the mark.
    answers['/oauth2/token'] = { body: { ...tokens, access_token: `${jwt}-newer` } };
    answers['/v1/responses'] = { body: {} };
    await ask('ai:xai:1');
    assert.equal(models.access.needsReconnect('ai:xai:1'), false);
  });
}

test('a refused key marks the account, and nobody reads it in the failure', async () => {
  // The saved key must vanish from the failure although it is short. TOKEN is not stored in this
  // test, so it has to be recognised without being known.
  const key = 'sk-short-key';
  await call('models.saveApiKey', { provider: 'openai', key });
  // The filler alone is 6 × 999 = 5,994 characters, so the text has to be cut to stay within
  // 4,000.
  answers['/v1/responses'] = refusal(`Incorrect API key provided: ${key}, session ${TOKEN}. ${'More. '.repeat(999)}`);
  const answer = await ask('ai:openai:1');
  assert.match(answer.errorMessage!, /401.*Incorrect API key provided: …, session …/);
  assert.ok(answer.errorMessage!.length <= 4_000);
  // Searches the whole answer, not only its message, in case a secret is kept in another field.
  assert.doesNotMatch(JSON.stringify(answer), new RegExp(`${key}|${TOKEN}`));
  assert.equal((await status('openai')).errorReason, 'OpenAI API · API key 1 was refused. Reconnect it in Access.');
});

test("Google's limit for a minute keeps its name and its end", async () => {
  await call('models.saveApiKey', { provider: 'google', key: 'right' });
  // The filler of 1,200 characters stands between the name of the limit and the delay, so cutting
  // the text off at its end would lose the delay.
  const violation = { quotaId: 'GenerateRequestsPerMinutePerProjectPerModel-FreeTier', about: 'More. '.repeat(200) };
  const body = { error: { code: 429, message: 'Exceeded.', details: [violation, { retryDelay: '41s' }] } };
  onRequest = (path) => {
    // The path contains the model, which the test does not know beforehand. The hook therefore
    // sets the answer for whatever path comes in, just before the server looks it up.
    answers[path] = { status: 429, body };
  };
  assert.match((await ask('ai:google:1')).errorMessage!, /PerMinute.*retryDelay\W+41s/s);
});

test('a key that is refused like a wrong request marks the account, too', async () => {
  await call('models.saveApiKey', { provider: 'google', key: 'wrong' });
  // The status is 400, like that of a malformed request, so the reason in the details is what
  // tells a refused key apart.
  const body = { error: { code: 400, message: 'Not valid.', details: [{ reason: 'API_KEY_INVALID' }] } };
  onRequest = (path) => {
    answers[path] = { status: 400, body };
  };
  await ask('ai:google:1');
  assert.match((await status('google')).errorReason!, /was refused/);
});

test('a disconnect does not wait for a refresh that hangs, and nothing of it is written', async () => {
  const store = createEncryptedCredentialStore(userData, secrets);
  await store.modify('ai:xai:1', async () => ({ type: 'oauth', access: jwt, refresh: TOKEN, expires: 0 }));
  access.addConnection({ id: 'ai:xai:1', ...grok });
  const asked = Promise.withResolvers<void>();
  answers['/oauth2/token'] = 'silence';
  onRequest = () => asked.resolve();
  // `assert.rejects` is attached at once, before the disconnect, so the rejection has a handler
  // whenever it comes.
  const run = assert.rejects(ask('ai:xai:1'), { message: 'This AI account is not connected. Choose another model.' });
  // Waits until the refresh has reached the server; otherwise the disconnect could come first and
  // there would be nothing to interrupt.
  await asked.promise;
  const start = performance.now();
  await call('models.disconnect', { connectionId: 'ai:xai:1' });
  assert.ok(performance.now() - start < 5_000); // the provider library gives up after 15 s
  await run;
  assert.deepEqual([ids(), files()], [[], []]);
});

test('a run that is stopped while its sign-in is refreshed does not lose the new one', async () => {
  const store = createEncryptedCredentialStore(userData, secrets);
  const expires = Date.now() + 9_999_999;
  await store.modify('ai:xai:1', async () => ({ type: 'oauth', access: jwt, refresh: TOKEN, expires }));
  access.addConnection({ id: 'ai:xai:1', ...grok });
  const stop = new AbortController();
  const requests: string[] = [];
  // The provider hands out a new refresh token with each refresh here. If the stopped run threw it
  // away, the store would keep the old one.
  answers = { '/v1/responses': refusal('no'), '/oauth2/token': { body: { ...tokens, refresh_token: 'the next one' } } };
  onRequest = (path) => {
    requests.push(path);
    // Stops the run while the server is still handling the refresh, before it has answered.
    if (path === '/oauth2/token') stop.abort();
  };
  await ask('ai:xai:1', stop.signal);
  const [group] = await models.access.workloadModels();
  await models.access.resolve({ connection: 'ai:xai:1', modelId: group!.models[0]!.id });
  // Two requests in all: the stopped run does not send its question again, and the `resolve` after
  // it needs no second refresh.
  assert.deepEqual(requests, ['/v1/responses', '/oauth2/token'], 'the refresh went on');
  const credential = await store.read('ai:xai:1');
  assert.equal(credential?.type === 'oauth' && credential.refresh, 'the next one');
});

for (const provider of ['anthropic', 'openai-codex']) {
  test(`a consent that was denied in the browser ends the sign-in (${provider})`, async () => {
    const replaced = await call('models.loginStart', { provider });
    await message(replaced.sessionId, 'prompt'); // it holds the port until the next one takes it
    const { sessionId } = await call('models.loginStart', { provider });
    const { promptId, prompt } = await message(sessionId, 'prompt');
    // Some providers first ask how to sign in. Choosing the browser leads to the same event that
    // the others send right away.
    if (prompt.type === 'select') await call('models.loginAnswer', { sessionId, promptId, value: 'browser' });
    await message(sessionId, 'event', 'auth_url');
    const { redirect_uri: target, state } = Object.fromEntries(new URL(opened.at(-1)!).searchParams);
    const answer = new URL(target!);
    // Port and path stay as the provider was told; only the host changes to the one where the
    // callback server listens during tests.
    answer.hostname = callbackHost;
    // A return with another `state` does not belong to this sign-in, so it must not end it. The
    // same refusal with the right `state` does.
    await browse(`${answer}?error=access_denied&state=of-another-page`);
    assert.ok(!messages.some((it) => it.kind === 'done' && it.sessionId === sessionId));
    await browse(`${answer}?error=access_denied&state=${state}`);
    assert.equal(await failure(sessionId), 'Sign-in was refused');
    assert.deepEqual([ids(), files()], [[], []]);
  });
}

test('a sign-in whose port is taken says so', async (t) => {
  // Takes the port on the very host that the sign-in uses; on another host the two would not meet.
  const other = createServer().listen(53692, callbackHost);
  t.after(() => other.close());
  await once(other, 'listening');
  const { sessionId } = await call('models.loginStart', { provider: 'anthropic' });
  const text = 'Another program holds the port that this sign-in needs. Close it, then try again.';
  assert.equal(await failure(sessionId), text);
});

test('keys and disconnects change the list, and no number is used twice', async () => {
  const save = (provider: string, key: string) => call('models.saveApiKey', { provider, key });
  const refusals: [Promise<unknown>, string][] = [
    [save('anthropic', '  '), 'Enter an API key'],
    [save('anthropic', 'one\ntwo'), 'An API key has no line breaks, spaces or accents. Copy it again.'],
    [save('openai-codex', 'k'), 'Codex does not take an API key'],
    [save('nobody', 'k'), "Unknown provider 'nobody'"],
    [call('models.loginStart', { provider: 'openai' }), 'OpenAI API has no sign-in'],
    [call('models.loginStart', { provider: 'nobody' }), "Unknown provider 'nobody'"],
    [call('models.disconnect', { connectionId: 'ai:anthropic:1' }), 'Unknown AI connection'],
  ];
  // Checks the code and the text for the user together, since both are part of what a caller gets.
  for (const [refused, userMessage] of refusals) await assert.rejects(refused, { code: 'invalid_args', userMessage });

  // Both are saved at once, yet each gets its own number in the order of the calls: 'one' is 1 and
  // 'two' is 2. The blanks around the first are cut, as the stored key shows further down.
  await Promise.all([save('anthropic', ' one '), save('anthropic', 'two')]);
  access.setDefault('ai:anthropic:2');
  const replaced = { connectionId: 'ai:anthropic:2', replacedBy: 'ai:anthropic:1' };
  let isLeftFirst = false;
  // Fires while the old account is still in the list, so whatever runs on it can move over before
  // it goes.
  models.access.onReplace(() => {
    isLeftFirst = ids().includes(replaced.connectionId);
  });
  const { providers } = await call('models.disconnect', replaced);
  assert.ok(isLeftFirst, 'an account goes once nothing is on it');
  // The removed account was the default, and the one that replaces it takes over that role.
  assert.equal(access.connections('ai')[0]!.isDefault, true);
  assert.equal(providers.find(({ id }) => id === 'anthropic')?.connections, 1);
  // Number 2 is free again but not given out, so an old reference to it cannot point to another
  // account.
  assert.equal((await save('anthropic', 'three')).connectionId, 'ai:anthropic:3');
  assert.deepEqual(ids(), ['ai:anthropic:1', 'ai:anthropic:3']);
  const { models: registry } = await models.access.resolve({
    connection: 'ai:anthropic:1',
    modelId: (await models.access.workloadModels())[0]!.models[0]!.id,
  });
  assert.equal((await registry.getAuth('anthropic'))?.auth.apiKey, 'one');

  // With the settings, the connections and the credentials all emptied, numbering starts at 1
  // again.
  stored.clear();
  access.reset();
  models.clearCredentials();
  assert.deepEqual(files(), []);
  await save('anthropic', 'k');
  assert.deepEqual(ids(), ['ai:anthropic:1']);
});

test('the default account comes first, with the models of its plan alone', async () => {
  await call('models.saveApiKey', { provider: 'openai', key: 'k' });
  // The expiry lies so far ahead that no refresh is asked for.
  const plan = { type: 'oauth', access: jwt, refresh: TOKEN, expires: Number.MAX_SAFE_INTEGER } as const;
  const store = createEncryptedCredentialStore(userData, secrets);
  // The credential itself names the models of the plan, and the list is narrowed down to them.
  await store.modify('ai:github-copilot:1', async () => ({ ...plan, availableModelIds: ['gpt-5-mini'] }));
  access.addConnection({ ...grok, id: 'ai:github-copilot:1', name: 'GitHub Copilot', ref: 'github-copilot' });
  access.setDefault('ai:github-copilot:1');

  const groups = await models.access.workloadModels();
  // The OpenAI account was added first, so this order comes from the default alone.
  assert.deepEqual(
    groups.map(({ connection }) => connection),
    ['ai:github-copilot:1', 'ai:openai:1'],
  );
  assert.deepEqual(
    groups[0]!.models.map(({ id }) => id),
    ['gpt-5-mini'],
  );
});

test('a model is refused with the reason that the user can act on', async () => {
  await call('models.saveApiKey', { provider: 'openai', key: 'k' });
  await call('models.saveApiKey', { provider: 'openai', key: 'k' });
  // One of two accounts is now unreadable. The provider still counts as connected through the
  // other, and the error is listed with the account that it concerns.
  writeFileSync(join(userData, 'pi-credentials/ai_openai_1.bin'), 'damaged');
  const remedy = 'Reconnect OpenAI API in Access.';
  const half = await status('openai');
  assert.deepEqual(
    [half.status, half.connectionErrors],
    ['connected', [{ connectionId: 'ai:openai:1', reason: remedy }]],
  );

  // With the second file gone as well, no account works, so the error moves up to the provider and
  // no group is left.
  rmSync(join(userData, 'pi-credentials/ai_openai_2.bin'));
  assert.equal((await status('openai')).errorReason, remedy);
  assert.deepEqual(await models.access.workloadModels(), []);
  // In turn: an id without a number, an account that was never added, a file that cannot be read
  // and a file that is missing. The account is checked before the model, so the model id 'm' does
  // not matter.
  const reasons = {
    'ai:openai': "'ai:openai' is not an AI connection",
    'ai:openai:3': 'This AI account is not connected. Choose another model.',
    'ai:openai:1': `Stored OpenAI API credentials could not be read. ${remedy}`,
    'ai:openai:2': remedy,
  };
  for (const [connection, reason] of Object.entries(reasons)) {
    await assert.rejects(models.access.resolve({ connection, modelId: 'm' }), { message: reason });
  }
  await call('models.saveApiKey', { provider: 'openai', key: 'k' });
  // The account works here, so the refusal is about the model, and its slash appears unchanged in
  // the text.
  await assert.rejects(models.access.resolve({ connection: 'ai:openai:3', modelId: 'a/b' }), {
    message: "Model 'ai:openai:3/a/b' cannot run a workload",
  });
});

test('the next start clears up what a killed one and earlier versions have left', async () => {
  await call('models.saveApiKey', { provider: 'openai', key: 'k' });
  const store = createEncryptedCredentialStore(userData, secrets);
  await store.modify('ai:xai:7', async () => ({ type: 'api_key', key: 'k' })); // killed before its connection was added
  access.addConnection({ id: 'ai:xai', ...grok });
  access.addConnection({ id: 'ai:xai:2', ...grok });
  await start();
  // The credential without a connection and the connection without a number are cleared away.
  // 'ai:xai:2' has a number but no credential; it stays with an error, so the user can reconnect
  // it.
  assert.deepEqual([ids(), files()], [['ai:openai:1', 'ai:xai:2'], ['ai_openai_1.bin']]);
  assert.equal((await status('xai')).status, 'error');

  rmSync(join(userData, 'pi-credentials'), { recursive: true });
  // A plain file where the folder belongs makes the listing fail. The start must still succeed and
  // leave only a warning.
  writeFileSync(join(userData, 'pi-credentials'), '');
  await start();
  assert.match(String(warnings.at(-1)), /^Credential sweep skipped \(ENOTDIR\): /);
});

test('the folder of the data is told, and shown on request', async () => {
  assert.deepEqual(await call('models.dataDir', { reveal: false }), { path: userData });
  assert.deepEqual(opened, []);
  await call('models.dataDir', { reveal: true });
  assert.deepEqual(opened, ['the folder']);
});

test('in test mode an account is connected from the start, and the driver scripts the sign-ins', async () => {
  const { drive, reset } = await start(true);
  // Called without an argument, it takes the script away, and sign-ins succeed again without
  // steps.
  const script = (it?: object) => drive('test:set_provider_login_script', it);
  // Leave out `answer` when the script has no prompt, or this would wait for one that never comes.
  const signIn = async (provider: string, answer?: string) => {
    const { sessionId } = await call('models.loginStart', { provider });
    if (answer !== undefined) {
      const { promptId } = await message(sessionId, 'prompt');
      await call('models.loginAnswer', { sessionId, promptId, value: answer });
    }
    return failure(sessionId);
  };
  const labels = async () => (await models.access.workloadModels()).map(({ label }) => label);
  assert.deepEqual(await labels(), ['Codex · Account 1']);

  assert.equal(await signIn('xai'), null);
  script({
    steps: [{ prompt: { type: 'text', message: 'Code' }, expect: 'yes' }],
    email: 'a@example.com',
    plan: 'plus',
  });
  // The script stays in force after a failed sign-in, so the next one meets the same prompt. The
  // failed one adds no account to the list below.
  assert.equal(await signIn('openai-codex', 'no'), "Unexpected answer 'no'");
  assert.equal(await signIn('openai-codex', 'yes'), null);
  assert.deepEqual(await labels(), ['Codex · Account 1', 'Grok · Account 1', 'Codex · a@example.com']);
  // The plan is stored under its display name: 'plus' becomes 'ChatGPT Plus'.
  assert.equal(access.connections('ai').at(-1)?.plan, 'ChatGPT Plus');
  script({ steps: [], fail: 'Refused' });
  assert.equal(await signIn('xai'), 'Refused');

  await reset();
  access.reset();
  assert.deepEqual(await labels(), ['Codex · Account 1']);
  // Clearing the credentials leaves the built-in account usable, since it has no file to lose.
  models.clearCredentials(); // as "Delete everything" does
  assert.deepEqual(await labels(), ['Codex · Account 1']);
  script();
  assert.equal(await signIn('xai'), null);
  // None of the sign-ins in test mode has written a credential to disk.
  assert.deepEqual(files(), []);
});
