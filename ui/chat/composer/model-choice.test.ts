import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addedAccount, modelOn } from './model-choice.ts';

const account = (connection: string, ...models: string[]) => ({
  connection,
  label: '',
  models: models.map((id) => ({ ref: `${connection}/${id}`, name: id })),
});

test('a chat goes on with its model on the account that was signed in to, not on another one at the provider', () => {
  const [mine, expired, added] = [
    account('ai:xai:1', 'a', 'b'),
    account('ai:xai:2', 'a'),
    account('ai:xai:3', 'a', 'b'),
  ];
  const before = { default: 'ai:xai:2/a', connections: [expired, mine] };
  const now = { default: 'ai:xai:2/a', connections: [expired, mine, account('ai:meta:1', 'b'), added] };
  assert.equal(addedAccount('xai', before, now), added);
  assert.equal(modelOn(added, 'ai:xai:2/b'), 'ai:xai:3/b');
  assert.equal(modelOn(added, 'ai:xai:2/gone'), 'ai:xai:3/a');
});
