/*
 * Checks how a pick moves when one account replaces another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelOn, picksOn } from './model-choice.ts';

test('a chat goes on with its model on the account that was signed in to, or with the first one there', () => {
  const models = ['a', 'b'].map((id) => ({ ref: `ai:xai:3/${id}`, name: id }));
  const added = { connection: 'ai:xai:3', label: '', models };
  assert.equal(modelOn(added, 'ai:xai:2/b'), 'ai:xai:3/b');
  // Account 3 has no model "gone", so its first one, "a", is taken.
  assert.equal(modelOn(added, 'ai:xai:2/gone'), 'ai:xai:3/a');
  const picks = { new: 'ai:xai:2/b', other: 'ai:openai:1/b' };
  // The pick on the other provider's account stays as it was.
  assert.deepEqual(picksOn(added, 'ai:xai:2', picks), { new: 'ai:xai:3/b', other: 'ai:openai:1/b' });
});
