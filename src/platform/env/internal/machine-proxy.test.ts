import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { takeProxy } from './machine-proxy.ts';

test('requests go over the proxy of the machine, but not to this computer or over one of another kind', async (t) => {
  const seen: string[] = [];
  const server = createServer((_request, response) => response.end());
  server.on('connect', ({ url }, socket) => {
    seen.push(url!);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  for (const https_proxy of [`http://${address}`, address]) {
    const env = { https_proxy };
    const leave = takeProxy(env);
    assert.equal(env.https_proxy, `http://${address}`);
    await fetch(`http://${address}`);
    await assert.rejects(fetch('https://example.com'));
    leave();
  }
  assert.deepEqual(seen, ['example.com:443', 'example.com:443']);
  takeProxy({ https_proxy: 'socks5h://127.0.0.1:1080' })();
  takeProxy({})();
});
