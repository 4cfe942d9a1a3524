/*
 * Checks where `parseModelRef` splits a text, and when it gives nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseModelRef } from './model-ref.ts';

/**
 * Only the outer white space is trimmed, so a blank before the slash stays in the connection. A
 * first slash at either end would leave one part empty.
 */
const cases: { text: string; ref: ReturnType<typeof parseModelRef> }[] = [
  { text: 'ai:openai-codex:1/gpt-5', ref: { connection: 'ai:openai-codex:1', modelId: 'gpt-5' } },
  { text: ' ai:router:2/maker/model \n', ref: { connection: 'ai:router:2', modelId: 'maker/model' } },
  { text: 'ai:x:1 /m', ref: { connection: 'ai:x:1 ', modelId: 'm' } },
  { text: 'gpt-5', ref: undefined },
  { text: '/gpt-5', ref: undefined },
  { text: 'ai:x:1/', ref: undefined },
  { text: '/', ref: undefined },
];

for (const { text, ref } of cases) {
  test(`model reference ${JSON.stringify(text)}`, () => assert.deepEqual(parseModelRef(text), ref));
}
