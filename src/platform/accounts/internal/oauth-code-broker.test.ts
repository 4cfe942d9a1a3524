/*
 * Plays a whole browser sign-in against the broker over real loopback connections. `started`
 * replaces the browser with a promise for the URL that would be opened, and `visit` acts as the
 * browser coming back to the redirect address found in it. The tests compare the page that the
 * visitor gets with the way `result` settles, since the two can differ. Sign-ins that end without
 * a callback use openers that throw or do nothing.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { type OutgoingHttpHeaders, request, Server } from 'node:http';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { mock, test } from 'node:test';
import { OAuthCodeBroker } from './oauth-code-broker.ts';
import type { AuthorizationConfig } from './provider.ts';

const config: AuthorizationConfig = {
  endpoint: 'https://id.example.com:443/authorize',
  clientId: 'zivra app',
  scopes: ['mail', 'profile', 'mail'],
  parameters: { prompt: 'consent' },
};
const live = new AbortController().signal;
const refusal = (userMessage: string, code = 'unavailable') => ({ name: 'EntryError', code, userMessage });

const RECEIVED = '200 Zivra received the sign-in response. Return to Zivra.';
const FOREIGN = '400 This request is not a Zivra sign-in response.';
const INVALID = '400 Invalid sign-in response.';

/** A sign-in whose browser has just opened. */
async function started(signal = live) {
  const opened = Promise.withResolvers<URL>();
  const broker = new OAuthCodeBroker(async (url) => opened.resolve(new URL(url)));
  const result = broker.authorize(config, signal);
  // Some tests make `result` reject before they await it. This handler prevents an unhandled
  // rejection, and a later `assert.rejects(result)` still sees the error.
  result.catch(() => {});
  const url = await opened.promise;
  const { redirect_uri: redirectUri, state, ...query } = Object.fromEntries(url.searchParams);
  return { url, query, redirectUri: new URL(redirectUri!), state: state!, result };
}

async function visit(url: string | URL, options: { method?: string; headers?: OutgoingHttpHeaders } = {}) {
  // Without an agent each visit opens its own connection, so a closed listener shows as
  // ECONNREFUSED instead of hiding behind a reused socket. `once` rejects with that error.
  const sent = request(url, { agent: false, ...options }).end();
  const [response] = await once(sent, 'response');
  return `${response.statusCode} ${await text(response)}`;
}

test('the browser asks for consent and comes back with the code', async () => {
  const { url, query, redirectUri, state, result } = await started();
  assert.equal(url.origin + url.pathname, 'https://id.example.com/authorize');
  assert.match(redirectUri.href, /^http:\/\/127\.0\.0\.1:\d+\/oauth\/callback$/);
  assert.equal(await visit(`${redirectUri}?code=a%2Fb&state=${state}&iss=x`), RECEIVED);
  const { codeVerifier, ...rest } = await result;
  assert.deepEqual(rest, { code: 'a/b', redirectUri: redirectUri.href });
  // Compared as entries, so the order counts too. The repeated scope `mail` is sent once, and the
  // challenge must be the SHA-256 of the verifier that `result` returned. `started` has already
  // taken out `state` and the redirect address.
  assert.deepEqual(Object.entries(query), [
    ['prompt', 'consent'],
    ['client_id', 'zivra app'],
    ['response_type', 'code'],
    ['response_mode', 'query'],
    ['scope', 'mail profile'],
    ['code_challenge', createHash('sha256').update(codeVerifier).digest('base64url')],
    ['code_challenge_method', 'S256'],
  ]);
  // 32 random bytes are 256 bits, which take 43 base64url characters of 6 bits without padding.
  for (const secret of [state, codeVerifier]) assert.match(secret, /^[\w-]{43}$/);
  await assert.rejects(visit(redirectUri), { code: 'ECONNREFUSED' });
});

test('whatever is no answer to this sign-in changes nothing', async () => {
  const { redirectUri, state, result } = await started();
  const valid = `code=x&state=${state}`;
  const many = Array.from({ length: 19 }, (_, index) => `&p${index}=1`).join('');
  // Each entry carries the right code and state, and differs just in path, method or Host. `%63`
  // is an escaped `c`, which the URL parser leaves as it is, so the path is compared without
  // decoding.
  const foreign: Parameters<typeof visit>[] = [
    [new URL(`/other?${valid}`, redirectUri)],
    [new URL(`/oauth/callback/?${valid}`, redirectUri)],
    [new URL(`/oauth/%63allback?${valid}`, redirectUri)],
    [`${redirectUri}?${valid}`, { method: 'POST' }],
    [`${redirectUri}?${valid}`, { headers: { Host: `localhost:${redirectUri.port}` } }],
    [`${redirectUri}?${valid}`, { headers: { Host: 'evil.example.com' } }],
  ];
  for (const [url, options] of foreign) assert.equal(await visit(url, options), FOREIGN, String(url));
  // The `é` state has 43 characters like a real one, but 86 bytes in UTF-8, so it must fail
  // cleanly even where lengths are compared in bytes. `many` adds 19 parameters to code and state,
  // which makes 21.
  const invalid = [
    '',
    'code=x',
    'error=access_denied',
    `code=x&state=${'x'.repeat(43)}`,
    `code=x&state=${'é'.repeat(43)}`,
    `${valid}&state=${state}`,
    `${valid}&error=access_denied`,
    `${valid}&code=y`,
    `${valid}${many}`,
    `state=${state}`,
    `state=${state}&code=`,
    `state=${state}&error=`,
    `state=${state}&code=a%0Ab`,
    `state=${state}&code=${'x'.repeat(4097)}`,
  ];
  for (const query of invalid) assert.equal(await visit(`${redirectUri}?${query}`), INVALID, query);
  await assert.rejects(visit(`${redirectUri}?${valid}&long=${'x'.repeat(8192)}`), { code: 'ECONNRESET' });
  // The same state still works after all those refusals, so a bad callback must neither use it up
  // nor settle the sign-in.
  assert.equal(await visit(`${redirectUri}?${valid}`), RECEIVED);
  assert.equal((await result).code, 'x');
});

test('only the first answer counts, also over a connection that was open before', async () => {
  const { redirectUri, state, result } = await started();
  // Sends the request line but not the end of the headers. The connection is thus open before the
  // first answer arrives, while its request is not yet complete. Closing it may reset the socket,
  // hence the ignored errors.
  const socket = connect(Number(redirectUri.port), redirectUri.hostname).on('error', () => {});
  socket.write(`GET /oauth/callback?code=second&state=${state} HTTP/1.1\r\n`);
  const late = text(socket).catch(() => '');
  assert.equal(await visit(`${redirectUri}?code=first&state=${state}`), RECEIVED);
  // The blank line completes the second request, after the first has been answered. An empty reply
  // is as good as another page here, as long as it does not confirm receipt.
  socket.write(`Host: ${redirectUri.host}\r\n\r\n`);
  assert.doesNotMatch(await late, /Zivra received/);
  assert.equal((await result).code, 'first');
});

test('the provider says no', async () => {
  const { redirectUri, state, result } = await started();
  assert.equal(await visit(`${redirectUri}?error=access_denied&state=${state}`), RECEIVED);
  await assert.rejects(result, refusal('Sign-in was refused', 'denied'));
});

test('a sign-in ends when it is stopped, takes too long or finds no browser', async () => {
  const stopping = new AbortController();
  const { redirectUri, result } = await started(stopping.signal);
  stopping.abort();
  await assert.rejects(result, refusal('Sign-in was stopped'));
  await assert.rejects(visit(redirectUri), { code: 'ECONNREFUSED' });

  // This opener throws at once instead of returning a rejected promise, and the broker must handle
  // both alike.
  const noBrowser = new OAuthCodeBroker(() => assert.fail('opened'));
  await assert.rejects(noBrowser.authorize(config, live), refusal('The sign-in browser could not open'));
  const soon = new AbortController();
  // `authorize` runs up to its first await before it returns, so its abort handler is in place
  // when `soon` aborts. The message shows that the abort won and the opener was not reached.
  const early = noBrowser.authorize(config, soon.signal);
  soon.abort();
  await assert.rejects(early, refusal('Sign-in was stopped'));
  await assert.rejects(noBrowser.authorize(config, soon.signal), refusal('Sign-in was stopped'));

  const impatient = new OAuthCodeBroker(async () => {}, 20);
  await assert.rejects(impatient.authorize(config, live), refusal('Sign-in timed out'));
});

test('a computer without IPv4 listens on its IPv6 address', async () => {
  const hosts: string[] = [];
  // The error comes on the next tick, as from a real server, so that handlers attached after
  // `listen` returns still receive it.
  const listen = mock.method(Server.prototype, 'listen', function (this: Server, _port: number, host: string) {
    hosts.push(host);
    const error = Object.assign(new Error('no address'), { code: 'EADDRNOTAVAIL' });
    process.nextTick(() => this.emit('error', error));
    return this;
  });
  try {
    const broker = new OAuthCodeBroker(() => assert.fail('opened'));
    await assert.rejects(broker.authorize(config, live), refusal('Sign-in could not finish'));
  } finally {
    listen.mock.restore();
  }
  assert.deepEqual(hosts, ['127.0.0.1', '::1']);
});

test('a configuration that breaks the rules opens nothing', async () => {
  // The broker catches what its opener throws, so a call would not fail the test directly. It
  // would show as the message about the browser, which does not match the expected refusal.
  const broker = new OAuthCodeBroker(() => assert.fail('opened'));
  const refused: Partial<AuthorizationConfig>[] = [
    ...['/authorize', 'http://id.example.com/', 'https://id.example.com/?', 'https://id.example.com/#x'],
    ...['https://user@id.example.com/', 'https://id.example.com:8443/'],
  ].map((endpoint) => ({ endpoint }));
  for (const clientId of ['', ' ', 'a\nb', 'x'.repeat(513)]) refused.push({ clientId });
  for (const scopes of [[], ['a b'], ['a"b'], ['a\\b'], ['é'], [''], ['x'.repeat(257)], Array(101).fill('x')]) {
    refused.push({ scopes });
  }
  for (const name of ['Scope', 'CLIENT_SECRET', '1a', 'a-b', '', 'a'.repeat(65)])
    refused.push({ parameters: { [name]: 'x' } });
  refused.push({ parameters: { a: 'x\r' } }, { parameters: { a: 'x'.repeat(513) } });
  refused.push({ parameters: Object.fromEntries(Array.from({ length: 21 }, (_, index) => [`p${index}`, 'x'])) });
  for (const change of refused) {
    const authorized = broker.authorize({ ...config, ...change }, live);
    await assert.rejects(authorized, refusal('Invalid sign-in configuration', 'invalid_args'), JSON.stringify(change));
  }
  // Each scope is acceptable by itself, and the index in front keeps them from collapsing as
  // duplicates. Together they have 40 × 256 = 10,240 characters, so the refusal is about the size
  // of the whole request.
  const scopes = Array.from({ length: 40 }, (_, index) => String(index).padEnd(256, 'x'));
  const large = broker.authorize({ ...config, scopes }, live);
  await assert.rejects(large, refusal('Sign-in request is too large', 'invalid_args'));
});
