import assert from 'node:assert/strict';
import { test } from 'node:test';
import { install } from '../../capabilities/workspace/index.ts';
import { WORKSPACE_SCHEMA } from '../../capabilities/workspace/schema.ts';
import { MemoryTabs } from '../../capabilities/workspace/testing.ts';
import { createTestAccess } from '../../platform/access/testing.ts';
import { createTestContext } from '../../platform/context/testing.ts';
import { appControlWorkspace } from './app-control-workspace.ts';

function startWorkspace(isUserControlled: (key: string) => boolean) {
  const { db } = createTestAccess({ connectors: [], connections: [], apps: [] });
  db.exec(WORKSPACE_SCHEMA);
  const tabs = new MemoryTabs((tabId) => service.onTabClosed(tabId));
  const { service } = install(createTestContext('workspace', { db: () => db }), { tabs });
  const workspace = appControlWorkspace(service, { isUserControlled });
  const open = (key: string, requestId: string, page = requestId) =>
    workspace.openPage({ key, url: `https://example.com/${page}`, contextResourceId: null, requestId });
  return { service, workspace, open };
}

test('while the user controls the page from the phone, the agent may read the workspace but not change it', async () => {
  let isControlled = false;
  const { workspace, open } = startWorkspace((key) => isControlled && key === 'chat/one');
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

test('the agent goes on in the page that it has opened again, and is told when the one it chose is closed', async () => {
  const key = 'chat/one';
  const { service, workspace, open } = startWorkspace(() => false);
  const first = await open(key, 'a');
  const second = await open(key, 'b');
  assert.equal((await open(key, 'c', 'a')).id, first.id);
  assert.equal(workspace.snapshot(key).panel.selectedResourceId, first.id);

  service.closeResource(key, second.id);
  const refusal = { message: 'This page is closed. Open it again with open_page.' };
  assert.throws(() => workspace.select({ key, resourceId: second.id }), refusal);
  assert.equal(workspace.snapshot(key).panel.selectedResourceId, first.id);
});
