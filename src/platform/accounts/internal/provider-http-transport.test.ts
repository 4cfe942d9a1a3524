/*
 * Checks the transport through `localInternet`, where a handler of the test answers for the names
 * in `NAMES`. `over` gives a transport, one scope and two ways to send through it. The table
 * `answers` becomes one test per entry, each with its own server reply. The other tests cover what
 * is refused before sending, the time limit, the limit on simultaneous requests and the ways to
 * end them.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { type LocalInternet, localInternet } from '../../network/testing.ts';
import { EntryError } from '../../registry/index.ts';
import type { ProviderRequest } from './provider.ts';
import { ProviderHttpTransport } from './provider-http-transport.ts';

const HOST = 'api.example.com';
const ORIGIN = `https://${HOST}`;
const MIB = 1_048_576;
/**
 * `mixed` has a public and a private address, and one private address is enough for a refusal. The
 * scope in `over` also allows `nowhere`, which has no entry here and so no address.
 */
const NAMES = { [HOST]: ['8.8.8.8'], 'mixed.example.com': ['8.8.8.8', '10.0.0.1'] };
const live = new AbortController().signal;

const refusal = (userMessage: string, code = 'invalid_args') => ({ name: 'EntryError', code, userMessage });
const failure = refusal('Provider request failed', 'unavailable');

function over(internet: LocalInternet) {
  // A minute is long enough that the failures in the tests below come from the answer itself and
  // not from the timer.
  const transport = new ProviderHttpTransport({ internet, timeoutMs: 60_000 });
  const scope = transport.scope([ORIGIN, 'https://mixed.example.com', 'https://nowhere.example.com']);
  const get = (path: string, signal = live) => scope.port.request({ url: ORIGIN + path }, signal);
  return { transport, scope, get, send: (input: ProviderRequest) => scope.port.request(input, live) };
}

test('a request carries the token and the body, and nothing else that a server could know the user by', async () => {
  const seen: unknown[] = [];
  await using internet = await localInternet(NAMES, async (request, response) => {
    const { host: _host, ...headers } = request.headers;
    seen.push(request.method, request.url, headers, await text(request));
    response.writeHead(401, { 'Content-Type': 'Application/Problem+JSON; charset=UTF-8', 'Set-Cookie': 'a=b' });
    response.end('{"é":1}');
  });
  const answer = await over(internet).send({
    url: `${ORIGIN}/token?x=1`,
    method: 'POST',
    body: 'é=1',
    contentType: 'application/x-www-form-urlencoded',
    bearerToken: 'abc.def==',
  });
  // A 401 is an answer like others and does not throw. The body has 7 characters but 8 bytes, as
  // `é` takes two in UTF-8; for the same reason the request body `é=1` has a content length of 4.
  // The type comes back in lower case without its charset.
  assert.deepEqual(answer, { status: 401, contentType: 'application/problem+json', body: '{"é":1}', bytes: 8 });
  const headers = {
    accept: 'application/json, text/*;q=0.5',
    'accept-encoding': 'identity',
    'user-agent': 'Zivra-Provider/1',
    authorization: 'Bearer abc.def==',
    'content-type': 'application/x-www-form-urlencoded',
    'content-length': '4',
    connection: 'close',
  };
  assert.deepEqual(seen, ['POST', '/token?x=1', headers, 'é=1']);
});

test('what breaks the rules is refused before any name is looked up', async () => {
  // Both stubs throw, so a request that got past the checks would end with a different message
  // from the ones below.
  const internet = { resolve: () => assert.fail('looked up'), request: () => assert.fail('sent') };
  const { port } = new ProviderHttpTransport({ internet }).scope([ORIGIN]);
  const json = { contentType: 'application/json' } as const;
  // The casts let values through that the types forbid. `Access%5FToken` counts as `access_token`,
  // because names are decoded and put in lower case first. The body of 32,769 `é` is 65,538 bytes,
  // two over the limit, though its count of characters is well below it.
  const cases: [string, ProviderRequest[]][] = [
    ['Use a public HTTPS URL.', [{ url: '/path' }]],
    ['Use a public HTTPS URL without credentials or a custom port.', [{ url: `http://${HOST}/` }]],
    [
      'Use a registered provider origin without URL credentials',
      [
        { url: `${ORIGIN}/#` },
        { url: 'https://example.com/' },
        { url: `${ORIGIN}/?a=1&code=2` },
        { url: `${ORIGIN}/?Access%5FToken=2` },
      ],
    ],
    [
      'Invalid provider request',
      [
        { url: ORIGIN, method: 'HEAD' as 'GET' },
        { url: ORIGIN, body: '{}', ...json },
        { url: ORIGIN, method: 'POST', body: '{}' },
        { url: ORIGIN, method: 'POST', ...json },
        { url: ORIGIN, method: 'POST', body: '{}', contentType: 'text/plain' as 'application/json' },
        { url: ORIGIN, method: 'POST', body: '\0', ...json },
        { url: ORIGIN, method: 'POST', body: 'é'.repeat(32_769), ...json },
        { url: ORIGIN, bearerToken: '' },
        { url: ORIGIN, bearerToken: 'a\r\nCookie: b' },
        { url: ORIGIN, bearerToken: 'a'.repeat(16_385) },
      ],
    ],
  ];
  for (const [message, requests] of cases) {
    for (const request of requests) await assert.rejects(port.request(request, live), refusal(message));
  }
});

test('a scope takes only exact public origins', () => {
  const transport = new ProviderHttpTransport();
  const scope = (...origins: string[]) => transport.scope(origins);
  scope();
  // These all lead to an allowed host, but none is written as `URL.origin` writes it: a slash, the
  // default port, capitals or a path is too much.
  for (const origin of [`${ORIGIN}/`, `${ORIGIN}:443`, 'https://API.example.com', `${ORIGIN}/path`]) {
    assert.throws(() => scope(origin), refusal('Use exact provider HTTPS origins'));
  }
  assert.throws(
    () => scope('https://localhost'),
    refusal('Use a public HTTPS URL without credentials or a custom port.'),
  );
  // Repeated origins count too: 17 copies of one exceed the limit of 16.
  assert.throws(() => scope(...Array(17).fill(ORIGIN)), refusal('Invalid provider HTTP origins'));
  transport.close();
  assert.throws(() => scope(ORIGIN), refusal('Invalid provider HTTP origins'));
});

/**
 * An entry with `bytes` must succeed with that length, and one without must fail with the general
 * message. The test sets `text/plain` beforehand, so an entry fails for what its name says and not
 * for a missing type. An `x` in Latin-1 would also be valid UTF-8, so there the declared charset
 * alone decides; the lone byte 0xe9 is invalid whatever is declared.
 */
const answers: {
  name: string;
  answer: (response: ServerResponse, request: IncomingMessage) => void;
  bytes?: number;
}[] = [
  { name: 'an answer as long as allowed', answer: (it) => it.end('x'.repeat(MIB)), bytes: MIB },
  { name: 'a type that is no text, without a body', answer: (it) => typed(it, 'image/png').end(), bytes: 0 },
  { name: 'one byte more', answer: (it) => it.end('x'.repeat(MIB + 1)) },
  { name: 'an endless answer', answer: (it) => void setInterval(() => it.write('x'.repeat(100_000)), 1).unref() },
  { name: 'an answer cut short', answer: (it) => it.write('x', () => it.destroy()) },
  { name: 'endless headers', answer: (_it, { socket }) => socket.write(`HTTP/1.1 200 OK\r\nX: ${'x'.repeat(9000)}`) },
  {
    name: 'another protocol',
    answer: (_it, { socket }) => socket.write('HTTP/1.1 101 X\r\nUpgrade: x\r\nConnection: upgrade\r\n\r\n'),
  },
  { name: 'a body of a type that is no text', answer: (it) => typed(it, 'image/png').end('x') },
  { name: 'a text in Latin-1', answer: (it) => typed(it, 'text/plain; charset=latin1').end('x') },
  { name: 'a text that is not UTF-8', answer: (it) => it.end(Buffer.from([0xe9])) },
  { name: 'a compressed answer', answer: (it) => it.setHeader('Content-Encoding', 'gzip').end('x') },
  { name: 'a redirect', answer: (it) => it.writeHead(302, { Location: `${ORIGIN}/elsewhere` }).end('x') },
];

function typed(response: ServerResponse, type: string): ServerResponse {
  return response.setHeader('Content-Type', type);
}

for (const { name, answer, bytes } of answers) {
  test(`${name} ${bytes === undefined ? 'fails' : 'is returned'}`, async () => {
    const closed = Promise.withResolvers<void>();
    const listener: RequestListener = (request, response) => {
      // The client breaks off many of these answers, which can raise an error on the server's
      // socket; unhandled, it would end the test process.
      request.socket.on('close', closed.resolve).on('error', () => {});
      answer(typed(response, 'text/plain'), request);
    };
    await using internet = await localInternet(NAMES, listener);
    const request = over(internet).get('/');
    if (bytes === undefined) await assert.rejects(request, failure);
    else assert.equal((await request).bytes, bytes);
    // A connection that the transport left open would keep this promise pending. The single
    // contact below also shows that the redirect was not followed and nothing was tried again.
    await closed.promise; // nothing stays open
    assert.equal(internet.reached.length, 1);
  });
}

test('a request has a time limit, whatever it waits for', async () => {
  await using internet = await localInternet(NAMES, ({ url }, response) => {
    if (url === '/half') typed(response, 'text/plain').write('x');
  });
  // A lookup that never settles and ignores the signal. The time limit has to cover this stage as
  // well as the wait for headers (`/none`) and for the rest of a body (`/half`).
  const stuck = { ...internet, resolve: () => new Promise<never>(() => {}) };
  for (const outside of [internet, stuck]) {
    const { port } = new ProviderHttpTransport({ internet: outside, timeoutMs: 100 }).scope([ORIGIN]);
    for (const path of ['/none', '/half']) await assert.rejects(port.request({ url: ORIGIN + path }, live), failure);
  }
});

test('a name with a private address or with none is not contacted', async () => {
  await using internet = await localInternet(NAMES, (_request, response) => response.end());
  const { send } = over(internet);
  for (const host of ['mixed', 'nowhere']) {
    const request = send({ url: `https://${host}.example.com/` });
    await assert.rejects(request, refusal('Provider DNS must contain only public addresses'));
  }
  assert.deepEqual(internet.reached, []);
});

test('eight requests run at once, until something ends them', async () => {
  let waiting = 0;
  let allWait = Promise.withResolvers<void>();
  await using internet = await localInternet(NAMES, ({ url }, response) => {
    if (url === '/quick') return void typed(response, 'text/plain').end('ok');
    waiting += 1;
    // The count runs on through the four rounds, so the eighth slow request of each is number 8,
    // 16, 24 or 32. Each round sets a new `allWait` before it sends.
    if (waiting % 8 === 0) allWait.resolve();
  });
  const { transport, scope, get } = over(internet);
  const caller = new AbortController();
  // Closing the scope comes last, because the quick request at the start of each round needs a
  // scope that still works. The caller aborts with an `EntryError` to show that its own reason
  // does not reach the result.
  const ends: [string, () => void][] = [
    ['the caller', () => caller.abort(new EntryError('unauthorized'))],
    ['the scope', () => scope.cancel()],
    ['the transport', () => transport.cancelRequests()],
    ['the end of the scope', () => scope.close()],
  ];
  for (const [name, end] of ends) {
    assert.equal((await get('/quick')).body, 'ok', name);
    allWait = Promise.withResolvers();
    const requests = Array.from({ length: 8 }, () => get('/slow', name === 'the caller' ? caller.signal : live));
    await allWait.promise;
    // The ninth request is refused at once and does not queue.
    await assert.rejects(get('/quick'), refusal('Provider requests are busy', 'unavailable'));
    end();
    for (const request of requests) await assert.rejects(request, failure, name);
  }
  // Cancelling normally leaves a scope ready for new requests, but after `close` it must not
  // revive it.
  scope.cancel();
  await assert.rejects(get('/quick'), failure, 'a closed scope stays closed');
});
