import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkspaceResource } from '../shared/platform-contracts/workspace.ts';
import { appControlWorkspace } from './app-control-workspace.ts';

test('while the user controls the page from the phone, the agent may read the workspace but not change it', async () => {
  const page = { id: 'page' } as WorkspaceResource;
  const changes: unknown[] = [];
  const change = (...input: unknown[]) => void changes.push(input);
  const workspace = appControlWorkspace(
    {
      // Any key gets the one page, so a lookup can differ only by the resource asked for.
      snapshot: (workspaceKey) => ({
        ...{ workspaceKey, epoch: 'e', revision: 1, resumeReady: false },
        ...{ panel: { selectedResourceId: null }, resources: [page] },
      }),
      select: change,
      closeResource: change,
      async openPage(input) {
        change(input);
        return page;
      },
    },
    { isUserControlled: (key) => key === 'chat/phone' },
  );
  const pageOf = (key: string) => ({ key, url: 'https://example.com/', contextResourceId: null, requestId: 'r' });

  const refusal = { message: 'The user controls this page from the phone.' };
  assert.throws(() => workspace.select({ key: 'chat/phone', resourceId: 'page' }), refusal);
  assert.throws(() => workspace.closeResource('chat/phone', 'page'), refusal);
  // `openPage` is asynchronous and must reject, whereas the two calls above throw at once.
  await assert.rejects(workspace.openPage(pageOf('chat/phone')), refusal);
  assert.equal(workspace.resource('chat/phone', 'page'), page);
  assert.equal(workspace.resource('chat/phone', 'other'), null);
  // An error alone would not prove the refusal: the inner workspace must not have been reached
  // either.
  assert.deepEqual(changes, []);

  workspace.select({ key: 'chat/free', resourceId: 'page' });
  workspace.closeResource('chat/free', 'page');
  assert.equal(await workspace.openPage(pageOf('chat/free')), page);
  // `closeResource` was called with two arguments; the wrapper adds `{ remove: true }` before it
  // passes them on.
  assert.deepEqual(changes, [
    [{ key: 'chat/free', resourceId: 'page' }],
    ['chat/free', 'page', { remove: true }],
    [pageOf('chat/free')],
  ]);
});
