import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import type { InstallPreview } from '../../../shared/platform-contracts/apps.ts';
import type { MarketplacePage } from '../../../shared/sdk/index.ts';
import { marketplacePlatformEntries } from './entries.ts';
import { MarketplaceCatalog } from './marketplace-catalog.ts';

const MIB = 1_048_576;
const REVISION = 'a'.repeat(64);
const PREVIEW = { token: 'token' } as InstallPreview;
const NOT_AVAILABLE = { code: 'unavailable', userMessage: 'The Marketplace is not available. Try again.' };
const MISMATCH = { code: 'invalid_args', userMessage: 'This package does not match the catalog.' };
const CLOSED = { code: 'unavailable', userMessage: undefined };

const submission: MarketplacePage['submissions'][number] = {
  id: 's',
  appId: 'notes',
  name: 'Notes',
  description: '',
  revision: REVISION,
  zipSha256: REVISION,
  byteLength: 1,
  actions: [],
  views: ['main'],
  schedules: [],
  state: 'approved',
  createdAt: 0,
  reviewedAt: null,
  reviewNote: null,
};
const page: MarketplacePage = { submissions: [submission], nextCursor: null };

const inputFor = (zip: Uint8Array | string, appId = 'notes') => ({
  appId,
  revision: REVISION,
  zipSha256: createHash('sha256').update(zip).digest('hex'),
});

/** A catalog of a service that answers like this. A package is the id of its app. */
async function start(answer: RequestListener, requestLimitMs?: number) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const { 'x-marketplace-metadata': metadata, 'x-package-revision': revision = '' } = request.headers;
    requests.push(`${request.method} ${request.url} ${metadata} ${revision}`.trim());
    answer(request, response);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const kept: string[] = [];
  const catalog = new MarketplaceCatalog({
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async parse(zip) {
      const id = Buffer.from(zip).toString();
      const keep = () => {
        kept.push(id);
        return PREVIEW;
      };
      return { id, revision: REVISION, keep };
    },
    ...(requestLimitMs !== undefined && { requestLimitMs }),
  });
  return {
    catalog,
    requests,
    kept,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

test('a page is asked for by its cursor and category, and comes as it is', async () => {
  await using service = await start((_request, response) => response.end(JSON.stringify(page)));
  assert.deepEqual(await service.catalog.list({}), page);
  await service.catalog.list({ category: 'health', after: 'a b&c' });
  assert.deepEqual(service.requests, ['GET /v1/apps 1', 'GET /v1/apps?after=a+b%26c&category=health 1']);
});

const { zipSha256: _, ...unsigned } = submission;
const unusable: { name: string; answer: RequestListener; limitMs?: number }[] = [
  { name: 'an error', answer: (_request, response) => response.writeHead(500).end(JSON.stringify(page)) },
  {
    name: 'a redirect',
    answer: ({ url }, response) =>
      url === '/' ? response.end(JSON.stringify(page)) : response.writeHead(302, { location: '/' }).end(),
  },
  { name: 'a broken connection', answer: ({ socket }) => socket.destroy() },
  {
    name: 'half an answer',
    answer: (_request, response) => {
      response.writeHead(200, { 'content-length': 99 }).write('{');
      setImmediate(() => response.destroy());
    },
  },
  { name: 'silence', answer: () => {}, limitMs: 100 },
  { name: 'silence within the answer', answer: (_request, response) => response.write('{'), limitMs: 100 },
  { name: 'no JSON', answer: (_request, response) => response.end('<html>') },
  { name: 'more than 32 MiB', answer: (_request, response) => response.end(JSON.stringify(page).padEnd(32 * MIB + 1)) },
  {
    name: 'too many submissions',
    answer: (_request, response) => response.end(JSON.stringify({ ...page, submissions: Array(51).fill(submission) })),
  },
  { name: 'an unknown field', answer: (_request, response) => response.end(JSON.stringify({ ...page, more: 1 })) },
  {
    name: 'a submission without a digest',
    answer: (_request, response) => response.end(JSON.stringify({ ...page, submissions: [unsigned] })),
  },
];
for (const { name, answer, limitMs } of unusable) {
  test(`${name} is no page`, async () => {
    await using service = await start(answer, limitMs);
    await assert.rejects(service.catalog.list({}), NOT_AVAILABLE);
  });
}

test('a package that is what the catalog lists comes before the user', async () => {
  await using service = await start((_request, response) => response.end('a/ä'));
  assert.equal(await service.catalog.download(inputFor('a/ä', 'a/ä')), PREVIEW);
  assert.deepEqual(service.requests, [`GET /v1/apps/a%2F%C3%A4/package 1 ${REVISION}`]);
  assert.deepEqual(service.kept, ['a/ä']);

  await assert.rejects(service.catalog.download(inputFor('other', 'a/ä')), MISMATCH);
  await assert.rejects(service.catalog.download(inputFor('a/ä', 'other')), MISMATCH);
  await assert.rejects(service.catalog.download({ ...inputFor('a/ä', 'a/ä'), revision: 'b'.repeat(64) }), MISMATCH);
  assert.equal(service.kept.length, 1);
});

test('an id that would lead elsewhere is never asked for', async () => {
  await using service = await start((_request, response) => response.end('.'));
  for (const appId of ['.', '..']) await assert.rejects(service.catalog.download(inputFor('.', appId)), MISMATCH);
  assert.deepEqual(service.requests, []);
});

test('a package has at most 24 MiB', async () => {
  let size = 24 * MIB;
  await using service = await start((_request, response) => response.end(Buffer.alloc(size)));
  await assert.rejects(service.catalog.download(inputFor(Buffer.alloc(size))), MISMATCH, 'read, but of another app');
  size += 1;
  await assert.rejects(service.catalog.download(inputFor('')), {
    code: 'invalid_args',
    userMessage: 'Package is too large.',
  });
});

test('of two downloads the later one counts, and none once the program ends', async () => {
  const waiting: (() => void)[] = [];
  let asked = Promise.withResolvers<void>();
  await using service = await start((_request, response) => {
    waiting.push(() => response.end('notes'));
    asked.resolve();
  });
  const { catalog, kept, requests } = service;
  const download = async () => {
    asked = Promise.withResolvers();
    const result = catalog.download(inputFor('notes'));
    await asked.promise;
    return { result };
  };
  const [first, second] = [await download(), await download()];
  for (const answer of waiting.splice(0)) answer();
  await assert.rejects(first.result, CLOSED);
  assert.equal(await second.result, PREVIEW);

  const last = await download();
  catalog.close();
  waiting[0]!();
  await assert.rejects(last.result, CLOSED);
  await assert.rejects(catalog.list({}), CLOSED);
  assert.deepEqual([kept.length, requests.length], [1, 3]);
});

test('only the user interface itself reaches the marketplace', () => {
  const pass = async () => page as never;
  for (const entry of marketplacePlatformEntries({ list: pass, download: pass })) {
    assert(entry.kind !== 'subscribe');
    const call = (appId: string | null) =>
      entry.kind === 'read' ? entry.read({}, { kind: 'ui', appId }) : entry.run({}, { kind: 'ui', appId }, '');
    assert.throws(() => call('notes'), { code: 'unauthorized' });
    assert.doesNotThrow(() => call(null));
  }
});
