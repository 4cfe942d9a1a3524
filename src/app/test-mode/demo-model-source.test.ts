/*
 * Streams one message through the demo source and checks that the reply comes in many small
 * deltas, quotes the message and never reaches the inner model.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scriptedModel } from '../../capabilities/harness/testing.ts';
import { createDemoModelSource } from './demo-model-source.ts';

test('the assistant of the demo speaks bit by bit and tells what an AI would have read', async () => {
  const model = scriptedModel();
  const source = createDemoModelSource({ resolve: async () => model, workloadModels: async () => [] });
  const { models } = await source.resolve({ connection: model.connection, modelId: model.modelId });
  const said: string[] = [];
  const messages = [{ role: 'user', content: 'I am __PII_FIRST_NAME__', timestamp: 0 } as const];
  for await (const event of models.streamSimple(model.model, { messages })) {
    if (event.type === 'text_delta') said.push(event.delta);
  }
  assert.ok(said.length > 10);
  // The message matches no wish and no subject of the demo, so it is answered with the
  // explanation, which quotes it between blank lines.
  assert.match(said.join(''), /\n\nI am __PII_FIRST_NAME__\n\n/);
  assert.equal(model.requests(), 0);
});
