import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { testDefinition, testPackage, testZip } from '../src/platform/app-host/testing.ts';
import type { InstallPreview } from '../src/shared/platform-contracts/apps.ts';
import { startApp } from './driver/index.ts';

test('an app of the marketplace is installed once the user has seen what it asks for', async (t) => {
  const zip = testZip([
    { name: 'manifest.json', body: JSON.stringify(testDefinition()) },
    { name: 'view.js', body: '// view.js' },
  ]);
  const server = createServer(({ url }, response) => {
    response.end(url === '/v1/apps/notes/package' ? zip : '{"submissions":[],"nextCursor":null}');
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  await using app = await startApp({ mode: 'demo', env: { ZIVRA_MARKETPLACE_URL: address } });
  const ui = await app.view('http://localhost:');
  const call = async <Result>(name: string, args: object) => {
    const answer = await ui.evaluate(`platform.call('${name}', ${JSON.stringify(args)})`);
    assert.partialDeepStrictEqual(answer, { ok: true });
    return (answer as { result: Result }).result;
  };
  assert.deepEqual(await call('marketplace.list', {}), { submissions: [], nextCursor: null });
  const { revision } = testPackage();
  const listed = { appId: 'notes', revision, zipSha256: createHash('sha256').update(zip).digest('hex') };
  const { token, name, views } = await call<InstallPreview>('marketplace.download', listed);
  assert.deepEqual([name, views], ['Notes', ['main']]);
  assert.partialDeepStrictEqual(await call('app.install', { token }), { id: 'notes', revision, state: 'ready' });
});
