import assert from 'node:assert/strict';
import { test } from 'node:test';
import { install } from '../../capabilities/workspace/index.ts';
import { WORKSPACE_SCHEMA } from '../../capabilities/workspace/schema.ts';
import { MemoryTabs } from '../../capabilities/workspace/testing.ts';
import { createTestAccess } from '../../platform/access/testing.ts';
import { createTestContext } from '../../platform/context/testing.ts';
import { appControlWorkspace } from './app-control-workspace.ts';

test('while the user controls the page from the phone, the agent may read the workspace but not change it', async () => {
  const { db } = createTestAccess({ connectors: [], connections: [], apps: [] });
  db.exec(WORKSPACE_SCHEMA);
  const tabs = new MemoryTabs((tabId) => service.onTabClosed(tabId));
  const { service } = install(createTestContext('workspace', { db: () => db }), { tabs });
  let isControlled = false;
  const workspace = appControlWorkspace(service, { isUserControlled: (key) => isControlled && key === 'chat/one' });

  const open = (key: string, requestId: string) =>
    workspace.openPage({ key, url: `https://example.com/${requestId}`, contextResourceId: null, requestId });
  const { id } = await open('chat/one', 'a');
  assert.equal((await open('chat/one', 'a')).id, id);

  isControlled = true;
  const before = workspace.snapshot('chat/one');
  const refusal = { message: 'The user controls this page from the phone.' };
  assert.throws(() => workspace.select({ key: 'chat/one', resourceId: id }), refusal);
  assert.throws(() => workspace.closeResource('chat/one', id), refusal);
  await assert.rejects(open('chat/one', 'b'), refusal);
  assert.deepEqual(workspace.snapshot('chat/one'), before);
  assert.equal(workspace.resource('chat/one', id)?.url, 'https://example.com/a');
  await open('chat/two', 'a');

  isControlled = false;
  workspace.select({ key: 'chat/one', resourceId: id });
  workspace.closeResource('chat/one', id);
  assert.equal(workspace.resource('chat/one', id), null);
  assert.throws(() => workspace.closeResource('chat/one', id), { message: 'not-found' });
});
