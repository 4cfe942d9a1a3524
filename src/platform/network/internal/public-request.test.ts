import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { pipeline } from 'node:stream';
import { test } from 'node:test';
import { localInternet } from '../testing.ts';
import { bodyKind, checkedAddress, internet, readBody, requestFrom } from './public-request.ts';

const address = { address: '8.8.8.8', family: 4 };

test('the connection goes to the checked address, and the certificate must be that of the name', async () => {
  await using local = await localInternet({ 'example.com': ['1.1.1.1'] }, (_request, response) => response.end('Hi'));
  const get = (url: string, signal = new AbortController().signal) =>
    requestFrom(address, new URL(url), { headers: {}, signal }, local);
  const response = await get('https://example.com/');
  assert.equal(String(await readBody(response, 2)), 'Hi');
  assert.deepEqual(local.reached, ['8.8.8.8']);
  await assert.rejects(get('https://example.org/'), { code: 'ERR_TLS_CERT_ALTNAME_INVALID' });
  await assert.rejects(get('https://example.com/', AbortSignal.abort()), { name: 'AbortError' });
});

test('an address that cannot be reached at once is a failed request', async () => {
  const nowhere = { address: '0.0.0.0', family: 6 }; // refused like any IPv6 address on a network without IPv6
  const request = { headers: {}, signal: new AbortController().signal };
  await assert.rejects(async () => requestFrom(nowhere, new URL('https://example.com/'), request, internet), {
    code: 'EINVAL',
  });
});

test('a host counts only when all of its addresses are public', async () => {
  const answers: Record<string, string[]> = {
    'public.example.com': ['8.8.8.8', '2a00:1450::1'],
    'mixed.example.com': ['8.8.8.8', '192.168.0.1'],
    'mapped.example.com': ['::ffff:8.8.8.8'],
    '2a00:1450::1': ['2a00:1450::1'],
  };
  const resolve = async (name: string) => (answers[name] ?? []).map((it) => ({ address: it, family: 4 }));
  const addressOf = async (host: string) =>
    (await checkedAddress(new URL(`https://${host}/`), { ...internet, resolve }))?.address;
  assert.equal(await addressOf('public.example.com'), '8.8.8.8');
  assert.equal(await addressOf('[2a00:1450::1]'), '2a00:1450::1');
  for (const host of ['mixed.example.com', 'mapped.example.com', 'unknown.example.com']) {
    assert.equal(await addressOf(host), undefined, host);
  }
});

test('requests go over the proxy of the machine, which also finds names that nobody else knows', async (t) => {
  const names = { 'example.com': ['8.8.8.8'], 'inside.example.com': ['10.0.0.1'] };
  await using local = await localInternet(names, (_request, response) => response.end('Hi'));
  const seen: unknown[] = [];
  const proxy = createServer().on('connect', ({ url, headers }, socket) => {
    const [host, port] = url!.split(':');
    seen.push(host, headers['proxy-authorization']);
    const server = connect(Number(port), '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
    pipeline(server, socket, server, () => {});
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  t.after(() => {
    proxy.close();
    delete process.env.https_proxy;
    delete process.env.no_proxy;
  });
  const lost = async () => Promise.reject(new Error('no such name'));
  const get = async (host: string, resolve = local.resolve) => {
    const url = new URL(`https://${host}/`);
    const checked = await checkedAddress(url, { resolve });
    if (!checked) return null;
    const { signal } = new AbortController();
    return String(await readBody(await requestFrom(checked, url, { headers: {}, signal }, local), 2));
  };

  await assert.rejects(get('example.com', lost), { message: 'no such name' });
  process.env.https_proxy = `http://me:secret@127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  assert.equal(await get('example.com'), 'Hi');
  assert.equal(await get('example.com', lost), 'Hi');
  assert.equal(await get('inside.example.com'), null);
  assert.deepEqual(local.reached, []);
  const credentials = `Basic ${btoa('me:secret')}`;
  assert.deepEqual(seen, ['example.com', credentials, 'example.com', credentials]);

  process.env.no_proxy = 'example.com';
  assert.equal(await get('example.com'), 'Hi');
  assert.deepEqual(local.reached, ['8.8.8.8']);
});

test('a body is read up to its limit', async () => {
  await using local = await localInternet({ 'example.com': [] }, ({ url }, response) => {
    if (url === '/announced') return void response.writeHead(200, { 'Content-Length': 11 }).write('x');
    if (url === '/endless') return void setInterval(() => response.write('xxx'), 1).unref();
    if (url === '/cut')
      return void response.writeHead(200, { 'Content-Length': 5 }).write('x', () => response.destroy());
    response.write('12345');
    response.end('67890');
  });
  const read = async (path: string) => {
    const { signal } = new AbortController();
    const url = new URL(path, 'https://example.com');
    return readBody(await requestFrom(address, url, { headers: {}, signal }, local), 10);
  };
  assert.equal(String(await read('/whole')), '1234567890');
  assert.equal(await read('/announced'), null);
  assert.equal(await read('/endless'), null);
  await assert.rejects(read('/cut'), { code: 'ECONNRESET' });
});

test('what an answer says of its body', () => {
  const kindOf = (type?: string, encoding?: string) => {
    const { mediaType, isUtf8, isCompressed } = bodyKind({
      headers: { 'content-type': type, 'content-encoding': encoding },
    } as unknown as IncomingMessage);
    return [mediaType, isUtf8, isCompressed];
  };
  assert.deepEqual(kindOf(), ['', true, false]);
  assert.deepEqual(kindOf('Text/HTML ; Charset="UTF-8"', 'Identity'), ['text/html', true, false]);
  assert.deepEqual(kindOf('text/plain;charset=us-ascii; x=1', 'gzip'), ['text/plain', true, true]);
  assert.deepEqual(kindOf('text/plain; charset=iso-8859-1'), ['text/plain', false, false]);
});
