import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import { workspaceBrowserCallbacks } from './workspace-browser.ts';

const window = { url: 'https://example.com/', disposition: 'foreground', take: () => assert.fail() } as const;

test('a window that a page of a workspace opens goes to that workspace, which also brings it to the front', () => {
  const openPage = mock.fn(async () => ({ id: 'opened' }));
  const select = mock.fn();
  const service = {
    resourceForTab: (tabId: string) => (tabId === 'tab_1' ? { key: 'chat/one', resourceId: 'source' } : null),
    openPage,
    select,
  } as unknown as WorkspaceService;
  const { openWorkspacePage, selectWorkspacePage } = workspaceBrowserCallbacks({ current: service });

  assert.equal(openWorkspacePage('tab_2', window), false);
  assert.equal(openWorkspacePage('tab_1', window), true);
  assert.deepEqual(
    openPage.mock.calls.map((call) => call.arguments),
    [[{ key: 'chat/one', url: window.url, contextResourceId: 'source', window }]],
  );
  assert.deepEqual([selectWorkspacePage('tab_2'), selectWorkspacePage('tab_1')], [false, true]);
  assert.deepEqual(select.mock.calls[0]?.arguments, [{ key: 'chat/one', resourceId: 'source' }]);
});

test('a workspace hears once of changes that follow each other closely, and of none after the end of the tab', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const heard: string[] = [];
  const service = {
    onTabChanged: (tabId: string) => heard.push(`${tabId} changed`),
    onTabClosed: (tabId: string) => heard.push(`${tabId} closed`),
  } as unknown as WorkspaceService;
  const { onTabChanged, onTabClosed } = workspaceBrowserCallbacks({ current: service });
  for (const tabId of ['tab_1', 'tab_2', 'tab_1', 'tab_1']) onTabChanged(tabId);
  onTabClosed('tab_2');
  t.mock.timers.tick(1_000);
  onTabChanged('tab_1');
  t.mock.timers.tick(1_000);
  assert.deepEqual(heard, ['tab_2 closed', 'tab_1 changed', 'tab_1 changed']);
});

test('a change that a workspace could not take is told again', async () => {
  const toldAgain = Promise.withResolvers<string>();
  const onTabChanged = mock.fn(toldAgain.resolve);
  onTabChanged.mock.mockImplementationOnce(() => assert.fail('the database is locked'));
  workspaceBrowserCallbacks({ current: { onTabChanged } as unknown as WorkspaceService }).onTabChanged('tab_1');
  const open = setInterval(() => {}, 1_000); // the program's own timers keep no process running
  assert.equal(await toldAgain.promise, 'tab_1');
  clearInterval(open);
});

test('until there are workspaces, the browser keeps its pages', () => {
  const callbacks = workspaceBrowserCallbacks({});
  callbacks.onTabClosed('tab_1');
  callbacks.onTabChanged('tab_1');
  assert.equal(callbacks.openWorkspacePage('tab_1', window), false);
});
