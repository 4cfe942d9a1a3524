import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { type LocalInternet, localInternet } from '../../../platform/network/testing.ts';
import { MAX_BYTES, readHop } from './hop.ts';
import { PublicWeb } from './public-web.ts';

const HOST = 'news.example';
const PUBLIC = '93.184.216.34';

type Answer = (response: ServerResponse, request: IncomingMessage) => void;

const text =
  (body: string | Buffer, headers: Record<string, string> = {}, status = 200): Answer =>
  (response) =>
    response.writeHead(status, { 'content-type': 'text/plain', ...headers }).end(body);
const redirect =
  (location?: string, status = 302): Answer =>
  (response) =>
    response.writeHead(status, location === undefined ? {} : { location }).end();

const pages: Record<string, Answer> = {
  '/': (response, { method, headers }) => {
    const { host: _, connection: __, ...sent } = headers;
    response.writeHead(200, { 'content-type': 'application/ld+json; charset=UTF-8' });
    response.end(JSON.stringify({ method, sent }));
  },
  '/missing': text('not here', {}, 404),
  '/full': text('x'.repeat(MAX_BYTES)),
  '/bom': text('\uFEFFtext'),
  '/1': redirect('/2#part', 303),
  '/2': redirect('/caf\u00c3\u00a9', 307), // the bytes of an é, as they stand
  '/caf%C3%A9': redirect(`https://${HOST}/bom`),
  '/0': redirect('/1'),
  '/nowhere': redirect(),
  '/plain': redirect(`http://${HOST}/`),
  '/inside': redirect('https://127.0.0.1/'),
  '/inside-by-name': redirect('https://inside.example/'),
  '/image': text('', { 'content-type': 'image/png' }),
  '/typeless': (response) => response.end('x'),
  '/gzip': text(gzipSync('x'), { 'content-encoding': 'gzip' }),
  '/latin': text('x', { 'content-type': 'text/html; charset="ISO-8859-1"' }),
  '/announced': (response) =>
    response.writeHead(200, { 'content-type': 'text/plain', 'content-length': MAX_BYTES + 1 }).write('x'),
  '/endless': (response) => {
    response.writeHead(200, { 'content-type': 'text/plain' });
    const more = () =>
      void (response.closed || response.write('x'.repeat(64 * 1024), () => void setImmediate().then(more)));
    more();
  },
  '/broken': text(Buffer.from([0x61, 0xff])),
  '/cut': (response) => {
    response.writeHead(200, { 'content-type': 'text/plain' }).write('x');
    setTimeout(() => response.destroy(), 50);
  },
  '/slow': (response) => {
    response.writeHead(200, { 'content-type': 'text/plain' });
    const timer = setInterval(() => response.write('x'), 50);
    response.on('close', () => clearInterval(timer));
  },
};

let net: LocalInternet;
before(async () => {
  const names = { [HOST]: [PUBLIC], 'inside.example': [PUBLIC, '10.0.0.1'], 'empty.example': [] };
  net = await localInternet(names, (request, response) => pages[request.url ?? '']!(response, request));
});
after(() => net[Symbol.asyncDispose]());

const open = (limitMs?: number) =>
  new PublicWeb({ resolve: net.resolve, readHop: (hop, signal) => readHop(hop, signal, net) }, limitMs);
const get = (path: string, web = open()) => web.fetch(`https://${HOST}${path}`);

test('a request carries nothing of the user, and goes to the checked address', async () => {
  const { body, contentType, url } = await get('/#part');
  assert.deepEqual([url, contentType], [`https://${HOST}/`, 'application/ld+json']);
  assert.deepEqual(JSON.parse(body), {
    method: 'GET',
    sent: {
      accept: 'application/json, application/xml, text/*, */*;q=0.1',
      'accept-encoding': 'identity',
      'user-agent': 'Zivra-Public-Web/1',
    },
  });
  assert.equal(net.reached.at(-1), PUBLIC);
});

test('an answer is given whatever its status, up to 1 MiB, and after three redirects', async () => {
  assert.equal((await get('/missing')).status, 404);
  assert.equal((await get('/full')).bytes, MAX_BYTES);
  assert.deepEqual(await get('/1'), {
    url: `https://${HOST}/bom`,
    status: 200,
    contentType: 'text/plain',
    body: 'text',
    bytes: 7,
  });
});

const TOO_LONG = 'Public data exceeds the 1 MiB limit.';
const REDIRECTS = 'The public source has too many redirects or no redirect URL.';
const UNSAFE = 'The public source has an unsafe redirect.';
const TYPE = 'The public source did not return text, JSON or XML.';

for (const [path, refusal] of Object.entries({
  '/0': REDIRECTS,
  '/nowhere': REDIRECTS,
  '/plain': UNSAFE,
  '/inside': UNSAFE,
  '/inside-by-name': 'The source must resolve only to public addresses.',
  '/image': TYPE,
  '/typeless': TYPE,
  '/gzip': 'Compressed public data is not supported.',
  '/latin': 'Use a UTF-8 public data source.',
  '/announced': TOO_LONG,
  '/endless': TOO_LONG,
  '/broken': 'The public source did not return valid UTF-8.',
  '/cut': 'Public data transfer was interrupted.',
})) {
  test(`${path} is refused: ${refusal}`, () => assert.rejects(get(path), { userMessage: refusal }));
}

test('an address inside is never asked, by number or by name', async () => {
  const web = open();
  const before = net.reached.length;
  for (const url of [
    'http://news.example/',
    'https://user@news.example/',
    'https://news.example:8443/',
    'https://localhost/',
    'https://printer.local/',
    'https://127.1/',
    'https://0x7f000001/',
    'https://[::ffff:10.0.0.1]/',
    'https://inside.example/',
    'https://empty.example/',
  ]) {
    await assert.rejects(web.fetch(url), { code: 'invalid_args' }, url);
  }
  assert.equal(net.reached.length, before);
});

test('what takes too long, is cancelled, or has lost its caller ends at once', async () => {
  const stopped = { userMessage: 'Public data request stopped or timed out.' };
  await assert.rejects(get('/slow', open(200)), stopped);
  const web = open();
  let isLive = true;
  const before = net.reached.length;
  const left = web.fetch(`https://${HOST}/slow`, () => isLive);
  while (net.reached.length === before) await setImmediate();
  isLive = false;
  await assert.rejects(left, stopped);
  await assert.rejects(
    web.fetch(`https://${HOST}/`, () => false),
    { code: 'unauthorized' },
  );

  const eight = Array.from({ length: 8 }, () => assert.rejects(get('/slow', web), stopped));
  await assert.rejects(web.fetch('nonsense'), { code: 'rate_limited', userMessage: 'Public web is busy.' });
  web.close();
  await Promise.all(eight);
  await assert.rejects(web.fetch(`https://${HOST}/`), { userMessage: 'Public web is closed.' });
});
