import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { WorkspaceService } from '../capabilities/workspace/index.ts';
import { workspaceBrowserCallbacks } from './workspace-browser.ts';

test('a page that a workspace tab opens is selected in its workspace', async () => {
  const selected = Promise.withResolvers<unknown>();
  const openPage = mock.fn(async () => ({ id: 'opened' }));
  const service = {
    resourceForTab: (tabId: string) => (tabId === 'tab_1' ? { key: 'chat/one', resourceId: 'source' } : null),
    openPage,
    select: selected.resolve,
  } as unknown as WorkspaceService;
  const { openWorkspacePage } = workspaceBrowserCallbacks(() => service);

  assert.equal(openWorkspacePage('tab_2', 'https://example.com/'), false);
  assert.equal(openWorkspacePage('tab_1', 'https://example.com/'), true);
  assert.deepEqual(await selected.promise, { key: 'chat/one', resourceId: 'opened' });
  assert.deepEqual(
    openPage.mock.calls.map((call) => call.arguments),
    [[{ key: 'chat/one', url: 'https://example.com/', contextResourceId: 'source' }]],
  );
});

test('until there are workspaces, the browser keeps its pages', () => {
  const callbacks = workspaceBrowserCallbacks(() => undefined);
  callbacks.onTabClosed('tab_1');
  callbacks.onTabChanged('tab_1');
  assert.equal(callbacks.openWorkspacePage('tab_1', 'https://example.com/'), false);
});
