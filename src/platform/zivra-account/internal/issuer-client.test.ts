/*
 * Tests the client of the sign-in service against a real HTTP server on the loopback address,
 * which records each request and replies with whatever `answer` holds at that moment. The tests
 * play both other parties: the service, by setting `answer`, and the user's browser, by fetching
 * the callback link that the e-mail request carried as `redirect_to`. Both `requests` and `answer`
 * are shared and reset before each test, so a test can count its requests from 0.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { after, before, beforeEach, test } from 'node:test';
import {
  type IssuerConfig,
  refreshSession,
  signOutAccount,
  startEmailSignIn,
  verifyEmailCode,
} from './issuer-client.ts';

const PATH = '/zivra-account/callback';
/**
 * Fits the callback's rule for link codes: 8 to 128 letters, digits or hyphens.
 */
const LINK_CODE = '0f3c-link-code';
const ID = '3f2b8a54-9c1d-4e7f-8a6b-1c2d3e4f5a6b';
const TOKENS = {
  access_token: 'access',
  refresh_token: 'refresh',
  expires_in: 60,
  user: { id: ID, email: 'a@b.test' },
};

interface Request {
  method: string | undefined;
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

let config: IssuerConfig;
let requests: Request[];
/**
 * May be replaced between two requests of one test, so that the e-mail request and the token
 * exchange get different replies.
 */
let answer: (response: ServerResponse, request: Request) => unknown;

/**
 * Sends no content-type, so the tests also show that the client does not depend on one.
 */
const json =
  (value: unknown, status = 200) =>
  (response: ServerResponse) =>
    response.writeHead(status).end(JSON.stringify(value));

const server = createServer(async (incoming, response) => {
  const { method, url = '', headers } = incoming;
  // The body is read to its end and recorded before the reply, so a test that has its response
  // finds the complete request in `requests`.
  const request = { method, url, headers, body: await text(incoming) };
  requests.push(request);
  answer(response, request);
});
before(async () => {
  // Port 0 lets the system choose a free port, so `config` can be built only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  config = { issuerUrl: `http://127.0.0.1:${port}`, publishableKey: 'key' };
});
after(() => {
  server.close();
  // `close()` takes no new connections but waits for busy ones, so these are ended as well.
  server.closeAllConnections();
});
beforeEach(() => {
  requests = [];
  answer = json({});
});

async function start(options?: { timeoutMs: number }) {
  const { session, cancel } = await startEmailSignIn(config, ' a@b.test ', PATH, options);
  return { session, cancel, link: callbackUrl() };
}
const callbackUrl = () => new URL(requests[0]!.url, config.issuerUrl).searchParams.get('redirect_to')!;
const visit = async (link: string, code: string) => (await fetch(`${link}?code=${code}`)).text();
/**
 * With no listener left the connection is refused, which `fetch` reports as a `TypeError`. A 404
 * would resolve and so fail this assertion.
 */
const assertClosed = (link: string) => assert.rejects(fetch(link), TypeError);

test('a mailed link signs in', async () => {
  const { session, link } = await start();
  const [sent] = requests;
  assert.match(link, /^http:\/\/127\.0\.0\.1:\d+\/zivra-account\/callback$/);
  assert.equal(sent!.url, `/auth/v1/otp?redirect_to=${encodeURIComponent(link)}`);
  assert.equal(sent!.headers.apikey, 'key');
  assert.equal(sent!.headers['content-type'], 'application/json');
  const { code_challenge, ...rest } = JSON.parse(sent!.body);
  assert.deepEqual(rest, { email: 'a@b.test', create_user: true, code_challenge_method: 's256' });

  // What is no visit of the link leaves the sign-in waiting.
  assert.equal((await fetch(link.replace('callback', 'other'))).status, 404);
  // The path and the code are good here, so the method alone causes the 404.
  assert.equal((await fetch(`${link}?code=${LINK_CODE}`, { method: 'POST' })).status, 404);

  // Set only now: the e-mail request got an empty object, and the tokens are for the exchange that
  // the visit sets off.
  answer = json(TOKENS);
  const page = await fetch(`${link}?code=${LINK_CODE}`);
  assert.equal(page.headers.get('content-type'), 'text/html; charset=utf-8');
  assert.equal(page.headers.get('cache-control'), 'no-store');
  assert.match(await page.text(), /<title>Zivra<\/title>.*<p>You can close this tab and return to Zivra\.<\/p>/);
  const { expiresAt, ...tokens } = await session;
  assert.deepEqual(tokens, { accessToken: 'access', refreshToken: 'refresh', accountId: ID, email: 'a@b.test' });
  // A lifetime of 60 seconds becomes a moment about 60,000 ms ahead; the allowance of 30,000 ms is
  // for a slow run.
  assert.ok(Math.abs(expiresAt - Date.now() - 60_000) < 30_000);

  const exchange = requests[1]!;
  const { auth_code, code_verifier } = JSON.parse(exchange.body);
  assert.equal(exchange.url, '/auth/v1/token?grant_type=pkce');
  assert.equal(auth_code, LINK_CODE);
  // PKCE allows no verifier shorter than 43 characters.
  assert.match(code_verifier, /^[\w-]{43}$/);
  // Ties the two requests together: the challenge sent with the e-mail has to be the SHA-256 hash
  // of the verifier sent with the exchange, or the service could not match them.
  assert.equal(createHash('sha256').update(code_verifier).digest('base64url'), code_challenge);
  await assertClosed(link);
});

// Each breaks the rule for link codes in its own way: no characters, 7 where 8 are the least, 129
// where 128 are the most, underscores, and a line break after eight good digits. The last one
// fails because `$` without the `m` flag matches only at the very end in JavaScript.
for (const code of ['', '1234567', 'a'.repeat(129), 'link_code_1', '12345678%0A']) {
  test(`a link with the code "${code}" fails, and its visitor is told`, async () => {
    const { session, link } = await start();
    assert.match(await visit(link, code), /<p>Sign-in did not finish\. Return to Zivra and try again\.<\/p>/);
    await assert.rejects(session, { name: 'AccountError', code: 'callback_failed' });
    await assertClosed(link);
    // Only the e-mail request went out: a malformed code is not offered to the service.
    assert.equal(requests.length, 1);
  });
}

test('nobody visits the link: the wait ends', async () => {
  // With no visit and no cancel, only the limit of 20 ms can settle the session.
  const { session, link } = await start({ timeoutMs: 20 });
  await assert.rejects(session, { code: 'timeout' });
  await assertClosed(link);
});

test('a cancelled sign-in ends, but not once its link has come', async () => {
  const cancelled = await start();
  cancelled.cancel();
  await assert.rejects(cancelled.session, { code: 'cancelled' });
  await assertClosed(cancelled.link);

  // `start` takes the link from the first request, which would otherwise still be that of the
  // cancelled sign-in.
  requests = [];
  const late = await start();
  // The cancel comes while the exchange is being answered, so after the link has brought its code
  // and before the tokens are back. From then on it has no effect, and the session still resolves.
  answer = (response) => {
    late.cancel();
    json(TOKENS)(response);
  };
  await visit(late.link, LINK_CODE);
  assert.equal((await late.session).accessToken, 'access');
});

/**
 * The redirect leads back to this server, so following it would show up as a second request, which
 * the count of 1 below rules out.
 */
const unsent: { name: string; answer: typeof answer }[] = [
  { name: 'refuses', answer: json({}, 429) },
  { name: 'sends elsewhere', answer: (response) => response.writeHead(307, { location: '/auth/v1/other' }).end() },
  { name: 'hangs up', answer: (response) => response.destroy() },
];

for (const { name, answer: refusal } of unsent) {
  test(`no sign-in starts when the service ${name}`, async () => {
    answer = refusal;
    await assert.rejects(start(), { name: 'AccountError', code: 'send_failed' });
    assert.equal(requests.length, 1);
    // The listener has to be open before the request, since its address is part of it. A failed
    // send must therefore close it again.
    await assertClosed(callbackUrl());
  });
}

test('an address that is none is not sent', async () => {
  // The blank inside the address survives trimming, so the check refuses it before anything is
  // sent.
  await assert.rejects(startEmailSignIn(config, 'a b@c.test', PATH), { code: 'invalid_email' });
  assert.equal(requests.length, 0);
});

test('a code signs in', async () => {
  answer = json(TOKENS);
  assert.equal((await verifyEmailCode(config, ' a@b.test ', '012345')).accountId, ID);
  assert.equal(requests[0]!.url, '/auth/v1/verify');
  // The leading zero has to arrive: as a number the code would turn into 12345.
  assert.deepEqual(JSON.parse(requests[0]!.body), { type: 'email', email: 'a@b.test', token: '012345' });
});

for (const [status, code] of [
  [400, 'invalid_code'],
  [422, 'invalid_code'],
  [500, 'exchange_failed'],
] as const) {
  test(`a code that is answered with ${status} fails with ${code}`, async () => {
    // The body holds good tokens each time, so the status alone decides: 400 and 422 blame the
    // code, 500 does not.
    answer = json(TOKENS, status);
    await assert.rejects(verifyEmailCode(config, 'a@b.test', '012345'), { code });
  });
}

test('a service that stays silent is given up', async (t) => {
  // The test puts its own signal in place of the timer, and the server aborts it instead of
  // replying. The limit is thus tried without waiting 15 seconds, and the recorded argument still
  // proves its length.
  const limit = new AbortController();
  const { mock } = t.mock.method(AbortSignal, 'timeout', () => limit.signal);
  answer = () => limit.abort();
  await assert.rejects(verifyEmailCode(config, 'a@b.test', '012345'), { code: 'exchange_failed' });
  assert.deepEqual(mock.calls[0]?.arguments, [15_000]);
});

/**
 * `change` is laid over `TOKENS`, and `result` is what must be found in the outcome, or null for a
 * refusal. An undefined value disappears in `JSON.stringify`, so that field is missing from the
 * reply. A bad lifetime falls back to 3,600 seconds and a bad refresh token to null, while a bad
 * access token or user id refuses the whole answer. The 4,097 characters are one more than a
 * stored session allows.
 */
const answers: { name: string; change: object; result: object | null }[] = [
  { name: 'no lifetime', change: { expires_in: undefined }, result: { seconds: 3_600 } },
  { name: 'no time to live', change: { expires_in: 0 }, result: { seconds: 3_600 } },
  { name: 'an empty refresh token', change: { refresh_token: '' }, result: { refreshToken: null } },
  { name: 'an endless refresh token', change: { refresh_token: 'r'.repeat(4_097) }, result: { refreshToken: null } },
  { name: 'no address', change: { user: { id: ID } }, result: { email: null } },
  { name: 'no access token', change: { access_token: undefined }, result: null },
  { name: 'an endless access token', change: { access_token: 'a'.repeat(8_193) }, result: null },
  { name: 'an id in capitals', change: { user: { id: ID.toUpperCase() } }, result: null },
  { name: 'no user', change: { user: null }, result: null },
];

for (const { name, change, result } of answers) {
  test(`tokens with ${name} are ${result ? 'taken' : 'refused'}`, async () => {
    answer = json({ ...TOKENS, ...change });
    const refreshed = refreshSession(config, 'old');
    if (!result) return assert.rejects(refreshed, { code: 'exchange_failed' });
    const { expiresAt, ...tokens } = await refreshed;
    // Rounded to whole minutes, so that the time since the reply does not count: 3,599,900 ms are
    // 59.998 minutes, which round to 60 and give 3,600 seconds.
    const seconds = Math.round((expiresAt - Date.now()) / 60_000) * 60;
    assert.partialDeepStrictEqual({ ...tokens, seconds }, result);
    assert.equal(requests[0]!.url, '/auth/v1/token?grant_type=refresh_token');
    assert.deepEqual(JSON.parse(requests[0]!.body), { refresh_token: 'old' });
  });
}

test('an answer that is no JSON is refused', async () => {
  // The status is 200 here, so the body alone is the reason for the refusal.
  answer = (response) => response.end('<html>');
  await assert.rejects(refreshSession(config, 'old'), { code: 'exchange_failed' });
});

test('signing out names the token and never fails', async () => {
  answer = json({}, 500);
  await signOutAccount(config, 'access');
  const { url, headers, body } = requests[0]!;
  assert.deepEqual(
    [url, headers.authorization, headers.apikey],
    ['/auth/v1/logout?scope=local', 'Bearer access', 'key'],
  );
  // The request has no body, and so it names no content type either.
  assert.deepEqual([headers['content-type'], body], [undefined, '']);
  // Nothing is expected to listen on port 1, so here the connection itself fails, and that is
  // swallowed just like the status 500 above.
  await signOutAccount({ ...config, issuerUrl: 'http://127.0.0.1:1' }, 'access');
});
