import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import type { WorkspaceSnapshot } from '../../../shared/platform-contracts/workspace.ts';
import { WORKSPACE_SCHEMA } from '../schema.ts';
import { MemoryTabs } from '../testing.ts';
import { install } from './install.ts';

const { access, db } = createTestAccess({ connectors: [], connections: [], apps: [] });
db.exec(WORKSPACE_SCHEMA);
const ctx = createTestContext('workspace', { db: () => db, isTestMode: true });
const { service } = install(ctx, { tabs: new MemoryTabs((tabId) => service.onTabClosed(tabId)) });
const dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm: async () => true, warn: assert.fail });

const call = (name: string, args: Record<string, unknown>) =>
  dispatcher.call({ bridge: 'platform', name: `workspace.${name}`, args });

async function succeed<Result>(name: string, args: Record<string, unknown>): Promise<Result> {
  const answer = await call(name, args);
  assert.ok(answer.ok, JSON.stringify(answer));
  return answer.result as Result;
}

const key = 'chat/one';
const page = { kind: 'browser', url: 'https://example.com/' };

test('the window opens, selects and closes a page and hears of every change', async () => {
  await succeed('get', { key });
  const heard: unknown[] = [];
  const opened = await dispatcher.watch(
    1,
    { bridge: 'platform', name: 'workspace.events', args: {}, id: 'events' },
    (message) => heard.push(message),
  );
  assert.deepEqual(opened, { ok: true, result: { kind: 'none' } });

  const { resourceId } = await succeed<{ resourceId: string }>('attach', { key, resource: page });
  assert.deepEqual(await succeed('select', { key, resourceId: null }), {});
  assert.deepEqual(await succeed('close', { key, resourceId }), {});
  const { resources, revision } = await succeed<WorkspaceSnapshot>('get', { key });
  assert.deepEqual(
    resources.map(({ id, live }) => ({ id, live })),
    [{ id: resourceId, live: null }],
  );
  assert.equal(heard.length, revision);
});

const refusals: { name: string; entry: string; args: Record<string, unknown>; message?: string }[] = [
  { name: 'a key with a capital app', entry: 'get', args: { key: 'Chat/one' }, message: 'invalid-workspace-key' },
  { name: 'a key that is too long', entry: 'get', args: { key: `chat/${'a'.repeat(196)}` } },
  {
    name: 'a job',
    entry: 'attach',
    args: { key, resource: { kind: 'job', id: 'j' } },
    message: 'Job resources are unavailable',
  },
  {
    name: 'a page from an unknown resource',
    entry: 'attach',
    args: { key, resource: { ...page, contextResourceId: 'x' } },
    message: 'not-found',
  },
  {
    name: 'a file as a page',
    entry: 'attach',
    args: { key, resource: { kind: 'browser', url: 'file:///etc/passwd' } },
    message: 'unsupported-url',
  },
  { name: 'a field too many', entry: 'attach', args: { key, resource: { ...page, title: 'x' } } },
  { name: 'an unknown selection', entry: 'select', args: { key, resourceId: 'x' }, message: 'not-found' },
];

for (const { name, entry, args, message } of refusals) {
  test(`${name} is refused`, async () => {
    assert.deepEqual(await call(entry, args), { ok: false, code: 'invalid_args', ...(message && { message }) });
  });
}

test('a test reset deletes every workspace', async () => {
  const before = await succeed<WorkspaceSnapshot>('get', { key });
  await ctx.reset();
  const after = await succeed<WorkspaceSnapshot>('get', { key });
  assert.notEqual(after.epoch, before.epoch);
  assert.deepEqual({ revision: after.revision, resources: after.resources }, { revision: 0, resources: [] });
});
