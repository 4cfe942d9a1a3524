/*
 * Fixes the form of workspace keys, `app/item`: what is written can be read back, and malformed
 * keys throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isChatWorkspace, parseWorkspaceKey, workspaceKey } from './workspace-contracts.ts';

test('a workspace key is read back as it was written', () => {
  const parts = { app: 'job-board2', item: 'A.b_c:d-9' };
  assert.equal(workspaceKey(parts.app, parts.item), 'job-board2/A.b_c:d-9');
  assert.deepEqual(parseWorkspaceKey('job-board2/A.b_c:d-9'), parts);
  assert.deepEqual(parseWorkspaceKey('chat/all'), { app: 'chat', item: 'all' });
});

// The split is at the first slash, so `chat/a/b` has the item `a/b`, which is refused for its
// slash.
for (const key of [
  'chat',
  '',
  '/',
  'chat/',
  '/all',
  'chat/a/b',
  'Chat/a',
  '1chat/a',
  'my_chat/a',
  'chat/a b',
  'chat/a\n',
]) {
  test(`${JSON.stringify(key)} is no workspace key`, () => {
    assert.throws(() => parseWorkspaceKey(key), new Error('invalid-workspace-key'));
  });
}

// `chat/` passes here although parseWorkspaceKey refuses it.
test('the key of a chat is told by its beginning alone', () => {
  assert.deepEqual(['chat/all', 'chat/', 'chatty/x', 'chat'].filter(isChatWorkspace), ['chat/all', 'chat/']);
});
